/** Correcting one payslip or a whole department's, and the log of corrections. */
import type { Static } from '@sinclair/typebox'
import { HOURS_A_DAY } from '../../../api/hr/choices'
import {
  ALL_DEPTS,
  FIGURE_KEYS,
  type Figures,
  haveSameFigures,
  lateOf,
  money,
  ofDept,
  overtimePay,
  payFigures,
  payTotals,
  type Typed,
} from '../../../api/hr/pay-rules'
import { Adjustment, OfSlip, type PayrollApi, SlipFields } from '../../../api/hr/payroll'
import { PAYSLIP_STATES } from '../../../api/hr/states'
import { round } from '../../../api/money'
import { Editing } from '../../../api/schemas'
import { lastDayOf, shortTime, timeText } from '../../../api/times'
import { edited } from '../../base/edits'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import { newId } from '../../base/database'
import { type Acting, type InCompany, list } from '../../base/lists'
import { type Entry, isSame } from '../../base/same-event'
import { employeeByNo, employeesOf } from '../../org/employees'
import { recordOn } from '../../org/past-facts'
import { hoursToPay } from '../applications/overtime'
import { EXCHANGES } from '../applications/request-records'
import { checkedMonth, EDIT, mayTouch, READ } from '../staff'
import { isOver } from './approval'
import { type FixedSlip, isOpen, keepSlip } from './kept'
import { payrollOf, payScopeOf, reckoningOf, slipOf } from './payslips'

const PAY_LOG = list('payLog', {
  read: { role: 'admin', module: 'hr' },
  // Files entries under the employee's number, so that one person's log can be read across all
  // months.
  of: ({ no }) => no,
})

export type CorrectionsApi = Pick<
  PayrollApi,
  `GET /hr/pay/${'slip' | 'reckoned' | 'log'}` | `POST /hr/pay/${'edit' | 'batch'}`
>

