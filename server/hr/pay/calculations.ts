/**
 * The two buttons that reckon pay. An open slip is reckoned whenever it is read, so they only take back what was typed
 * over the reckoning, and name those whose facts are worth a look.
 */
import { autoPayFor, calculated, taxInMonth } from '../../../api/hr/demo-pay'
import { HOURS_A_DAY } from '../../../api/hr/choices'
import {
  type AutoPay,
  type FigureKey,
  lateOf,
  lateText,
  money,
  ofDept,
  overtimePay,
  salaryFor,
  type Typed,
  yuan,
} from '../../../api/hr/pay-rules'
import { OfDept, OfMonth, type PayrollApi } from '../../../api/hr/payroll'
import { grouped, round, sum } from '../../../api/money'
import { audit, type Endpoints } from '../../base/endpoints'
import { type Acting, type InCompany, isDemoCompany } from '../../base/lists'
import { enrolMembers } from '../../org/employees'
import { demoWork } from '../demo'
import { checkedMonth, EDIT, mayTouch, READ } from '../staff'
import { lacksOf } from './lacks'
import { type FixedSlip, isOpen, keepSlip } from './kept'
import { payrollOf } from './payslips'
import { pieceWork, stepsWithout } from './piece-work'
import { type Facts, workIn } from './work'

export type CalculationsApi = Pick<PayrollApi, `GET /hr/pay/basis` | `POST /hr/pay/${'auto' | 'tax'}`>

/** The figures that follow from the month's work. */
const BY_WORK: FigureKey[] = ['base', 'ot', 'perf', 'ins', 'fund', 'tax']

/**
 * The basis only reads and explains. The other two write, and keep to slips that are open and that
 * the session may touch.
 */
export const calculations: Endpoints<CalculationsApi> = {
  'GET /hr/pay/basis': {
    right: READ,
    async run(reading, query) {
      const month = checkedMonth(query.month)
      const { slips, employees, ...payroll } = await payrollOf(reading, month)
      const people = [...employees.values()]
      if (isDemoCompany(reading)) {
        const autoOf = await demoPay(reading, month, people)
        return slips.map((slip) => ({ no: slip.no, ...autoOf(slip) }))
      }
      // The work of the month is read anew only where payrollOf didn't hand it over.
      const workOf = payroll.workOf ?? (await workIn(reading, month, people))
      const unsetOf = await stepsWithout(reading, month, '单价')
      return slips.map(({ no, typed }) => {
        // What was typed goes in as well, since a typed basic pay may stand in for a salary that
        // the record lacks.
        const auto = explained(workOf(employees.get(no)!, typed))
        // Steps without a price matter only to those paid by the piece; the others get an empty
        // list.
        return { no, ...auto, unset: auto.wt === '计件' ? unsetOf(no) : [] }
      })
    },
  },

  'POST /hr/pay/auto': {
    right: EDIT,
    body: OfDept,
    // Enrolling comes first, so that new members are among the slips read below.
    async run(change, { month, dept }) {
      await enrolMembers(change)
      const touches = await mayTouch(change)
      const { slips, employees, ...payroll } = await payrollOf(change, month)
      const open = ofDept(slips, dept).filter((slip) => isOpen(slip) && touches(slip))
      const people = [...employees.values()]
      if (isDemoCompany(change)) {
        const autoOf = await demoPay(change, month, people)
        for (const slip of open) {
          // Without a salary on record the slip's own basic pay serves, as in demoPay.
          const salary = employees.get(slip.no)!.salary || slip.base
          // The demo company has no month's work to reckon from, so the calculated figures are
          // stored as typed ones.
          await keepSlip(change, { ...slip, typed: calculated(slip, salary, autoOf(slip)) })
        }
        return { count: open.length }
      }
      const workOf = payroll.workOf ?? (await workIn(change, month, people))
      // Without a salary on record, the typed basic pay is the salary, and stays.
      const hasTypedSalary = ({ no, typed }: FixedSlip) =>
        !employees.get(no)!.salary && workOf(employees.get(no)!, typed).wages === undefined
      for (const slip of open) {
        // Basic pay stays typed only for somebody with neither a salary nor piece wages. Somebody
        // with no salary who has reported piece work gets it reckoned from the wages again.
        const keys = BY_WORK.filter((key) => key !== 'base' || !hasTypedSalary(slip))
        await takeBack(change, slip, keys)
      }
      // The count covers the open slips, including those from which nothing had to be taken back.
      return {
        count: open.length,
        ...(await lacksOf(change, month, { people: ofDept(people, dept), open, workOf })),
      }
    },
  },

  'POST /hr/pay/tax': {
    right: EDIT,
    body: OfMonth,
    async run(change, { month }) {
      const touches = await mayTouch(change)
      // Read twice: once for the old taxes, and again after the loop. takeBack only removes the
      // typed tax, so the new one is known only when the payroll is read again.
      const openSlips = async () =>
        (await payrollOf(change, month)).slips.filter((slip) => isOpen(slip) && touches(slip))
      const before = await openSlips()
      for (const slip of before) {
        // The month goes in as a number: 2027-02 gives 2.
        const tax = taxInMonth(slip, Number(month.slice(5)))
        if (isDemoCompany(change)) await keepSlip(change, { ...slip, typed: { ...slip.typed, tax } })
        else await takeBack(change, slip, ['tax'])
      }
      const taxes = (slips: FixedSlip[]) => sum(slips, ({ tax }) => tax)
      // New less old, so a positive difference means that more tax is withheld than before.
      const difference = round(taxes(await openSlips()) - taxes(before))
      await audit(change, '重算个税', `${before.length} 人 · 差额 ${difference}`)
      return { count: before.length, change: difference }
    },
  },
}

