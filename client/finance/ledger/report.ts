/** 财务报表: one accounting period's statements, trial balance and vouchers, each on a tab. */
import type { Reply } from '../../../api/contract'
import { html, button, page, type View } from '../../kit/page'
import { monthChoice, tabs } from '../../kit/choices'
import { apiGet } from '../../shell/requests/rest'
import { service } from '../../shell/requests/service'
import { redraw } from '../../shell/routing/routing'
import { backToHub, bookPeriod, learnPeriod, pickPeriod } from './book-period'
import { balanceSheet, cashFlow, expenseShares, profitAndLoss } from './statements'
import { trialBalance } from './trial'
import { voucherList } from './vouchers'

const TABS = [
  ['pl', '利润表'],
  ['bs', '资产负债表'],
  ['cf', '现金流量表'],
  ['tb', '科目余额表'],
  ['vch', '记账凭证'],
  ['exp', '费用明细'],
] as const
/**
 * Serves the four tabs that draw from the one `/fin/report` reply. `tb` and `vch` have requests of
 * their own, so loadTab must return for both before it looks a tab up here.
 */
const STATEMENTS = { pl: profitAndLoss, bs: balanceSheet, cf: cashFlow, exp: expenseShares }

type Tab = (typeof TABS)[number][0]
/**
 * Kept at module level so that it outlasts a visit: the default argument of vFinReport reads it at
 * each call.
 */
let tab: Tab = 'pl'

/** Opens the tab and the period on which it was left, unless others are named. */
export function vFinReport(wanted = tab, period?: string) {
  tab = wanted
  if (period) pickPeriod(period)
  return service({
    frame: (content) =>
      page(
        { back: backToHub(), title: '📊 财务报表', sub: '三大报表 · 行次与填表说明' },
        html`<div class="search-line">
          期间 ${monthChoice('期间', bookPeriod(), (month) => (pickPeriod(month), redraw()))}
          ${button('录入', redraw)}
        </div>`,
        tabs(TABS, tab, (key) => ((tab = key), redraw())),
        content,
      ),
    load: loadTab,
    // The loaded data is already a function that draws the view, so it goes to the frame as it is.
    content: (view) => view,
  })
}

async function loadTab(): Promise<Reply<() => View>> {
  // The period is read once, after this wait, so the request and the heading of its view name the
  // same month.
  await learnPeriod()
  const period = bookPeriod()
  // Replaces the data of a successful reply by a function that draws it, which gives three
  // different payloads one type. A failed reply passes through unchanged.
  const shown = <Data>(reply: Reply<Data>, view: (data: Data) => View): Reply<() => View> =>
    reply.ok ? { ...reply, data: () => view(reply.data) } : reply
  if (tab === 'tb')
    return shown(await apiGet(`/fin/trial?period=${period}`), (trial) => trialBalance(trial, period))
  if (tab === 'vch')
    return shown(await apiGet(`/fin/voucher/list?period=${period}`), ({ list }) => voucherList(list, period))
  return shown(await apiGet(`/fin/report?period=${period}`), STATEMENTS[tab])
}
