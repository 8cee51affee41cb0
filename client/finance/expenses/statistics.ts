/** All reimbursement documents, summed by department, kind and order, with the report that lists them. */
import { REIMB_LIM } from '../../../api/approval/claims'
import type { Reimbursement } from '../../../api/finance/expenses/reimbursements'
import { EXPENSE_HEADINGS, EXPENSE_REPORT, expenseCells } from '../../../api/finance/expenses/report'
import { rateOf } from '../../../api/finance/expenses/rules'
import { sum } from '../../../api/money'
import { wan, yuan } from '../../../api/purchasing/amounts'
import { payrollMonth } from '../../hr/pay/month'
import { actions, button } from '../../kit/buttons'
import { todayShort } from '../../kit/dates'
import { say } from '../../kit/dialogs'
import { barRow, kpi, kpis } from '../../kit/figures'
import { groupBy } from '../../kit/groups'
import { card, empty, facts, page } from '../../kit/page'
import { ready } from '../../shell/ready'
import { csvDownload, printReport } from '../../shell/reports'
import { apiGet } from '../../shell/rest'
import { backTo, c } from '../../shell/routing'

export async function vExpenseStat() {
  const [claims] = await ready([], apiGet('/expense/reimbursements'))
  const total = sum(claims, ({ amt }) => amt)
  const count = (st: string) => claims.filter((claim) => claim.st === st).length
  const [all, passed, rejected] = [claims.length, count('已通过'), count('已驳回')]
  const sums = (groupOf: (claim: Reimbursement) => string) =>
    [...groupBy(claims, groupOf)].map(([name, group]): Sum => [name, sum(group, ({ amt }) => amt)])
  c(
    page(
      {
        back: backTo('返回报表中心', 'vReports'),
        title: '🧾 报销台账汇总',
        sub: `${payrollMonth()} · ${all} 张单据`,
      },
      kpis(
        kpi('报销总额', wan(total, 2), '万元', `${all} 张单据`),
        kpi('已通过', passed, '张', `占比 ${rateOf({ budget: all, used: passed })}%`),
        kpi('审批中', all - passed - rejected, '张', '待处理', 'wn'),
        kpi('已驳回', rejected, '张', '需补充材料'),
      ),
      bars(
        '按部门',
        sums(({ dept }) => dept),
        total,
      ),
      bars(
        '按报销类型',
        sums(({ kind }) => kind || '未分类'),
        total,
      ),
      bars(
        '按订单 / 项目归属',
        sums(orderOf).sort((a, b) => b[1] - a[1]),
        total,
      ),
      card(
        '限额规则',
        facts(
          ...Object.entries(REIMB_LIM).map(([kind, limit]) => [kind, `≤ ${yuan(limit)} 免总经理`] as const),
        ),
      ),
      actions(
        button('📥 导出明细', () => exportReport(claims)),
        button('🖨 打印台账', () => printReport(EXPENSE_REPORT, expenseReport(claims))),
      ),
    ),
  )
}

type Sum = [name: string, amt: number]

const orderOf = ({ order }: Reimbursement) =>
  !order || order.startsWith('（') ? '公共费用' : order.split(' · ')[0]!

function bars(title: string, sums: Sum[], total: number) {
  const scale = Math.max(1, total / 2, ...sums.map(([, amt]) => amt))
  return card(title, sums.length ? sums.map(([name, amt]) => barRow(name, amt, scale)) : empty('暂无数据'))
}

const expenseReport = (claims: Reimbursement[]) => [EXPENSE_HEADINGS, ...claims.map(expenseCells)]

function exportReport(claims: Reimbursement[]) {
  const name = `${EXPENSE_REPORT}-${todayShort()}.csv`
  csvDownload(name, expenseReport(claims))
  return say(`已导出：${name}`)
}
