/**
 * What changes in a month after its payday comes with the next pay: what the month is worth by the facts of today, less what
 * slips have paid for it.
 */
import { stateOf } from '../../../api/approval/documents/record'
import { groupBy } from '../../../api/groups'
import {
  changesOf,
  earned,
  type Late,
  lateOf,
  settledText,
  type Typed,
  untaxed,
} from '../../../api/hr/pay-rules'
import { round, sum } from '../../../api/money'
import { workedIn } from '../../../api/org/employee-rules'
import type { Employee } from '../../../api/org/people'
import { lastDayOf, monthBefore, thisMonth } from '../../../api/times'
import type { InCompany } from '../../base/lists'
import { recordOn } from '../../org/past-facts'
import { CALCULATIONS, type FixedSlip, isPaid, keptSlips } from './kept'
import { type Facts, workIn } from './work'

/** The months in which slips are still made, newest first. Pay goes out after its month, and may be late. */
export const openMonths = () => [0, 1, 2, 3].map((back) => monthBefore(thisMonth(), back))

/** A month that was paid longer ago than this stays as it was. */
const LATE_MONTHS = 12

/** Answers a function that tells what an employee's slip of this month settles of others. */
export async function lateIn(
  reading: InCompany,
  month: string,
  employees: readonly Employee[],
  only?: string,
) {
  const kept = await keptSlips(reading, { from: monthBefore(month, LATE_MONTHS), no: only })
  const paid = kept.filter(isPaid)
  const isSettled = new Set(paid.map(({ no, month }) => no + month))
  const settled = groupBy(
    paid.flatMap(({ no, late = [] }) => late.map((each) => ({ no, ...each }))),
    ({ no, month }) => no + month,
  )
  const recordOf = new Map(employees.map((each) => [each.no, each]))
  const open = [...new Set([month, ...openMonths()])].sort()
  const submitted = await submittedIn(reading, open)
  /**
   * The next open slip does. Whoever has left has none: any later month can have one, and once it is submitted, it alone.
   */
  function settles({ no, month: of }: FixedSlip) {
    const next = open.filter((each) => each > of && !isSettled.has(no + each))
    const worked = next.findIndex((each) => workedIn(recordOf.get(no)!, each))
    const able = worked < 0 ? next : next.slice(0, worked + 1)
    const chosen = able.find((each) => submitted.has(no + each))
    return chosen ? chosen === month : able.includes(month)
  }
  // What came late for the slips of older versions was settled by hand.
  const earlier = paid.filter((slip) => slip.late && slip.month < month && settles(slip))
  const late = new Map<string, Late[]>()
  for (const [of, slips] of groupBy(earlier, (slip) => slip.month)) {
    const then = new Map(slips.map(({ no }) => [no, recordOn(recordOf.get(no)!, lastDayOf(of))]))
    const workOf = await workIn(reading, of, [...then.values()], only)
    for (const slip of slips) {
      const employee = then.get(slip.no)!
      const change = changeSince(slip, employee, workOf(employee, slip.typed), settled.get(slip.no + of))
      if (change.amount || change.otH) late.set(slip.no, [...(late.get(slip.no) ?? []), change])
    }
  }
  return ({ no }: Employee): Late[] => {
    const ahead = settled.get(no + month) ?? []
    const amount = -lateOf({ late: ahead })
    const taken = { month, amount, otH: -sum(ahead, ({ otH }) => otH), why: '已随之后的工资结算' }
    return [...(late.get(no) ?? []), ...(amount ? [taken] : [])]
  }
}

/** Whose pay of which of these months is being approved, or was. */
async function submittedIn(reading: InCompany, months: readonly string[]) {
  const submitted = new Set<string>()
  for (const month of months)
    for (const { st, figures } of await CALCULATIONS.all(reading, { during: month }))
      if (stateOf(st).takes) for (const no of Object.keys(figures)) submitted.add(no + month)
  return submitted
}

/** What has changed in a slip's month since it was paid, beside what other slips have `settled` of that. */
export function changeSince(
  slip: FixedSlip,
  { salary }: Employee,
  work: Facts,
  settled: readonly Late[] = [],
): Late {
  const { month, typed, facts, wages } = slip
  const stays: Typed = {}
  for (const key of ['base', 'ot', 'perf'] as const) if (typed[key] !== facts?.[key]) stays[key] = typed[key]
  // Whoever reported nothing was paid a salary. What they report later brings only what goes beyond it.
  const hadSalary = wages === undefined && work.wages !== undefined && !work.salary && (salary || typed.base)
  // Without a salary on record, the typed basic pay is the salary, which `work` knows.
  if (hadSalary || (!salary && wages === undefined)) delete stays.base
  else if (stays.base !== undefined) stays.base = round(stays.base + (work.wages ?? 0) - (wages ?? 0))
  const now = untaxed(work, stays)
  const before = lateOf({ late: settled })
  const more = round(earned(now) - earned(slip) - before)
  const { base, ot, perf, unpaid = 0, missed } = now
  const deduct = round(slip.deduct + unpaid - (slip.unpaid ?? 0))
  const changes = changesOf(slip, { ...slip, base, ot, perf, deduct, missed })
  return {
    month,
    amount: hadSalary ? Math.max(0, more) : more,
    otH: stays.ot === undefined ? sum([now.otH!, -(slip.otH ?? 0), -sum(settled, ({ otH }) => otH)]) : 0,
    why: [changes, before && `此前已${settledText(before)}`].filter(Boolean).join('，'),
  }
}
