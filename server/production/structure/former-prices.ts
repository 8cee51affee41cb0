/** What work earns is a fact of its day: work of an earlier day that is entered now is paid as it was then. */
import type { StandardOperation } from '../../../api/production/structure/operation-library'
import type { RoutingStep } from '../../../api/production/structure/routings'
import { dayText, instantOf } from '../../../api/times'
import type { InCompany } from '../../base/lists'

export const formerPriceTables = [
  // `rt` is the routing whose steps had these prices, or empty for the library of operations.
  `create table former_prices (company bigint not null, rt text not null, until text not null, priced text not null,
    primary key (company, rt, until))`,
]

/** A routing's step, or an operation of the library. */
export type Priced = Pick<StandardOperation, 'id' | 'name'> &
  Partial<
    Pick<StandardOperation, 'unit' | 'wage' | 'wage_type'> &
      Pick<RoutingStep, 'outUnit' | 'mode' | 'rate' | 'stdH' | 'unpaid' | 'ins'>
  >

export const rateOf = ({ rate, wage = 0 }: Priced) => rate || wage

/** The company's library, in its order. */
export async function standardOperations({ sql, session }: InCompany) {
  const rows =
    await sql<StandardOperation>`select id, seq, name, wage_type, wage, unit from standard_operations
    where company = ${session.company} order by seq`
  return rows.map(({ wage, ...row }): StandardOperation => (wage === null ? row : { ...row, wage }))
}

/**
 * Keeps the prices that held until yesterday. A new company sets them late, so what had none is left out: its first price
 * holds for all days before.
 */
export async function keepPrices({ sql, session }: InCompany, rt: string, all: readonly Priced[]) {
  const priced = all
    .filter(({ rate, unpaid, wage }) => rate || unpaid || wage !== undefined)
    .map(({ ins: _ins, ...each }) => each)
  await sql`insert into former_prices (company, rt, until, priced)
    values (${session.company}, ${rt}, ${dayText(-1)}, ${JSON.stringify(priced)})
    on conflict (company, rt, until) do nothing`
}

const TERMS = ['mode', 'wage_type', 'rate', 'wage', 'unit', 'stdH', 'unpaid'] as const

/** These were mistyped: on all days on which they stand, those of `now` held. */
export async function replacePrices(
  { sql, session }: InCompany,
  rt: string,
  mistyped: readonly Priced[],
  now: readonly Priced[],
) {
  const rows = await sql<{ until: string; priced: string }>`select until, priced from former_prices
    where company = ${session.company} and rt = ${rt}`
  const right = (each: Priced) =>
    mistyped.some((other) => other.id === each.id && TERMS.every((term) => other[term] === each[term]))
      ? now.find(({ id }) => id === each.id)!
      : each
  for (const { until, priced } of rows)
    await sql`update former_prices set priced = ${JSON.stringify(JSON.parse(priced).map(right))}
      where company = ${session.company} and rt = ${rt} and until = ${until}`
}

/** A price until the end of a day, and the higher one that was promised for the day after it, and lowered on that. */
type Former = Priced & { promised?: Priced }

/** What is made today was promised the price that is being lowered, so the lower one holds from tomorrow. */
export async function keepPromises(
  { sql, session }: InCompany,
  rt: string,
  before: readonly Priced[],
  all: readonly Priced[],
) {
  const until = dayText(-1)
  const [row] = await sql<{ priced: string }>`select priced from former_prices
    where company = ${session.company} and rt = ${rt} and until = ${until}`
  const priced = (JSON.parse(row?.priced ?? '[]') as Former[]).map((each) => {
    const [was, now] = [before, all].map((steps) => steps.find(({ id }) => id === each.id))
    if (!was || !now) return each
    const best = each.promised && isLower(was, each.promised) ? each.promised : was
    return { ...each, promised: isLower(now, best) ? { ...best, ins: undefined } : undefined }
  })
  await sql`update former_prices set priced = ${JSON.stringify(priced)}
    where company = ${session.company} and rt = ${rt} and until = ${until}`
}

export const isLower = (one: Priced, other: Priced) =>
  (['mode', 'wage_type', 'unit', 'outUnit'] as const).every((key) => one[key] === other[key]) &&
  rateOf(one) < rateOf(other)

/** All of them with their prices of that day, and after them what had a price and is gone. */
export async function pricedOn<Each extends Priced>(
  { sql, session }: InCompany,
  { rt, day, now }: { rt: string; day: string; now: readonly Each[] },
): Promise<Each[]> {
  const dayBefore = dayText(-1, instantOf(day))
  const rows = await sql<{ until: string; priced: string }>`select until, priced from former_prices
    where company = ${session.company} and rt = ${rt} and until >= ${dayBefore} order by until`
  const former = rows.flatMap(({ until, priced }): Each[] => {
    const then: (Each & { promised?: Each })[] = JSON.parse(priced)
    return until >= day ? then : then.flatMap(({ promised }) => promised ?? [])
  })
  const then = now.map((each) => {
    const isSame = ({ id, unit, outUnit }: Each) =>
      id === each.id && unit === each.unit && outUnit === each.outUnit
    return { ...(former.find(isSame) ?? each), name: each.name }
  })
  return [...then, ...former]
}
