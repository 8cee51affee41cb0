/** How a line's steps form segments, and how fast a segment runs. */
import { INSPECTION_STATES } from '../../equipment/states'
import { exact, round, sum } from '../../money'
import { piecesIn } from '../../warehouse/units'
import type { Step } from './config'
import type { Segment, SegmentReport } from './segments'

/** The line's segments in rising order, each with what has been reported on it. */
export function segmentsOf(steps: readonly Step[], reports: readonly SegmentReport[] = []): Segment[] {
  const numbers = [...new Set(steps.map(({ seg_no }) => seg_no))].toSorted((a, b) => a - b)
  const reportOf = (seg_no?: number) => reports.find((report) => report.seg_no === seg_no)
  return numbers.map((seg_no, at) => {
    const own = steps.filter((step) => step.seg_no === seg_no)
    // A segment whose reporting step was deleted is reported at its last step, or it would stop all that follow.
    const checkpoint = own.findLast(({ is_checkpoint }) => is_checkpoint) ?? own.at(-1)!
    const { qc_status, good_qty = 0, bad_qty = 0, line_qty = 0 } = reportOf(seg_no) ?? {}
    return {
      seg_no,
      seg_name: own[0]!.seg_name,
      steps: own.map((step) => ({ ...step, is_checkpoint: Number(step === checkpoint) })),
      checkpoint_name: checkpoint.name,
      checkpoint_seq: steps.indexOf(checkpoint) + 1,
      done: qc_status !== undefined,
      qc_status,
      can_start: !at || isReleased(reportOf(numbers[at - 1]) ?? {}),
      good_qty,
      bad_qty,
      line_qty,
    }
  })
}

export const isReleased = ({ qc_status }: Pick<Segment, 'qc_status'>) =>
  Boolean(qc_status && INSPECTION_STATES[qc_status].released)

/** A segment's power, people and bottleneck speed. Its first step tells whether it runs a web. */
export function ratingOf(steps: readonly Step[]) {
  const speeds = steps.map(({ speed }) => speed).filter((speed) => speed > 0)
  return {
    kW: sum(steps, ({ power_kw }) => power_kw),
    men: sum(steps, ({ man_count }) => man_count),
    spd: speeds.length ? Math.min(...speeds) : 0,
    isWeb: steps[0]?.speed_unit === 'm_min',
    mpp: steps[0]?.meters_per_pcs ?? 0,
  }
}

type Web = Pick<ReturnType<typeof ratingOf>, 'spd' | 'mpp'>

export const metersIn = ({ spd }: Web, hours: number) => round(spd * 60 * hours, 0)
export const hoursFor = ({ spd }: Web, meters: number) => (spd > 0 ? round(meters / (spd * 60)) : 0)

/** In the unit in which the work order counts: half a 万本 is 5,000 whole ones. */
export function piecesOf({ mpp }: Pick<Web, 'mpp'>, meters: number, unit: string) {
  const each = Math.max(piecesIn(unit), 1)
  return mpp > 0 ? Math.floor(exact((meters * each) / mpp)) / each : 0
}

/** The hours that the slowest step needs for the pieces. A step without a speed or a length per piece counts as 0. */
export function estimatedHours(steps: readonly Step[], pieces: number) {
  const hoursOf = ({ speed, speed_unit, meters_per_pcs }: Step) =>
    !speed ? 0 : speed_unit === 'm_min' ? (pieces * meters_per_pcs) / (speed * 60) : pieces / speed
  return roundHours(Math.max(0, ...steps.map(hoursOf)))
}

/** Less than an hour keeps four decimals, or a small batch would cost nothing. */
export const roundHours = (hours: number) => round(hours, hours < 1 ? 4 : 2)
