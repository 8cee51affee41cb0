/**
 * Material that was picked for a work order has been charged to it. A step's report on that order doesn't take it from
 * the raw store or charge it again; it only leaves the line-side store, where a pick by recipe has put it.
 */
import type { Consumed } from '../../../api/production/structure/process-logs'
import type { StepInput } from '../../../api/production/structure/routings'
import { rowsOf } from '../../../api/production/floor/needs'
import { LINE_STORE } from '../../../api/warehouse/rules'
import type { Acting, InCompany } from '../../base/lists'
import { bookStock, inStockUnit, stockRows } from '../../warehouse/stock'
import { PICKS } from '../orders/records'

/** The codes that were picked for a work order, each with whether it was put beside the line. */
export async function pickedFor(reading: InCompany, wo: string) {
  const picked = new Map<string, boolean>()
  const picks = wo ? await PICKS.all(reading, { of: wo }) : []
  for (const { sku, from } of picks.flatMap(({ items }) => items))
    picked.set(sku, Boolean(picked.get(sku) || from))
  return picked
}

/** Takes what a step has used off the line-side store. It has been used up already, so a short row ends at 0. */
export async function useAtLine(change: Acting, inputs: StepInput[]) {
  const held = inputs.length ? await stockRows(change, LINE_STORE) : []
  const consumed: Consumed[] = []
  for (const input of inputs) {
    const { name, unit, qty } = input
    const [row] = rowsOf(held, input)
    const told = row
      ? { unit: row.unit, used: await inStockUnit(change, { qty, unit }, row) }
      : { unit, used: qty }
    const lines = row ? [{ sku: row.sku, wh: LINE_STORE, qty: -told.used, short: 'takeAll' as const }] : []
    const [booked] = await bookStock(change, lines)
    consumed.push({ sku: row?.sku ?? input.sku, name, ...told, taken: Math.abs(booked?.moved ?? 0) })
  }
  return consumed
}
