/** How pay is reckoned. Figures that the rules give are whole yuan. */
import { stateOf } from '../approval/documents/record'
import { round, sum } from '../money'
import type { Stay } from '../org/employee-rules'
import type { Employee } from '../org/people'
import { lastDayOf } from '../times'
import { workDaysOf } from './attendance-rules'
import type { Calculation } from './payroll'

export const ALL_DEPTS = '全部部门'
/** Yuan for a piece, whatever the product. */
export const PIECE_RATE = 0.12
const STANDARD_DAYS = 21.75
const TAX_FREE = 5000

/** A payslip's figures in the order of its form. */
export const FIGURES = {
  base: '基本工资',
  ot: '加班费',
  perf: '绩效奖金',
  bonus: '其他奖励',
  ins: '社保',
  fund: '公积金',
  tax: '个税',
  deduct: '其他扣款',
}
export type FigureKey = keyof typeof FIGURES
export type Figures = Record<FigureKey, number>
export const FIGURE_KEYS = Object.keys(FIGURES) as FigureKey[]

export const haveSameFigures = (one: Figures, other: Figures) =>
  FIGURE_KEYS.every((key) => one[key] === other[key])

const yuan = (amount: number) => round(amount, 0)
const grouping = new Intl.NumberFormat('zh-CN')
export const money = (amount: number) => `¥${grouping.format(amount)}`

export function payFigures({ base, ot, perf, bonus, ins, fund, tax, deduct }: Figures) {
  const [gross, cut] = [round(base + ot + perf + bonus), round(ins + fund + tax + deduct)]
  return { gross, cut, net: round(gross - cut) }
}

export function payTotals(slips: readonly Figures[]) {
  const each = slips.map(payFigures)
  const [gross, cut] = [sum(each, ({ gross }) => gross), sum(each, ({ cut }) => cut)]
  return { gross, cut, net: round(gross - cut) }
}

export const ofDept = <Row extends { dept: string }>(rows: readonly Row[], dept: string) =>
  rows.filter((row) => dept === ALL_DEPTS || row.dept === dept)

export const monthText = (month: string) => `${month.slice(0, 4)}年${Number(month.slice(5)) || 0}月`

const overtimePay = (salary: number, hours: number) => yuan((salary / STANDARD_DAYS / 8) * 1.5 * hours)

/** Insurance and fund on `insured`, and a flat 3 % of tax on what is left of the income. */
function withheld(income: number, insured: number) {
  const [ins, fund] = [yuan(insured * 0.105), yuan(insured * 0.07)]
  return { ins, fund, tax: yuan(Math.max(0, (income - ins - fund - TAX_FREE) * 0.03)) }
}

/** Whoever began or left within the month is paid by the day for it, up to the salary. */
export function salaryDue(salary: number, month: string, stay: Stay) {
  const last = lastDayOf(month)
  const { join = '', left = '' } = stay
  if (join < month && (!left || left > last)) return salary
  const days = workDaysOf(month, stay, last)
  if (days === workDaysOf(month, {}, last)) return salary
  return Math.min(salary, (salary / STANDARD_DAYS) * days)
}

/** A payslip's first figures. `due` is the part of the salary that the month brings. */
export function calcPay(salary: number, otH: number, due = salary): Figures {
  const [base, ot, perf] = [yuan(due), overtimePay(salary, otH), yuan(due * 0.1)]
  return { base, ot, perf, bonus: 0, deduct: 0, ...withheld(base + ot + perf, due) }
}

/** What somebody did in a month. */
export interface Work {
  days: number
  otH: number
  /** The hours of leave without pay. */
  leaveH: number
  qty: number
  /** The days of leave, with and without pay, where they aren't among `days`. */
  off?: number
  /** What the reports on piece work add up to. Without it, every piece earns the same. */
  wages?: number
}

export interface AutoPay extends Work {
  wt: '计件' | '计时'
  amount: number
  detail: string
}

/** A trade may call its piece workers anything, but whoever reports pieces and has no salary is one. */
const wageTypeOf = ({ pos, salary }: Paid, { wages }: Work) =>
  /操作工|模切|机长|包装|印刷工|普工|装订|烫金/.test(pos) || (wages && !salary) ? '计件' : '计时'

type Paid = Pick<Employee, 'pos' | 'salary'>

