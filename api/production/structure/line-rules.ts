/** A line's capacity, and how far a dispatch has got. */
import { exact, round, sum } from '../../money'
import type { LineDispatch, LineStep } from './lines'

/** The first of the slowest steps that have a speed. Units are not compared. */
export function bottleneckOf<Step extends Pick<LineStep, 'speed'>>(steps: readonly Step[]): Step | undefined {
  return steps.filter(({ speed }) => speed > 0).toSorted((a, b) => a.speed - b.speed)[0]
}

/** What the line makes in so many hours; 0 hours count as a shift of 8. */
export function lineCapacity({ steps }: { steps: readonly Pick<LineStep, 'speed' | 'unit'>[] }, hours = 8) {
  const { speed, unit } = bottleneckOf(steps) ?? { speed: 0, unit: '件' }
  return { qty: exact(speed * (hours || 8)), unit: unit.replace(/\/.*/, '') }
}

/** The mean of what the steps have finished, each counted up to its plan. */
export function dispatchProgress({ steps }: Pick<LineDispatch, 'steps'>) {
  return round(sum(steps, ({ done, plan }) => Math.min(done, plan)) / steps.length, 4)
}
