/** 5,000 materials, and 100,000 stock documents a year. */
import type { Acting } from '../../../server/base/lists'
import { material } from '../../../server/testing/materials'
import { MATERIALS } from '../../../server/warehouse/materials'
import { stockShelf } from '../../../server/testing/shelf'
import { addDocument } from '../../../server/warehouse/document-log'
import { overYears } from './years'

export const skuOf = (count: number) => `M-${count % 5000}`

export async function fillWarehouse(change: Acting, years = 1) {
  for (let i = 0; i < 5000; i++) {
    const held = {
      name: `铜版纸 ${i}`,
      cat: ['纸张', '油墨', '耗材', '包装', '其他'][i % 5]!,
      unit: '卷',
      min: i % 50 ? 20 : 5000,
    }
    const about = {
      sku: skuOf(i),
      spec: '787×1092mm',
      vendor: '华林纸业',
      price: 14.6,
      shelf: 24,
      loc: 'A-01',
    }
    await MATERIALS.put(change, material({ ...held, ...about }))
    await stockShelf(change, [
      { sku: skuOf(i), wh: 'WH-01', qty: 900, loc: `A-0${(i % 5) + 1}`, fresh: held },
    ])
  }
  for (const { i, at } of overYears(years, 100_000)) {
    const kind = i % 2 ? '入库' : '出库'
    await addDocument(change, {
      kind,
      mat: `铜版纸 ${i % 5000}`,
      sku: skuOf(i),
      qty: 3,
      unit: '卷',
      loc: 'A-01',
      wh: 'WH-01',
      rel: '采购入库',
      at,
      st: `已${kind}`,
    })
  }
}
