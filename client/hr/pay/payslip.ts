/** The user's own payslip, and the printed form of any. */
import { lateOf, lateText, money, payFigures } from '../../../api/hr/pay-rules'
import { round, unitYuan } from '../../../api/money'
import type { MyPay, Payslip } from '../../../api/hr/payroll'
import { PAYSLIP_STATES } from '../../../api/hr/states'
import { timeText, monthText } from '../../../api/times'
import {
  html,
  actions,
  button,
  callout,
  card,
  panel,
  empty,
  facts,
  note,
  notes,
  type View,
  minuteOf,
  spread,
  twoLines,
} from '../../kit/page'
import { ask } from '../../kit/dialogs'
import { barRow, fmt, toned, row, rows } from '../../kit/records'
import { printPage } from '../../kit/print'
import { loadEmployees } from '../../org/people/choices'
import { logAudit } from '../../shell/session/audit'
import { companyName, myCompany, state } from '../../shell/session/user'
import { ready, saved } from '../../shell/requests/service'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { drawPage, show, to } from '../../shell/routing/routing'
import { figure } from '../employees-in-sight'
import { minus, monthChips, payStateTag, seesPay } from './month'

/** Who keeps the books looks here for everybody's pay. */
const WHO_SEES_PAY =
  '🔒 这里只有你自己的工资条。\n全公司的工资由「管理层」账号查看和发放，部门的由其负责人查看，都需要「智能人事」的权限，由主管理员在「角色与权限」中分配'

/**
 * Draws the month the reply names, which need not be the one asked for. A slip, a month still
 * waiting for payment and a month without a slip are told apart here; piecework comes separately
 * in the reply, so it can show even without a slip.
 */
export async function vMyPayslip(wanted = '') {
  await ready([], loadEmployees())
  const [{ month, months, slip, isWaiting, recent, pieces }] = await ready(
    [],
    apiGet(`/hr/pay/mine?month=${wanted}`),
  )
  // Without a slip only a waiting month gets a state; otherwise st is undefined and the heading
  // carries no tag.
  const st = slip?.st ?? (isWaiting ? '待发放' : undefined)
  const none = isWaiting
    ? callout('⏳ 本月工资尚未发放，发放后可在本页确认签收', 'amber')
    : empty('本月没有你的工资条', [
        note('工资发放后会出现在这里'),
        seesPay() && button('工资发放', to('vSalary'), 'small main'),
      ])
  drawPage(
    {
      title: '我的工资条',
      sub: html`发放月份 ${monthText(month)}${st && html` · ${payStateTag(st)}`}`,
    },
    months.length > 1 && monthChips(months, month, (month) => show('vMyPayslip', month)),
    slip ? paidSlip(slip) : none,
    !!(pieces?.made.length || pieces?.others.length) && madeBy(pieces, slip),
    recent.length > 0 && card('近 3 个月', trend(recent)),
    state.role !== 'staff' && !seesPay() && callout(WHO_SEES_PAY, 'gray'),
  )
}

/**
 * Until the slip is confirmed it offers the button for that, which hands on the same net that is
 * displayed above it.
 */
function paidSlip(slip: Payslip) {
  const { month, st, paidAt, confirmAt, note } = slip
  return [
    panel([facts(...linesOf(slip, '个税')), figure('实发工资', money(payFigures(slip).net))]),
    PAYSLIP_STATES[st].confirmed
      ? callout(`✅ 已于 ${confirmAt} 确认签收`, 'green')
      : [
          actions(
            button(
              `✅ 确认签收（${minuteOf(paidAt)} 已发放）`,
              () => confirmPay(month, payFigures(slip).net),
              'main',
            ),
          ),
          notes('签收后不能再更正，金额有疑问请先联系人事'),
        ],
    note && callout(html`备注：${note}`, 'gray'),
    actions(button('🖨 打印 / 保存 PDF（带公章）', () => printPayslip(slip))),
  ]
}

/** What the month's work has earned, step by step, and how that comes to what the slip pays for it. */
function madeBy({ made, wages, others, paid }: NonNullable<MyPay['pieces']>, slip?: Payslip) {
  return card('计件明细', [
    rows(made, ({ prod, step, mode, rate, unit, qty, wage }) => {
      const quantity = `${fmt(qty)} ${unit}`
      // Hours are worked back from the wage: 240 at a rate of 30 is 8 hours. A rate of 0 gives 0
      // hours rather than a division by zero. Only work that is not 计件 shows them.
      const worked = `${fmt(rate && round(wage / rate))} 小时`
      return row({
        title: [prod, step].filter(Boolean).join(' · '),
        text:
          mode === '计件'
            ? `${quantity} × ${unitYuan(rate)}`
            : `${worked} × ${unitYuan(rate)}（${quantity}）`,
        end: html`<b>${money(wage)}</b>`,
      })
    }),
    facts(
      ['本月报工合计', money(wages)],
      ...others.map(({ why, amount }): [string, View] => [why, amount < 0 ? minus(-amount) : money(amount)]),
      ...(paid === undefined ? [] : [['工资条中的计件工资', html`<b>${money(paid)}</b>`] as [string, View]]),
    ),
    slip && paid === undefined && notes('这张工资条按月薪发放，报工工资不另计'),
  ])
}

