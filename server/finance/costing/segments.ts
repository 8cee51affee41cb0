/** A work order's way through the line's segments: report, inspection, release. */
import { costOf, totalsOf } from '../../../api/finance/costing/cost-rules'
import { ratingOf, segmentsOf } from '../../../api/finance/costing/segment-rules'
import {
  NewSegmentReport,
  type Segment,
  type SegmentReport,
  type SegmentsApi,
} from '../../../api/finance/costing/segments'
import { INSPECTION_STATES } from '../../../api/equipment/states'
import { percent, round, sum, figureText } from '../../../api/money'
import { PLANNING } from '../../../api/production/duties'
import { isOwnOfToday, takenBackWith } from '../../../api/production/structure/log-rules'
import { timeText } from '../../../api/times'
import type { Hears } from '../../base/hears'
import { mayUse } from '../../base/caller'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import { dropInspection, raiseInspection } from '../../equipment/quality/door'
import { dropLog, PROCESS_LOGS } from '../../production/structure/process-logs'
import { bookWork } from '../../production/work-done/book-work'
import { configOf } from './config'
import { costing, jobOf, type NamedJob } from './jobs'
import { COSTS, isHeld, SEGMENT_RUNS, SEGMENTS, SEGMENTS_EDIT, WORK_COSTS } from './records'

/**
 * Follows a work order through its segments: it shows where the order stands, prices it, and books
 * each report. A work order has one row in SEGMENT_RUNS, with its steps and its reports in the
 * order they came, and segmentsOf derives from these what is done and what may start. A report
 * raises an inspection and waits; releaseSegment finds it again by the inspection's id and sets
 * `line_qty`, which is the most the next segment reports unasked. takeBackSegment removes the last
 * report and books the same work with opposite signs.
 */
export const segments: Endpoints<SegmentsApi> = {
  'GET /prod/op/list': {
    right: SEGMENTS,
    async run(reading, query) {
      const { wo_no, product_name, qty, unit, steps, reports } = await jobOf(reading, query.wo_no)
      const { seesPrices } = reading.session
      // The wages go to 0 before segmentsOf runs, so nothing it derives from them reaches a user
      // without the price right.
      const shown = seesPrices ? steps : steps.map((step) => ({ ...step, wage: 0 }))
      const segs = segmentsOf(shown, reports)
      const wo = { wo_no, product: product_name, qty, unit }
      const logs = await PROCESS_LOGS.all(reading, { of: wo_no })
      // Only the newest segment log is offered for undoing, as takeBackSegment accepts none but
      // the last report. It must be the user's own of today, unless the user has the planning
      // duty.
      const last = logs.findLast((log) => takenBackWith(log) === 'segment')
      const isOwn = last && (isOwnOfToday(last, reading.session.user) || mayUse(reading.session, PLANNING))
      const undo = isOwn ? last.no : undefined
      return { wo, segs, step_count: steps.length, checkpoint_count: segs.length, undo }
    },
  },

  'GET /prod/op/cost': {
    right: COSTS,
    async run(reading, { wo_no }) {
      const job = await jobOf(reading, wo_no)
      const config = await configOf(reading)
      const { cost_method, alloc_base, meter_unit, energy_price } = config
      const kept = await WORK_COSTS.get(reading, job.wo_no)
      const now = (await costing(reading))(job)
      // Overhead is a month's sum shared among many work orders, so costing this one job can't
      // tell it. It comes from the last recalculation and is 0 before the first.
      const overhead = kept?.oh_cost ?? 0
      // What a month's cost sheet has taken stays as it was.
      const cost = kept && isHeld(kept) ? { ...now, ...kept } : now
      // A held row brings its own total and unit cost, which may be the mean of its product's
      // orders. Otherwise today's costs are totalled with the kept overhead, so the percentages
      // below refer to the same total as the amounts.
      const { total_cost: total, unit_cost } = kept && isHeld(kept) ? kept : totalsOf(now, overhead)
      return {
        material_total: cost.mat_cost,
        labor_total: cost.labor_cost,
        energy_total: cost.energy_cost,
        overhead_total: overhead,
        mat_pct: percent(cost.mat_cost, total),
        lab_pct: percent(cost.labor_cost, total),
        en_pct: percent(cost.energy_cost, total),
        total,
        unit_cost,
        cfg: { cost_method, alloc_base, meter_unit, energy_price },
        segs: cost.segs,
      }
    },
  },

  'POST /prod/seg/report': {
    right: SEGMENTS_EDIT,
    body: NewSegmentReport,
    async run(change, body) {
      const { op_seq, good_qty, bad_qty, run_hours, man_count, meters = 0 } = body
      // A report of bad pieces alone is allowed: 0 good and 5 bad passes, 0 and 0 doesn't.
      if (good_qty + bad_qty <= 0) refuse('请填写数量')
      const job = await jobOf(change, body.wo_no)
      const { wo_no, steps } = job
      const all = segmentsOf(steps, job.reports)
      const segment =
        all.find(({ checkpoint_seq }) => checkpoint_seq === op_seq) ?? refuse('该工序不是报工点')
      const { seg_no, seg_name } = segment
      if (segment.done) refuse('该段已报工，不能重复报工')
      if (!segment.can_start) refuse('上一段尚未质检放行，不能报工')
      // For the first segment the index is -1, which yields undefined, and tooMany then measures
      // against the order's quantity. The question goes back before anything is written, so the
      // same report can be sent again with `confirmed`.
      const question = tooMany(body, job, all[all.indexOf(segment) - 1])
      if (question && !body.confirmed) return { question }

      const { kW, isWeb } = ratingOf(segment.steps)
      const goods = {
        source_no: wo_no,
        mat_name: `${job.product_name} · 段${seg_no} ${seg_name}`,
        qty: good_qty,
        unit: job.unit,
      }
      // Without a good piece there is nothing to inspect.
      const inspection = good_qty
        ? await raiseInspection(change, { ...goods, source_type: 'semi' })
        : undefined
      // Until the verdict, `line_qty` is the good quantity. Without a good piece the report has no
      // inspection, is rejected at once and passes on 0 pieces.
      const report: SegmentReport = {
        seg_no,
        good_qty,
        bad_qty,
        run_hours,
        man_count,
        meters: isWeb ? meters : 0,
        inspection: inspection?.id,
        qc_status: inspection ? '待检' : '不合格',
        line_qty: good_qty,
        by: change.session.user,
        at: timeText(),
      }
      const reports = [...job.reports, report]
      // The steps are stored along with the reports, as takeBackSegment needs the same ones to
      // arrive at the same energy.
      await SEGMENT_RUNS.put(change, { wo_no, steps, reports })
      const kwh = round(kW * run_hours)
      const record = { no: wo_no, finished: 0, hours: run_hours, kwh }
      const made = { qty: good_qty, bad: bad_qty, unit: job.unit }
      await bookWork(change, { at: seg_name, record, ...made })
      await audit(change, '段末报工', `${wo_no} 段${seg_no} ${seg_name} 合格 ${good_qty} 不良 ${bad_qty}`)

      // The job was read before this report, so the new reports must replace its own here.
      // Otherwise the segment would be priced without the work just booked.
      const { segs } = costOf({ ...job, reports }, await configOf(change))
      const { labor, energy } = segs.find((each) => each.seg_no === seg_no)!
      const seg_cost = change.session.seesPrices ? sum([labor, energy]) : undefined
      return { meters: report.meters, kwh, seg_cost }
    },
  },
}

