/** The board of one operation, from the work orders and their production reports. Rejected reports count nowhere. */
import { exact } from '../../../api/money'
import { percentDone } from '../../../api/production/orders/rules'
import { OPERATION_STATES } from '../../../api/production/states'
import type { OperationBoardsApi } from '../../../api/production/structure/operation-boards'
import { dayText } from '../../../api/times'
import { type Endpoints, refuse } from '../../base/endpoints'
import { type ReportColumns, reportOf } from '../floor/reports'
import { unfinishedWorkOrders } from '../orders/records'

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
      const [today] = await sql<Pieces & { cnt: number }>`
        select count(*) as cnt, coalesce(sum(good_qty), 0) as good, coalesce(sum(bad_qty), 0) as bad from prod_reports
        where company = ${session.company} and wd = ${dayText()} and op_name = ${word} and status <> '已驳回'`
      const waiting = await sql<Pieces & { wo_no: string }>`
        select wo_no, sum(good_qty) as good, sum(bad_qty) as bad from prod_reports
        where company = ${session.company} and op_name = ${word} and status = '待确认' group by wo_no`
      const recent = await sql<ReportColumns>`
        select * from prod_reports where company = ${session.company} and op_name = ${word} order by id desc limit 20`

      const unconfirmed = new Map(waiting.map((pieces) => [pieces.wo_no, pieces]))
      const orders = (await unfinishedWorkOrders(reading)).flatMap(({ no, prod, qty, due, ops, demo }) => {
        const op = ops.find(({ name, st }) => name === word && OPERATION_STATES[st].open)
        if (!op) return []
        // Whichever screen reported them, the operation knows the others.
        const { good = 0, bad = 0 } = unconfirmed.get(no) ?? {}
        const rep_good = exact(op.done + good)
        return {
          wo_no: no,
          product: prod,
          qty,
          due,
          op_seq: op.seq,
          progress: Math.min(percentDone({ done: rep_good, qty }), 100),
          rep_good,
          rep_bad: exact((op.bad ?? 0) + bad),
          demo: demo && ['product'],
        }
      })
      return { today: today!, orders, recent: recent.map(reportOf) }
    },
  },
}
