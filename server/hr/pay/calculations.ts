/** Reckoning a month's pay from its attendance, overtime and reports, and its tax from the year's. */
import { hasCome } from '../../../api/hr/attendance-rules'
import { HOURS_A_DAY, isPaidLeave } from '../../../api/hr/choices'
import {
  type AutoPay,
  autoPayFor,
  calculated,
  calculatedForDemo,
  ofDept,
  taxByCumulative,
  type Work,
} from '../../../api/hr/pay-rules'
import { OfDept, OfMonth, type PayrollApi } from '../../../api/hr/payroll'
import { groupBy } from '../../../api/groups'
import { round } from '../../../api/money'
import { instantOf, isWorkDay } from '../../../api/times'
import type { Endpoints } from '../../base/endpoints'
import { type Acting, isDemoCompany } from '../../base/lists'
import { audit } from '../../base/audit'
import { enrolMembers } from '../../org/employees'
import { leaveIn } from '../days'
import { demoWork } from '../demo'
import { hoursToPay } from '../overtime'
import { ROSTER } from '../roster'
import { checkedMonth, EDIT, READ } from '../staff'
import { talliesOf } from '../tallies'
import { isOpen, keepSlip, paidEarlierInYear, payrollOf, salaryIn } from './payslips'
import { pieceWork } from './pieces'

export type CalculationsApi = Pick<PayrollApi, `GET /hr/pay/basis` | `POST /hr/pay/${'auto' | 'tax'}`>

export const calculations: Endpoints<CalculationsApi> = {
  'GET /hr/pay/basis': {
    right: READ,
    async run(reading) {
      const basis = await basisOf(reading, checkedMonth(reading.query.month))
      return basis.map(({ slip, auto }) => ({ no: slip.no, ...auto }))
    },
  },

  'POST /hr/pay/auto': {
    right: EDIT,
    body: OfDept,
    async run(change) {
      const { month, dept } = change.body
      await enrolMembers(change)
      const reckon = isDemoCompany(change) ? calculatedForDemo : calculated
      const open = ofDept(await basisOf(change, checkedMonth(month)), dept).filter(({ slip }) => isOpen(slip))
      const [idle, busy] = [open.filter(hasNoReports), open.filter((each) => !hasNoReports(each))]
      for (const { slip, salary, auto, due } of busy)
        await keepSlip(change, { ...slip, ...reckon(slip, salary, auto, due) })
      return { count: busy.length, idle: idle.map(({ slip }) => slip.name) }
    },
  },

  'POST /hr/pay/tax': {
    right: EDIT,
    body: OfMonth,
    async run(change) {
      const { month } = change.body
      const { slips, employees } = await payrollOf(change, month)
      const open = slips.filter(isOpen)
      const earlier = await paidEarlierInYear(change, month)
      let difference = 0
      for (const slip of open) {
        const first = firstMonthInYear(employees.get(slip.no)?.join, month.slice(0, 4))
        const tax = taxByCumulative(slip, Number(month.slice(5)), earlier.get(slip.no), first)
        difference = round(difference + tax - slip.tax)
        await keepSlip(change, { ...slip, tax })
      }
      await audit(change, '重算个税', `${open.length} 人 · 差额 ${difference}`)
      return { count: open.length, change: difference }
    },
  },
}

/** The number of the year's first month in which somebody worked here. */
const firstMonthInYear = (join = '', year: string) =>
  instantOf(join) && join.startsWith(year) ? Number(join.slice(5, 7)) : 1

interface Basis {
  auto: AutoPay
}

/** A piece worker who has reported nothing is asked about, not paid nothing. */
const hasNoReports = ({ auto: { wt, amount } }: Basis) => wt === '计件' && !amount

/** Each slip with what the month's punches, requests and reports come to. */
async function basisOf(reading: Acting, month: string) {
  const { slips, employees } = await payrollOf(reading, month)
  const workOf = await workIn(reading, month, [...employees.values()])
  const dueOf = await salaryIn(reading, month)
  return slips.map((slip) => {
    const { no, name, dept } = slip
    const employee = employees.get(no)!
    const salary = employee.salary || slip.base
    const due = employee.salary ? dueOf(employee) : salary
    return { slip, dept, salary, due, auto: autoPayFor(employee, salary, workOf(no, name)) }
  })
}

async function workIn(reading: Acting, month: string, employees: Parameters<typeof pieceWork>[2]) {
  const piecesOf = await pieceWork(reading, month, employees)
  if (isDemoCompany(reading)) return (no: string, name: string): Work => demoWork(no, name, piecesOf(no).qty)
  const [tallyOf, hoursOf, offOf] = [
    await talliesOf(reading, month),
    await hoursToPay(reading, month),
    await missedIn(reading, month),
  ]
  return (no: string): Work => ({
    ...piecesOf(no),
    ...offOf(no),
    days: tallyOf(no).days,
    otH: hoursOf(no),
  })
}

/** Answers a function that tells on how many working days somebody had leave, and how much of it was without pay. */
async function missedIn(reading: Acting, month: string) {
  const classes = new Map(
    (await ROSTER.all(reading, { during: month })).map(({ date, emp, cls }) => [date + emp, cls]),
  )
  const isExpected = (day: string, emp: string) => {
    const cls = classes.get(day + emp)
    return cls ? cls !== '休息' : isWorkDay(day)
  }
  const missed = (await leaveIn(reading, month)).filter(
    (each) => !hasCome(each) && isExpected(each.day, each.emp),
  )
  const byPerson = groupBy(missed, ({ emp }) => emp)
  return (no: string) => {
    const off = byPerson.get(no) ?? []
    const unpaid = off.filter(({ on_leave }) => !isPaidLeave(on_leave))
    return { off: off.length, leaveH: unpaid.length * HOURS_A_DAY }
  }
}
