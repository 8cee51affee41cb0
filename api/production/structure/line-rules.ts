/** A line's capacity, and how far a dispatch has got. */
import { round, sum } from '../../money'
import { together } from '../../warehouse/units'
import type { LineDispatch, LineStep } from './lines'

/** The first of the slowest steps that have a speed. Units are not compared. */
export function bottleneckOf<Step extends Pick<LineStep, 'speed'>>(steps: readonly Step[]): Step | undefined {
  return steps.filter(({ speed }) => speed > 0).toSorted((a, b) => a.speed - b.speed)[0]
}

/** What the line makes in a shift of 8 hours. */
export function lineCapacity({ steps }: { steps: readonly Pick<LineStep, 'speed' | 'unit'>[] }) {
  const slowest = bottleneckOf(steps)
  return slowest ? together([{ qty: slowest.speed * 8, unit: slowest.unit.split('/')[0]! }]) : []
}

/** The mean of what the steps have finished, each counted up to its plan. */
export function dispatchProgress({ steps }: Pick<LineDispatch, 'steps'>) {
  return round(sum(steps, ({ done, plan }) => Math.min(done, plan)) / steps.length, 4)
}
