/** All reimbursement documents, summed by department, kind and order, with the report that lists them. */
import { CLAIM_LIMITS } from '../../../api/approval/claims'
import type { GroupSum, Reimbursement } from '../../../api/finance/expenses/reimbursements'
import { EXPENSE_HEADINGS, EXPENSE_REPORT, expenseCells } from '../../../api/finance/expenses/report'
import { rateOf } from '../../../api/finance/expenses/rules'
import { inLargeUnit, yuan } from '../../../api/money'
import { payrollMonth } from '../../hr/pay/month'
import { actions, button, card, empty, facts, toast } from '../../kit/page'
import { todayShort } from '../../kit/dates'
import { say } from '../../kit/dialogs'
import { barRow, kpi, kpis } from '../../kit/records'
import { ROWS, stretches } from '../../kit/long-list'
import { ready } from '../../shell/requests/service'
import { csvDownload, printReport } from '../../shell/session/reports'
import { apiGet } from '../../shell/requests/rest'
import { backTo, drawPage, here } from '../../shell/routing/routing'

/**
 * Draws the expense summary from figures that the back end has already added up, so showing the
 * page needs no single claim. The three groupings run through the same bar helper and are given
 * the same grand total. Both buttons fetch the claims when tapped, and the CSV and the printout
 * are built from the same rows, headings first.
 */
export async function vExpenseStat() {
  const [summary] = await ready([], apiGet('/expense/summary'))
  // What is neither passed nor rejected counts as pending: 10 claims with 6 passed and 1 rejected
  // show 3.
  const { count: all, passed, rejected, amt: total } = summary
  drawPage(
    {
      back: backTo('返回报表中心', 'vReports'),
      title: '🧾 报销台账汇总',
      sub: `${payrollMonth()} · ${all} 张单据`,
    },
    kpis(
      kpi('报销总额', ...inLargeUnit(total), `${all} 张单据`),
      kpi('已通过', passed, '张', `占比 ${rateOf({ budget: all, used: passed })}%`),
      kpi('审批中', all - passed - rejected, '张', '待处理', 'wn'),
      kpi('已驳回', rejected, '张', '需补充材料'),
    ),
    bars('按部门', summary.byDept, total),
    bars('按报销类型', summary.byKind, total),
    bars('按订单 / 项目归属', summary.byOrder, total),
    card(
      '限额规则',
      facts(
        ...Object.entries(CLAIM_LIMITS).map(([kind, limit]) => [kind, `≤ ${yuan(limit)} 免附凭证`] as const),
      ),
    ),
    actions(
      button('📥 导出明细', () => withClaims(exportReport)),
      button('🖨 打印台账', () => withClaims((claims) => printReport(EXPENSE_REPORT, expenseReport(claims)))),
    ),
  )
}

function bars(title: string, sums: GroupSum[], total: number) {
  // The scale is half the grand total, or the largest group where that is more. A total of 1000
  // gives 500 for groups of 400, 300 and 300, but 700 for groups of 700 and 300. The floor of 1
  // keeps it above zero when nothing has been claimed.
  const scale = sums.reduce((most, [, amt]) => Math.max(most, amt), Math.max(1, total / 2))
  const bar = ([name, amt]: GroupSum) => barRow(name, amt, scale)
  return card(title, sums.length ? stretches(ROWS, sums, bar) : empty('暂无数据'))
}

/** The single claims are loaded only for who exports or prints them. */
async function withClaims(use: (claims: Reimbursement[]) => unknown) {
  const reply = await here(apiGet('/expense/reimbursements'))
  // After a failed load `use` isn't called, so no empty file or printout comes of it.
  return reply.ok ? use(reply.data) : toast(reply.msg || '加载失败', false)
}

const expenseReport = (claims: Reimbursement[]) => [EXPENSE_HEADINGS, ...claims.map(expenseCells)]

function exportReport(claims: Reimbursement[]) {
  const name = `${EXPENSE_REPORT}-${todayShort()}.csv`
  csvDownload(name, expenseReport(claims))
  return say(`已导出：${name}`)
}
