/** The three statements and the expense analysis, with each line's explanation and manual amount. */
import { BOOKKEEPING } from '../../../api/finance/duties'
import type { Report, StatementLine } from '../../../api/finance/ledger/reports'
import { editOf } from '../../../api/edits'
import { exact, round, sum, yuan, numberWithUnit } from '../../../api/money'
import { html, link, callout, card, panel, facts, notes, stack, toast } from '../../kit/page'
import { askText, sheet } from '../../kit/dialogs'
import { tinted } from '../../kit/records'
import { table } from '../../kit/table'
import { may } from '../../shell/session/user'
import { apiPost } from '../../shell/requests/rest'
import { saved } from '../../shell/requests/service'
import { amountText, headLine, signedAmount } from './book-period'

/** What the records that are booked by themselves don't hold. */
const UNKNOWN =
  '自动记账的口径：收入在开具销售发票时扣除税额，未开票的含税；采购按含税价入账；工资按部门名称归入制造、销售、研发或管理费用。'

export const profitAndLoss = ({ pl, period }: Report) => [statement('利润表', pl, period), notes(UNKNOWN)]

/**
 * Whether the two sides agree is taken from `balanced` in the reply and not added up again from
 * the lines. `diff` is shown only when they don't.
 */
export function balanceSheet({ bs_a, bs_l, period, balanced, diff }: Report) {
  return [
    card('资产负债表', headLine('编制单位：本企业', `${period} 期末`, '单位：元')),
    html`<div class="two">
      ${card('资产', lineTable(bs_a, period))} ${card('负债和所有者权益', lineTable(bs_l, period))}
    </div>`,
    balanced
      ? callout('✔ 试算平衡：资产总计 = 负债和所有者权益总计', 'green')
      : callout(`✖ 试算不平：差额 ${amountText(diff)} 元，请核对数据`, 'red'),
    notes('点 ⓘ 查看该行填表说明。资产总计必须等于负债和所有者权益总计，否则报表不平。', UNKNOWN),
  ]
}

export function cashFlow(report: Report) {
  // A net change of 0 counts as an increase and is drawn green with a plus. The plus is added
  // here, and a negative amount goes without it.
  const { cash_match, cash_net } = report
  return [
    statement('现金流量表', report.cf, report.period),
    panel([
      cash_match ? callout('✓ 现金核对一致', 'green') : callout('✕ 现金核对不平', 'red'),
      facts(
        ['期初现金余额', yuan(report.cash_open)],
        ['本期净增加', cash_net < 0 ? tinted(yuan(cash_net), 'red') : tinted(`+${yuan(cash_net)}`, 'green')],
        ['推算期末现金', yuan(report.cash_end)],
        ['资产负债表货币资金', yuan(report.cash_bs)],
      ),
    ]),
  ]
}

/**
 * Pairs each caption with the key of its line in the profit and loss statement, by which
 * expenseShares finds the amount.
 */
const EXPENSES = [
  ['销售费用', 'exp_sale'],
  ['管理费用', 'exp_mgr'],
  ['研发费用', 'exp_rd'],
  ['财务费用', 'exp_fin'],
  ['税金及附加', 'tax_sur'],
] as const

export function expenseShares({ pl, period }: Report) {
  // A key without a line counts as 0, so a missing expense still has its row and doesn't upset the
  // total.
  const amountOf = (key: string) => pl.find((line) => line.key === key)?.value ?? 0
  const revenue = amountOf('rev_main')
  // Gives an amount as a percentage of main revenue. The limit is strict and is tested before the
  // rounding to one decimal: 2004 of 10000 is 20.04, which reads 20.0% but is red, while 2000 of
  // 10000 is not. Without a limit, as for the total, nothing turns red.
  const share = (amount: number, redAbove = Infinity) => {
    // With no revenue there is nothing to divide by, so a dash stands in for the share.
    if (!revenue) return '—'
    const percent = exact((amount / revenue) * 100)
    const text = `${round(percent, 1).toFixed(1)}%`
    return percent > redAbove ? tinted(text, 'red') : text
  }
  const total = sum(EXPENSES, ([, key]) => amountOf(key))
  return [
    card('费用明细表', [
      headLine(period, '单位：元'),
      table(
        EXPENSES,
        [
          ['费用项目', ([name]) => name],
          ['金额', ([, key]) => amountText(amountOf(key)), 'n'],
          ['占收入', ([, key]) => share(amountOf(key), 20), 'n'],
        ],
        { total: ['期间费用合计', amountText(total), share(total)] },
      ),
    ]),
    notes('「占收入」比例超过 20% 标红，提示该项费用异常。一般管理费用占收入 8%–12% 为合理区间。'),
  ]
}

