/**
 * Material that was picked for a work order has been charged to it. A step's report on that order doesn't take it from
 * the raw store or charge it again; it only leaves the line-side store, where a pick by recipe has put it. What no step
 * has reported leaves there when the order is finished. A pick covers its quantity: what goes beyond it is drawn from the stock.
 */
import { groupBy } from '../../../api/groups'
import { round, sum } from '../../../api/money'
import { type Issued, withIssued } from '../../../api/production/floor/material-in-hand'
import { type NamedGoods, rowsOf } from '../../../api/production/floor/needs'
import type { Consumed } from '../../../api/production/structure/process-logs'
import type { StepInput } from '../../../api/production/structure/routings'
import { LINE_STORE } from '../../../api/warehouse/rules'
import type { InCompany } from '../../base/lists'
import { dayInBooks } from '../../finance/ledger/balances'
import { sharesFor } from '../../warehouse/stock/shares'
import { type Booker, bookStock } from '../../warehouse/stock/stock'
import { lineStock } from '../../warehouse/stock/rows'
import { inStockUnit, inStockUnitIfKnown } from '../../warehouse/stock/units'
import { eitherWorkOrder } from '../orders/chained'
import { PICKS } from '../orders/records'
import { PROCESS_LOGS } from '../structure/process-logs'
import type { WorkMoves } from '../work-done/work-moves'

/** Material that was picked for a work order and that none of its steps has used yet. */
interface Picked {
  sku: string
  name: string
  unit: string
  qty: number
}

const keyOf = ({ sku, name }: NamedGoods) => sku || name

/** `until` leaves out what was picked later. */
async function leftOfPicks(reading: InCompany, wo: string, until = '9999'): Promise<Picked[]> {
  if (!wo) return []
  const picks = (await PICKS.all(reading, { of: wo })).filter(({ report, at }) => !report && at <= until)
  const items: Picked[] = picks.flatMap((pick) => pick.items)
  if (!items.length) return []
  const logs = await PROCESS_LOGS.all(reading, { of: wo })
  return [...groupBy(items, keyOf)].map(([key, all]) => {
    const used = sum(logs, (log) => log.used?.[key] ?? 0)
    return { ...all[0]!, qty: Math.max(0, round(sum(all, ({ qty }) => qty) - used, 6)) }
  })
}

/** A step's input goes by its name where the stock didn't know it yet when the routing was saved. */
const isFor = (input: NamedGoods) => (left: Picked) =>
  input.sku ? left.sku === input.sku : left.name === input.name

/** How much of each input of a step is there for the work order, in the input's own unit. */
export async function pickedFor(reading: InCompany, wo: string, inputs: readonly StepInput[]) {
  const left = await leftOfPicks(reading, wo)
  let picked: Issued = {}
  for (const input of new Map(inputs.map((input) => [keyOf(input) + input.unit, input])).values()) {
    const found = left.find(isFor(input))
    if (!found?.qty) continue
    // Converted by the thousand, as one of a small unit would be rounded away.
    const thousand = await inStockUnitIfKnown(reading, { qty: 1000, unit: input.unit }, found)
    // Where nobody knows how the units go together, the pick is taken for enough.
    const qty = thousand ? round((found.qty * 1000) / thousand, 6) : Number.MAX_SAFE_INTEGER
    picked = withIssued(picked, [{ ...input, qty }])
  }
  return picked
}

/** What a step uses, and how much of it had been picked for its work order. */
export interface Use {
  input: StepInput
  picked: number
}

/** Takes what steps use out of what was picked. `used` is how much of each picked material that was, in the pick's unit. */
export async function takePicked(
  reading: InCompany,
  wo: string,
  inputs: readonly StepInput[],
  until?: string,
) {
  const left = await leftOfPicks(reading, wo, until)
  const used: Record<string, number> = {}
  const uses: Use[] = []
  for (const input of inputs) {
    const found = left.find(isFor(input))
    const wanted = found && ((await inStockUnitIfKnown(reading, input, found)) ?? 0)
    const taken = found ? Math.min(found.qty, wanted!) : 0
    // Without a common unit, what was picked covers the whole.
    const share = !found?.qty ? 0 : wanted ? taken / wanted : 1
    uses.push({ input, picked: round(input.qty * share, 6) })
    if (!found || !taken) continue
    found.qty = round(found.qty - taken, 6)
    used[keyOf(found)] = round((used[keyOf(found)] ?? 0) + taken, 6)
  }
  return { uses, used }
}

/**
 * Takes what a step has used off the line-side store: of material that was picked for the work order, only what lies
 * there for it. It has been used up already, so a short row ends at 0. `step` tells the voucher who used the rest. `line` is
 * what a report keeps of it, to bring it back.
 */
export async function useAtLine(
  change: Booker,
  wo: string,
  { step, day }: { step: string; day: string },
  uses: readonly Use[],
): Promise<Pick<WorkMoves, 'line'> & { consumed: Consumed[] }> {
  if (!uses.length) return { consumed: [], line: [] }
  const [held, shares, served] = await Promise.all([
    lineStock(change),
    sharesFor(change, wo),
    eitherWorkOrder(change, wo),
  ])
  const laid = new Set(shares.map(({ sku }) => sku))
  const parts = []
  for (const { input, picked } of uses) {
    const { name, unit } = input
    const [row] = rowsOf(held, input)
    const sku = row?.sku ?? input.sku
    for (const isPicked of [true, false]) {
      const qty = isPicked ? picked : round(input.qty - picked, 6)
      if (qty <= 0 || (isPicked && !laid.has(sku))) continue
      const usage = row
        ? { unit: row.unit, used: await inStockUnit(change, { qty, unit }, row) }
        : { unit, used: qty }
      parts.push({ sku, name, ...usage, isPicked: isPicked || undefined })
    }
  }
  const lines = parts.map(({ sku, used, isPicked }) => {
    return { sku, wh: LINE_STORE, qty: -used, short: 'takeAll', wo: isPicked ? wo : undefined } as const
  })
  const booked = await bookStock(change, lines, {
    as: 'line',
    order: served?.order,
    rel: `耗材消耗 ${step}`,
    record: wo,
    date: await dayInBooks(change, day),
  })
  const taken = booked.lines.map(({ moved }) => Math.abs(moved))
  return {
    consumed: parts.map((part, at) => ({ ...part, taken: taken[at]! })),
    line: parts.map(({ sku, used, isPicked }, at) => ({
      sku,
      qty: taken[at]!,
      lacked: (!isPicked && round(used - taken[at]!, 6)) || undefined,
      cost: booked.lines[at]!.cost,
      work: booked.lines[at]!.work || undefined,
      wo: lines[at]!.wo,
    })),
  }
}
