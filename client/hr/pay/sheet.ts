/** The pay sheet: every slip of the month, and paying them. */
import { stateOf } from '../../../api/approval/documents/record'
import { ALL_DEPTS, calcsFor, money, payFigures, payTotals, salaryDocState } from '../../../api/hr/pay-rules'
import { monthText } from '../../../api/times'
import type { PaySheet, Payslip } from '../../../api/hr/payroll'
import { PAYSLIP_STATES } from '../../../api/hr/states'
import { inLargeUnit } from '../../../api/money'
import { html, button, buttons, link, step, callout, card, notes, twoLines } from '../../kit/page'
import { ask, myConfirm, say } from '../../kit/dialogs'
import { fmt, kpi, kpis, toned } from '../../kit/records'
import { table } from '../../kit/table'
import { loadEmployees } from '../../org/people/choices'
import { may } from '../../shell/session/user'
import { csvDownload } from '../../shell/session/reports'
import { ready, saved } from '../../shell/requests/service'
import { apiPost } from '../../shell/requests/rest'
import { backTo, drawPage, show, to } from '../../shell/routing/routing'
import { myScope, scopeNotice } from '../employees-in-sight'
import { chooseMonth, loadSheet, minus, monthChips, payStateTag, seesPay } from './month'
import { printPayslip, vMyPayslip } from './payslip'

type Slip = PaySheet['slips'][number]

/**
 * Whether a state counts as paid is read from the shared table of states, so a new state needs its
 * flag there and no change here.
 */
const isUnpaid = ({ st }: Slip) => !PAYSLIP_STATES[st].paid

export async function vSalary(wanted = '') {
  // The month is chosen before loading because loadSheet takes no argument. The month drawn
  // afterwards is the one the loaded sheet names.
  if (wanted) chooseMonth(wanted)
  // Of anybody else, their own record says whether they see others' pay.
  if (!myScope().all) await ready([], loadEmployees())
  // Whoever doesn't see others' pay gets their own payslip instead, and the request for the whole
  // sheet is never made on this path.
  if (!seesPay()) return vMyPayslip()
  const [sheet] = await ready([], loadSheet())
  const { month, months, slips, late } = sheet
  const { gross, cut, net } = payTotals(slips)
  const unpaid = slips.filter(isUnpaid)
  // Confirmed slips are counted apart from unpaid ones so that the last figure can be a remainder:
  // of 30 slips with 10 unpaid and 15 confirmed, 5 are shown as paid but not yet signed for. That
  // holds only while a confirmed state also counts as paid.
  const confirmed = slips.filter(({ st }) => PAYSLIP_STATES[st].confirmed).length
  // One's own slip never counts here, even when it is payable. With 12 unpaid slips, one of them
  // one's own and three of the others not payable, the button says 8.
  const toPay = unpaid.filter(({ own, payable }) => !own && payable).length
  // The button stays usable at zero, since payAll then explains why nothing can be paid. Only its
  // emphasis goes, and it passes to the calculation button if slips are still unpaid.
  const pay = button(`📤 一键发放（${toPay} 人）`, () => payAll(sheet), toPay ? 'small main' : 'small')
  const reckon = button(
    '✍ 部门工资核算 / 提交核算',
    to('vSalaryCalc'),
    unpaid.length && !toPay ? 'small main' : 'small',
  )
  drawPage(
    {
      back: backTo('返回费控中心', 'vCost'),
      title: '工资发放',
      sub: `发放月份 ${monthText(month)} · ${slips.length} 人`,
      tools: link('我的工资条 ›', () => show('vMyPayslip')),
    },
    monthChips(months, month, (month) => show('vSalary', month)),
    scopeNotice((dept) => `仅显示【${dept}】工资数据`),
    late && lateMonth(late),
    calculationPanels(sheet),
    submittedAlone(slips),
    outdated(slips),
    changedSincePay(slips),
    kpis(
      kpi('应发总额', ...inLargeUnit(gross), `${slips.length} 人明细`),
      kpi('扣缴合计', ...inLargeUnit(cut), '五险一金+个税+扣款', 'wn'),
      kpi('实发总额', ...inLargeUnit(net), `待发 ${unpaid.length} 人`),
      kpi('已确认', confirmed, '人', `已发未签 ${slips.length - unpaid.length - confirmed} 人`),
    ),
    // What is due comes first: the calculation, then the payment.
    buttons(
      may('hr.edit') && (toPay || !unpaid.length ? [pay, reckon] : [reckon, pay]),
      button('📥 导出', () => exportSheet(sheet), 'small'),
      may('hr.edit') && [
        button('👥 部门批量调整', to('vPayBatch'), 'small'),
        button('🧮 重算个税', () => recalculateTax(month), 'small'),
      ],
    ),
    card(
      may('hr.edit') ? '工资明细（可编辑）' : '工资明细',
      table(
        slips,
        [
          ['姓名 / 部门', ({ name, dept }) => twoLines(name, dept)],
          ['发放月份', ({ month }) => monthText(month)],
          ['应发', (slip) => money(payFigures(slip).gross), 'n'],
          ['扣缴', (slip) => minus(payFigures(slip).cut), 'n'],
          ['实发', (slip) => html`<b>${money(payFigures(slip).net)}</b>`, 'sum'],
          ['状态', ({ st }) => payStateTag(st)],
          ['操作', (slip) => slipActions(sheet, slip), 'acts'],
        ],
        { key: ({ no }) => no },
      ),
    ),
    notes(
      '编辑可改基本工资/加班/绩效/奖励/扣款/社保公积金/个税，实发自动重算',
      '发放后员工端可看到并「确认签收」；已发放未签收可撤回',
      '已发放的工资条先撤回再改；已确认的不可再改（防止争议）',
      '自己的工资条由企业负责人修改和发放',
      '加班已兑换调休的不再计薪，已计薪的不能再兑换调休',
      '工资发放无需发票：依据工资表、考勤与个税计算结果直接发放，不进入发票验真流程。',
    ),
  )
}