export const corrections: Endpoints<CorrectionsApi> = {
  'GET /hr/pay/slip': {
    right: READ,
    run: (reading) => slipOf(reading, checkedMonth(reading.query.month), reading.query.no ?? ''),
  },

  'GET /hr/pay/reckoned': {
    right: READ,
    // A preview for the form that stores nothing. Text that isn't a number counts as 0, and so
    // does an empty field.
    async run(reading, { month, no = '', ...typed }) {
      const slip = await slipOf(reading, checkedMonth(month), no)
      const [base, bonus, deduct] = [typed.base, typed.bonus, typed.deduct].map((text) => Number(text) || 0)
      const { figures } = await reckonedWith(reading, slip, { base: base!, bonus: bonus!, deduct: deduct! })
      return Object.fromEntries(FIGURE_KEYS.map((key) => [key, figures[key]])) as Figures
    },
  },

  'GET /hr/pay/log': {
    right: READ,
    async run(reading, query) {
      const no = query.no ?? ''
      const employee = await employeeByNo(reading, no)
      const entries = employee ? await PAY_LOG.all(reading, { of: no }) : []
      const { sees } = await payScopeOf(reading)
      // Each entry is judged by the employee's record on the last day of its month. Whoever may
      // see a department still sees the corrections made while the person was in it, even after a
      // move.
      const seen = entries.filter(({ month }) => sees(recordOn(employee!, lastDayOf(month))))
      // An unknown number gets the same answer as somebody outside the session's scope, so the
      // reply doesn't tell whether the employee exists.
      if (!employee || !(sees(employee) || seen.length)) return refuse('工资条不存在')
      // Turned round so that the latest correction comes first.
      return { name: employee.name, dept: employee.dept, entries: seen.toReversed() }
    },
  },

  'POST /hr/pay/edit': {
    right: EDIT,
    body: Editing(OfSlip.properties, SlipFields),
    // The checks come in order: whose slip it is, whether it was confirmed, whether it was paid.
    // Nothing is written before the last of them has passed.
    async run(change, body) {
      const { session } = change
      const { no, month } = body
      const before = await slipOf(change, month, no)
      if (!(await mayTouch(change))(before)) refuse('自己的工资条请由企业负责人修改')
      if (PAYSLIP_STATES[before.st].confirmed) refuse('已确认的工资条不可修改')
      const after = edited(SlipFields, before, body)
      // Rounded before comparing, so that a stray fraction doesn't count as a change.
      for (const key of FIGURE_KEYS) after[key] = round(after[key])
      // On a slip that was paid, fields other than the figures may still change.
      if (!isOpen(before) && !haveSameFigures(before, after)) refuse('工资条已发放，请先撤回再修改金额')
      const changes = FIGURE_KEYS.map((k) => ({ k, from: before[k], to: after[k] })).filter(
        ({ from, to }) => from !== to,
      )
      // A net below zero may rise but not fall. From -300 an edit to -100 passes and one to -400
      // is refused; from 500 the limit is 0.
      if (changes.length) {
        // Of what somebody has left owing, a part may be let go.
        if (payFigures(after).net < Math.min(0, payFigures(before).net))
          refuse('扣款超过了应发工资，实发不能为负数')
        // Reckons the month with the form's bonus and deduction, and with its basic pay where no
        // salary is on record. If the result equals the form, only these stay typed.
        const { figures, typed, salary, facts } = await reckonedWith(change, before, after)
        const slip = { ...after, facts, typed }
        // Whoever takes over what is reckoned lets the slip follow the month again.
        if (!haveSameFigures(after, figures)) {
          // The hours are worked out only when the overtime pay itself was changed, because this
          // may put a question to the user.
          if (after.ot !== before.ot) slip.otH = await overtimePaid(change, after, salary)
          // All figures stand as the form showed them. Before the month's end, those that nobody changed are left to the rest of it.
          const standing = isOver(change, month) ? FIGURE_KEYS : changes.map(({ k }) => k)
          // With only ot set to 500 in mid-month, just ot is held. After a raise the basic pay
          // follows the new salary and ot stays at 500.
          const now = Object.fromEntries(standing.map((key) => [key, after[key]]))
          // Bonus and deduction come last, to replace those from the form. The form shows them
          // with sums from other months included, and storing these as typed would count them
          // twice.
          slip.typed = { ...before.typed, ...now, bonus: typed.bonus, deduct: typed.deduct }
        }
        await keepSlip(change, slip)
        // Only changed figures are logged; an edit of the other fields alone is kept without an
        // entry.
        await PAY_LOG.put(change, { id: newId(), no, month, at: timeText(), by: session.name, changes })
      } else await keepSlip(change, after)
      await audit(
        change,
        '修改工资条',
        `${before.name} ${month}${changes.length ? `（${changes.length} 项）` : ''}`,
      )
      // Read again, because an open slip is reckoned on reading and its net may differ from the
      // form's.
      return { net: payFigures(await slipOf(change, month, no)).net }
    },
  },

  'POST /hr/pay/batch': {
    right: EDIT,
    body: Adjustment,
    // The net of the very slips that run would adjust, as both pick them with adjustable.
    stands: async (change) => ({ net: payTotals(await adjustable(change)).net }),
    async run(change, body) {
      const { dept, field, amount, note } = body
      const slips = await adjustable(change)
      if (!slips.length) refuse('没有可调整的工资条')
      // Asked before the first write, so that no slip has been adjusted while the question is
      // open.
      await refuseAdjusted(change, slips)
      const by = { at: timeText(), by: change.session.name }
      for (const { note: before, ...slip } of slips) {
        // Adds to what was typed and not to the shown figure, which may hold sums from other
        // months. A typed 200 and an amount of 100 give 300. An empty note keeps the old one.
        const typed = { ...slip.typed, [field]: round((slip.typed[field] ?? 0) + amount) }
        await keepSlip(change, { ...slip, note: note || before, typed })
      }
      // Nothing takes more off a slip than its pay.
      const less = []
      // The slips in hand still have the old figures, so the payroll is read again to see what
      // each one really came to.
      const now = new Map((await payrollOf(change, body.month)).slips.map((slip) => [slip.no, slip]))
      for (const { no, name, month, [field]: from } of slips) {
        const to = now.get(no)![field]
        // With an amount of 500 on a slip that could bear only 300, the person is listed with 300.
        // The log also gets the figure reached, not the one asked for.
        if (round(to - from) < amount) less.push({ name, amount: round(to - from) })
        const changes = [{ k: field, from, to }]
        await PAY_LOG.put(change, { id: newId(), no, month, ...by, changes })
      }
      // A deduction is shown with a minus, so 200 taken off is logged as -200.
      const signed = field === 'bonus' ? amount : -amount
      await audit(
        change,
        '批量调整工资',
        `${dept === ALL_DEPTS ? '全部' : dept} ${slips.length} 人 ${signed >= 0 ? '+' : ''}${signed}`,
      )
      return { count: slips.length, less }
    },
  },
}

