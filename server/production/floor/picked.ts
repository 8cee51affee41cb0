/**
 * Material that was picked for a work order has been charged to it. A step's report on that order doesn't take it from
 * the raw store or charge it again; it only leaves the line-side store, where a pick by recipe has put it. What no step
 * has reported leaves there when the order is finished.
 */
import { round } from '../../../api/money'
import type { Consumed } from '../../../api/production/structure/process-logs'
import type { StepInput } from '../../../api/production/structure/routings'
import { rowsOf } from '../../../api/production/floor/needs'
import { LINE_STORE } from '../../../api/warehouse/rules'
import type { InCompany } from '../../base/lists'
import { type Booker, bookStock, inStockUnit, stockRows } from '../../warehouse/stock'
import { PICKS, WORKORDERS } from '../orders/records'

/** The codes that were picked for a work order. */
export async function pickedFor(reading: InCompany, wo: string) {
  const picks = wo ? await PICKS.all(reading, { of: wo }) : []
  return new Set(picks.flatMap(({ items }) => items.map(({ sku }) => sku)))
}

/**
 * Takes what a step has used off the line-side store: of material that was picked for the work order, only what lies
 * there for it. It has been used up already, so a short row ends at 0. `step` tells the voucher who used the rest.
 */
export async function useAtLine(change: Booker, wo: string, step: string, inputs: StepInput[]) {
  const held = inputs.length ? await stockRows(change, LINE_STORE) : []
  const picked = await pickedFor(change, wo)
  const workOrder = wo ? await WORKORDERS.get(change, wo) : undefined
  const atLine = { ...workOrder?.atLine }
  const uses = []
  for (const input of inputs) {
    const { name, unit, qty } = input
    const [row] = rowsOf(held, input)
    const sku = row?.sku ?? input.sku
    const own = picked.has(sku) ? (atLine[sku] ?? 0) : Infinity
    if (!own) continue
    const told = row
      ? { unit: row.unit, used: await inStockUnit(change, { qty, unit }, row) }
      : { unit, used: qty }
    const going = Math.min(told.used, own)
    if (own < Infinity) atLine[sku] = round(own - going, 6)
    const line = {
      sku,
      wh: LINE_STORE,
      qty: -going,
      short: 'takeAll',
      wo: picked.has(sku) ? wo : '',
    } as const
    uses.push({ line, use: { sku, name, ...told } })
  }
  if (workOrder?.atLine) await WORKORDERS.put(change, { ...workOrder, atLine })
  const lines = uses.map(({ line }) => line)
  const booked = await bookStock(change, lines, { as: 'line', rel: `耗材消耗 ${step}` })
  return uses.map(({ use }, at): Consumed => ({ ...use, taken: Math.abs(booked.lines[at]!.moved) }))
}
