/**
 * The board of one operation, from the work orders, the log of all work and the reports that still wait. Rejected reports
 * count nowhere.
 */
import { exact, sum } from '../../../api/money'
import { isOpen, percentDone } from '../../../api/production/orders/rules'
import { REPORT_STATES } from '../../../api/production/states'
import type { ProcessLog } from '../../../api/production/structure/process-logs'
import type { OperationBoardsApi } from '../../../api/production/structure/operation-boards'
import { asksForHours, stepOfOperation } from '../../../api/production/structure/routing-rules'
import { dayText } from '../../../api/times'
import { goodRate, together, type Tried } from '../../../api/warehouse/units'
import { states } from '../../base/database'
import { type Endpoints, refuse } from '../../base/endpoints'
import { listedReport, type ReportColumns, reportedElsewhere } from '../floor/reports'
import { unfinishedWorkOrders, WORKORDERS } from '../orders/records'
import { PROCESS_LOGS } from './process-logs'
import { ROUTINGS } from './records'
import { toldTwice, unnamedIn } from './told-twice'

const UNCONFIRMED = states(REPORT_STATES, 'waiting')
interface Pieces {
  good: number
  bad: number
}

const MOST_RECENT = 20
/** How far back the log is looked through for reports at the operation. */
const LATELY = 300

export const operationBoards: Endpoints<OperationBoardsApi> = {
  'GET /prod/op/board': {
    right: { module: 'mes' },
    async run(reading) {
      const { sql, session, query } = reading
      const word = query.op || refuse('请指定工序')
      const reported = await sql<Pieces & { wo_no: string; cnt: number }>`
        select wo_no, count(*) as cnt, sum(good_qty) as good, sum(bad_qty) as bad from prod_reports
        where company = ${session.company} and wd = ${dayText()} and op_name = ${word} and status in ${UNCONFIRMED}
        group by wo_no`
      const today: Tried[] = []
      const count = (reports: number, { good, bad }: Pieces, unit = '') =>
        today.push({ reports, good, all: good + bad, unit })
      for (const pieces of reported)
        count(pieces.cnt, pieces, (await WORKORDERS.get(reading, pieces.wo_no))?.unit)
      const isHere = ({ step }: ProcessLog) => step === word
      const done = (await PROCESS_LOGS.all(reading, { during: dayText() })).filter(isHere)
      for (const { qty: good, bad, unit } of done) count(1, { good, bad }, unit)
      const twice = toldTwice(done.flatMap((log) => unnamedIn(log) ?? []))
      const waiting = await sql<Pieces & { wo_no: string }>`
        select wo_no, sum(good_qty) as good, sum(bad_qty) as bad from prod_reports
        where company = ${session.company} and op_name = ${word} and status in ${UNCONFIRMED} group by wo_no`
      const recent = await sql<ReportColumns>`
        select * from prod_reports where company = ${session.company} and op_name = ${word}
        order by id desc limit ${MOST_RECENT}`
      // Those that were reported on other screens.
      const latest = await PROCESS_LOGS.all(reading, { newest: LATELY })
      const logged = latest.filter((log) => isHere(log) && !log.report)

      const unconfirmed = new Map(waiting.map((pieces) => [pieces.wo_no, pieces]))
      const open = await unfinishedWorkOrders(reading)
      const routings = await ROUTINGS.all(reading)
      const orders = open.flatMap((order) => {
        const { no, prod, qty, unit, due, ops } = order
        const op = ops.find((each) => each.name === word && isOpen(each))
        if (!op) return []
        const at = stepOfOperation(routings, order, op)
        // Whichever screen reported them, the operation knows the others.
        const { good = 0, bad = 0 } = unconfirmed.get(no) ?? {}
        const rep_good = exact(op.done + good)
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
          rep_bad: exact((op.bad ?? 0) + bad),
        }
      })
      const filed = await Promise.all(recent.map((row) => listedReport(reading, row, latest)))
      const all = [...filed, ...logged.toReversed().map((log) => reportedElsewhere(session, log))]
      return {
        today: {
          cnt: sum(today, ({ reports }) => reports),
          good: together([...today.map(({ good: qty, unit }) => ({ qty, unit })), ...twice]),
          bad: together(today.map(({ good, all, unit }) => ({ qty: all - good, unit }))),
          rate: today.length ? goodRate(today) : undefined,
        },
        orders,
        recent: all.toSorted((a, b) => b.wd.localeCompare(a.wd)).slice(0, MOST_RECENT),
      }
    },
  },
}
