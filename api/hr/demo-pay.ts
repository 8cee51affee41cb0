/** The demonstration company's pay, whose figures are made up. */
import { grouped } from '../money'
import { HOURS_A_DAY } from './choices'
import {
  type AutoPay,
  type Figures,
  isPieceWorker,
  money,
  overtimePay,
  type Paid,
  PIECE_RATE,
  STANDARD_DAYS,
  taxByCumulative,
  type Typed,
  yuan,
} from './pay-rules'

export interface DemoWork {
  days: number
  otH: number
  leaveH: number
  qty: number
}

/** A payslip's first figures. */
export function calcPay(salary: number, otH: number): Figures {
  const [base, ot, perf] = [yuan(salary), overtimePay(salary, otH), yuan(salary * 0.1)]
  return { base, ot, perf, bonus: 0, deduct: 0, ...withheld(base + ot + perf, salary) }
}

export function autoPayFor(employee: Paid, { days, otH, leaveH, qty }: DemoWork): AutoPay {
  if (isPieceWorker(employee)) {
    const detail = `完成 ${grouped(qty)} 件 × ¥${PIECE_RATE}/件`
    return {
      wt: '计件',
      amount: yuan(qty * PIECE_RATE),
      detail,
      days: 0,
      otH: 0,
      leaveH: 0,
      made: [{ qty, unit: '件' }],
    }
  }
  const { salary = 0 } = employee
  const dayPay = salary / STANDARD_DAYS
  const amount = yuan(dayPay * days + overtimePay(salary, otH) - yuan((dayPay / HOURS_A_DAY) * leaveH))
  const detail = `出勤 ${days} 天 × 日薪 ${money(yuan(dayPay))} + 加班 ${otH}h + 请假扣 ${leaveH}h`
  return { wt: '计时', amount, detail, days, otH, leaveH, made: [] }
}

/** What the automatic calculation types into a slip. Overtime is whatever the amount has above the salary. */
export function calculated({ bonus, deduct }: Figures, salary: number, { wt, amount }: AutoPay): Typed {
  if (wt === '计件') {
    const earned = { base: amount, ot: 0, perf: 0, bonus: 0, deduct: 0 }
    return { ...earned, ...withheld(amount, amount) }
  }
  const [base, perf] = [yuan(salary), yuan(salary * 0.1)]
  const ot = Math.max(0, amount - base - perf)
  const gross = base + ot + perf + bonus
  return { base, ot, perf, bonus, deduct, ...withheld(gross, gross) }
}

/** The tax of the year's month of this number, after months that were all like it. */
export function taxInMonth(slip: Figures, month: number) {
  const { base, ot, perf, bonus, ins, fund } = slip
  const taxable = base + ot + perf + bonus - ins - fund - 5000
  return taxByCumulative(slip, { taxable: 0, tax: 0 }, taxable * (month - 1))
}

/** Insurance and fund on `insured`, and a flat 3 % of tax on what is left of the income. */
function withheld(income: number, insured: number) {
  const [ins, fund] = [yuan(insured * 0.105), yuan(insured * 0.07)]
  return { ins, fund, tax: yuan(Math.max(0, (income - ins - fund - 5000) * 0.03)) }
}
