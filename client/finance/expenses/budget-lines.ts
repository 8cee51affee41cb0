/** What the screens of expense control share. */
import { type Status, stateOf } from '../../../api/approval/documents/record'
import { yuan } from '../../../api/money'
import type { BudgetRequest, Place, Usage } from '../../../api/finance/expenses/budgets'
import { rateOf } from '../../../api/finance/expenses/rules'
import { dayText } from '../../../api/times'
import { html, button, spread, type View } from '../../kit/page'
import type { Colour } from '../../kit/colours'
import { sheet } from '../../kit/dialogs'
import type { Fields } from '../../kit/fieldset'
import { type Column, columns, progress, tag, toned, row } from '../../kit/records'
import { field, type Form, type Values } from '../../kit/form'
import { apiGet } from '../../shell/requests/rest'
import { backTo } from '../../shell/routing/routing'
import { loaded } from '../../shell/requests/service'

/** How many lines a long list shows at first. */
export const PAGE = 100

export const toHub = () => backTo('返回费控中心', 'vCost')

export const placeName = ({ dept, item }: Place) => `${dept} · ${item}`

export const statusColour = (st: Status): Colour => stateOf(st).colour
export const statusTag = (st: Status) => tag(st, statusColour(st))

export const isOver = ({ budget, used }: Usage) => used > budget
export const usageColour = (usage: Usage): Colour =>
  isOver(usage) ? 'red' : rateOf(usage) > 80 ? 'amber' : 'blue'

/** "超支 ¥…" above the budget, else what is left under the given word. */
export function restOf(usage: Usage, word = '剩余') {
  return `${isOver(usage) ? '超支' : word} ${yuan(Math.abs(usage.budget - usage.used))}`
}

/** A budget with its rate and its bar. */
export function usageRow(
  title: string,
  usage: Usage,
  figures: View[],
  { mark, buttons, open }: { mark?: View; buttons?: View; open?: () => unknown },
) {
  const colour = usageColour(usage)
  const rate = usage.budget > 0 || !usage.used ? `${rateOf(usage)}%` : '无预算'
  const bar = progress(isOver(usage) ? 100 : rateOf(usage), 100, colour)
  return row({ title, mark: [mark, toned(rate, colour)], text: [bar, spread(...figures)], buttons, open })
}

/** 3月 or 年度; of another year, 2025年3月 or 2025年度. */
export function periodOf({ year, month }: BudgetRequest) {
  const label = String(year) === dayText().slice(0, 4) ? '' : year
  return month ? `${label && `${label}年`}${month}月` : `${label}年度`
}

export const changeOf = ({ oldV, newV }: BudgetRequest) =>
  html`${yuan(oldV)} → ${toned(yuan(newV), newV > oldV ? 'red' : 'green')}`

/** Twelve bars as high as their month's usage, each under its rate. `units` follow a rate and a month's number. */
export function monthChart(
  months: readonly Usage[],
  units: readonly [rate: string, month: string],
  current?: number,
  open?: (month: number) => unknown,
) {
  const least = 0.03 * Math.max(1, ...months.map(({ used }) => used))
  const bars = months.map((usage, at): Column => {
    const label = `${at + 1}${units[1]}`
    const look = isOver(usage) ? 'red' : 'blue'
    return [at + 1 === current ? toned(label, 'amber') : label, Math.max(least, usage.used), look]
  })
  const rate = (_: number, at: number) => {
    const usage = months[at]!
    const text = usage.used && usage.budget > 0 ? `${rateOf(usage)}${units[0]}` : '\u00a0'
    return isOver(usage) ? toned(text, 'red') : text
  }
  return columns(bars, rate, open && ((at) => open(at + 1)))
}

/** A small form with a way out. `above` and `live` stand before and after its fields. */
export const formBox = <F extends Fields>(
  title: string,
  entry: Form<F>,
  text: string,
  submit: (values: Values<F>) => unknown,
  { above, live }: { above?: View; live?: () => View } = {},
) =>
  sheet(title, (box) => [above, entry.view(text, submit, { live, beside: button('取消', box.close) })], {
    as: 'box',
  })

/** A number above 0. `missing` is told of any other. */
export const amountField = (label: string, missing: string, hint = '0', value?: number) =>
  field.amount(label, { required: missing, hint, value, check: (amt) => amt <= 0 && missing })

/** One of the names; the wanted one is chosen if it is among them, else the first. */
export function choiceField(label: string, names: readonly string[], wanted = '') {
  return field.select(label, [...new Set(names)], {
    required: true,
    value: names.includes(wanted) ? wanted : names[0],
  })
}

/** The departments and the budgeted items that a form offers. Without an answer, the user is told and nothing comes back. */
export const loadChoices = () => loaded(apiGet('/expense/choices'))
