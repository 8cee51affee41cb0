/** The board of one operation, from the work orders and their production reports. Rejected reports count nowhere. */
import { round } from '../../../api/money'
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
      const sums = await sql<Pieces & { wo_no: string }>`
        select wo_no, sum(good_qty) as good, sum(bad_qty) as bad from prod_reports
        where company = ${session.company} and op_name = ${word} and status <> '已驳回' group by wo_no`
      const recent = await sql<ReportColumns>`
        select * from prod_reports where company = ${session.company} and op_name = ${word} order by id desc limit 20`

      const reported = new Map(sums.map((pieces) => [pieces.wo_no, pieces]))
      const orders = (await unfinishedWorkOrders(reading)).flatMap(({ no, prod, qty, due, ops, demo }) => {
        const op = ops.find(({ name, st }) => name === word && OPERATION_STATES[st].open)
        if (!op) return []
        const { good = 0, bad = 0 } = reported.get(no) ?? {}
        return {
          wo_no: no,
          product: prod,
          qty,
          due,
          op_seq: op.seq,
          progress: Math.min(round((good / qty) * 100, 0), 100),
          rep_good: round(good, 6),
          rep_bad: round(bad, 6),
          demo: demo && ['product'],
        }
      })
      return { today: today!, orders, recent: recent.map(reportOf) }
    },
  },
}
