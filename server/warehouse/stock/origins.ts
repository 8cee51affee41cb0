/**
 * Where the goods in the stores came from and what they went into, first in, first out. Each receipt keeps the purchase or
 * the work order that brought it, and a batch that somebody types keeps the purchase with which it came. Only `bookStock`
 * and the batches write here; the traces read it.
 */
import { round, partsOf, sum } from '../../../api/money'
import { rest } from '../../../api/purchasing/amounts'
import { newId } from '../../base/database'
import type { InCompany } from '../../base/lists'
import { madeIn } from '../../base/made-in'
import { displaced, type Shelf } from './shelves'

/** The origin of what lay in the stores before anybody noted it. */
export const UNKNOWN_ORIGIN = '?'

export const originTables = madeIn(
  3,
  // What came first leaves first. A part that gets a batch, or lies in another store, keeps its `age`.
  `create table goods_origins (
    company bigint not null, id bigint not null, sku text not null, wh text not null, origin text not null,
    batch_no text not null, qty double precision not null check (qty >= 0), age bigint not null default 0,
    primary key (company, id));
  create index goods_that_are_left on goods_origins (company, sku, id) where qty > 0;
  create index goods_origins_by_batch on goods_origins (company, batch_no);
  create table goods_uses (
    company bigint not null, id bigint not null, sku text not null, origin text not null, used_by text not null,
    paper text not null, qty double precision not null, primary key (company, id));
  create index goods_uses_by_user on goods_uses (company, used_by, sku);
  create index goods_uses_by_origin on goods_uses (company, origin)`,
)

interface Left {
  id: number
  age: number
  wh: string
  origin: string
  batch_no: string
  qty: number
}

/** The oldest first. */
const leftOf = ({ sql, session }: InCompany, sku: string) => sql<Left>`
  select id, age, wh, origin, batch_no, qty from goods_origins
  where company = ${session.company} and sku = ${sku} and qty > 0 order by age, id`

const add = (
  { sql, session }: InCompany,
  sku: string,
  { age, wh, origin, batch_no, qty }: Omit<Left, 'id'>,
) =>
  sql`insert into goods_origins (company, id, age, sku, wh, origin, batch_no, qty)
    values (${session.company}, ${newId()}, ${age}, ${sku}, ${wh}, ${origin}, ${batch_no}, ${qty})`

/** Takes so much of these goods, in their order, and answers the parts. */
async function takeFrom({ sql, session }: InCompany, goods: readonly Left[], wanted: number) {
  const parts = partsOf(goods, wanted)
  for (const { id, left } of parts) {
    goods.find((each) => each.id === id)!.qty = left
    await sql`update goods_origins set qty = ${left} where company = ${session.company} and id = ${id}`
  }
  return parts
}

/** The same of these batches, as far as they have it, and then of the others. */
async function takeOut(change: InCompany, goods: readonly Left[], wanted: number, batches: readonly Part[]) {
  const parts: Left[] = []
  const take = async (from: readonly Left[], most = Infinity) => {
    const missing = rest(
      wanted,
      sum(parts, ({ qty }) => qty),
    )
    parts.push(...(await takeFrom(change, from, Math.min(most, missing))))
  }
  for (const { batch_no, qty } of batches) await take(goods.filter((each) => each.batch_no === batch_no), qty) // prettier-ignore
  await take(goods)
  return parts
}
type Part = Pick<Left, 'batch_no' | 'qty'>

const inFront = (goods: readonly Left[], isFirst: (each: Left) => boolean) => [
  ...goods.filter(isFirst),
  ...goods.filter((each) => !isFirst(each)),
]

interface Goods {
  sku: string
  wh: string
  qty: number
}

/** Goods that have come into a store, from a purchase or a work order where `origin` names one. */
export const noteArrival = (
  change: InCompany,
  { sku, ...goods }: Goods & Pick<Left, 'origin' | 'batch_no'>,
) => add(change, sku, { age: newId(), ...goods })

interface Leaving extends Goods {
  /** The batches that they were taken from, as far as they had any. */
  batches: readonly Part[]
  /** The work order, order or shipment that they are for, and the paper that takes them. */
  usedBy: string
  paper: string
}

/** Goods that leave a store: those of their batches, then the oldest that lie there, then the oldest of any store. */
export async function noteLeaving(change: InCompany, { sku, wh, qty, batches, usedBy, paper }: Leaving) {
  const left = inFront(await leftOf(change, sku), (each) => each.wh === wh)
  const uses = new Map<string, number>()
  const parts = await takeOut(
    change,
    inFront(left, ({ batch_no }) => !batch_no),
    qty,
    batches,
  )
  for (const part of parts) uses.set(part.origin, round((uses.get(part.origin) ?? 0) + part.qty, 6))
  const missing = rest(
    qty,
    sum(parts, (part) => part.qty),
  )
  if (missing) uses.set('', round((uses.get('') ?? 0) + missing, 6))
  const { sql, session } = change
  for (const [origin, used] of uses)
    await sql`insert into goods_uses (company, id, sku, origin, used_by, paper, qty)
      values (${session.company}, ${newId()}, ${sku}, ${origin}, ${usedBy}, ${paper}, ${used})`
}

