/** What work earns, whichever way it is reported. */
import { PIECE_RATE } from '../../api/hr/pay-rules'
import { round } from '../../api/money'
import type { Operation } from '../../api/production/orders/work-orders'
import type { PayMode } from '../../api/production/structure/routings'
import { stepUnit, wageOf, workedWage } from '../../api/production/structure/routing-rules'
import { inUnit, isPiece, piecesIn } from '../../api/warehouse/units'
import type { InCompany } from '../base/lists'
import type { AtStep } from './orders/at-step'

interface Earning {
  at?: AtStep
  op?: Operation
  /** What the operation is called. */
  name: string
  qty: number
  unit: string
  /** Without them, or with 0, time pay goes by the step's standard hours. */
  hours?: number
}

export interface Pay {
  mode: PayMode
  /** Yuan for one unit, or for an hour. */
  rate: number
  wage: number
  /** Nobody has set a price for the work, so it earned what any piece does. */
  unset?: true
}

/**
 * How many units of a price one piece is. A library began with one unit for all its operations, so the price of a sheet is
 * also that of a book where books are bound. Nobody can tell sheets in reams.
 */
function unitsPaid(unit: string, priced: string) {
  const converted = inUnit(1, unit, priced)
  if (converted !== undefined) return converted
  return [unit, priced].every(isPiece) ? piecesIn(unit) / piecesIn(priced) : 0
}

/** As the routing's step says. Without that, by the company's standard operation, or else by the rate for any piece. */
export async function payFor(reading: InCompany, { at, op, name, qty, unit, hours }: Earning): Promise<Pay> {
  const step = at?.step
  const isPriced = step && (step.mode !== '计件' || (step.rate && unit === stepUnit(at.routing, step)))
  if (isPriced) {
    const wage = hours ? workedWage(step, qty, hours) : wageOf(step, qty)
    return { mode: step.mode, rate: step.rate, wage }
  }
  const standard = await reading.sql<{ id: number; name: string; wage: number; unit: string }>`
    select id, name, wage, unit from standard_operations
    where company = ${reading.session.company} and wage_type = 'piece' and (id = ${op?.price ?? 0} or name = ${name})`
  // An operation keeps its price, whatever that is called by now.
  const price = standard.find(({ id }) => id === op?.price) ?? standard[0]
  const named = price && price.wage * unitsPaid(unit, price.unit)
  const rate = named || PIECE_RATE * piecesIn(unit)
  return { mode: '计件', rate, wage: round(qty * rate), unset: named ? undefined : true }
}
