/** Correcting one payslip or a department's, and the log of corrections. */
import type { DataOf } from '../../../api/contract'
import {
  ALL_DEPTS,
  FIGURE_KEYS,
  type FigureKey,
  FIGURES,
  type Figures,
  lateOf,
  lateText,
  money,
  ofDept,
  payTotals,
} from '../../../api/hr/pay-rules'
import type { PayChange, Payslip, PaySheet } from '../../../api/hr/payroll'
import { PAYSLIP_STATES } from '../../../api/hr/states'
import { round } from '../../../api/money'
import { html, actions, button, callout, panel, empty, facts, note, notes } from '../../kit/page'
import { ask, say } from '../../kit/dialogs'
import { fmt, toned, row, rows } from '../../kit/records'
import { field, form } from '../../kit/form'
import { ready, saved } from '../../shell/requests/service'
import { apiGet, apiPost, settled } from '../../shell/requests/rest'
import { backTo, drawPage, here, show } from '../../shell/routing/routing'
import { distinct } from '../employees-in-sight'
import { loadSheet, payrollMonth, totals } from './month'
import { printPayslip } from './payslip'

const back = () => backTo('返回工资管理', 'vSalary')
const toSheet = () => show('vSalary')
const labelOf = (key: FigureKey) =>
  key === 'ins' || key === 'fund' ? `${FIGURES[key]}（个人）` : FIGURES[key]
/**
 * The cast relies on FIGURE_KEYS naming every FigureKey.
 */
const ofEachFigure = <Value>(valueOf: (key: FigureKey) => Value) =>
  Object.fromEntries(FIGURE_KEYS.map((key) => [key, valueOf(key)])) as Record<FigureKey, Value>

/**
 * Shows a slip as a form while it is unpaid and as plain facts once it is paid. The month asked
 * for is the one chosen for all payroll screens; what slipForm sends goes by the slip's own month.
 */
export async function vPayEdit(no: string) {
  const [slip] = await ready([], apiGet(`/hr/pay/slip?month=${payrollMonth()}&no=${encodeURIComponent(no)}`))
  drawPage(
    {
      back: backTo('返回工资管理', 'vSalary', { vSalaryCalc: '返回核算' }),
      title: '编辑工资条',
      sub: html`${slip.name} · ${slip.dept} · ${slip.month}`,
    },
    lateOf(slip) !== 0 && callout(`其他奖励含已发放月份的差额\n${lateText(slip.late)}`),
    PAYSLIP_STATES[slip.st].paid ? paidSlip(slip) : panel(slipForm(slip), undefined, slip.month),
    actions(
      button('🖨 打印 / 存 PDF', () => printPayslip(slip)),
      button('📜 调薪记录', () => show('vPayLog', no)),
    ),
  )
}

function paidSlip(slip: Payslip) {
  // Reached for paid slips only. A confirmed one can no longer change, while one merely paid must
  // be withdrawn first, hence the two notices.
  return [
    PAYSLIP_STATES[slip.st].confirmed
      ? callout(
          '该工资条已由员工确认签收，不可再修改\n考勤、加班、月薪等更正后，差额随下一次工资结算',
          'green',
        )
      : callout('该工资条已发放，请先撤回再修改', 'amber'),
    panel(
      facts(...FIGURE_KEYS.map((key) => [labelOf(key), money(slip[key])] as const), [
        '备注（员工可见）',
        slip.note,
      ]),
    ),
    panel(totals([slip], '实发工资')),
  ]
}

function slipForm(slip: Payslip) {
  const { month, no } = slip
  const edit = form({
    ...ofEachFigure((key) => field.number(labelOf(key), { value: slip[key] })),
    note: field.text('备注（员工可见）', { value: slip.note, hint: '如：含旺季补贴 500 元', max: 200 }),
  })
  // Narrows a draft or a slip to its pay figures, with 0 for an emptied field. Saving,
  // recalculating and the running total all go through it, so they agree on what a blank means.
  const figures = (typed: Partial<Figures>) => ofEachFigure((key) => typed[key] ?? 0)
  function save() {
    const { was, now } = edit.edit((typed) => ({ ...figures(typed), note: typed.note }))
    // All figures stand as they are shown here, also those that nobody has touched.
    const isCorrected = FIGURE_KEYS.some((key) => key in now)
    // Raising base from 8000 to 8500 sends was with 8000 and now with 8500, and the other figures
    // equal on both sides. The spread order matters: the changed values must come last to win over
    // the slip's. A change to the note alone sends no figures.
    const body = isCorrected
      ? { was: { ...figures(slip), ...was }, now: { ...figures(slip), ...now } }
      : { was, now }
    return saved(apiPost('/hr/pay/edit', { month, no, ...body }), {
      alert: true,
      done: ({ net }) => `已保存\n实发：${money(net)}`,
      next: toSheet,
    })
  }

  // Asks the back end for the figures that follow from the typed base, bonus and deduction, and
  // puts them in the form without saving. A failed reply leaves the form as typed.
  async function reckon() {
    const typed = figures(edit.draft)
    const { base, bonus, deduct } = typed
    const query = `month=${month}&no=${encodeURIComponent(no)}&base=${base}&bonus=${bonus}&deduct=${deduct}`
    const reply = await here(apiGet(`/hr/pay/reckoned?${query}`))
    if (!reply.ok) return say(reply.msg || '网络错误')
    // Compared against typed, a copy taken before edit.set puts the new figures in the form. If
    // only tax goes from 100 to 120, one line is shown; if nothing moved, the user is told so.
    const moved = FIGURE_KEYS.filter((key) => reply.data[key] !== typed[key])
    edit.set(reply.data)
    const lines = moved.map((key) => `${FIGURES[key]} ${money(typed[key])} → ${money(reply.data[key])}`)
    return say(lines.length ? `已重算，保存后生效\n${lines.join('\n')}` : '与重算结果一致，没有变化')
  }

  return edit.view('保存', save, {
    live: (draft) => totals([figures(draft)], '实发工资'),
    beside: button('🧮 重算', reckon),
  })
}

