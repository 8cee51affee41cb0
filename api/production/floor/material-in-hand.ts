/** Material that a worker already holds at a step. A report doesn't take it from the stock a second time. */
import { round, sum } from '../../money'
import type { PickLine } from './picks'

type Line = Pick<PickLine, 'sku' | 'name' | 'unit' | 'qty'>

/** Quantities by the material and its unit. */
export type Issued = Record<string, number>

const keyOf = ({ sku, name, unit }: Line) => `${sku || name} ${unit}`

export function withIssued(issued: Issued = {}, lines: readonly Line[]): Issued {
  const now = { ...issued }
  for (const line of lines) now[keyOf(line)] = sum([now[keyOf(line)] ?? 0, line.qty])
  return now
}

/** How much of each needed line the worker holds already. Two lines of one material share what there is. */
export function coveredBy(issued: Issued = {}, needed: readonly Line[]) {
  const left = { ...issued }
  return needed.map((line) => {
    const covered = Math.min(left[keyOf(line)] ?? 0, line.qty)
    left[keyOf(line)] = round((left[keyOf(line)] ?? 0) - covered, 6)
    return covered
  })
}

/** What the worker held and has used up by work that needed some lines, of which `taken` came from the stock. */
export function usedOf<Needed extends Line>(
  issued: Issued | undefined,
  needed: readonly Needed[],
  taken: readonly Line[],
) {
  const fromStock = coveredBy(withIssued({}, taken), needed)
  const others = needed.map((line, at) => ({ ...line, qty: round(line.qty - fromStock[at]!, 6) }))
  const used = coveredBy(issued, others)
  return needed.map((line, at) => ({ ...line, qty: used[at]! })).filter(({ qty }) => qty)
}
