/**
 * The board of one operation, from the work orders, the log of all work and the reports that still wait. Rejected reports
 * count nowhere.
 */
import { round, sum } from '../../../api/money'
import { isOpen, percentDone } from '../../../api/production/orders/rules'
import { REPORT_STATES } from '../../../api/production/states'
import type { ProcessLog } from '../../../api/production/structure/process-logs'
import type { OperationBoardsApi } from '../../../api/production/structure/operation-boards'
import { asksForHours, stepOfOperation } from '../../../api/production/structure/routing-rules'
import { dayText } from '../../../api/times'
import { goodRate, together } from '../../../api/warehouse/units'
import { states } from '../../base/database'
import { type Endpoints, refuse } from '../../base/endpoints'
import type { Acting } from '../../base/lists'
import { countedIn, listedReport, type ReportColumns, reportedElsewhere } from '../floor/reports'
import { unfinishedWorkOrders, WORKORDERS } from '../orders/records'
import { PROCESS_LOGS } from './process-logs'
import { ROUTINGS } from './records'
import { countedTwice, unnamedIn } from './counted-twice'

/**
 * Answers one request with three views of an operation: what was made today, which unfinished work
 * orders have it open, and the latest reports. Booked work comes from the process log and
 * unconfirmed work from `prod_reports`, and each view joins the two in its own way. The operation
 * is matched by its name and not by a step's id, so steps of the same name in different routings
 * share one board.
 */
const MOST_RECENT = 20
/** How far back the log is looked through for reports at the operation. */
const LATELY = 300

export const operationBoards: Endpoints<OperationBoardsApi> = {
  'GET /prod/op/board': {
    right: { module: 'mes' },
    async run(reading, { op }) {
      // A missing or empty name is turned away before anything is read.
      const name = op || refuse('请指定工序')
      return {
        today: await madeToday(reading, name),
        orders: await openOrdersAt(reading, name),
        recent: await newestReportsAt(reading, name),
      }
    },
  },
}

const isAt = (name: string) => (log: ProcessLog) => log.step === name

/** What was reported there since that day and waits for its confirmation, for each work order. */
const unconfirmedAt = ({ sql, session }: Acting, name: string, since = '') =>
  sql<{ wo_no: string; reports: number; good: number; bad: number }>`
    select wo_no, count(*) as reports, sum(good_qty) as good, sum(bad_qty) as bad from prod_reports
    where company = ${session.company} and op_name = ${name} and wd >= ${since}
      and status in ${states(REPORT_STATES, 'waiting')} group by wo_no`

async function madeToday(reading: Acting, name: string) {
  const logs = (await PROCESS_LOGS.all(reading, { during: dayText() })).filter(isAt(name))
  const made = logs.map(({ qty, bad, unit }) => ({ reports: 1, good: qty, bad, unit }))
  // These rows are grouped by work order, so one entry may stand for several reports. That is why
  // `cnt` adds up `reports` instead of counting entries: two logs and one order with three waiting
  // reports make 5. The unit is the work order's, or empty if the order isn't found.
  for (const { wo_no, ...pieces } of await unconfirmedAt(reading, name, dayText()))
    made.push({ ...pieces, unit: (await WORKORDERS.get(reading, wo_no))?.unit ?? '' })
  // What is counted twice goes into the good total alone. The number of reports, the bad pieces
  // and the rate come from `made` as it is.
  const twice = countedTwice(logs.flatMap((log) => unnamedIn(log) ?? []))
  return {
    cnt: sum(made, ({ reports }) => reports),
    good: together([...made.map(({ good: qty, unit }) => ({ qty, unit })), ...twice]),
    bad: together(made.map(({ bad: qty, unit }) => ({ qty, unit }))),
    rate: made.length ? goodRate(made.map((each) => ({ ...each, all: each.good + each.bad }))) : undefined,
  }
}

/** The work orders that have such an operation open. */
async function openOrdersAt(reading: Acting, name: string) {
  const unconfirmed = new Map((await unconfirmedAt(reading, name)).map((pieces) => [pieces.wo_no, pieces]))
  const routings = await ROUTINGS.all(reading)
  return (await unfinishedWorkOrders(reading)).flatMap((order) => {
    const { no, prod, due, ops } = order
    // If an order has the operation twice, only the first one still open is shown, with the
    // order's waiting reports added to it.
    const op = ops.find((each) => each.name === name && isOpen(each))
    if (!op) return []
    const at = stepOfOperation(routings, order, op)
    const { unit, per } = countedIn(routings, order, op)
    // Whichever screen reported them, the operation knows the others.
    const { good = 0, bad = 0 } = unconfirmed.get(no) ?? {}
    // Orders count in pieces, the step perhaps in another unit. With `per` at 0.5, an order for
    // 1000 of which 300 are done and 100 wait shows 200 of 500. Planned, good and bad quantities
    // must all pass through here, or the progress would compare different units.
    const inUnit = (pieces: number) => round(pieces * per, 6)
    const [qty, rep_good] = [inUnit(order.qty), inUnit(op.done + good)]
    return {
      wo_no: no,
      product: prod,
      qty,
      unit,
      due,
      op_seq: op.seq,
      asksForHours: (at && asksForHours(at.step)) || undefined,
      progress: Math.min(percentDone({ done: rep_good, qty }), 100),
      rep_good,
      rep_bad: inUnit((op.bad ?? 0) + bad),
    }
  })
}

async function newestReportsAt(reading: Acting, name: string) {
  const { sql, session } = reading
  const filed = await sql<ReportColumns>`
    select * from prod_reports where company = ${session.company} and op_name = ${name}
    order by id desc limit ${MOST_RECENT}`
  const logs = await PROCESS_LOGS.all(reading, { newest: LATELY })
  // Logs that carry a `report` are left out, since they would stand in the list a second time
  // beside the filed reports.
  const elsewhere = logs.filter((log) => isAt(name)(log) && !log.report).toReversed()
  const all = [
    ...(await Promise.all(filed.map((row) => listedReport(reading, row, logs)))),
    ...elsewhere.map((log) => reportedElsewhere(session, log)),
  ]
  // Either source may fill the list alone, so it is cut only after both are sorted together by
  // day. The sort is stable: within one day, filed reports stay ahead of those from elsewhere.
  return all.toSorted((a, b) => b.wd.localeCompare(a.wd)).slice(0, MOST_RECENT)
}
