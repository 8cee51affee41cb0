/**
 * Accepted goods of the warehouse's own orders that go back to their supplier, who is owed nothing for them: a storekeeper hands
 * them out by a paper that names the order, or an expired batch is sent back. What its inspector rejects is in `arrivals.ts`.
 */
import { BOOKKEEPING } from '../../../api/finance/duties'
import { round, sum } from '../../../api/money'
import { exceeds, rest } from '../../../api/purchasing/amounts'
import type { Hears } from '../../base/hears'
import { refuse } from '../../base/endpoints'
import { notifyThoseWho } from '../../messaging/notices'
import { documentNumber } from '../../warehouse/documents/document-log'
import { inStockUnit } from '../../warehouse/stock/units'
import { onUndo } from '../../warehouse/documents/undoing'
import { isReturn, LATELY, returnGoods, undoReturn } from '../goods-back'
import { keptGoods, purchaseOf } from './arrivals'
import { lineOf, purchased, PURCHASES } from './orders'

export const purchaseReturns: Hears['wanted'] = {
  async wanting(reading, { sku }, numbers, text) {
    if (!isReturn(text)) return []
    // Only lines of this material with something received can be returned to. The last `LATELY` of
    // them are offered in reverse, and `named` marks those whose number is among `numbers`.
    const arrived = (await purchased(reading)).filter((line) => line.sku === sku && line.got)
    return arrived
      .slice(-LATELY)
      .toReversed()
      .map(({ no, vendor }) => {
        return { no, whose: vendor, way: '退货', unit: '', named: numbers.includes(no) || undefined }
      })
  },

  async handOut(change, po, { row, qty, by, batch, paper }) {
    const { sku, name, unit } = row
    const line = await lineOf(change, po, sku)
    // Undefined tells the caller that these orders have no such line; nothing has been written by
    // then.
    if (!line) return undefined
    // From here on the limit, the worth and `back` are in the line's own unit, because its price
    // is per that unit. Two packs of 500 sheets on a line priced 0.2 a sheet are 1000 sheets,
    // worth 200.
    const returned = await inStockUnit(change, { qty, unit }, line)
    const accepted = (await keptGoods(change)).filter((each) => each.po === po && each.sku === sku)
    const left = sum(accepted, ({ good }) => good)
    if (exceeds(returned, left)) refuse(`${po} 验收的 ${name} 只有 ${left} ${line.unit}，退回的不能更多`)

    const goods = { row, qty, batch, worth: round(returned * (line.price ?? 0)) }
    // Without a paper from the caller, the return gets its own number and an undo key. The key's
    // first word is the one `returnedUndo` is registered for, so the two must change together.
    const own = paper ?? { by, undo: `returned ${po}`, no: await documentNumber(change) }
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
  const returned = await inStockUnit(change, { qty, unit }, line)
  await undoReturn(change, papers, purchaseOf(line))
  // A rest of 0 becomes undefined, so a line whose returns are all undone looks like one that
  // never had any.
  await PURCHASES.put(change, { ...line, back: rest(line.back ?? 0, returned) || undefined })
})
