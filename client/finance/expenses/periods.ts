/** The hub's views of the budget year and of one month. */
import { BUDGETING } from '../../../api/finance/expenses/duties'
import { nothing } from 'lit-html'
import type { Budget, BudgetBook, Carry, Usage } from '../../../api/finance/expenses/budgets'
import {
  carryIn,
  monthAvail,
  monthItems,
  rateOf,
  totalOf,
  yearBudget,
  yearMonths,
} from '../../../api/finance/expenses/rules'
import { round, yuan } from '../../../api/money'
import { dayText } from '../../../api/times'
import {
  html,
  button,
  link,
  callout,
  card,
  facts,
  spread,
  type View,
  panel,
  twoLines,
  note,
} from '../../kit/page'
import { kpi, kpis, progress, tag, toned, row, rows } from '../../kit/records'
import { may } from '../../shell/session/user'
import { show } from '../../shell/routing/routing'
import { carryDialog, undoCarry } from './budget-forms'
import { monthChart, placeName, restOf, usageRow } from './budget-lines'
import { openQuickClaim } from './quick-claim'

/** Month 0 is the December before, and 13 the January after. */
type OpenMonth = (month: number) => unknown

/** A department's budget, which opens its detail. */
export function budgetRow(budget: Budget, figures: View[], pastYear?: number) {
  return usageRow(placeName(budget), budget, figures, {
    buttons: button('＋ 报销', () => openQuickClaim(budget.item, budget.dept), 'small'),
    // `pastYear` is set only by a view of a closed year and goes on to the detail. Left undefined,
    // the detail is opened without a year.
    open: () => show('vBudgetDetail', budget.dept, budget.item, pastYear),
  })
}

/**
 * Totals and months are worked out from the book here, and moving to another month or year is left
 * to the two callbacks. The month bars, the quarters and the overview therefore rest on the same
 * loaded book.
 */
export function yearView(book: BudgetBook, openMonth: OpenMonth, openYear: (year: number) => unknown) {
  const year = yearBudget(book)
  const months = yearMonths(book)
  // The year turns red above 90%, earlier than a quarter, whose spending turns red only above
  // 100%.
  const colour = rateOf(year) > 90 ? 'red' : 'blue'
  // Only the demonstration's budgets stand for one month in this view. A real company's are the year's already.
  const figures = ({ budget, used }: Budget) => [
    `${yuan(used)} / ${yuan(budget)}`,
    book.isDemo ? `年度化 ${yuan(budget * 12)}` : `月均 ${yuan(round(budget / 12, 0))}`,
  ]
  // The switch appears only for a real company whose first year lies behind it. With a first year
  // of 2025 and 2027 now, 2026 can step both ways, 2025 only forward and 2027 only back. Further
  // down, the quarters cut the twelve months by position: quarter 2 takes `slice(3, 6)`, which is
  // April to June.
  return [
    !book.isDemo &&
      book.firstYear !== thisYear() &&
      periodSwitch(
        ['上一年', book.year > book.firstYear && (() => openYear(book.year - 1))],
        [`${book.year} 年`, '年度费用预算'],
        ['下一年', book.year < thisYear() && (() => openYear(book.year + 1))],
      ),
    card(`${book.year} 年度预算总览`, [
      facts(
        ['年度预算', yuan(year.budget)],
        ['已执行', toned(`${yuan(year.used)}（${rateOf(year)}%）`, colour)],
      ),
      progress(rateOf(year), 100, colour),
      note(spread(`剩余 ${yuan(year.budget - year.used)}`, `月均 ${yuan(round(year.budget / 12, 0))}`)),
    ]),
    card(
      '月度预算执行（柱高=执行率）',
      monthChart(months, ['%', '月'], isOver(book) ? undefined : book.month, openMonth),
    ),
    card(
      '季度汇总',
      rows([1, 2, 3, 4], (q) => quarterRow(q, totalOf(months.slice(3 * q - 3, 3 * q)))),
    ),
    card(
      '部门年度预算',
      rows(
        book.budgets,
        (each) => budgetRow(each, figures(each), isOver(book) ? book.year : undefined),
        '还没有预算',
      ),
    ),
  ]
}

/**
 * Worked out at each call, so a page left open over New Year follows the date at its next drawing.
 */
const thisYear = () => Number(dayText().slice(0, 4))
/**
 * The demonstration's year is never over, whatever its number, so it is not treated as a past
 * year.
 */
const isOver = ({ year, isDemo }: BudgetBook) => !isDemo && year < thisYear()

/**
 * `false` in place of the function means there is nowhere to go that way.
 */
type Step = [label: string, open: false | (() => unknown)]

/**
 * Shared by the year and month views. A step that is `false` still draws its button, disabled and
 * without a click handler, so the period keeps its place in the middle.
 */
