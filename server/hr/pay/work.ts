/** The facts of a month from which pay is reckoned: attendance, overtime, reports, and the year so far. */
import { isPieceWorker, type Typed, type Work, type YearSoFar } from '../../../api/hr/pay-rules'
import type { Tally } from '../../../api/hr/statistics'
import { round, sum } from '../../../api/money'
import { workedIn } from '../../../api/org/employee-rules'
import type { Employee } from '../../../api/org/people'
import { dayText, monthBefore, timeText } from '../../../api/times'
import type { Amount } from '../../../api/warehouse/units'
import { timeOfId } from '../../base/database'
import type { InCompany } from '../../base/lists'
import { hoursToPay } from '../applications/overtime'
import { talliesOf } from '../attendance/tallies'
import { paidBetween } from './kept'
import { pieceWork, termsIn } from './piece-work'

export interface Facts extends Work {
  tally: Tally
  isPaidByPiece: boolean
  /** On so many days they neither came nor had leave, though a salary pays for days. */
  absent: number
  /** HR hasn't said since when they work here, so they are taken for long-standing. */
  isUndated: boolean
  /** They are paid from the day on which their account came, which needn't be that of their entry. */
  isDatedByAccount: boolean
  /** What was made in the month, and its wages. */
  made: Amount[]
  reported: number
}

/** Answers a function that tells an employee's facts. Without a salary on record, a typed basic pay is the salary. */
export async function workIn(reading: InCompany, month: string, employees: Employee[], only?: string) {
  const stayOf = await knownStays(reading)
  const tallyOf = await talliesOf(reading, month, only)
  const hoursOf = await hoursToPay(reading, month)
  const piecesOf = await pieceWork(reading, month, employees)
  return (employee: Employee, { base = 0 }: Typed = {}): Facts => {
    const stay = stayOf(employee)
    const tally = tallyOf(stay)
    const { made, wages: reported } = piecesOf(employee.no)
    const terms = termsIn(employee, month)
    const isMixed = new Set(terms.map(({ byPiece }) => byPiece)).size > 1
    const isPaidByPiece = isPieceWorker(employee, reported) || isMixed
    // Whoever has reported nothing gets the salary.
    const earnsPieces = isPaidByPiece && (isMixed || reported !== 0)
    const days = terms.map(({ from, until, record, byPiece }) => {
      const join = stay.join && stay.join > from ? stay.join : from
      const left = stay.left && stay.left < until ? stay.left : until
      const salary = earnsPieces && byPiece ? 0 : record.salary || base
      return { salary, tally: terms.length > 1 ? tallyOf({ ...stay, join, left }) : tally }
    })
    const weighed = (key: 'here' | 'missed') => sum(days, ({ salary, tally }) => salary * tally[key])
    const here = sum(days, ({ salary, tally }) => (salary ? tally.here : 0)) || tally.here
    const salary = round(weighed('here') / (here || 1))
    return {
      salary,
      tally: {
        ...tally,
        here,
        // Whoever typed the pay of a month knew how much of it was worked.
        all: terms.some(({ record }) => record.salary) ? tally.all : tally.here,
        // A day costs what its own salary pays for it.
        missed: salary ? round(weighed('missed') / salary, 4) : tally.missed,
      },
      otH: hoursOf(employee.no),
      wages: earnsPieces ? reported : undefined,
      isPaidByPiece,
      absent: sum(days, ({ salary, tally }) => (salary ? tally.missing : 0)),
      isUndated: !employee.join,
      isDatedByAccount: Boolean(stay.join?.startsWith(month) && stay.join === employee.enrolled),
      made,
      reported,
    }
  }
}

/**
 * Records that were entered in the company's own first month often say only when they were entered, so that day is taken
 * for unknown. Any other day of that month is one that somebody has chosen.
 */
async function knownStays(reading: InCompany) {
  const { sql, session } = reading
  const first = await firstMonthHere(reading)
  const rows = await sql<{ no: string; id: number }>`
    select no, id from employees where company = ${session.company}`
  const idOf = new Map(rows.map(({ no, id }) => [no, id]))
  return ({ no, st, join, left, away }: Employee) => {
    const isUnknown = join?.startsWith(first) && join === dayText(0, timeOfId(idOf.get(no)!))
    return { no, st, join: isUnknown ? undefined : join, left, away }
  }
}

/** The month in which the company began to use the system. */
export async function firstMonthHere({ sql, session }: InCompany) {
  const [company] = await sql<{ at: number }>`
    select created_at as at from companies where id = ${session.company}`
  return timeText(company!.at).slice(0, 7)
}

/** Answers a function that tells what came of an employee's year before this month. */
export async function yearsBefore(reading: InCompany, month: string) {
  const stayOf = await knownStays(reading)
  const months = Array.from({ length: Number(month.slice(5)) - 1 }, (_, back) => monthBefore(month, back + 1))
  const paid = months.length ? await paidBetween(reading, months.at(-1)!, month) : undefined
  return (employee: Employee): YearSoFar => {
    const paidBefore = paid?.get(employee.no) ?? { months: '', taxable: 0, tax: 0 }
    const stay = stayOf(employee)
    return {
      paid: paidBefore,
      others: months.filter((each) => !paidBefore.months.includes(each) && workedIn(stay, each)).length,
    }
  }
}
