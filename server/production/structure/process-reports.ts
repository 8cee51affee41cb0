/** Reporting a routing's step, and what all reports add up to. */
import { groupBy } from '../../../api/groups'
import { yuan, round, sum, toYuan } from '../../../api/money'
import { PLANNING } from '../../../api/production/duties'
import {
  type Consumed,
  type ProcessLogsApi,
  Correction,
  type ProcessSummary,
  StepReport,
} from '../../../api/production/structure/process-logs'
import { batchAt } from '../../../api/production/structure/routing-rules'
import type { Routing, RoutingStep } from '../../../api/production/structure/routings'
import { dayText } from '../../../api/times'
import { added } from '../../../api/warehouse/units'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import type { Acting } from '../../base/lists'
import { reporterMeant } from '../floor/workers'
import { NOBODY } from '../orders/at-step'
import { bookWork, pastDay } from '../work-done/book-work'
import { FINISHED } from '../work-done/daily-output'
import { reportedSince } from '../work-done/reported-since'
import { takeBackWork } from '../work-done/taking-back'
import { countedTwice, unnamedIn } from './counted-twice'
import { PROCESS_LOGS, seesWagesOf } from './process-logs'
import { ROUTINGS } from './records'

/**
 * Books work reported at a routing's step, takes a mistaken report back and sums up what was
 * reported. A report is resolved to its routing, step and worker, the step's inputs are scaled to
 * the quantity, and `bookWork` does the booking, whose result feeds the audit entries. The summary
 * draws on the sums kept in `process_totals` and turns to the log only for today's reports and for
 * work counted twice.
 */
export const processReports: Endpoints<ProcessLogsApi> = {
  // It pays whoever is named, so it is a supervisor's. Workers report from the step at which they are on duty.
  'POST /proc/report': {
    right: PLANNING,
    body: StepReport,
    stands(change, { rt, step: stepId, by }) {
      return reportedSince(change, { rt, stepId }, by)
    },
    async run(change, body) {
      const { rt, qty, hours, wo, day } = body
      const routing = (await ROUTINGS.get(change, rt)) ?? refuse('工艺不存在')
      const step = routing.steps.find(({ id }) => id === body.step) ?? refuse('工序不存在')
      if (!qty) refuse('请填写完成数量')
      const by = await reporterMeant(change, body.by)
      const inputs = consumablesOf(routing, step, qty)
      // Today's date is treated like no date at all. Only another day goes through `pastDay`.
      const work = { wo, by, qty, hours, inputs, day: day && day !== dayText() ? pastDay(day) : undefined }
      const { log, consumed } = await bookWork(change, { at: { routing, step }, ...work })
      if (consumed.length) await audit(change, '耗材消耗', consumed.map(consumedLabel).join('、'))
      await audit(change, '工序报工', `${step.name} ${qty}${log.unit} 工资 ${yuan(log.wage)}`)
      return { log, consumed }
    },
  },

  'POST /proc/undo': {
    right: { module: 'mes', edit: true },
    body: Correction,
    run: (change) => takeBackWork(change, change.body),
  },

  'GET /proc/summary': { right: { module: 'mes' }, run: summary },
}

/**
 * Input quantities are given for one batch, so they are scaled: 2 for a batch of 100 become 5 when
 * 250 are reported. Semi-finished goods are left out, and so is whatever rounds to nothing.
 */
function consumablesOf(routing: Routing, step: RoutingStep, qty: number) {
  const batch = batchAt({ routing, step })
  return step.ins
    .filter(({ kind }) => kind !== '半成品')
    .map((input) => ({ ...input, qty: round((input.qty * qty) / batch, 6) }))
    .filter((input) => input.qty > 0)
}

/**
 * The remark in brackets appears only where less was taken from the line-side store than was used,
 * as with 5 used and 3 taken.
 */
function consumedLabel({ name, unit, used, taken }: Consumed) {
  return `${name} ${used}${unit}${taken < used ? `（线边仓实扣 ${taken}${unit}）` : ''}`
}

/**
 * One row per person, step and unit, so a step worked on by three people has at least three rows.
 * `cents` are added up as they are and turned into yuan once, after the sum.
 */
interface Total {
  rt: string
  step_id: number
  person: string
  seq: number
  step: string
  name: string
  reports: number
  qty: number
  cents: number
  unit: string
}

/**
 * The board of an operation uses the same `unnamedIn` for its figures of today, so a change to it
 * moves both.
 */
const unnamedWork = PROCESS_LOGS.derived(unnamedIn)

async function summary(reading: Acting): Promise<ProcessSummary> {
  const everybodys = await reading.sql<Total>`
    select rt, step_id, person, seq, step, name, reports, qty, cents, unit from process_totals
    where company = ${reading.session.company} order by newest desc`
  // All sums below start from these rows, so nobody's work shows up in a total for a caller who
  // may not see it. The order, newest first, is kept and relied upon further down.
  const totals = everybodys.filter(({ person }) => seesWagesOf(reading.session, person))
  const today = await PROCESS_LOGS.shown(reading, { during: dayText() })
  const reported = (rows: Total[]) => ({
    reports: sum(rows, ({ reports }) => reports),
    wage: toYuan(sum(rows, ({ cents }) => cents)),
  })
  // A step that was moved or renamed is told as its newest report has it.
  const keyOf = ({ rt, step_id, step }: Pick<Total, 'rt' | 'step_id' | 'step'>) =>
    step_id ? `${rt} ${step_id}` : step
  // Of several rows with one key, a map keeps the last, hence the reversal. If a step's rows are
  // numbered 40 and 25 in `newest`, 25 is set first and 40 then replaces it. Each row has set its
  // own key, so the lookup in `latest` can't miss.
  const newest = new Map(totals.toReversed().map((row) => [keyOf(row), row]))
  const latest = (row: Total) => newest.get(keyOf(row))!
  // What comes into a store has been worked on before.
  const atSteps = totals.filter(({ step }) => step !== FINISHED)
  // Steps of different routings fall together here if they share both number and name.
  const named = groupBy(atSteps, (row) => `${latest(row).seq}.${latest(row).step}`)
  // Whoever sees only their own reports sees them once.
  const twice = groupBy(seesWagesOf(reading.session) ? countedTwice(await unnamedWork(reading)) : [], keyOf)
  // The totals and the people include what came into a store, the steps don't, so the steps' wages
  // may add up to less than the whole.
  return {
    all: reported(totals),
    today: { reports: today.length, wage: sum(today, ({ wage }) => wage) },
    steps: [...named.values()].map((rows) => {
      const { seq, step } = latest(rows[0]!)
      // Several people's rows share a key. Each key is taken once, or the same correction would be
      // applied for every one of them.
      const tooMuch = [...new Set(rows.map(keyOf))].flatMap((key) => twice.get(key) ?? [])
      const done = added([...rows, ...tooMuch])
      return { seq, step, done, wage: reported(rows).wage }
    }),
    // Whoever reports a whole work order doesn't say who made it.
    people: [...groupBy(totals, ({ person }) => person).values()]
      .map((rows) => ({ by: rows[0]!.name, ...reported(rows) }))
      .filter(({ by, wage }) => by !== NOBODY || wage),
  }
}
