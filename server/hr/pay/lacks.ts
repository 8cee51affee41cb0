/** Who has worked and isn't paid for it, so that somebody looks before the pay is approved. */
import { hasCome } from '../../../api/hr/attendance-rules'
import { FIRST_SALARY } from '../../../api/hr/import-rules'
import { money, type Named, salaryDue, type Typed, unreportedDays } from '../../../api/hr/pay-rules'
import { round, figureText } from '../../../api/money'
import { inScope } from '../../../api/org/employee-rules'
import type { Employee } from '../../../api/org/people'
import { dayText } from '../../../api/times'
import type { Acting } from '../../base/lists'
import { unreportedIn } from '../../production/work-done/daily-output'
import { PROCESS_LOGS } from '../../production/structure/process-logs'
import { daysIn } from '../attendance/days'
import type { FixedSlip } from './kept'
import { payScopeOf } from './payslips'
import { ownOf, salariedIn, stepsWithout, termsIn, whoseReportsWait } from './piece-work'
import type { Facts } from './work'

interface Calculated {
  people: readonly Employee[]
  /** The slips that are reckoned still. */
  open: readonly FixedSlip[]
  /**
   * What somebody has typed on a slip is handed in too, so that the facts take it into account.
   * Without a slip it can be left out.
   */
  workOf(employee: Employee, typed?: Typed): Facts
}

/**
 * `people` has to hold the employee of every open slip, since `byNo.get(no)!` is used unchecked.
 */
export async function lacksOf(
  reading: Acting,
  month: string,
  { people, open, workOf }: Calculated,
): Promise<Named> {
  const scope = await payScopeOf(reading)
  const waiting = await whoseReportsWait(reading, month)
  const unpricedOf = await stepsWithout(reading, month, '单价')
  const untimedOf = await stepsWithout(reading, month, '工时')
  const atShiftEndOf = await ownOf(reading, await unreportedIn(reading, month))
  const logsOf = await ownOf(reading, await PROCESS_LOGS.all(reading, { during: month }))
  const daysOf = await daysIn(reading, month)
  const byNo = new Map(people.map((each) => [each.no, each]))
  const slips = open.map(({ no, name, typed }) => ({ no, name, typed, ...workOf(byNo.get(no)!, typed) }))
  // Whoever has left, or owns the company, gets a slip only once their reports earn something.
  const seen = people.filter((each) => inScope(scope, each))
  // Terms may change within a month, and one stretch by piece is enough to be looked at here.
  const byPiece = seen.filter((each) => termsIn(each, month).some((terms) => terms.byPiece))

  const named = (holds: (work: (typeof slips)[number]) => boolean) =>
    slips.flatMap((each) => (holds(each) ? each.name : []))
  // Gives for instance `name（裁切、注塑）`, and drops whoever has no reasons. `whyOf` is called twice
  // for a person, so it has to answer the same each time.
  const withWhy = (whyOf: (no: string) => readonly string[]) =>
    byPiece.flatMap(({ no, name }) => (whyOf(no).length ? `${name}（${whyOf(no).join('、')}）` : []))
  // Without any attendance the answer is empty. `isUnsalaried` then takes it that they didn't
  // come, while `unreportedBy` falls back on comparing their wages with the salary.
  const cameOn = (no: string) => (daysOf.get(no) ?? []).filter(hasCome).map(({ day }) => day)
  /** Whose reports lack something, or wait, is named for that. */
  const isUnsalaried = ({ no, salary, wages, made }: (typeof slips)[number]) =>
    !salary &&
    !wages &&
    (made.length > 0 || cameOn(no).length > 0) &&
    !(waiting.has(no) || untimedOf(no).length || atShiftEndOf(no).length)
  function unreportedBy(no: string) {
    const atShiftEnd = atShiftEndOf(no).map(
      ({ op, qty, unit }) => `${op} ${figureText(round(qty, 3))}${unit}`,
    )
    // Somebody who works by piece may have no open slip. Then `wages` is undefined, just as for
    // work without wages, and only the quantities from the shift's end are told.
    const { wages, tally } = slips.find((each) => each.no === no) ?? {}
    if (wages === undefined) return atShiftEnd
    const onSalary = salariedIn(byNo.get(no)!, month)
    // Both ends of a stretch on salary belong to it: with one from the 1st to the 15th, the 15th
    // needs no report and the 16th does.
    const isPieceDay = (day: string) => !onSalary.some(({ from, until }) => day >= from && day <= until)
    // Today is left out, as its reports may still come in.
    const came = cameOn(no).filter((day) => day < dayText() && isPieceDay(day))
    const days = came.length && unreportedDays(came, new Set(logsOf(no).map(({ date }) => date)))
    // Where nobody knows on which days they came, the salary on record tells that most are missing.
    const isLittle = !cameOn(no).length && wages < salaryDue(byNo.get(no)!.salary ?? 0, tally!) / 2
    return [days ? `${days} 天` : [], isLittle ? `仅 ${money(wages)}` : [], atShiftEnd].flat()
  }
  // The lists overlap, so one person can be named in several. Those made from `slips` lack whoever
  // has no open slip, while `withWhy` and `waiting` go by the people in scope. In `salaried`,
  // somebody with 8,000 due is named from above 4,000 of reported work, but with `FIRST_SALARY`
  // from above 0.
  return {
    idle: named((each) => each.isPaidByPiece && !each.made.length && salaryDue(each.salary, each.tally) > 0),
    unsalaried: named(isUnsalaried),
    unreported: withWhy(unreportedBy),
    unpriced: withWhy(unpricedOf),
    untimed: withWhy(untimedOf),
    salaried: slips.flatMap(({ name, isPaidByPiece, reported, salary, tally }) =>
      // With the salary that every newcomer gets, nobody has said yet that it pays for the pieces.
      !isPaidByPiece && reported > (salary === FIRST_SALARY ? 0 : salaryDue(salary, tally) / 2)
        ? `${name}（${money(reported)}）`
        : [],
    ),
    absent: named(({ absent }) => absent > 0),
    overtime: slips.flatMap(({ name, wages, otH, typed }) =>
      wages !== undefined && otH && typed?.ot === undefined ? `${name}（${figureText(otH)} 小时）` : [],
    ),
    waiting: seen.flatMap(({ no, name }) => (waiting.has(no) ? name : [])),
  }
}