/**
 * Gives the screen and the printed form the same lines; only the label of the tax differs.
 */
function linesOf(slip: Payslip, taxLabel: string) {
  const { month, name, no, dept, pos, base, ot, perf, bonus, ins, fund, tax, deduct } = slip
  const { otH, unpaid, missed, late } = slip
  const settled = lateOf(slip)
  // The bonus includes differences from months already paid, which get a line of their own. With a
  // bonus of 800, 300 of it settled, 其他奖励 shows 500 and 此前月份差额 300; a settled -200 within a bonus
  // of 300 likewise leaves 500.
  const rewards = round(bonus - settled)
  const signed = (amount: number) => (amount < 0 ? minus(-amount) : toned(`+${money(amount)}`, 'green'))
  const lines: [string, View][] = [
    ['发放月份', `${monthText(month)}（${month}）`],
    ['姓名 / 工号', `${name} / ${no}`],
    ['部门 / 岗位', `${dept} / ${pos}`],
    ['基本工资', money(base)],
    [ot && otH ? `加班费（${otH} 小时）` : '加班费', money(ot)],
    ['绩效奖金', money(perf)],
    ['其他奖励', rewards && signed(rewards)],
    ['此前月份差额', settled && twoLines(signed(settled), lateText(late))],
    ['应发合计', html`<b>${money(payFigures(slip).gross)}</b>`],
    ['社保（个人）', minus(ins)],
    ['公积金（个人）', minus(fund)],
    [taxLabel, minus(tax)],
    [
      unpaid ? `其他扣款（含缺勤${missed ? ` ${missed} 天` : ''} ${money(unpaid)}）` : '其他扣款',
      deduct && minus(deduct),
    ],
  ]
  // Rewards, differences and deductions are a plain 0 when there are none, and such lines vanish
  // here. Amounts already turned into text stay, so a perf of 0 is still listed.
  return lines.filter(([, value]) => value)
}

function trend(recent: MyPay['recent']) {
  // The scale never ends below 12,000, so that modest pay is not drawn as a full bar: a best month
  // of 9,000 is measured against 12,000, one of 15,000 against itself.
  const most = Math.max(12_000, ...recent.map(({ net }) => net))
  return recent.map(({ month, net }, at) =>
    barRow(`${Number(month.slice(5))}月`, net, most, at < recent.length - 1 ? '#93c5fd' : 'blue'),
  )
}

/**
 * Sends the net the user has just agreed to along with the month. Accepted or refused, the screen
 * is opened again, so it shows the slip as it stands after the attempt.
 */
async function confirmPay(month: string, net: number) {
  if (await ask(`确认签收 ${month} 工资条？\n实发 ${money(net)}`))
    await saved(apiPost('/hr/pay/confirm', { month, seen: { net } }), {
      alert: true,
      done: '已确认签收',
      next: () => show('vMyPayslip', month),
      refused: () => show('vMyPayslip', month),
    })
}

export function printPayslip(slip: Payslip) {
  const { name, month, note, st, paidAt } = slip
  // Used for both the heading and the seal; companyName stands in when myCompany has no name.
  const company = myCompany().name || companyName()
  printPage(
    `工资条-${name}-${month}`,
    html`<article class="hr-slip">
      <header>
        ${spread(html`<b>${companyName()}</b><br />${company}`, html`发放月份：${monthText(month)}<br />生成时间：${timeText()}`)}
      </header>
      <h2>员 工 工 资 条</h2>
      <table>
        ${linesOf(slip, '个人所得税').map(
          ([label, value]) =>
            html`<tr>
              <td>${label}</td>
              <td>${value}</td>
            </tr>`,
        )}
      </table>
      <p class="net">实发工资（税后） <b>${money(payFigures(slip).net)}</b></p>
      ${note && html`<p>备注：${note}</p>`}
      ${spread(
        html`<small>
          本工资条由系统自动生成，仅限本人查阅。<br />如有疑问请于发放后 7 日内向行政人事部提出复核。<br />
          状态：${st}${paidAt && ` · 发放于 ${paidAt}`}
        </small>`,
        html`<div class="seal">${company}<br />人事专用章</div>`,
      )}
    </article>`,
  )
  // Written as soon as printPage returns, so it records that the form was called up, not that
  // paper came out.
  logAudit('打印工资条', `${name} ${month}`)
}
