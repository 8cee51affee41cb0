/**
 * Whoever has entered something wrongly takes it back and enters it anew. The new entry belongs to the day of the mistake. Where that
 * lies in an earlier month, the user is asked whether it is the correction or something new.
 */
import { BOOKKEEPING } from '../../../api/finance/duties'
import { round } from '../../../api/money'
import { PLANNING } from '../../../api/production/duties'
import { DAY, HOUR, shortDay, thisMonth } from '../../../api/times'
import type { Caller } from '../../base/caller'
import { newId } from '../../base/database'
import { pruning } from '../../base/jobs'
import type { InCompany } from '../../base/lists'
import { type Entry, isSame } from '../../base/twins'
import { madeIn } from '../../base/made-in'
import { calledAlike } from '../stock/moved-lately'
import { whoSeesTo } from '../../org/people'
import { stockRowOf } from '../stock/rows'
import { inStockUnitIfKnown } from '../stock/units'
import { KEEPING } from '../masters/warehouses'

export const mistakeTables = [
  ...madeIn(
    3,
    // `is_rest` marks what is left of a mistake of which a part has been entered anew. `worker` is whose work it was, and
    // `denied` how often somebody has said that theirs is something else.
    `create table mistakes (
      company bigint not null, id bigint not null, at bigint not null, user_id bigint not null, day text not null,
      told text not null, reason text not null, is_in bigint not null, goods text not null, record text not null,
      qty double precision not null, is_rest bigint not null, worker text not null default '',
      denied bigint not null default 0, primary key (company, id))`,
  ),
  // Who had entered it. `user_id` has taken it back.
  `alter table mistakes add column made_by bigint not null default 0`,
  // A count may correct a thousand goods, and only another one is compared with it.
  `create index mistakes_of_counts on mistakes (company, (reason = 'count'))`,
]

const since = () => Date.now() - 31 * DAY

export const pruneMistakes = pruning((sql) => sql`delete from mistakes where at < ${since()}`)

/** What is entered, as far as a correction is known by it. */
interface Entered {
  /** Why goods move, or what else it is. */
  as: string
  /** The code or the name of the goods. */
  goods: string
  /** Below 0 where they leave. */
  qty: number
  unit?: string
  /** The number of the record for which it is entered; none for a paper by hand. */
  record?: string
  /** Whose work it was. */
  worker?: string
}

interface Mistake extends Facts {
  id: number
  at: number
  user_id: number
  made_by: number
  day: string
  told: string
  is_rest: number
  denied: number
}

interface Entering extends InCompany {
  session: Pick<Caller, 'company' | 'user'>
  entry?: Entry
}

/** A bill of an order, or the refund of a payment. */
export const enteredMoney = (as: 'bill' | 'refund', record: string, qty: number): Entered => ({
  as,
  goods: record,
  record,
  qty,
})

/** A count is corrected by another one of the same goods in that warehouse. */
export const enteredCount = ({ sku, wh, diff }: { sku: string; wh: string; diff: number }): Entered => ({
  as: 'count',
  goods: sku,
  record: `${wh} ${sku}`,
  qty: Math.abs(diff),
})

/**
 * `told` says what had been entered on that day, and what has become of it; `by` is the user who had. `isRest` is for what was taken
 * off an entry that stays: it may be entered elsewhere at once.
 */
export async function noteMistake(
  change: Entering,
  entered: Entered,
  { day, told, by = 0, isRest = false }: { day: string; told: string; by?: number; isRest?: boolean },
) {
  const { sql, session } = change
  const { reason, is_in, goods, record, qty, worker } = await factsOf(change, entered)
  await sql`insert into mistakes (company, id, at, user_id, day, told, reason, is_in, goods, record, qty, worker,
      is_rest, made_by)
    values (${session.company}, ${newId()}, ${Date.now()}, ${session.user}, ${day}, ${told}, ${reason}, ${is_in},
      ${goods}, ${record}, ${qty}, ${worker}, ${Number(isRest)}, ${by})`
}

/**
 * Lets the whole request count on the day of the mistake, if the user says that it corrects one of an earlier month. In the month of the
 * mistake, nothing depends on that, so nobody is asked, and what was entered anew is settled.
 */