/** Asks where a colleague has typed the same amount on one of the slips, such as the advance that is taken off now. */
async function refuseAdjusted(
  change: Acting & { entry?: Entry; body: Pick<Static<typeof Adjustment>, 'field' | 'amount'> },
  slips: FixedSlip[],
) {
  const { field, amount } = change.body
  for (const { no, name, month, typed } of slips) {
    // Only an equal typed amount raises the question. With 200 on the slip and 300 to add, nothing
    // is asked.
    if (typed[field] !== amount) continue
    const log = await PAY_LOG.all(change, { of: no })
    // The latest entry of that month for the same field tells who typed it. If there is none, or
    // it is the user's own, no question is put.
    const entry = log.findLast((each) => each.month === month && each.changes.some(({ k }) => k === field))
    if (!entry || entry.by === change.session.name) continue
    const what = `${name} 的${field === 'bonus' ? '其他奖励' : '其他扣款'} ${money(amount)}`
    const question = `${entry.by} 已登记过 ${what}（${shortTime(entry.at)}）。是同一笔吗？`
    // The id holds that of the log entry, which keeps the questions for different slips apart.
    await isSame(change, { id: `pay ${entry.id}`, question, same: '同一笔', drops: true })
  }
}

async function adjustable(change: Acting & { body: Pick<Static<typeof Adjustment>, 'month' | 'dept'> }) {
  const { month, dept } = change.body
  const touches = await mayTouch(change)
  // Both the check beforehand and the run itself choose their slips here, so they agree on who is
  // meant.
  return ofDept((await payrollOf(change, month)).slips, dept).filter((slip) => isOpen(slip) && touches(slip))
}

/** The slip as the month's facts have it now, with these rewards and deductions, what of that was typed, and the facts alone. */
async function reckonedWith(
  reading: InCompany,
  { month, no, unpaid = 0, late }: FixedSlip,
  { base, bonus, deduct }: Pick<Figures, 'base' | 'bonus' | 'deduct'>,
) {
  // The staff as of the month's last day, so that a correction to an earlier month uses the record
  // of that time.
  const people = await employeesOf(reading.sql, reading.session.company, lastDayOf(month))
  const employee = people.find((each) => each.no === no)!
  const { reckon, workOf } = await reckoningOf(reading, month, people, no)
  // The form's bonus includes what is settled from earlier months, and its deduction what is still
  // unpaid. Both come off again: a bonus of 700 with 500 settled leaves 200 typed.
  const typed: Typed = { bonus: round(bonus - lateOf({ late })), deduct: round(deduct - unpaid) }
  // Without a salary on record, a typed basic pay is the salary.
  if (!employee.salary && workOf?.(employee).wages === undefined) typed.base = base
  // A key with 0 would count as typed, so it is removed.
  for (const key of FIGURE_KEYS) if (!typed[key]) delete typed[key]
  // Reckoned with nothing typed, to learn what the month's work alone gives. These facts are kept
  // with the slip.
  const { base: work, ot, perf } = reckon(employee, {})
  return {
    figures: reckon(employee, typed),
    typed,
    salary: employee.salary || base,
    facts: { base: work, ot, perf },
  }
}

/**
 * How many of the month's hours a typed 加班费 pays. Where it is for more, and some have been exchanged for days off, somebody
 * says whether it is the same overtime.
 */
async function overtimePaid(
  change: Acting & { entry?: Entry },
  { no, name, month, ot }: FixedSlip,
  salary: number,
) {
  // Without a salary no hourly rate can be found, and the month's own hours are taken.
  const hoursOfMonth = (await hoursToPay(change, month))(no)
  // The rate comes from the pay for 1,000 hours, which keeps rounding out of it. If these pay
  // 50,000, an hour is 50, and a typed 500 makes 10 hours.
  const hours = salary ? round(ot / (overtimePay(salary, 1000) / 1000), 1) : hoursOfMonth
  // Never more than the month has, even if the typed pay covers more.
  const otH = Math.min(hoursOfMonth, hours)
  const exchange = (await EXCHANGES.all(change, { of: no })).at(-1)
  // Asks only from a full hour above the month's. With 8 hours in the month, pay for 10 leads to
  // the question and pay for 8.5 doesn't.
  if (exchange && hours >= otH + 1) {
    const question = `${name} 已把 ${exchange.days * HOURS_A_DAY} 小时加班兑换为调休（${shortTime(exchange.at)}）。是同一次加班吗？`
    await isSame(change, { id: `exchange ${exchange.id}`, question, same: '同一次', drops: true })
  }
  return otH
}
