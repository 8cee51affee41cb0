/** The facts of a month from which pay is reckoned: attendance, overtime, reports, and the year so far. */
import { isPieceWorker, type Typed, type Work, type YearSoFar } from '../../../api/hr/pay-rules'
import type { Tally } from '../../../api/hr/statistics'
import { round, sum } from '../../../api/money'
import { workedIn } from '../../../api/org/employee-rules'
import type { Employee } from '../../../api/org/people'
import { monthBefore, timeText } from '../../../api/times'
import type { InCompany } from '../../base/lists'
import { hoursToPay } from '../overtime'
import { talliesOf } from '../tallies'
import { type FixedSlip, fixedSlips, isOpen, keptSlips } from './kept'
import { pieceWork } from './pieces'

export interface Facts extends Work {
  tally: Tally
  isPaidByPiece: boolean
  /** HR hasn't said since when they work here, so they are taken for long-standing. */
  isUndated: boolean
  /** The pieces of this month and their wages, and what they bring with those of earlier months. */
  qty: number
  reported: number
  wages: number
}

/** Answers a function that tells an employee's facts. Without a salary on record, a typed basic pay is the salary. */
export async function workIn(reading: InCompany, month: string, employees: Employee[], only?: string) {
  const stayOf = await knownStays(reading)
  const tallyOf = await talliesOf(reading, month, only)
  const hoursOf = await hoursToPay(reading, month)
  const piecesOf = await piecesToPay(reading, month, employees)
  return (employee: Employee, { base = 0 }: Typed = {}): Facts => {
    const salary = employee.salary || base
    const tally = tallyOf(stayOf(employee))
    const { qty, reported, wages, pieces } = piecesOf(employee.no)
    const isPaidByPiece = isPieceWorker(employee, wages)
    return {
      salary,
      // Whoever typed the pay of a month knew how much of it was worked.
      tally: employee.salary ? tally : { ...tally, all: tally.here },
      otH: hoursOf(employee.no),
      // Whoever has reported nothing gets the salary, and what is late comes with the next pieces.
      pieces: isPaidByPiece && (reported || !salary) ? pieces : undefined,
      isPaidByPiece,
      isUndated: !employee.join,
      qty,
      reported,
      wages,
    }
  }
}

/**
 * Records that were entered in the company's own first month often say only when they were entered, so a day of entry
 * in that month is taken for unknown.
 */
async function knownStays(reading: InCompany) {
  const first = await firstMonthHere(reading)
  return (employee: Employee): Employee => {
    const join = employee.join?.startsWith(first) ? undefined : employee.join
    return { ...employee, join, enrolled: undefined }
  }
}

/** The month in which the company began to use the system. */
export async function firstMonthHere({ sql, session }: InCompany) {
  const [company] = await sql<{
    at: number
  }>`select created_at as at from companies where id = ${session.company}`
  return timeText(company!.at).slice(0, 7)
}

/** Answers a function that tells what came of an employee's year before this month. */
export async function yearsBefore(reading: InCompany, month: string) {
  const stayOf = await knownStays(reading)
  const months = Array.from({ length: Number(month.slice(5)) - 1 }, (_, back) => monthBefore(month, back + 1))
  const slips = months.length ? await keptSlips(reading, { from: months.at(-1)!, before: month }) : []
  const paid = new Map<string, FixedSlip[]>()
  for (const slip of slips)
    if (!isOpen(slip)) paid.set(slip.no, [...(paid.get(slip.no) ?? []), slip as FixedSlip])
  return (employee: Employee): YearSoFar => {
    const own = paid.get(employee.no) ?? []
    const worked = months.filter((each) => workedIn(stayOf(employee), each))
    return { paid: own, others: worked.filter((each) => own.every((slip) => slip.month !== each)).length }
  }
}

/** Reports may be confirmed so many months after the pay of the month in which the work was done. */
const LATE_MONTHS = 3

/** What an employee's pieces bring, by month: this month's, and what was earned since earlier months were paid. */
async function piecesToPay(reading: InCompany, month: string, employees: Employee[]) {
  const now = await pieceWork(reading, month, employees)
  const isFixed = await fixedSlips(reading)
  const others = (await keptSlips(reading, { from: monthBefore(month, LATE_MONTHS) })).filter(
    (slip): slip is FixedSlip => slip.month !== month && isFixed(slip) && Boolean(slip.pieces),
  )
  const before = [...new Set(others.map((slip) => slip.month))].filter((each) => each < month)
  const earned = new Map<string, Awaited<ReturnType<typeof pieceWork>>>()
  for (const each of before) earned.set(each, await pieceWork(reading, each, employees))

  return (no: string) => {
    const { qty, wages: reported } = now(no)
    const own = others.filter((slip) => slip.no === no)
    const paidFor = (of: string) => sum(own, (slip) => slip.pieces![of] ?? 0)
    let wages = round(reported - paidFor(month))
    const pieces = { [month]: wages }
    for (const { month: earlier } of own.filter((slip) => slip.month < month)) {
      // What was taken back since is made up for by other pieces.
      const late = Math.max(round(earned.get(earlier)!(no).wages - paidFor(earlier)), -wages)
      if (late) pieces[earlier] = late
      wages = round(wages + late)
    }
    return { qty, reported, pieces, wages }
  }
}
