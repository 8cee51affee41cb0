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
 * The price of one unit of the work. A price for a unit to which the work's can't be converted is answered as it was
 * named; where nobody has named any, there is no answer.
 */
export function pieceRate(work: Piecework, library: readonly StandardPrice[]): number | Price | undefined {
  const { at, op, name, unit } = work
  if (at?.step.unpaid) return 0
  const own = at && stepUnit(at.routing, at.step)
  const priced = library.flatMap(({ wage_type, wage, ...each }) =>
    wage_type === 'piece' && wage !== undefined ? { ...each, wage } : [],
  )
  // An operation keeps the standard price that it began with, also once that has another name.
  const standard = priced.find(({ id }) => id === op?.price) ?? priced.find((each) => each.name === name)
  const prices: Price[] = []
  if (own && at.step.rate) prices.push({ wage: at.step.rate, unit: own })
  if (op?.rate) prices.push(op.rate)
  if (standard) prices.push(standard)
  for (const price of prices) {
    const each = price.wage ? inUnit(1, unit, price.unit) : 1
    if (each) return exact(price.wage * each)
  }
  // A library began with one unit for all its operations, so the price of a sheet is also that of a book where books are
  // bound, unless the step really counts in sheets.
  const isForAny = standard && !(own && inUnit(1, own, standard.unit)) && [unit, standard.unit].every(isPiece)
  return isForAny ? exact((standard.wage * piecesIn(unit)) / piecesIn(standard.unit)) : prices[0]
}

/** Why the named price doesn't fit the work. */
export const unfitPrice = ({ name, unit }: Pick<Piecework, 'name' | 'unit'>, price: Price) =>
  `「${name}」的工价是 ${unitYuan(price.wage)}/${price.unit}，无法换算成「${unit}」`

/**
 * Which price whoever plans an operation is asked for, where the named one is for another unit: `why` explains it, and
 * `unit` is to be priced. That is the step's, where the order's pieces can be converted to it, or else the order's.
 */
export function priceAsked(
  work: Omit<Piecework, 'unit'>,
  ordered: string,
  library: readonly StandardPrice[],
): { why: string; unit: string } | undefined {
  const { at, name } = work
  if (at && at.step.mode !== '计件') return undefined
  const isConverted = at && inStepUnit(at, 1, ordered) !== undefined
  const unit = isConverted ? stepUnit(at.routing, at.step) : ordered
  const named = pieceRate({ ...work, unit }, library)
  return typeof named === 'object' ? { why: unfitPrice({ name, unit }, named), unit } : undefined
}