/**
 * Frames a single table of lines with its heading and a legend. The words on entering amounts
 * appear only for users with the bookkeeping right, matching the links in lineTable.
 */
function statement(title: string, lines: StatementLine[], period: string) {
  return card(
    title,
    stack(
      headLine('编制单位：本企业', period, '单位：元'),
      lineTable(lines, period),
      headLine(
        `${may(BOOKKEEPING) ? '○ 点金额可录入（浅蓝行为公式自动计算，不可改）　' : ''}○ 点 ⓘ 查看该行填表说明`,
      ),
    ),
  )
}

/**
 * Draws the lines of any statement. With the bookkeeping right every amount is a link, calculated
 * ones included; it is enterAmount that turns those down.
 */
function lineTable(lines: StatementLine[], period: string) {
  // `data-record` joins period and key, so the same line in two months counts as two records.
  const draw = (line: StatementLine) =>
    html`<tr class=${line.bold ? 'summed' : ''} data-record="${period} ${line.key}">
      <td>${line.row}</td>
      <td>${line.name}</td>
      <td class="n">
        ${may(BOOKKEEPING) ? link(signedAmount(line.value), () => enterAmount(line, period)) : signedAmount(line.value)}
      </td>
      <td>${explainer(line)}</td>
    </tr>`
  return html`<table class="statement">
    <thead>
      <tr>
        <th>行次</th>
        <th>项目</th>
        <th class="n">本期金额</th>
        <th>说明</th>
      </tr>
    </thead>
    <tbody>
      ${lines.map(draw)}
    </tbody>
  </table>`
}

/**
 * The button shows nothing but a symbol, so its label names the line for screen readers.
 */
function explainer(line: StatementLine) {
  const label = `${captionOf(line)}的填表说明`
  return html`<button type="button" class="link" aria-label=${label} @click=${() => explain(line)}>ⓘ</button>`
}

/**
 * Strips numbering and signs from the front of a name: 「一、营业收入」 becomes 「营业收入」. It stops at the
 * first other character, so a numeral further inside stays. Of the numerals only 一 to 四 are known
 * here.
 */
const captionOf = ({ name }: StatementLine) => name.replace(/^[一二三四、＋减\s]+/, '')

function explain(line: StatementLine) {
  const { row, value, desc, formula } = line
  // A line without a description shows a dash, and one without a formula has no formula card.
  const content = () => [
    headLine(`行次 ${row}`),
    facts(['本期金额', html`<b>${amountText(value)}</b>`]),
    card('填表说明', html`<p class="lines">${desc || '—'}</p>`),
    formula && card('计算公式', html`<code>${formula}</code>`),
  ]
  sheet(captionOf(line), content, { id: 'finDesc' })
}

/**
 * Refuses a calculated line before asking, then reads the answer and posts it. Period and key
 * together tell the server which line is meant.
 */
async function enterAmount(line: StatementLine, period: string) {
  if (line.calc) return toast('该行由公式自动计算，不需手工填写', false)
  const answer = await askText(`录入「${captionOf(line)}」本期金额（元）`, String(line.value))
  // Null means the question was dismissed, which ends without a message. Other answers go on to be
  // read as a number.
  if (answer === null) return
  const amount = numberWithUnit(answer)
  if (Number.isNaN(amount)) return toast('请输入数字', false)
  // Takes the amount that was on the page beside the new one, so the edit is formed against what
  // the user saw.
  const edit = editOf<{ amount: number }>({ amount: line.value }, { amount })
  const request = apiPost('/fin/entry', { period, key: line.key, ...edit })
  await saved(request, { done: '已保存' })
}