/** In a month's first days, it is the one before that is to be paid. */
const lateMonth = (month: string) =>
  callout(
    [`⚠ ${monthText(month)}的工资还没有发放 `, link('去核算和发放 ›', () => show('vSalary', month))],
    'amber',
  )

/** So many are named with their reasons. */
const NAMED = 5

/**
 * The key is chosen by the caller and destructured under the name `why`, so one function serves
 * three different reasons. Callers filter first, so that each slip passed in has text under that
 * key.
 */
function named(slips: Slip[], key: 'why' | 'outdated' | 'since') {
  const lines = slips.slice(0, NAMED).map(({ name, [key]: why }) => `${name}：${why}`)
  // The closing line gives the total, not the remainder: seven slips make five named lines and
  // then a count of 7. With exactly five there is no such line.
  return [...lines, ...(slips.length > NAMED ? [`…… 共 ${slips.length} 人`] : [])].join('\n')
}

/** Whoever has to be submitted beside their department's calculation, and why: all of them go out in one document. */
function submittedAlone(slips: Slip[]) {
  // A slip belongs here as soon as it carries a reason of its own. The text in `why` is both the
  // condition and what is shown to the reader.
  const alone = slips.filter(({ why }) => why)
  // False takes the place of the panel, just as `late && …` does in the same list of page parts.
  if (!alone.length) return false
  // Who owes something is submitted once it has come back.
  const due = alone.filter((slip) => payFigures(slip).net >= 0)
  // A slip with a net of -200 is still named in the panel but is neither counted nor submitted by
  // this link. A net of exactly zero is included. If nobody is left, the link is dropped, so
  // submit never gets an empty list from here.
  const submitAll = link(`提交这 ${due.length} 人的核算 ›`, () => submit(due))
  return callout(
    [
      `⚠ 需单独提交核算，通过后才能发放\n${named(alone, 'why')}\n`,
      may('hr.edit') && due.length > 0 && submitAll,
    ],
    'amber',
  )
}

function outdated(slips: Slip[]) {
  // `outdated` holds the reason as text, so an empty or absent one means the slip agrees with the
  // records.
  const hidden = slips.filter((slip) => slip.outdated)
  const text = `✍ 手工填写后，本月的记录又有变动，工资条仍按填写的发放。要按记录发放的，请点「编辑」重算`
  return hidden.length > 0 && callout(`${text}\n${named(hidden, 'outdated')}`, 'amber')
}

function changedSincePay(slips: Slip[]) {
  const changed = slips.filter(({ since }) => since)
  const text = `💰 已发放的月份又有变动，差额随下一次工资结算\n${named(changed, 'since')}`
  return changed.length > 0 && callout(text)
}