/** Goods that were carried to another store lie there, those without a batch before the others. */
export async function moveOrigins(change: InCompany, sku: string, shelves: readonly Shelf[], to: string) {
  const left = inFront(await leftOf(change, sku), ({ batch_no }) => !batch_no)
  for (const { each, shelf } of displaced(left, shelves, to))
    for (const part of await takeFrom(change, [each], shelf.qty))
      await add(change, sku, { ...part, wh: shelf.wh })
}

/**
 * A movement by hand gives way to a record's own, or that of a `record` is taken back. What it had taken lies in front
 * again, so that whoever comes next takes the very same; what it had `brought` is gone. Answers of which batches.
 */
export async function noteUndone(
  change: InCompany,
  { sku, wh, qty }: Goods,
  record = '',
  brought: readonly Part[] = [],
) {
  if (qty < 0) {
    const newest = inFront((await leftOf(change, sku)).toReversed(), ({ origin }) => origin === record)
    return (await takeOut(change, newest, -qty, brought)).filter(({ batch_no }) => batch_no)
  }
  const { sql, session } = change
  const uses = await sql<{ id: number; origin: string; qty: number }>`
    select id, origin, qty from goods_uses where company = ${session.company} and used_by = ${record} and sku = ${sku}
    order by id desc limit 20`
  for (const { id, origin, qty: back, left } of partsOf(
    [...uses, { id: 0, origin: '', qty: Infinity }],
    qty,
  )) {
    // Below all others, and so the first to be taken.
    await add(change, sku, { age: -newId(), wh, origin, batch_no: '', qty: back })
    if (id) await sql`update goods_uses set qty = ${left} where company = ${session.company} and id = ${id}`
  }
  return []
}

/**
 * What somebody means who types a batch of goods that lie there already: the newest receipt of just that quantity, or
 * else what came last.
 */
async function meant(reading: InCompany, { sku, qty }: Omit<Goods, 'wh'>) {
  const unnamed = (await leftOf(reading, sku)).filter((each) => !each.batch_no).toReversed()
  const same = unnamed.find((each) => each.qty === qty)
  return same ? [same] : unnamed
}

/** The store into which those goods came. */
export const storeMeant = async (reading: InCompany, goods: Omit<Goods, 'wh'>) =>
  (await meant(reading, goods))[0]?.wh

type Named = Omit<Goods, 'wh'> & { batch_no: string }

/** Goods that lie there already belong to the batch from now on. */
export const nameBatch = async (change: InCompany, goods: Named) =>
  nameEach(change, goods, await meant(change, goods))

/** What has just come back belongs to its batch again. */
export async function nameReturned(change: InCompany, goods: Named) {
  const unnamed = (await leftOf(change, goods.sku)).filter(({ batch_no }) => !batch_no)
  const newest = unnamed.toSorted((a, b) => b.id - a.id)
  return nameEach(change, goods, newest)
}

async function nameEach(change: InCompany, { sku, qty, batch_no }: Named, goods: readonly Left[]) {
  for (const part of await takeFrom(change, goods, qty)) await add(change, sku, { ...part, batch_no })
}

/** The purchases that brought the goods of a batch which are left. */
export const originsOfBatch = ({ sql, session }: InCompany, { sku, batch_no }: Omit<Named, 'qty'>) =>
  sql<Pick<Left, 'origin' | 'qty'>>`
    select origin, sum(qty) as qty from goods_origins
    where company = ${session.company} and sku = ${sku} and batch_no = ${batch_no} and qty > 0 group by origin`

/**
 * The purchases from which a work order got its material; '' for what came by none. Nothing where nobody has noted it.
 * `paper` is a pick of its own, where there was one.
 */
export async function originsFor(
  { sql, session }: InCompany,
  { usedBy, sku, paper }: { usedBy: string; sku: string; paper: string },
) {
  const uses = await sql<{ origin: string; paper: string }>`
    select origin, paper from goods_uses
    where company = ${session.company} and used_by = ${usedBy} and sku = ${sku} and qty > 0 order by id`
  const own = uses.filter((use) => use.paper === paper)
  const origins = new Set((own.length ? own : uses).map(({ origin }) => origin))
  return origins.has(UNKNOWN_ORIGIN) ? [] : [...origins]
}

/** What is left of some goods, the newest first, with the store of each part and who has brought or made it. */
export const originsLeft = async (reading: InCompany, sku: string) =>
  (await leftOf(reading, sku)).toReversed() as Omit<Left, 'id' | 'age'>[]

/**
 * For whom goods have left that may be of a batch, as nobody had named it yet: they came with the same purchase or work order, or
 * by hand since the batch did, and of no other batch.
 */
export const usersBeforeBatch = ({ sql, session }: InCompany, batch_no: string) =>
  sql<{ usedBy: string; sku: string }>`
    select distinct uses.used_by as "usedBy", uses.sku from goods_uses uses join goods_origins goods
      on goods.company = uses.company and goods.sku = uses.sku and goods.origin = uses.origin
    where goods.company = ${session.company} and goods.batch_no = ${batch_no} and uses.id > goods.age
      and uses.used_by <> '' and uses.qty > 0 and not exists (
        select 1 from batch_moves moves where moves.company = uses.company and moves.sku = uses.sku
          and moves.record = uses.used_by and moves.qty < 0)`

/** For which orders or shipments the goods of a work order have left the stores. */
export async function usersOf({ sql, session }: InCompany, origin: string) {
  return sql<{ usedBy: string; sku: string }>`
    select distinct used_by as "usedBy", sku from goods_uses
    where company = ${session.company} and origin = ${origin} and used_by <> '' and qty > 0`
}
