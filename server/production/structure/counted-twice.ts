/** Pieces that stand in two reports of a step: a leader has reported them without a worker, and then their worker has. */
import { groupBy } from '../../../api/groups'
import { sum } from '../../../api/money'
import type { ProcessLog } from '../../../api/production/structure/process-logs'
import { NOBODY } from '../orders/at-step'

/** The pieces of a report without a worker, or those that were known when their worker told of them. */
export function unnamedIn({ by, known, order, wo, rt, stepId, step, unit, qty }: ProcessLog) {
  const [unnamed, named] = by === NOBODY ? [qty, 0] : [0, known?.atStep ?? 0]
  const place = [order ?? wo, rt, stepId || step, unit].join(' ')
  return unnamed || named ? { place, rt, step_id: stepId, step, unit, unnamed, named } : undefined
}

/** What the sum of such reports holds too much, below 0. Those of 整单报工 have a sum of their own. */
export function countedTwice(pieces: readonly NonNullable<ReturnType<typeof unnamedIn>>[]) {
  return [...groupBy(pieces, ({ place }) => place).values()].map((same) => {
    const unnamed = sum(same, (each) => each.unnamed)
    const named = sum(same, (each) => each.named)
    return { ...same[0]!, qty: -Math.min(unnamed, named) }
  })
}