/** One panel for each department that was submitted: its newest calculation. */
function calculationPanels({ calcs }: PaySheet) {
  if (!calcs.length)
    return callout('📋 本月工资核算：未核算\n主管需先核算本部门员工工资，提交后走审批，通过才能发放', 'amber')
  // `find` returns the first calculation of a department, so the filter keeps just that one: from
  // A2, B1, A1 remain A2 and B1. It is the newest only as long as the list arrives with the newest
  // first.
  const newest = calcs.filter((calc) => calc === calcs.find(({ dept }) => dept === calc.dept))
  return newest.map((calc) => {
    const { no, dept, by, cur, nodes, op } = calc
    // The state is worked out from a list holding this calculation alone, so another department's
    // calculation can't colour this panel.
    const { st, colour } = salaryDocState([calc])
    // Only a passed and a rejected calculation have a verdict of their own. Any other state finds
    // nothing here and falls back to the waiting text below. A rejection without a remark gets the
    // general request to correct and resubmit.
    const verdict = {
      核算已通过: '✓ 核算已通过，可执行发放',
      核算被驳回: `✖ 被驳回：${op || '请修改后重新提交'}`,
    }[st as string]
    const trace = link('查看 ›', () => show('vDocTrace', no))
    const lines = [
      `📋 本月工资核算：${st}（${dept}）\n${no} · ${by} 提交 · 进度 ${cur}/${nodes} `,
      trace,
      `\n${verdict ?? '⏳ 审批中，通过后方可发放'}`,
    ]
    return callout(lines, colour)
  })
}

function slipActions(sheet: PaySheet, slip: Slip) {
  const { no, st } = slip
  const reads = [link('记录', () => show('vPayLog', no)), link('PDF', () => printPayslip(slip))]
  // Without the right to edit, and on one's own slip, only reading is offered. Everything after
  // this line may therefore assume an editor looking at somebody else's slip.
  if (!may('hr.edit') || slip.own) return buttons(reads)
  // All three entries are built and one is picked by state; building a button does nothing until
  // it is pressed. An unpaid slip keeps its pay button even when it isn't payable, because payOne
  // then gives the reason. A confirmed slip has no last action, so it can't be taken back from
  // here.
  const last = {
    待发放: button('发放', () => payOne(sheet, slip), slip.payable ? 'small main' : 'small'),
    已发放: link('撤回', () => takeBack(slip)),
    已确认: undefined,
  }[st]
  return buttons(
    link('编辑', () => show('vPayEdit', no)),
    reads,
    slip.why && step('提交核算', () => submit([slip]), true),
    last,
  )
}

/** The approver reads only these slips. */
async function submit(slips: Slip[]) {
  // The cast promises at least one slip, and an empty list would fail on this line. Both callers
  // keep the promise: one passes a single slip, the other offers its link only when somebody is
  // due. Month and department are read from the first slip.
  const [{ month, dept, name }] = slips as [Slip]
  const who = slips.length > 1 ? `这 ${slips.length} 人` : ` ${name} `
  if (!(await ask(`提交${who}的工资核算？\n实发 ${money(payTotals(slips).net)}`))) return
  await saved(apiPost('/hr/pay/submit', { month, dept, nos: slips.map(({ no }) => no), note: '' }), {
    alert: true,
    // The document's number is known only from the server's answer, so the message is a function
    // of that answer.
    done: (calculation) => `工资核算单已提交\n单号：${calculation.no}`,
  })
}

/**
 * Explains a refusal in one of two ways. A reason belonging to the slip itself wins; without one,
 * the state of the month's calculation is shown, for one department or for all of them.
 */
function cannotPay({ calcs }: PaySheet, dept: string, why?: string) {
  if (why) return say(`暂不能发放\n${why}\n请单独提交核算，通过后才能发放。`)
  // The slip can't be paid because of a calculation that hasn't passed, so those that have passed are left out.
  const { st } = salaryDocState(calcsFor(calcs, dept).filter(({ st }) => !stateOf(st).passed))
  myConfirm(
    '暂不能发放',
    html`本月工资核算状态：${st}<br />${toned('请先由主管完成部门工资核算并提交审批，核算通过后才能发放。', 'gray')}`,
  )
}

/**
 * Sorts the slips before asking. With 20 slips, 12 unpaid, one of these one's own and 8 payable,
 * 11 are waiting, 8 are paid and the question mentions 3 left out.
 */
