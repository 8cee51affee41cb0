/** One department's budget for one item: its months, its claims and its changes. */
import { BUDGETING, BUDGET_KEEPING } from '../../../api/finance/expenses/duties'
import { editOf } from '../../../api/edits'
import type { Budget, BudgetBook, BudgetChange } from '../../../api/finance/expenses/budgets'
import type { Expense, Expenses } from '../../../api/finance/expenses/claims'
import { isAt, monthsLeft, monthsOfBudget, rateOf } from '../../../api/finance/expenses/rules'
import { round, yuan, numberWithUnit } from '../../../api/money'
import { html, actionBar, button, callout, card, facts, notes, spread, toast, note } from '../../kit/page'
import { askText } from '../../kit/dialogs'
import { progress, toned, row, rows } from '../../kit/records'
import { may } from '../../shell/session/user'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { passOver, to, show } from '../../shell/routing/routing'
import { saved, service, together } from '../../shell/requests/service'
import { claimRows, countOf } from './claims'
import { isOver, monthChart, PAGE, placeName, statusTag, toHub, usageColour } from './budget-lines'
import { reachHere } from '../../shell/requests/reach'

/** Of this year, or of one that is over. */
export function vBudgetDetail(dept: string, item: string, pastYear?: number) {
  // Encoded once for the claims and the change log. The book is loaded without it, because the
  // budget is looked up in the whole book and the month figures need the book as well.
  const place = new URLSearchParams({ dept, item }).toString()
  const reached = reachHere(PAGE)
  return service({
    head: {
      back: toHub(),
      title: placeName({ dept, item }),
      sub: `${pastYear ? `${pastYear} 年` : ''}预算执行详情`,
    },
    // The year goes with the book and the claims but not with the change log, whose request is
    // therefore the same whichever year the page shows.
    load: () =>
      together(
        apiGet(`/expense/book?year=${pastYear ?? ''}`),
        apiGet(`/expense/claims?most=${reached.newest}&year=${pastYear ?? ''}&${place}`),
        apiGet(`/expense/budget/log?${place}`),
      ),
    // A past year gets no button for changes. Otherwise `BUDGET_KEEPING` opens the direct change,
    // while `BUDGETING` alone leads to the screen for requests.
    content([book, claims, log]) {
      // The department and item come from the caller and may have no budget in this book. In that
      // case nothing below could be drawn, and the page is left.
      const budget = book.budgets.find(isAt({ dept, item }))
      if (!budget) return leave()
      return [
        execution(budget),
        card('月度分解', [
          monthChart(monthsOfBudget(book, budget), ['', '']),
          note(spread(`月均预算 ${yuan(round(budget.budget / 12, 0))}`, `已发生月份 ${book.month}`)),
        ]),
        card(
          `关联费用（${countOf(claims, '全部')}）`,
          claimRows(claims, '全部', reached, claimRow, '暂无关联费用'),
        ),
        card('执行分析', analysis(book, budget, claims)),
        card(`调整记录（${log.length}）`, rows(log, changeRow, '暂无调整记录')),
        actionBar(
          !pastYear &&
            (may(BUDGET_KEEPING)
              ? button('调整预算', () => changeBudget(budget), 'main')
              : may(BUDGETING) && button('申请调整预算', to('vBudgetReq'), 'main')),
          button('返回列表', () => show('vCost')),
        ),
      ]
    },
  })
}

/** Goes to the hub once this drawing has ended. */
function leave() {
  toast('预算项不存在', false)
  passOver()
  // `leave` is called from within `content`, while this page is still being drawn. The microtask
  // lets that call return first, so that the hub does not open in the middle of it.
  queueMicrotask(() => show('vCost'))
  return false
}

function execution(budget: Budget) {
  const [over, colour] = [isOver(budget), usageColour(budget)]
  // The amount loses its sign because the label beside it tells the side: with a budget of 10,000
  // and 12,000 used, the card reads "超支" and 2,000 in red, and the callout repeats the same 2,000.
  const rest = yuan(Math.abs(budget.budget - budget.used))
  return [
    card(html`执行率 ${toned(`${rateOf(budget)}%`, colour)}`, [
      progress(rateOf(budget), 100, colour),
      facts(
        ['预算', yuan(budget.budget)],
        ['已用', toned(yuan(budget.used), over && 'red')],
        [over ? '超支' : '剩余', toned(rest, over ? 'red' : 'green')],
      ),
    ]),
    over && callout(`⚠ 该科目已超预算 ${rest}，建议复核支出或申请预算调整。`, 'red'),
  ]
}

function analysis(
  book: BudgetBook,
  budget: Budget,
  { totals: { 已通过: passed, 待审批: pending } }: Expenses,
) {
  // The counts and sums come from `totals` and not from the list, which may hold just the newest
  // claims. Unlike in `execution`, the remaining amount keeps its sign here: 10,000 less 12,000 is
  // shown as a negative figure.
  return notes(
    `已通过 ${passed.count} 笔，合计 ${yuan(passed.amt)}`,
    `待审批 ${pending.count} 笔，合计 ${yuan(pending.amt)}${pending.count ? '（通过后将占用预算）' : ''}`,
    `剩余额度 ${yuan(budget.budget - budget.used)}，按当前节奏可用 ${monthsLeft(book, budget)} 个月`,
  )
}

/**
 * Department and item are left out, as they are already the title of this page.
 */
function claimRow({ no, date, amt, by, memo, st }: Expense) {
  return row({ title: `${yuan(amt)} · ${memo}`, mark: statusTag(st), text: `${no} ｜ ${date} ｜ ${by}` })
}

/**
 * The time is cut to 16 characters, which for a form like 2025-03-04 10:20:30 ends at the minute.
 * An empty memo becomes a dash.
 */
function changeRow({ from, to, by, at, memo }: BudgetChange) {
  return row({
    title: html`${yuan(from)} → ${toned(yuan(to), to > from ? 'green' : 'red')}`,
    text: `${at.slice(0, 16)} ｜ ${memo || '—'}`,
    end: by,
  })
}

async function changeBudget({ id, dept, item, budget }: BudgetBook['budgets'][0]) {
  const answer = await askText(`调整「${placeName({ dept, item })}」预算金额（元）`, String(budget))
  // `null` means the question was called off, so nothing is said. An emptied field is still an
  // answer and goes on to the check of the amount.
  if (answer === null) return
  const amt = numberWithUnit(answer)
  // Written as a negation so that `NaN` is refused too: `amt <= 0` would be false for it and let
  // it through. Zero is also refused.
  if (!(amt > 0)) return toast('请输入有效金额', false)
  // `editOf` gets the amount this page was drawn with as well as the new one. The toast shows the
  // budget from the answer, not the number typed.
  await saved(apiPost('/expense/budget/adjust', { id, ...editOf({ budget }, { budget: amt }) }), {
    done: (now) => `预算已调整为 ${yuan(now.budget)}`,
  })
}
