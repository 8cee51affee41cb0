/** What one piece of work earns, where a step, whoever planned it or the company's library has named a price. */
import { exact, unitYuan } from '../../money'
import { inUnit, isPiece, piecesIn } from '../../warehouse/units'
import type { Operation } from '../orders/work-orders'
import type { StandardOperation } from './operation-library'
import { stepUnit, inStepUnit } from './routing-rules'
import type { Routing, RoutingStep } from './routings'

export interface Piecework {
  at?: { routing: Pick<Routing, 'unit' | 'base'>; step: Omit<RoutingStep, 'id' | 'seq'> }
  op?: Pick<Operation, 'price' | 'rate'>
  /** What the operation is called. */
  name: string
  /** In which it is reported. */
  unit: string
}

export type StandardPrice = Pick<StandardOperation, 'id' | 'name' | 'wage_type' | 'wage' | 'unit'>

/** Yuan for one of that unit. */
export interface Price {
  wage: number
  unit: string
}

/**
 * The price of one unit of the work; or the price as it was named, where nobody can tell that in the work's unit; or
 * nothing, where nobody has named any.
 */
export function pieceRate(work: Piecework, library: readonly StandardPrice[]): number | Price | undefined {
  const { at, op, name, unit } = work
  const own = at && stepUnit(at.routing, at.step)
  const priced = library.filter(({ wage_type, wage }) => wage_type === 'piece' && wage)
  // An operation keeps its price, whatever that is called by now.
  const standard = priced.find(({ id }) => id === op?.price) ?? priced.find((each) => each.name === name)
  const prices: Price[] = []
  if (own && at.step.rate) prices.push({ wage: at.step.rate, unit: own })
  if (op?.rate) prices.push(op.rate)
  if (standard) prices.push(standard)
  for (const price of prices) {
    const each = inUnit(1, unit, price.unit)
    if (each) return exact(price.wage * each)
  }
  // A library began with one unit for all its operations, so the price of a sheet is also that of a book where books are
  // bound, unless the step really counts in sheets.
  const isForAny = standard && !(own && inUnit(1, own, standard.unit)) && [unit, standard.unit].every(isPiece)
  return isForAny ? exact((standard.wage * piecesIn(unit)) / piecesIn(standard.unit)) : prices[0]
}

/** Why nobody can tell what the work earns. */
export const unfitPrice = ({ name, unit }: Pick<Piecework, 'name' | 'unit'>, price: Price) =>
  `「${name}」的工价是 ${unitYuan(price.wage)}/${price.unit}，无法换算成「${unit}」`

/**
 * Whoever plans an operation is asked for its price where the named one doesn't fit: why, and for one of which unit. That
 * is the order's, or that of the step where the order's pieces can be told in it.
 */
export function priceAsked(
  work: Omit<Piecework, 'unit'>,
  ordered: string,
  library: readonly StandardPrice[],
): { why: string; unit: string } | undefined {
  const { at, name } = work
  if (at && at.step.mode !== '计件') return undefined
  const isTold = at && inStepUnit(at, 1, ordered) !== undefined
  const unit = isTold ? stepUnit(at.routing, at.step) : ordered
  const named = pieceRate({ ...work, unit }, library)
  return typeof named === 'object' ? { why: unfitPrice({ name, unit }, named), unit } : undefined
}
