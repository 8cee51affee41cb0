/** What a work order costs. Every row is rounded to cents first, so that the rows add up to the totals. */
import { round, sharedBy, sum, toCents, toYuan } from '../../money'
import { measureOf, piecesIn } from '../../warehouse/units'
import type { CostConfig } from './choices'
import type { Step } from './config'
import { estimatedHours, isReleased, ratingOf, roundHours, segmentsOf } from './segment-rules'
import type { Segment, SegmentCost, SegmentReport } from './segments'
import type { CostDetail, IssuedMaterial } from './work-costs'

/** A work order with all that was issued, booked and reported for it. */
export interface Job {
  /** The planned pieces, and the good ones so far. */
  qty: number
  done: number
  unit: string
  finished: boolean
  mats: IssuedMaterial[]
  /** The hours on the work order's own operations. `planned` marks standard hours that stand in for real ones. */
  booked: { name: string; hours: number; wage: number; planned?: boolean }[]
  /** What the workers have earned at its other operations, and in which hours. Where they have, no labour is estimated. */
  paid?: { name: string; amount: number; hours?: number }[]
  steps: Step[]
  reports: SegmentReport[]
}

type Costed = ReturnType<typeof costOf>

/** Material, labour and energy of the work order, and of each of its segments. */
export function costOf(job: Job, config: CostConfig) {
  const segments = segmentsOf(job.steps, job.reports)
  const last = segments.at(-1)
  const finished = job.finished || isReleased(last ?? {})
  const released = last?.done && last.line_qty
  const qty = job.finished ? job.done || released || 0 : released || job.qty
  // By equivalent units, the pieces that are still in progress have had half of their work.
  const worked = config.wip_method === 'equivalent' && !finished ? (qty + Math.min(job.done, qty)) / 2 : qty
  const runs = segments.map((segment) => runOf(segment, job, worked * (1 + lossOf(config) / 100), config))

  const isOffLine = ({ name }: { name: string }) => !job.steps.some((step) => step.name === name)
  const offLine = job.booked.filter(isOffLine)
  const labor = [
    ...runs.flatMap((run) => run.labor),
    ...offLine.map(({ name, hours, wage }) => laborRow(name, false, hours, wage)),
    ...(job.paid ?? []).filter(isOffLine).map((paid) => paidRow(paid.name, false, paid)),
  ]
  const energy = runs.flatMap((run) => run.energy)
  const detail: CostDetail = {
    mats: job.mats,
    labor,
    stdHours: sum(labor, ({ hours }) => hours),
    energy,
    stdKwh: sum(energy, ({ kwh }) => kwh),
    energyPrice: config.energy_price,
    consumeOnlyOps: job.steps.length - segments.length,
  }

  // The material enters with the first segment. Where costs are carried on, each later one takes the total before it.
  let material = amountOf(job.mats)
  const segs = runs.map(({ segment, hours, hours_src, ...rows }): SegmentCost => {
    const own = { material, labor: amountOf(rows.labor), energy: amountOf(rows.energy) }
    const total = sum(Object.values(own))
    material = config.cost_method === 'batch_step' ? total : 0
    const unit = round(total / (segment.line_qty || segment.good_qty || qty || 1), 4)
    return { seg_no: segment.seg_no, hours, hours_src, ...own, total, unit }
  })

  return {
    qty,
    unit: job.unit,
    worked,
    finished,
    mat_cost: amountOf(job.mats),
    labor_cost: amountOf(labor),
    energy_cost: amountOf(energy),
    machineHours: sum([...runs, ...offLine], ({ hours }) => hours),
    detail,
    segs,
  }
}