export async function vPayLog(no: string) {
  const [{ name, dept, entries }] = await ready([], apiGet(`/hr/pay/log?no=${encodeURIComponent(no)}`))
  // An entry may hold several changed figures; each gets its own line with the amount before and
  // after.
  const entryRow = ({ month, at, by, changes }: PayChange) =>
    row({
      title: month,
      text: [
        `${at} · 操作人 ${by}`,
        ...changes.map(
          ({ k, from, to }) =>
            html`${FIGURES[k]} ${money(from)} → ${toned(money(to), to > from ? 'green' : 'red')}`,
        ),
      ],
    })
  drawPage(
    { back: back(), title: '调薪记录', sub: html`${name} · ${dept} · ${entries.length} 条` },
    rows(entries, entryRow, empty('暂无调薪记录', note('修改工资条后会自动留痕'))),
  )
}

/** Names who has such an amount already, so that nobody takes an advance off twice. */
function typedAlready(slips: PaySheet['slips'], field: 'bonus' | 'deduct' = 'bonus') {
  // Zero amounts drop out, negative ones stay. With 11 people the first eight are named, followed
  // by 等 11 人; with eight or fewer the count is left out.
  const adjusted = slips.filter((slip) => slip[field])
  const people = adjusted.slice(0, 8).map((slip) => `${slip.name} ${money(slip[field])}`)
  const more = adjusted.length > people.length ? ` 等 ${adjusted.length} 人` : ''
  return adjusted.length > 0 && callout(`${FIGURES[field]}已有：${people.join('、')}${more}`)
}

/**
 * A deduction may be cut short by what a person earns; less names those people, with the amount
 * really taken.
 */
function adjustedNote({ count, less }: DataOf<'POST /hr/pay/batch'>) {
  const short = less.map(({ name, amount }) => `${name} 的工资不够扣，只扣了 ${money(amount)}`)
  return [`已调整 ${count} 人`, ...short].join('\n')
}

export async function vPayBatch() {
  let [{ month, slips }] = await ready([], loadSheet())
  // Runs after a refused adjustment, so that the next try counts people and sums net pay from
  // current slips. If this load fails too, the former slips stay in use.
  async function loadSlips() {
    const reply = await settled(loadSheet())
    if (reply.ok) ({ slips } = reply.data)
  }
  const batch = form({
    dept: field.select('选择部门', distinct([ALL_DEPTS, ...slips.map(({ dept }) => dept)]), {
      value: ALL_DEPTS,
      required: true,
    }),
    field: field.select(
      '调整类型',
      [
        ['bonus', '其他奖励（加）'],
        ['deduct', '其他扣款（减）'],
      ],
      { value: 'bonus', required: true },
    ),
    amount: field.amount('金额（元/人）', { value: 500 }),
    note: field.text('备注（员工可见）', { value: `${Number(month.slice(5))} 月旺季补贴`, max: 200 }),
  })
  drawPage(
    { back: back(), title: '部门批量调整', sub: '统一加补贴 / 扣款' },
    batch.panel(
      '批量应用',
      async ({ amount = 0, ...values }) => {
        // Nobody changes their own pay.
        const adjusted = ofDept(slips, values.dept).filter(({ st, own }) => !PAYSLIP_STATES[st].paid && !own)
        const { length } = adjusted
        if (!length) return say('没有可调整的工资条')
        const [verb, sign] = values.field === 'bonus' ? (['加', 1] as const) : (['扣', -1] as const)
        // Taking 500 from 12 people gives -6000, adding it gives +6000. A negative amount turns
        // the sign round, which is how the last note below has an adjustment undone.
        const all = round(sign * amount * length)
        const total = `合计 ${all > 0 ? '+' : ''}${fmt(all)} 元`
        if (!(await ask(`给 ${length} 人${verb} ${amount} 元？\n${total}`))) return
        // Summed over the same slips that the question counted, and before the adjustment, so the
        // request tells which state of pay the user agreed to change.
        const seen = { net: payTotals(adjusted).net }
        await saved(apiPost('/hr/pay/batch', { month, amount, ...values, seen }), {
          alert: true,
          done: adjustedNote,
          next: toSheet,
          refused: loadSlips,
        })
      },
      { live: ({ dept = ALL_DEPTS, field }) => typedAlready(ofDept(slips, dept), field) },
    ),
    notes(
      '已发放和已签收的工资条不会被修改',
      '金额填正数即可，扣款自动从实发中减',
      '应用后可再次调整或撤回（重新批量填相同金额的负数）',
    ),
  )
}