async function payAll(sheet: PaySheet) {
  const waiting = sheet.slips.filter((slip) => isUnpaid(slip) && !slip.own)
  const payable = waiting.filter((slip) => slip.payable)
  // Slips exist but none is waiting: either the only unpaid one is the user's own, or everything
  // has been paid. The two get different messages.
  if (!waiting.length && sheet.slips.length) {
    const isOwn = sheet.slips.some(isUnpaid)
    return say(isOwn ? '自己的工资条由企业负责人发放' : '没有待发放的工资条')
  }
  // The changed-slip explanation is used only if every waiting slip has its own reason. A single
  // one without a reason makes the calculation's state the explanation instead.
  if (!payable.length)
    return cannotPay(
      sheet,
      ALL_DEPTS,
      waiting.every(({ why }) => why) ? '工资条在核算通过后有变动' : undefined,
    )
  const { net } = payTotals(payable)
  const left = waiting.length - payable.length
  const question = `一键发放 ${payable.length} 人的工资条？\n合计实发 ${money(net)}${left ? `\n另有 ${left} 人的核算尚未通过或已有变动，本次不发放` : ''}`
  if (!(await ask(question))) return
  // The request names the month and the total the user has just agreed to, but no slip numbers.
  // Which slips are paid is thus decided by the receiver, not by the list filtered here.
  await saved(apiPost('/hr/pay/pay', { month: sheet.month, seen: { net } }), {
    alert: true,
    // The number reported comes from the answer, so it can differ from the number in the question.
    done: ({ count }) => `已发放 ${count} 人，员工将收到通知`,
  })
}

async function payOne(sheet: PaySheet, slip: Slip) {
  if (!slip.payable) return cannotPay(sheet, slip.dept, slip.why)
  const { month, no, name } = slip
  // A negative net means the employee owes money. At -150 the question is whether 150 has been
  // returned, with the sign turned round for reading, while the request still carries -150 as the
  // figure seen.
  const { net } = payFigures(slip)
  const question =
    net < 0 ? `确认 ${name} 已退回 ${money(-net)}？` : `确认发放 ${name} 的工资条？\n实发 ${money(net)}`
  if (await ask(question))
    await saved(apiPost('/hr/pay/pay', { month, no, seen: { net } }), {
      alert: true,
      done: `已发放给 ${name}`,
    })
}

async function takeBack({ month, no, name }: Payslip) {
  if (await ask(`撤回 ${name} 的工资条？\n撤回后员工端将不可见`))
    await saved(apiPost('/hr/pay/revoke', { month, no }), {
      alert: true,
      done: '已撤回\n钱已转账的，更正后重新发放时只补或扣回差额',
    })
}

async function recalculateTax(month: string) {
  if (!(await ask('按累计预扣法重算本月个税？\n将覆盖当前个税值（已发放的工资条不受影响）'))) return
  await saved(apiPost('/hr/pay/tax', { month }), {
    alert: true,
    // A plus is put before a change of zero or more; a decrease relies on the sign that the
    // formatted number brings along.
    done: ({ count, change }) =>
      `已重算 ${count} 人个税\n合计变动 ${change >= 0 ? '+' : ''}${fmt(change)} 元`,
  })
}

/**
 * Headings of the exported file against the fields that fill them. The order written here is the
 * order of the columns, and `as const` keeps the field names exact enough for the compiler to
 * check each lookup in exportSheet.
 */
const COLUMNS = {
  工号: 'no',
  姓名: 'name',
  部门: 'dept',
  基本工资: 'base',
  加班费: 'ot',
  绩效: 'perf',
  奖励: 'bonus',
  应发: 'gross',
  社保: 'ins',
  公积金: 'fund',
  个税: 'tax',
  其他扣款: 'deduct',
  实发: 'net',
  状态: 'st',
  发放时间: 'paidAt',
  签收时间: 'confirmAt',
} as const

export function exportSheet({ month, slips }: PaySheet) {
  const file = `工资表-${month}.csv`
  const lines = slips.map((slip) => {
    const { paidAt, confirmAt } = slip
    // The computed figures are spread after the slip, so they win wherever both have a field of
    // the same name. Times that are not set yet become a dash instead of an empty cell.
    const cells = { ...slip, ...payFigures(slip), paidAt: paidAt || '—', confirmAt: confirmAt || '—' }
    // Cells are read in the same object order as the headings in the first row, which is what
    // keeps each value under its heading.
    return Object.values(COLUMNS).map((field) => cells[field])
  })
  csvDownload(file, [Object.keys(COLUMNS), ...lines])
  return say(`已导出：${file}`)
}
