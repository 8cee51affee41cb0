/** Each customer's orders against what it has paid, up to this quarter. */
import { csvText } from '../../../../api/csv'
import { inLargeUnit, roundedYuan, sum } from '../../../../api/money'
import type { Turnover } from '../../../../api/sales/orders/desk'
import { reconciled } from '../../../../api/sales/orders/rules'
import { actionBar, button, callout, card, empty } from '../../../kit/page'
import { kpi, kpis, tag, tinted, row, rows } from '../../../kit/records'
import { copyText } from '../../../kit/links'
import { table } from '../../../kit/table'
import { logAudit } from '../../../shell/session/audit'
import { may } from '../../../shell/session/user'
import { ready } from '../../../shell/requests/service'
import { apiGet } from '../../../shell/requests/rest'
import { drawPage, to, backTo } from '../../../shell/routing/routing'
import { firstWord } from '../tables'

/**
 * A customer's turnover together with what reconciled derives from it. In the spread the derived
 * fields come last, so they win where a name occurs in both.
 */
type Line = Turnover & ReturnType<typeof reconciled>

/**
 * The label is passed over when it is null or undefined; a blank one would be shown as it is.
 */
const nameOf = ({ name, label }: Turnover) => label ?? firstWord(name)

/**
 * The keys must match the states from reconciled character by character, including the sign after
 * the overdue one, since the table looks its colours up by them.
 */
const COLOURS = { 已结清: 'green', 正常: 'green', '逾期 ⚠': 'red' } as const
/**
 * getMonth counts from 0, so August is 7, 7 / 3 rounds down to 2, and the result is Q3. It follows
 * the clock of the user's device at each call.
 */
const quarter = () => `Q${Math.floor(new Date().getMonth() / 3) + 1}`

/**
 * Each customer is reconciled on its own, and the totals, the reminders and the export all draw on
 * these same lines, so they agree with the table.
 */
export async function vRecon() {
  const [turnovers] = await ready([], apiGet('/sales/turnovers'))
  const lines = turnovers.map((each): Line => ({
    ...each,
    ...reconciled(each.ordered, each.back, each.owed),
  }))
  // Adds up one field over all lines, so the figures at the top and the bottom row of the table
  // can't differ.
  const total = (field: 'ordered' | 'back' | 'balance') => sum(lines, (line) => line[field])
  // Without any bill, as in the demonstration, the sum is estimated as each line is.
  const billed = lines.some(({ owed }) => owed) ? { due: total('balance'), lateDays: 0 } : undefined
  // The sums go through the same rule as a single customer, which gives the overall rate. It isn't
  // the average of the customers' rates, so large customers weigh more. Its state isn't shown, so
  // 0 days late does no harm here.
  const all = reconciled(total('ordered'), total('back'), billed)
  // Compares with the exact text of the state, so a change of wording in reconciled must be made
  // here and in COLOURS too.
  const late = lines.filter(({ st }) => st === '逾期 ⚠')
  // The count of customers who owe takes in those with any balance other than 0, overdue or not.
  // Without orders the rate is left out, as it would have nothing to refer to.
  drawPage(
    {
      back: backTo('返回成品销售', 'vSales'),
      title: `📑 季度对账单（${quarter()} · ${new Date().getFullYear()}）`,
      sub: '订单 · 回款 · 应收 · 逾期',
    },
    kpis(
      kpi('订单总额', ...inLargeUnit(total('ordered')), `截至 ${quarter()} 累计`),
      kpi('已回款', ...inLargeUnit(total('back')), all.ordered ? `${all.rate}% 回款率` : ''),
      kpi('应收余额', ...inLargeUnit(total('balance')), '待回收'),
      kpi(
        '有应收客户',
        lines.filter(({ balance }) => balance).length,
        '家',
        `其中逾期 ${late.length} 家`,
        'wn',
      ),
    ),
    card(
      '客户对账明细',
      table(
        lines,
        [
          ['客户', nameOf],
          ['账期', ({ term }) => term || '—'],
          ['订单额', ({ ordered }) => roundedYuan(ordered), 'n'],
          ['已回款', ({ back }) => tinted(roundedYuan(back), 'green'), 'n'],
          ['应收余额', ({ balance }) => tinted(roundedYuan(balance), balance ? 'red' : 'green'), 'sum'],
          ['回款率', rateOf, 'n'],
          ['状态', ({ st }) => tag(st, COLOURS[st])],
        ],
        {
          total: [
            '合计',
            '',
            roundedYuan(total('ordered')),
            roundedYuan(total('back')),
            roundedYuan(total('balance')),
            rateOf(all),
            '',
          ],
          none: empty('暂无客户', button('客户档案', to('openCustomers'), 'small main')),
        },
      ),
    ),
    card(
      '逾期应收提醒',
      late.length ? rows(late, reminder) : callout('✅ 所有客户回款正常，无逾期应收', 'green'),
    ),
    lines.length > 0 &&
      actionBar(
        button('⬇ 导出对账单', () => exportReconciliation(lines)),
        may('erp.edit') && button('💵 登记回款', to('vPayNew'), 'main'),
      ),
  )
}

/**
 * A customer may be overdue with older bills and no orders, and then the sentence about the rate
 * is dropped.
 */
function reminder(line: Line) {
  const paid = line.ordered ? `回款仅 ${line.rate}%，` : ''
  return row({
    title: `${nameOf(line)} · 应收 ${roundedYuan(line.balance)}`,
    text: tinted(`${paid}建议催收（已逾期约 ${line.days} 天）`, 'red'),
  })
}

/** The share of its orders that a customer has paid; none for one that only owes older bills. */
const rateOf = ({ ordered, rate }: Pick<Line, 'ordered' | 'rate'>) => (ordered ? `${rate}%` : '—')

/**
 * Works on the lines that the page was drawn with, so the export matches what the user sees even
 * if the books have changed since.
 */
async function exportReconciliation(lines: Line[]) {
  // Each row must keep the order of the six headings. The amounts go out as plain numbers, without
  // the formatting of the page.
  const cells = [
    [`${quarter()} ${new Date().getFullYear()} 季度对账单`],
    ['客户', '账期', '订单额', '已回款', '应收余额', '回款率'],
    ...lines.map((line) => [nameOf(line), line.term, line.ordered, line.back, line.balance, rateOf(line)]),
  ]
  // Logged before the copy is made, so an attempt is recorded even when copying fails.
  logAudit('导出季度对账单', quarter())
  // The rows end in a bare line feed, and one more closes the text. It goes to the clipboard, not
  // into a file.
  const text = `${csvText(cells, { quotes: 'needed', lineEnd: '\n' })}\n`
  await copyText(text, `对账单已复制，含 ${lines.length} 家客户对账数据`)
}
