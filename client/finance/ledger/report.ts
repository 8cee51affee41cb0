/** 财务报表: one accounting period's statements, trial balance and vouchers, each on a tab. */
import { html } from 'lit-html'
import type { Reply } from '../../../api/contract'
import type { Report } from '../../../api/finance/ledger/reports'
import { button, failed, loading, type View } from '../../kit/page'
import { monthChoice, tabs } from '../../kit/choices'
import { apiGet } from '../../shell/requests/rest'
import { drawPage, newest } from '../../shell/routing/routing'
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
const STATEMENTS = { pl: profitAndLoss, bs: balanceSheet, cf: cashFlow, exp: expenseShares }

type Tab = (typeof TABS)[number][0]
let tab: Tab = 'pl'

/** Opens the tab and the period on which it was left, unless others are named. */
export async function vFinReport(wanted = tab, period?: string) {
  tab = wanted
  if (period) pickPeriod(period)
  /** The four statements are drawn from one reply, which is kept until the period or the books change. */
  let report: Reply<Report> | undefined

  async function bodyOfTab(): Promise<View> {
    const period = bookPeriod()
    const asked = <Data>(request: Promise<Reply<Data>>) => newest('finance tab', request)
    const drawn = <Data>(reply: Reply<Data>, view: (data: Data) => View) =>
      reply.ok ? view(reply.data) : failed(reply.msg || '加载失败', open)
    if (tab === 'tb')
      return drawn(await asked(apiGet(`/fin/trial?period=${period}`)), (trial) => trialBalance(trial, period))
    if (tab === 'vch')
      return drawn(await asked(apiGet(`/fin/voucher/list?period=${period}`)), ({ list }) =>
        voucherList(list, period, reload),
      )
    const statement = STATEMENTS[tab]
    report = await asked(report?.ok ? Promise.resolve(report) : apiGet(`/fin/report?period=${period}`))
    return drawn(report, (data) => statement(data, reload))
  }

  /** What stands there stays until the reply is there. */
  async function reload() {
    report = undefined
    draw(await bodyOfTab())
  }

  async function open() {
    draw(loading())
    draw(await bodyOfTab())
  }

  function pick(month: string) {
    pickPeriod(month)
    report = undefined
    void open()
  }

  function draw(body: View) {
    drawPage(
      { back: backToHub(), title: '📊 财务报表', sub: '三大报表 · 行次与填表说明' },
      html`<div class="books-period">
        <label>期间${monthChoice('期间', bookPeriod(), pick)}</label>
        ${button('录入', reload)}
      </div>`,
      tabs(TABS, tab, (key) => ((tab = key), open())),
      body,
    )
  }

  draw(loading())
  await learnPeriod()
  await open()
}
