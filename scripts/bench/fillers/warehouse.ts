/** 5,000 materials, and 100,000 stock documents a year. */
import type { Acting } from '../../../server/base/lists'
import { material } from '../../../server/testing/materials'
import { MATERIALS } from '../../../server/warehouse/masters/materials'
import { stockShelf } from '../../../server/testing/shelf'
import { addDocument } from '../../../server/warehouse/documents/document-log'
import { NO_COST } from '../../../server/warehouse/costs/document-costs'
import { overYears } from './years'

/**
 * Counts beyond the materials start again: document 5,003 moves M-3.
 */
export const skuOf = (count: number) => `M-${count % 5000}`

/** A material that has moved 20,000 times. */
export const BUSY = 'M-busy'

async function moveOften(change: Acting) {
  const held = { name: '忙碌的卷纸', unit: '卷', min: 0 }
  await MATERIALS.put(change, material({ ...held, sku: BUSY, price: 21 }))
  await stockShelf(change, [{ sku: BUSY, wh: 'WH-01', qty: 10_000, fresh: held }])
  // Issues and receipts of 3 alternate, the issue first. After an even number of them the sum of
  // `moved` is zero, so the 10,000 on the shelf still agree with the log.
  for (let i = 0; i < 20_000; i++) {
    const kind = i % 2 ? '入库' : '出库'
    const goods = { kind, mat: held.name, sku: BUSY, qty: 3, unit: '卷', loc: '', wh: 'WH-01' } as const
    const costing = { ...NO_COST, reason: 'hand', moved: i % 2 ? 3 : -3, cost: 60 }
    await addDocument(change, { ...goods, rel: '', st: `已${kind}`, costing })
  }
}

export async function fillWarehouse(change: Acting, years = 1) {
  await moveOften(change)
  for (let i = 0; i < 5000; i++) {
    // The shelf gets 900 of each. One material in fifty has a minimum of 5,000 and is therefore
    // short, 100 in all. The others, with a minimum of 20, are not.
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
  // A year brings 20 documents for each material. As 5,000 is even, a material keeps to one kind:
  // M-1 has only receipts and M-2 only issues.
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