/** How long a segment runs for the pieces, and what its steps use meanwhile. */
function runOf(segment: Segment, job: Job, pieces: number, { energy_price }: CostConfig) {
  const { steps, seg_no } = segment
  const report = job.reports.find((each) => each.seg_no === seg_no)
  // A segment's steps run at the same time, so the longest of their booked times is the segment's.
  const [longest] = job.booked
    .filter(({ name }) => steps.some((step) => step.name === name))
    .sort((a, b) => b.hours - a.hours)
  const [hours, hours_src]: [number, SegmentCost['hours_src']] = report
    ? [report.run_hours, 'report']
    : longest
      ? [longest.hours, longest.planned ? 'est' : 'booked']
      : [estimatedHours(steps, pieces), 'est']
  // The people who were reported are spread over the steps as the planned ones are.
  const { men } = ratingOf(steps)
  const peopleAt = ({ man_count }: Step) =>
    !report ? man_count : report.man_count * (men ? man_count / men : 1 / steps.length)
  return {
    segment,
    hours,
    hours_src,
    labor: steps.map((step) => {
      const isPaid = !report && job.paid?.length && !job.booked.some(({ name }) => name === step.name)
      const paid = job.paid?.find(({ name }) => name === step.name)
      return isPaid
        ? paidRow(step.name, !step.is_checkpoint, paid)
        : laborRow(step.name, !step.is_checkpoint, hours * peopleAt(step), step.wage)
    }),
    energy: steps.map(({ name, is_checkpoint, power_kw }) => {
      const kwh = round(power_kw * hours)
      return { op: name, consumeOnly: !is_checkpoint, kwh, amount: round(kwh * energy_price) }
    }),
  }
}

function laborRow(op: string, consumeOnly: boolean, exactHours: number, wage: number) {
  const hours = roundHours(exactHours)
  return { op, consumeOnly, hours, wage, amount: round(hours * wage) }
}

/** Piece workers may have reported no hours. */
const paidRow = (op: string, consumeOnly: boolean, { amount = 0, hours = 0 } = {}) => ({
  op,
  consumeOnly,
  hours,
  wage: hours ? round(amount / hours) : 0,
  amount,
})

/** A percentage. It lengthens estimated hours only: what was issued and reported holds its loss already. */
const lossOf = ({ loss_mode, loss_single, loss_start, loss_process, loss_running }: CostConfig) =>
  loss_mode === 'single' ? loss_single : sum([loss_start, loss_process, loss_running])

const amountOf = (rows: readonly { amount: number }[]) => sum(rows, ({ amount }) => amount)

/** The total and the cost of a piece. Material is there for every piece, the rest only for the work that was done. */
export function totalsOf({ qty, worked, mat_cost, labor_cost, energy_cost }: Costed, oh_cost: number) {
  const conversion = sum([labor_cost, energy_cost, oh_cost])
  return {
    total_cost: sum([mat_cost, conversion]),
    unit_cost: qty ? round(mat_cost / qty + conversion / worked, 4) : 0,
  }
}

/** Whether all are counted, or all are weighed. */
export const areAlike = (jobs: readonly Pick<Costed, 'unit'>[]) =>
  new Set(jobs.map(({ unit }) => measureOf(unit))).size < 2

/**
 * Shares the overhead among the work orders to the cent. Where none has anything of the base, output decides; but of what is
 * counted and what is weighed, nobody can say which is more, so there labour does. `part` is how much of its work was done then.
 */
export function sharedOverhead(
  overhead: number,
  jobs: readonly (Costed & { part?: number })[],
  base: CostConfig['alloc_base'],
  isAlike = areAlike(jobs),
) {
  const weigh = (by: typeof base) =>
    jobs.map(({ detail, machineHours, worked, unit, labor_cost, part = 1 }) => {
      const output = worked * piecesIn(unit)
      return part * { hours: detail.stdHours, machine_hours: machineHours, output, labor: labor_cost }[by]
    })
  const bases = isAlike ? [base] : [base, 'labor' as const].filter((each) => each !== 'output')
  const weights = bases.map(weigh).find((each) => sum(each)) ?? weigh('output')
  return sharedBy(toCents(overhead), weights).map(toYuan)
}

/** The mean cost of a piece over several work orders. */
export function meanUnitCost(costs: readonly { qty: number; unit_cost: number }[]) {
  const pieces = sum(costs, ({ qty }) => qty)
  return pieces ? round(sum(costs, ({ qty, unit_cost }) => qty * unit_cost) / pieces, 4) : 0
}