export async function askIfCorrected(change: Entering, entered: readonly Entered[]) {
  const { sql, session, entry } = change
  if (!entry) return
  const isCount = entered.some(({ as }) => as === 'count')
  let mistakes = await sql<Mistake>`select * from mistakes
    where company = ${session.company} and (reason = 'count') = ${isCount} and at >= ${since()} order by day, id`
  for (const each of mistakes.length ? entered : []) {
    const facts = await factsOf(change, each)
    const likely = mistakes
      .map((mistake) => ({ ...mistake, common: inCommon(mistake, facts, session.user) }))
      .filter(({ common }) => common)
      .toSorted((a, b) => b.common - a.common)
    for (const mistake of likely) {
      const { id, day, told } = mistake
      if (!(await concerns(change, mistake))) continue
      const question = `${shortDay(day)} 的${told}。现在登记的是它的更正吗？\n是更正的，仍记在 ${shortDay(day)}`
      const asked = { id: `mistake ${id}`, question, same: '更正', again: true } as const
      const isNow = !entry.day && day.startsWith(thisMonth())
      const isIt = isNow || (entry.day ? entry.day === day : await isSame(change, asked))
      if (isIt) {
        if (!isNow) entry.day = day
        mistakes = mistakes.filter((other) => other.id !== id)
        await settle(change, mistake, facts.qty)
        break
      }
      if (!entry.day) await deny(change, mistake)
    }
  }
}

/** Whoever had entered it or taken it back may correct it, and whoever keeps such records. */
async function concerns(change: Entering, { user_id, made_by, worker, reason }: Mistake) {
  const { user } = change.session
  const isMade = NO_GOODS.has(reason) && reason !== 'count'
  const keeping = MONEY.has(reason) ? BOOKKEEPING : isMade ? PLANNING : KEEPING
  return (
    [user_id, made_by].includes(user) ||
    worker === `u${user}` ||
    (await whoSeesTo(change, keeping)).includes(user)
  )
}

type Facts = Awaited<ReturnType<typeof factsOf>>

/** How a new entry, or what was taken back, is compared. Finished goods have a code of their own for each order. */
async function factsOf(reading: InCompany, { as, goods, qty, unit, record = '', worker = '' }: Entered) {
  const row = await stockRowOf(reading, goods)
  const converted = (await inStockUnitIfKnown(reading, { qty: Math.abs(qty), unit }, row ?? {})) ?? 0
  return {
    reason: as,
    is_in: Number(qty > 0),
    goods: calledAlike(row?.name ?? goods),
    record,
    qty: round(converted, 6),
    worker,
  }
}

const FACTS = ['goods', 'qty', 'record'] as const

/** A paper by hand may have told of whatever moves goods, but not of these. */
const NO_GOODS = new Set(['bill', 'refund', 'count', 'work', 'energy', 'stop', 'sampling'])
const MONEY = new Set(['bill', 'refund'])

/**
 * How much the new entry has in common with the mistake; 0 where it is something else. A correction changes one thing: the
 * quantity, the goods, what they are for, who has worked, or, on a paper by hand, whether goods came or left. Whoever has just
 * taken the mistake back may change two, and enter a rest in parts.
 */
function inCommon(mistake: Mistake, entered: Facts, user: number) {
  const { reason, is_in, qty } = entered
  const reasons = [mistake.reason, reason]
  const isAlike =
    mistake.reason === reason || (reasons.includes('hand') && !reasons.some((as) => NO_GOODS.has(as)))
  if (!isAlike) return 0
  const isSoon = mistake.user_id === user && mistake.at > Date.now() - HOUR / 2
  if (mistake.is_rest && !(isSoon ? qty <= mistake.qty : qty === mistake.qty)) return 0
  // A report on a whole order doesn't tell whose work it was.
  const facts = mistake.worker && entered.worker ? [...FACTS, 'worker' as const] : FACTS
  const known = facts.filter((fact) => mistake[fact] || entered[fact])
  const common = known.filter((fact) => mistake[fact] === entered[fact]).length
  const others = known.length - common
  if (mistake.is_in !== is_in) return known.length === 2 && !others ? common : 0
  return others <= (isSoon ? 2 : 1) ? common : 0
}

/** So much of it has been entered anew. The rest may follow at once, as where the goods were for two orders. */
async function settle({ sql, session }: Entering, { id, qty }: Mistake, anew: number) {
  if (anew < qty)
    await sql`update mistakes set at = ${Date.now()}, user_id = ${session.user}, qty = ${round(qty - anew, 6)}, is_rest = 1
      where company = ${session.company} and id = ${id}`
  else await sql`delete from mistakes where company = ${session.company} and id = ${id}`
}

/** The correction may still come. What nobody has recognised twice never will, nor will a rest. */
const deny = ({ sql, session }: Entering, { id, is_rest, denied }: Mistake) =>
  is_rest || denied
    ? sql`delete from mistakes where company = ${session.company} and id = ${id}`
    : sql`update mistakes set denied = denied + 1 where company = ${session.company} and id = ${id}`
