/** Accepted goods of the warehouse's own orders that go back to their supplier, who is owed nothing for them. */
import { BOOKKEEPING } from '../../../api/finance/duties'
import { round, sum } from '../../../api/money'
import { exceeds, rest } from '../../../api/purchasing/amounts'
import type { Purchase } from '../../../api/purchasing/orders/orders'
import type { Hears } from '../../base/hears'
import { refuse } from '../../base/endpoints'
import { notifyThoseWho } from '../../messaging/notices'
import type { InCompany } from '../../base/lists'
import { documentNumber } from '../../warehouse/documents/document-log'
import { inStockUnit } from '../../warehouse/stock/units'
import { onUndo } from '../../warehouse/documents/undoing'
import { isReturn, LATELY, returnGoods, undoReturn } from '../goods-back'
import { keptGoods, purchaseOf } from './arrivals'
import { purchased, PURCHASES } from './orders'

const lineOf = async (reading: InCompany, po: string, sku: string) =>
  (await PURCHASES.all(reading)).find((line) => line.no === po && line.sku === sku)

/** So much of the goods in the line's unit, and what they were bought for. */
async function partOf(reading: InCompany, line: Purchase, goods: { qty: number; unit: string }) {
  const returned = await inStockUnit(reading, goods, line)
  return { returned, worth: round(returned * (line.price ?? 0)) }
}

export const purchaseReturns: Hears['wanted'] = {
  async wanting(reading, { sku }, numbers, text) {
    if (!isReturn(text)) return []
    const lines = (await purchased(reading)).filter((line) => line.sku === sku && line.got)
    return lines
      .slice(-LATELY)
      .map(({ no, vendor }) => {
        return { no, whose: vendor, way: '退货' as const, unit: '', named: numbers.includes(no) || undefined }
      })
      .toReversed()
  },

  async handOut(change, po, { row, qty, by, batch, paper }) {
    const { sku, name, unit } = row
    const line = await lineOf(change, po, sku)
    if (!line) return undefined
    const { returned, worth } = await partOf(change, line, { qty, unit })
    const kept = (await keptGoods(change)).filter((each) => each.po === po && each.sku === sku)
    const left = sum(kept, ({ good }) => good)
    if (exceeds(returned, left)) refuse(`${po} 验收的 ${name} 只有 ${left} ${line.unit}，退回的不能更多`)
    const own = paper ?? { by, undo: `returned ${po}`, no: await documentNumber(change) }
    const goods = { row, qty, worth, batch }
    const { after, vno } = await returnGoods(change, po, goods, { ...purchaseOf(line), ...own })
    await PURCHASES.put(change, { ...line, back: round((line.back ?? 0) + returned, 6) })
    const text = `${po} ${line.vendor} · ${name} ${qty} ${unit}，应付已冲减，付款前请核对发票`
    await notifyThoseWho(change, BOOKKEEPING, '↩ 货已退回供应商', text, '应付', vno)
    return after
  },
}

export const returnedUndo = onUndo('returned', async (change, po, papers) => {
  const [{ sku, qty, unit }] = papers
  const line = (await lineOf(change, po, sku)) ?? refuse('采购单不存在')
  const { returned } = await partOf(change, line, { qty, unit })
  await undoReturn(change, papers, purchaseOf(line))
  await PURCHASES.put(change, { ...line, back: rest(line.back ?? 0, returned) || undefined })
})