/** Lets these figures be reckoned again. */
async function takeBack(change: InCompany, slip: FixedSlip, keys: FigureKey[]) {
  // Works on a copy, because the length of the slip's own record is compared below. A slip on
  // which none of these figures was typed isn't written at all.
  const typed: Typed = { ...slip.typed }
  for (const key of keys) delete typed[key]
  if (Object.keys(typed).length < Object.keys(slip.typed).length) await keepSlip(change, { ...slip, typed })
}

/** What the screens tell of the month's work, beside the slip. */
function explained({ salary, tally, otH, made, reported, wages, late, ...facts }: Facts): AutoPay {
  const { isPaidByPiece, isUndated, isDatedByAccount } = facts
  const { base, cut } = salaryFor(salary, tally)
  // The sum settled from earlier months. It goes into the amount on both paths below, and lateText
  // puts it into words.
  const settled = lateOf({ late })
  // Wages of 0 still take this path; only undefined means that the month isn't reckoned by the
  // piece.
  if (wages !== undefined) {
    // Somebody may have days on a monthly salary in the same month. They are paid beside the piece
    // wages, after what was cut for absence.
    const salaried = yuan(base - cut)
    const done = made.map(({ qty, unit }) => `${grouped(round(qty, 3))} ${unit}`).join('、')
    const parts = [
      done && `完成 ${done}，报工工资合计 ${money(wages)}`,
      salaried && `按月薪的日子 ${money(salaried)}`,
      lateText(late),
    ]
    const amount = round(wages + salaried + settled)
    // Days and hours are 0 because the piece wages don't follow from attendance.
    return { wt: '计件', amount, detail: parts.filter(Boolean).join('，'), days: 0, otH: 0, leaveH: 0, made }
  }
  const { days, leave, missing } = tally
  // Parts that are false, 0 or empty are filtered out of the detail, so a month without leave says
  // nothing of leave.
  const parts = [
    isPaidByPiece && (made.length ? '本月报工没有工资' : '本月没有报工'),
    lateText(late),
    salary ? `月薪 ${money(salary)}` : '档案未填月薪',
    `出勤 ${days} 天`,
    leave && `请假 ${leave} 天`,
    missing && `旷工 ${missing} 天`,
    otH && `加班 ${otH}h`,
    cut && `缺勤扣 ${money(yuan(cut))}`,
    reported && `报工工资 ${money(reported)} 未计入`,
    isUndated && '档案未填入职日期，按整月在职计',
    isDatedByAccount && '入职日期是账号开通当天，如更早入职请在档案中修改',
  ]
  // Base and cut go through yuan separately, so the cut named in the detail is the very sum that
  // the amount loses.
  return {
    wt: isPaidByPiece ? '计件' : '计时',
    amount: round(yuan(base) + overtimePay(salary, otH) - yuan(cut) + settled),
    detail: parts.filter(Boolean).join('，'),
    days,
    otH,
    leaveH: leave * HOURS_A_DAY,
    missing,
    made: [],
  }
}

/**
 * Reads the piece work once and returns a function for single slips. Each slip's employee has to
 * be in the list, which is why the callers pass everybody the payroll returned.
 */
async function demoPay(reading: Acting, month: string, employees: Parameters<typeof pieceWork>[2]) {
  const piecesOf = await pieceWork(reading, month, employees)
  const byNo = new Map(employees.map((each) => [each.no, each]))
  return ({ no, name, base }: FixedSlip) => {
    const employee = byNo.get(no)!
    // Adds up the quantities of all that was made, whatever the unit.
    const reported = sum(piecesOf(no).made, ({ qty }) => qty)
    return autoPayFor({ ...employee, salary: employee.salary || base }, demoWork(no, name, reported))
  }
}
