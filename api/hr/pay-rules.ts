/** How pay is reckoned. Figures that the rules give are whole yuan. */
import { stateOf, type Status } from '../approval/documents/record'
import { figureText, round, sum, yuan as money } from '../money'
import type { Employee } from '../org/people'
import type { Amount } from '../warehouse/units'
import { HOURS_A_DAY } from './choices'
import type { Tally } from './statistics'

export const ALL_DEPTS = '全部部门'
/** Yuan for a piece, whatever the product. */
export const PIECE_RATE = 0.12
export const STANDARD_DAYS = 21.75
const INSURANCE = 0.105
const FUND = 0.07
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

export const yuan = (amount: number) => round(amount, 0)
export { money }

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

export const overtimePay = (salary: number, hours: number) =>
  yuan((salary / STANDARD_DAYS / HOURS_A_DAY) * 1.5 * hours)

/** Why somebody has days, hours or pieces without pay, as it follows their names. */
export const LACKS = {
  /** They stayed away without leave. */
  absent: '有工作日未打卡、未请假，按旷工不计薪，如有误请补卡或补请假',
  idle: '本月没有报工，按月薪计',
  unsalaried:
    '有出勤或报工，但档案未填月薪，报工也没有工资，本月为 ¥0，请在员工档案填写月薪，或核对工序的计件单价',
  /** Piece workers who came and reported nothing, or named their pieces only at the end of the shift. */
  unreported: '按计件发放，没有报工的出勤或产出不计薪，漏报的请补报',
  unpriced: `没有计件单价，按 ¥${PIECE_RATE}/件 计`,
  untimed: '有计时报工没填工时，未计工资，请在报工汇总里更正',
  /** Their pieces are worth more than half of it: whoever is paid by the piece has no salary on record. */
  salaried: '按月薪计，括号内的报工工资不另发；应按计件发放的，请在员工档案清空月薪',
  overtime: '按计件发放，已批准的加班没有加班费，应付的请在工资条填写',
  waiting: '还有报工待确认，确认后计入',
}
/** Whom that concerns. Where it isn't plain why, that follows the name: "李小满（2 天）". */
export type Named = Record<keyof typeof LACKS, string[]>

/** What a month of somebody's comes to, before anybody types a figure. */
export interface Work {
  /** The pay of a whole month: the average of its days, of which those that are paid by the piece have none. */
  salary: number
  /** What the pieces of such days bring. */
  wages?: number
  /** What has changed in other months since they were paid. */
  late?: readonly Late[]
  /** The hours of overtime that are paid. */
  otH: number
  tally: Pick<Tally, 'all' | 'here' | 'missed'>
}

/** What a slip settles of another month: what that is worth by the facts of today, less what was paid for it. */
export interface Late {
  month: string
  amount: number
  /** The hours of overtime among it. */
  otH: number
  why: string
}
export const lateOf = ({ late = [] }: Pick<Reckoned, 'late'>) => sum(late, ({ amount }) => amount)
export const settledText = (amount: number) => `${amount < 0 ? '扣回' : '补发'} ${money(Math.abs(amount))}`
export const lateText = (late: readonly Late[] = []) =>
  late
    .flatMap(({ month, amount, why }) => (amount ? `${month} ${why}，${settledText(amount)}` : []))
    .join('；')

/** A typed figure stands for the reckoned one; other rewards and other deductions are added to it. */
export type Typed = Partial<Figures>

/** What was paid in the months of the year before this one, and how many more of them were worked. */
export interface YearSoFar {
  paid: Taxed
  others: number
}
export interface Taxed {
  taxable: number
  tax: number
}

/**
 * A slip's figures. `otH` are the hours that the overtime pay is for, `unpaid` is the part of `deduct` for the `missed`
 * days without pay, `wages` the part of `base` for pieces, and `late` the part of `bonus` for other months.
 */
export type Reckoned = Figures & {
  otH?: number
  unpaid?: number
  missed?: number
  wages?: number
  late?: readonly Late[]
}

/** What a slip pays for the days of its own month. */
export const earned = ({ base, ot, perf, unpaid = 0 }: Reckoned) => round(base + ot + perf - unpaid)

/** What the month's pay is, and what is taken off for the days missed. Whoever missed them all gets nothing. */
export function salaryFor(salary: number, { all, here, missed }: Work['tally']) {
  if (missed >= here) return { base: 0, cut: 0 }
  const day = salary / STANDARD_DAYS
  const base = Math.min(salary, (salary * here) / Math.min(STANDARD_DAYS, all))
  // Whoever came at all keeps at least a day's pay.
  return { base, cut: Math.min(day * missed, base - day) }
}

/** Some report once a week. */
const SELDOM = 6

/**
 * On how many of the days on which a piece worker came nothing was reported. Who usually reports once for several days
 * may do so for as many.
 */
export function unreportedDays(came: readonly string[], reported: ReadonlySet<string>) {
  // How many days each report speaks for, and how many have followed the last one.
  const spans: number[] = []
  let since = 0
  for (const day of [...new Set([...came, ...reported])].sort()) {
    since++
    if (!reported.has(day)) continue
    spans.push(since)
    since = 0
  }
  const middle = spans.toSorted((one, other) => one - other)[Math.floor((spans.length - 1) / 2)]
  const usual = Math.min(SELDOM, middle ?? 1)
  return sum([...spans, since + 1], (span) => Math.max(0, span - usual))
}

/** What the salary comes to for the days worked. */
export function salaryDue(salary: number, tally: Work['tally']) {
  const { base, cut } = salaryFor(salary, tally)
  return yuan(base - cut)
}

/**
 * An open slip. Its figures follow from the month's facts and from what somebody typed, in whatever order. Nothing takes
 * more than what is left.
 */