export const takeBackSegment: Hears['segmentTakenBack'] = async (change, log) => {
  const run = (await SEGMENT_RUNS.get(change, log.wo)) ?? refuse('这条报工不存在，可能已撤回')
  const { steps, reports } = run
  // Reports are only ever appended, so the last one is the latest. The log was booked under the
  // segment's name, and a different name means that a later segment has reported since. With no
  // reports left, both lookups give undefined and the request is refused too.
  const report = reports.at(-1)
  const segment = segmentsOf(steps, reports).find(({ seg_no }) => seg_no === report?.seg_no)
  if (!report || segment?.seg_name !== log.step) return refuse('下一段已经报工，请先撤回下一段')
  const { good_qty, bad_qty, run_hours, inspection, qc_status } = report
  if (inspection && !INSPECTION_STATES[qc_status].waiting) refuse('该段已检验，请先撤回检验结果')
  // The inspection is found by work order and quantity, not by its id, so `good_qty` must still be
  // what it was raised with. That is why a verdict changes `line_qty` only.
  if (inspection) await dropInspection(change, { source_type: 'semi', source_no: log.wo, qty: good_qty })
  await SEGMENT_RUNS.put(change, { ...run, reports: reports.slice(0, -1) })

  // Energy is worked out as it was when reported: 30 kW for 1.5 hours gave 45 kWh, so -45 is
  // booked now. The day is that of the log, so that the reversal falls on the day of the work.
  const kwh = round(ratingOf(segment.steps).kW * run_hours)
  const record = { no: log.wo, finished: 0, hours: -run_hours, kwh: -kwh }
  const made = { qty: -good_qty, bad: -bad_qty, unit: log.unit, day: log.date }
  const undone = await bookWork(change, { at: log.step, record, ...made })
  // The two add up to nothing.
  for (const each of [log, undone.log]) await dropLog(change, each)
}

/** A web's sheet opens with the pieces of an hour, whatever the order needs. */
function tooMany({ good_qty }: NewSegmentReport, { qty, unit }: NamedJob, before?: Segment) {
  // Only good pieces count against the limit. If the segment before released 950, a report of 950
  // passes and one of 960 brings up the question.
  const most = before ? before.line_qty : qty
  if (good_qty <= most) return undefined
  const limit = `${before ? '上一段只放行了' : '工单只计划'} ${figureText(most)} ${unit}`
  return `${limit}，本段却报了 ${figureText(good_qty)} ${unit}。\n数量对吗？`
}

// The inspector's verdict releases the pieces that passed to the next segment.
export const releaseSegment: Hears['inspected'] = async (change, { id, source_no, result, ok_qty, qty }) => {
  const run = await SEGMENT_RUNS.get(change, source_no)
  const report = run?.reports.find(({ inspection }) => inspection === id)
  // Verdicts on other goods arrive here as well, and those that belong to no segment report are
  // left alone.
  if (!run || !report) return
  const isTakenBack = INSPECTION_STATES[result].waiting
  // A later segment has already measured its pieces against this verdict, so its report has to go
  // first.
  if (isTakenBack && run.reports.some(({ seg_no }) => seg_no > report.seg_no))
    refuse('下一段已经报工，不能撤回检验结果')
  // Of 1000 pieces inspected with 980 passed, 980 go on. Taking the verdict back restores 1000 and
  // the waiting state, in which the report itself can be taken back.
  Object.assign(report, { qc_status: result, line_qty: isTakenBack ? qty : ok_qty })
  await SEGMENT_RUNS.put(change, run)
}
