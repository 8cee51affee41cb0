/** Who has worked and isn't paid for it, so that somebody looks before the pay is approved. */
import { isPieceWorker, money, salaryDue, type Typed } from '../../../api/hr/pay-rules'
import type { Named } from '../../../api/hr/payroll'
import { inScope } from '../../../api/org/employee-rules'
import type { Employee } from '../../../api/org/people'
import type { Acting } from '../../base/lists'
import type { FixedSlip } from './kept'
import { payScopeOf } from './payslips'
import { daysWithoutReport, onlyAtShiftEnd, stepsWithout, termsIn, whoseReportsWait } from './pieces'
import type { Facts } from './work'

export const NOBODY_LACKS: Named = {
  idle: [],
  unreported: [],
  unpriced: [],
  untimed: [],
  salaried: [],
  absent: [],
  waiting: [],
}

interface Calculated {
  people: readonly Employee[]
  /** The slips that are reckoned still. */
  open: readonly FixedSlip[]
  workOf(employee: Employee, typed?: Typed): Facts
}

export async function lacksOf(
  reading: Acting,
  month: string,
  { people, open, workOf }: Calculated,
): Promise<Named> {
  const scope = await payScopeOf(reading)
  const waiting = await whoseReportsWait(reading, month)
  const unpricedOf = await stepsWithout(reading, month, '单价')
  const untimedOf = await stepsWithout(reading, month, '工时')
  const atShiftEndOf = await onlyAtShiftEnd(reading, month)
  const bareDaysOf = await daysWithoutReport(reading, month)
  const byNo = new Map(people.map((each) => [each.no, each]))
  const slips = open.map(({ no, name, typed }) => ({ no, name, ...workOf(byNo.get(no)!, typed) }))
  // Whoever has left, or owns the company, gets a slip only once their reports earn something.
  const seen = people.filter((each) => inScope(scope, each))
  const byPiece = seen.filter((each) => isPieceWorker(each, 1) || termsIn(each, month).length)

  const named = (holds: (work: (typeof slips)[number]) => boolean) =>
    slips.flatMap((each) => (holds(each) ? each.name : []))
  const withWhy = (whyOf: (no: string) => readonly string[]) =>
    byPiece.flatMap(({ no, name }) => (whyOf(no).length ? `${name}（${whyOf(no).join('、')}）` : []))
  function unreportedBy(no: string) {
    const { wages, salary = 0, tally } = slips.find((each) => each.no === no) ?? {}
    const days = wages === undefined ? 0 : bareDaysOf(no)
    // Where nobody knows on which days they came, the salary on record tells that most are missing.
    const isLittle = days === undefined && wages! < salaryDue(salary, tally!) / 2
    return [days ? `${days} 天` : [], isLittle ? `仅 ${money(wages!)}` : [], atShiftEndOf(no)].flat()
  }
  return {
    idle: named(({ isPaidByPiece, made, tally }) => isPaidByPiece && !made.length && tally.here > 0),
    unreported: withWhy(unreportedBy),
    unpriced: withWhy(unpricedOf),
    untimed: withWhy(untimedOf),
    salaried: slips.flatMap(({ name, isPaidByPiece, reported, salary, tally }) =>
      !isPaidByPiece && reported > salaryDue(salary, tally) / 2 ? `${name}（${money(reported)}）` : [],
    ),
    absent: named(({ wages, tally }) => wages === undefined && tally.missing > 0),
    waiting: seen.flatMap(({ no, name }) => (waiting.has(no) ? name : [])),
  }
}