/** `salary` stands in where the employee's record has none. */
export function autoPayFor(employee: Paid, salary: number, work: Work): AutoPay {
  const { days, otH, leaveH, qty, off = 0, wages } = work
  if (wageTypeOf(employee, work) === '计件') {
    const pieces = `完成 ${grouping.format(qty)} 件`
    const detail =
      wages === undefined ? `${pieces} × ¥${PIECE_RATE}/件` : `${pieces}，报工工资合计 ${money(wages)}`
    const amount = wages ?? yuan(qty * PIECE_RATE)
    return { wt: '计件', amount, detail, days: 0, otH: 0, leaveH: 0, qty }
  }
  const dayPay = salary / STANDARD_DAYS
  const amount = yuan(dayPay * (days + off) + overtimePay(salary, otH) - leaveCut(salary, leaveH))
  const attended = off ? `出勤 ${days} 天和请假 ${off} 天` : `出勤 ${days} 天`
  const unpaid = wages ? `（报工工资 ${money(wages)} 未计入）` : ''
  const detail = `${attended} × 日薪 ${money(yuan(dayPay))} + 加班 ${otH}h + 请假扣 ${leaveH}h${unpaid}`
  return { wt: '计时', amount, detail, days, otH, leaveH, qty: 0 }
}

const leaveCut = (salary: number, hours: number) => yuan((salary / STANDARD_DAYS / 8) * hours)

/** `otH` are the hours that the overtime pay is for, and `unpaid` is the part of `deduct` for leave without pay. */
export type Reckoned = Figures & { otH?: number; unpaid?: number }

/** A slip's figures after the automatic calculation. Time pay never falls below what is due of the salary, and its 10 %. */
export function calculated(
  { bonus, deduct, unpaid = 0 }: Reckoned,
  salary: number,
  auto: AutoPay,
  due = salary,
): Reckoned {
  const { wt, amount, otH, leaveH } = auto
  if (wt === '计件') {
    const earned = { base: amount, ot: 0, perf: 0, bonus: 0, deduct: 0, otH: 0, unpaid: 0 }
    return { ...earned, ...withheld(amount, amount) }
  }
  const [base, ot, perf] = [yuan(due), overtimePay(salary, otH), yuan(due * 0.1)]
  const cut = leaveCut(salary, leaveH)
  const gross = base + ot + perf + bonus
  // What somebody typed among the other deductions stays.
  const others = round(deduct - unpaid + cut)
  return { base, ot, perf, bonus, deduct: others, otH, unpaid: cut, ...withheld(gross - cut, gross) }
}

/** In the demonstration company, overtime is whatever the automatic amount has above the floor. */
export function calculatedForDemo(slip: Figures, salary: number, auto: AutoPay): Figures {
  if (auto.wt === '计件') return calculated(slip, salary, auto)
  const { bonus, deduct } = slip
  const [base, perf] = [yuan(salary), yuan(salary * 0.1)]
  const ot = Math.max(0, auto.amount - base - perf)
  const gross = base + ot + perf + bonus
  return { base, ot, perf, bonus, deduct, ...withheld(gross, gross) }
}

const BRACKETS = [
  [36_000, 0.03, 0],
  [144_000, 0.1, 2520],
  [300_000, 0.2, 16_920],
  [420_000, 0.25, 31_920],
  [660_000, 0.3, 52_920],
  [960_000, 0.35, 85_920],
  [Infinity, 0.45, 181_920],
] as const

/** The tax on a year's taxable income so far. */
function cumTax(income: number) {
  const [, rate, quickDeduction] = BRACKETS.find(([limit]) => income <= limit)!
  return Math.max(0, round(income * rate - quickDeduction, 6))
}

/**
 * What is withheld in the year's month of this number. `earlier` are the person's paid slips of the year, and `first`
 * is the first month in which they worked here. Each month since then without a slip is taken to have been like this
 * one, and to lie before the others.
 */
export function taxByCumulative(slip: Reckoned, month: number, earlier: readonly Reckoned[] = [], first = 1) {
  const taxable = (each: Reckoned) =>
    payFigures(each).gross - Math.min(each.unpaid ?? 0, each.deduct) - each.ins - each.fund - TAX_FREE
  const assumed = taxable(slip) * Math.max(0, month - first - earlier.length)
  const due = cumTax(assumed + sum(earlier, taxable) + taxable(slip))
  return yuan(Math.max(0, due - cumTax(assumed) - sum(earlier, ({ tax }) => tax)))
}

/** The calculation that speaks for a month: a passed one, else the newest. `calcs` are newest first. */
export function salaryDocState<Calc extends Calculation>(calcs: readonly Calc[]) {
  const doc = calcs.find(({ st }) => stateOf(st).passed) ?? calcs[0]
  if (!doc) return { st: '未核算', colour: 'amber', doc } as const
  if (stateOf(doc.st).passed) return { st: '核算已通过', colour: 'green', doc } as const
  return doc.st === '已驳回'
    ? ({ st: '核算被驳回', colour: 'red', doc } as const)
    : ({ st: '核算审批中', colour: 'blue', doc } as const)
}

export const calcsFor = <Calc extends Calculation>(calcs: readonly Calc[], dept: string) =>
  calcs.filter((calc) => [calc.dept, dept].includes(ALL_DEPTS) || calc.dept === dept)