function periodSwitch([before, back]: Step, [period, sub]: [string, string], [after, on]: Step) {
  const step = (sign: string, label: string, open: Step[1]) =>
    html`<button class="icon" aria-label=${label} ?disabled=${!open} @click=${open || nothing}>
      ${sign}
    </button>`
  return panel(spread(step('‹', before, back), twoLines(html`<b>${period}</b>`, sub), step('›', after, on)))
}

/**
 * The months come from the quarter's number: for 3, `3 * q - 2` is 7 and `3 * q` is 9. At exactly
 * 100% the spending is not yet red.
 */
function quarterRow(q: number, usage: Usage) {
  const rate = rateOf(usage)
  return row({
    title: `Q${q}（${3 * q - 2}-${3 * q}月）`,
    text: html`预算 ${yuan(usage.budget)} ｜ 已用 ${toned(yuan(usage.used), rate > 100 && 'red')} ｜ ${rate}%`,
  })
}

/**
 * Each row and the totals come from the same `monthItems`, so the cards at the top add up to the
 * list below them.
 */
export function monthView(book: BudgetBook, month: number, openMonth: OpenMonth) {
  const items = monthItems(book, month)
  const total = totalOf(items)
  // Rounded once, so that the amount shown and the test for overspending use the same figure.
  const rest = round(total.budget - total.used)
  // The button to carry a balance forward needs a balance other than 0 and the `BUDGETING` duty.
  // Once the year is over it is offered for December alone.
  const itemRow = ({ item, ...usage }: Usage & { item: string }) => {
    const [carried, balance] = [carryIn(book, item, month), monthAvail(book, item, month)]
    return usageRow(
      item,
      usage,
      [`已用 ${yuan(usage.used)}`, `${restOf(usage, '结余')}　预算 ${yuan(usage.budget)}`],
      {
        mark: !!carried && tag(`含结转 ${yuan(carried)}`, 'green'),
        buttons: [
          button('＋ 报销', () => openQuickClaim(item), 'small'),
          !!(balance && (!isOver(book) || month === 12)) &&
            may(BUDGETING) &&
            button(`↗ 结转结余 ${yuan(balance)}`, () => carryDialog(book, item, month, balance), 'small'),
        ],
      },
    )
  }
  // Stepping past the ends relies on months 0 and 13 of `OpenMonth`. January goes back only if the
  // book has an earlier year, and December goes on only if the year is over. The comparison reads
  // `yearMonths` by position: for May, `month - 2` is 3, which is April. January has no such entry
  // and uses `lastDecember`.
  return [
    periodSwitch(
      ['上个月', (month > 1 || book.year > book.firstYear) && (() => openMonth(month - 1))],
      [`${book.year} 年 ${month} 月`, '月度费用预算'],
      ['下个月', (month < 12 || isOver(book)) && (() => openMonth(month + 1))],
    ),
    kpis(
      kpi('月度预算', yuan(total.budget), '', `${items.length} 个科目`),
      kpi('已用', yuan(total.used), '', `执行 ${rateOf(total)}%`),
      kpi('剩余', yuan(rest), '', rest < 0 ? '已超支' : '可用额度', rest < 0 ? 'dn' : 'ok'),
      monthOnMonth(total.used, month > 1 ? yearMonths(book)[month - 2]!.used : book.lastDecember),
    ),
    card('科目预算明细', rows(items, itemRow, '还没有费用科目')),
    book.carries.length > 0 &&
      card(
        '结转记录',
        rows(book.carries.slice(0, 8), (carry) => carryRow(carry)),
      ),
    callout(
      '💡 月度预算按年度预算分解（年/12），执行率超 100% 自动标红；\n当月有结余可「结转」到后续月份，年度总额不变；\n点击年度柱状图的月份可快速跳转到该月。',
    ),
  ]
}

/**
 * Only a missing month gives the dash; a month with 0 spent is still compared. Spending 80 after
 * 100 makes `more` -20, shown as 20 under 减少, so the amount carries no minus sign.
 */
function monthOnMonth(used: number, before?: number) {
  if (before === undefined) return kpi('环比上月', '—', '', '无数据')
  const more = round(used - before)
  return more > 0
    ? kpi('环比上月', `+${yuan(more)}`, '', '增加', 'dn')
    : kpi('环比上月', yuan(-more), '', '减少', 'ok')
}

/**
 * The target year is named only if the carry has one. The time is cut to its first 16 characters,
 * and the button hands the whole carry to `undoCarry`.
 */
function carryRow(carry: Carry) {
  const { id, item, fromM, toM, toYear, amt, by, at, memo } = carry
  return row({
    title: `${item}：${fromM} 月 → ${toYear ? `${toYear} 年 ` : ''}${toM} 月`,
    mark: toned(yuan(amt), 'green'),
    text: [id, by, at.slice(0, 16), memo].join(' ｜ '),
    end: may(BUDGETING) && link('撤回', () => undoCarry(carry)),
  })
}
