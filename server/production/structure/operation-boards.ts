/** The board of one operation, from the work orders and their production reports. Rejected reports count nowhere. */
import { exact } from '../../../api/money'
import { percentDone } from '../../../api/production/orders/rules'
import { OPERATION_STATES } from '../../../api/production/states'
import type { OperationBoardsApi } from '../../../api/production/structure/operation-boards'
import { dayText } from '../../../api/times'
import { piecesIn } from '../../../api/warehouse/units'
import { type Endpoints, refuse } from '../../base/endpoints'
import { type ReportColumns, reportOf } from '../floor/reports'
import { unfinishedWorkOrders, WORKORDERS } from '../orders/records'

interface Pieces {
  good: number
  bad: number
}

export const operationBoards: Endpoints<OperationBoardsApi> = {
  'GET /prod/op/board': {
    right: { module: 'mes' },
    async run(reading) {
      const { sql, session, query } = reading
      const word = query.op || refuse('请指定工序')
      const reported = await sql<Pieces & { wo_no: string; cnt: number }>`
        select wo_no, count(*) as cnt, sum(good_qty) as good, sum(bad_qty) as bad from prod_reports
        where company = ${session.company} and wd = ${dayText()} and op_name = ${word} and status <> '已驳回'
        group by wo_no`
      const today = { cnt: 0, good: 0, bad: 0 }
      for (const { wo_no, cnt, good, bad } of reported) {
        const each = piecesIn((await WORKORDERS.get(reading, wo_no))?.unit)
        today.cnt += cnt
        today.good = exact(today.good + good * each)
        today.bad = exact(today.bad + bad * each)
      }
      const waiting = await sql<Pieces & { wo_no: string }>`
        select wo_no, sum(good_qty) as good, sum(bad_qty) as bad from prod_reports
        where company = ${session.company} and op_name = ${word} and status = '待确认' group by wo_no`
      const recent = await sql<ReportColumns>`
        select * from prod_reports where company = ${session.company} and op_name = ${word} order by id desc limit 20`

      const unconfirmed = new Map(waiting.map((pieces) => [pieces.wo_no, pieces]))
      const open = await unfinishedWorkOrders(reading)
      const orders = open.flatMap(({ no, prod, qty, unit, due, ops }) => {
        const op = ops.find(({ name, st }) => name === word && OPERATION_STATES[st].open)
        if (!op) return []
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
          progress: Math.min(percentDone({ done: rep_good, qty }), 100),
          rep_good,
          rep_bad: exact((op.bad ?? 0) + bad),
        }
      })
      return { today, orders, recent: recent.map(reportOf) }
    },
  },
}
