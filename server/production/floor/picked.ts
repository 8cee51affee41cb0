/**
 * Material that was picked for a work order has been charged to it. A step's report on that order doesn't take it from
 * the raw store or charge it again; it only leaves the line-side store, where a pick by recipe has put it. What no step
 * has reported leaves there when the order is finished.
 */
import type { Consumed } from '../../../api/production/structure/process-logs'
import type { StepInput } from '../../../api/production/structure/routings'
import { rowsOf } from '../../../api/production/floor/needs'
import { LINE_STORE } from '../../../api/warehouse/rules'
import type { InCompany } from '../../base/lists'
import { sharesFor } from '../../warehouse/shares'
import { type Booker, bookStock, inStockUnit, stockRows } from '../../warehouse/stock'
import { chainedOf, eitherWorkOrder } from '../orders/chained'
import { PICKS } from '../orders/records'

/**
 * The codes and the names of what was picked for a work order. A step's input goes by its name where the stock didn't know
 * it yet when the routing was saved.
 */
export async function pickedFor(reading: InCompany, wo: string) {
  const picks = (wo ? await PICKS.all(reading, { of: wo }) : []).filter(({ report }) => !report)
  const issued = (await chainedOf(reading, wo))?.mats.filter(({ issued_qty }) => issued_qty) ?? []
  return new Set([
    ...picks.flatMap(({ items }) => items.flatMap(({ sku, name }) => [sku, name])),
    ...issued.flatMap(({ sku, mat_name }) => [sku, mat_name]),
  ])
}

/**
 * Takes what a step has used off the line-side store: of material that was picked for the work order, only what lies
 * there for it. It has been used up already, so a short row ends at 0. `step` tells the voucher who used the rest.
 */
export async function useAtLine(change: Booker, wo: string, step: string, inputs: StepInput[]) {
  if (!inputs.length) return []
  const [held, picked, shares, served] = await Promise.all([
    stockRows(change, LINE_STORE),
    pickedFor(change, wo),
    sharesFor(change, wo),
    eitherWorkOrder(change, wo),
  ])
  const laid = new Set(shares.map(({ sku }) => sku))
  const uses = []
  for (const input of inputs) {
    const { name, unit, qty } = input
    const [row] = rowsOf(held, input)
    const sku = row?.sku ?? input.sku
    if (picked.has(sku || name) && !laid.has(sku)) continue
    const told = row
      ? { unit: row.unit, used: await inStockUnit(change, { qty, unit }, row) }
      : { unit, used: qty }
    uses.push({ sku, name, ...told })
  }
  const lines = uses.map(({ sku, used }) => {
    const own = picked.has(sku) ? wo : undefined
    return { sku, wh: LINE_STORE, qty: -used, short: 'takeAll', wo: own } as const
  })
  const booked = await bookStock(change, lines, {
    as: 'line',
    order: served?.order,
    rel: `耗材消耗 ${step}`,
  })
  return uses.map((use, at): Consumed => ({ ...use, taken: Math.abs(booked.lines[at]!.moved) }))
}