export function reckoned(work: Work, typed: Typed, { paid, others }: YearSoFar): Reckoned {
  const slip = untaxed(work, typed)
  const { all } = work.tally
  // The year's months without a slip here are taken for whole ones without overtime.
  const whole = work.wages === undefined ? { all, here: all, missed: 0 } : work.tally
  const usual = untaxed({ ...work, late: [], otH: 0, tally: whole }, {})
  const left = Math.max(0, payFigures(slip).net)
  const tax = Math.min(typed.tax ?? taxByCumulative(slip, paid, taxable(usual) * others), left)
  const deduct = round(slip.deduct + Math.min(typed.deduct ?? 0, round(left - tax)))
  return Object.assign(slip, { tax, deduct })
}

/** The slip before the tax and the other deductions. */
export function untaxed({ salary, wages, late = [], tally, ...work }: Work, typed: Typed): Reckoned {
  const due = salaryFor(salary, tally)
  const otH = wages === undefined ? work.otH : 0
  const { base = round(yuan(due.base) + (wages ?? 0)), ot = overtimePay(salary, otH) } = typed
  const { perf = yuan(due.base * 0.1) } = typed
  const unpaid = Math.min(yuan(due.cut), base)
  const own = round(base + ot + perf - unpaid)
  let left = round(own + (typed.bonus ?? 0))
  // What was paid too much is taken back as far as the pay goes, and the rest by the next slip. Whoever has left owes it.
  const isGone = !tally.here
  const settled = late
    .toSorted((one, other) => other.amount - one.amount)
    .map((each) => {
      const amount = isGone ? each.amount : Math.max(each.amount, Math.min(0, -left))
      left = round(left + amount)
      return { ...each, amount }
    })
  // A reward that was typed below 0 takes no more than the days missed have left.
  const bonus = round((isGone ? left : Math.max(0, left)) - own)
  const gross = base + ot + perf + bonus
  const rest = Math.max(0, round(gross - unpaid))
  const ins = Math.min(typed.ins ?? yuan(gross * INSURANCE), rest)
  const fund = Math.min(typed.fund ?? yuan(gross * FUND), round(rest - ins))
  return {
    base,
    ot,
    perf,
    bonus,
    ins,
    fund,
    tax: 0,
    deduct: unpaid,
    otH,
    unpaid,
    missed: unpaid ? tally.missed : 0,
    wages,
    late: settled,
  }
}

/** A trade may call its piece workers anything, but whoever reports pieces and has no salary is one. */
export const isPieceWorker = ({ pos, salary }: Paid, wages = 0) =>
  /操作工|模切|机长|包装|印刷工|普工|装订|烫金/.test(pos) || (wages > 0 && !salary)

export type Paid = Pick<Employee, 'pos' | 'salary'>

/** The hint about work that was paid before anybody had set its price. */
export const unsetPrices = (steps: readonly string[]) =>
  `${steps.join('、')} 报工时没有计件单价，按 ¥${PIECE_RATE}/件 计。单价在工艺路线或「行业标准工序」里填写，以后的报工照此计`

/** What the screens show of how a slip was reckoned. */
export interface AutoPay {
  wt: '计件' | '计时'
  amount: number
  detail: string
  days: number
  otH: number
  /** The hours of leave, with pay and without. */
  leaveH: number
  /** The days on which somebody neither came nor was on leave. */
  missing?: number
  /** What a piece worker has made. */
  made: Amount[]
  /** The steps that paid this worker although nobody has set their price. */
  unset?: string[]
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

/** Leave without pay is no income; other deductions are. */
export const taxable = (slip: Reckoned) =>
  payFigures(slip).gross - Math.min(slip.unpaid ?? 0, slip.deduct) - slip.ins - slip.fund - TAX_FREE

/**
 * What is withheld of a slip after what was `paid` earlier in the year. `assumed` is the taxable income of the months that have no
 * slip here. They are taken to lie before the others, and to have been taxed.
 */
export function taxByCumulative(slip: Reckoned, paid: Taxed, assumed = 0) {
  const due = cumTax(assumed + paid.taxable + taxable(slip))
  return yuan(Math.max(0, due - cumTax(assumed) - paid.tax))
}

/** What has moved in a slip, and why. The other figures follow from these, and the first of them is told where none of these has. */
export function changesOf(before: Figures, slip: Reckoned) {
  const moved = FIGURE_KEYS.filter((key) => before[key] !== slip[key])
  const causes = moved.filter((key) => ['base', 'ot', 'bonus', 'deduct'].includes(key))
  const changes = (causes.length ? causes : moved.slice(0, 1)).map((key) => {
    const why = key === 'deduct' && slip.missed ? `，缺勤 ${figureText(slip.missed)} 天` : ''
    return `${FIGURES[key]} ${money(before[key])} → ${money(slip[key])}${why}`
  })
  return changes.join('，')
}

/** The calculation that speaks for a month: a passed one, else the newest. `calcs` are newest first. */
export function salaryDocState<Calc extends { st: Status }>(calcs: readonly Calc[]) {
  const doc = calcs.find(({ st }) => stateOf(st).passed) ?? calcs[0]
  if (!doc) return { st: '未核算', colour: 'amber', doc } as const
  if (stateOf(doc.st).passed) return { st: '核算已通过', colour: 'green', doc } as const
  return doc.st === '已驳回'
    ? ({ st: '核算被驳回', colour: 'red', doc } as const)
    : ({ st: '核算审批中', colour: 'blue', doc } as const)
}

export const calcsFor = <Calc extends { dept: string }>(calcs: readonly Calc[], dept: string) =>
  calcs.filter((calc) => [calc.dept, dept].includes(ALL_DEPTS) || calc.dept === dept)
