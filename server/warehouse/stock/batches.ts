/**
 * Stock by receipt batch, issued first in, first out. What leaves the stores by `bookStock` draws on the batches here;
 * `batches-by-hand.ts` has what is entered in 批次库存 itself, and `expiring.ts` what becomes of a batch that expires.
 */
import { round, sum, partsOf } from '../../../api/money'
import { rest } from '../../../api/purchasing/amounts'
import { dayText, instantOf, timeText } from '../../../api/times'
import type { Batch, BatchIssue, BatchReceipt } from '../../../api/warehouse/batches'
import type { StockRow } from '../../../api/warehouse/stock'
import { isDivisible } from '../../../api/warehouse/units'
import type { Caller } from '../../base/caller'
import { refuse } from '../../base/endpoints'
import { newId } from '../../base/database'
import type { Acting, InCompany } from '../../base/lists'
import { nextCount, padded } from '../../base/numbers'
import { isSame } from '../../base/same-event'
import { madeIn } from '../../base/made-in'
import { keptOf, type KeptShelf } from './kept'
import { nameReturned } from './origins'
import { displaced, type Shelf } from './shelves'
import { stockRowOf } from './rows'
import { MATERIALS } from '../masters/materials'

export const batchTables = madeIn(
  8,
  // What comes first is issued first: a part that lies in another warehouse keeps its batch's `age`. `planned` is what was
  // decided before the last day, and holds until then.
  `create table batches (
    company bigint not null, id bigint not null, sku text not null, mat_name text not null, batch_no text not null,
    qty double precision not null check (qty >= 0), price double precision not null check (price >= 0),
    loc text not null, wh text not null, prod_date text not null, exp_date text not null, demo bigint not null,
    disposal text not null default '', age bigint not null default 0, planned text not null default '',
    primary key (company, id));
  create index batches_with_stock on batches (company, sku, id) where qty > 0;
  create index batches_by_number on batches (company, batch_no);
  create table batch_moves (
    company bigint not null, id bigint not null, sku text not null, batch_no text not null,
    qty double precision not null, price double precision not null, rel text not null, handler text not null,
    at text not null, record text not null default '', primary key (company, id))`,
  `create index batch_moves_by_batch on batch_moves (company, sku, batch_no, at)`,
  `create index batches_that_expire on batches (company, exp_date) where qty > 0 and exp_date <> '' and disposal = ''`,
  // The work order that has used or made the goods, or the shipment with which they left.
  `create index batch_moves_by_record on batch_moves (company, sku, record, batch_no)`,
)

export interface Booker extends InCompany {
  session: Pick<Caller, 'company' | 'name'>
}

/** What a receipt says of the batch that it brings. */
export type NewBatch = Omit<BatchReceipt, 'sku' | 'qty'>

/** Why a batch moves, in the words of its document, and for which record. */
interface Cause {
  rel: string
  record?: string
}

interface Receipt extends BatchReceipt, Partial<Cause> {
  wh?: string
}

/**
 * Makes a batch and answers its number. A typed number may come again, as a supplier's lot can arrive in parts. `row` is
 * the goods' row in the stock, for those that the material master doesn't know.
 */
export async function receiveBatch(change: Booker, receipt: Receipt, row?: Pick<StockRow, 'name'>) {
  const { sku, loc = '', wh = '', rel = '', record } = receipt
  const qty = checkedQuantity(receipt.qty)
  const { prod_date, exp_date } = checkedDates(receipt)
  const material = await MATERIALS.get(change, sku)
  const { name } = material ?? row ?? refuse(`没有这种物料：${sku}`)
  const price = receipt.price ?? material?.price ?? 0
  const batch_no = receipt.batch_no?.trim() || (await batchNumber(change))
  // The id is a count, not a time: it decides what is issued first, whichever back end took the receipt.
  const id = await nextCount(change, 'batches')
  await change.sql`insert into batches (company, id, age, sku, mat_name, batch_no, qty, price, loc, wh, prod_date, exp_date, demo)
    values (${change.session.company}, ${id}, ${id}, ${sku}, ${name}, ${batch_no}, ${qty}, ${price},
      ${loc.trim()}, ${wh}, ${prod_date}, ${exp_date}, 0)`
  await logMove(change, { sku, batch_no, qty, price, rel, record })
  return batch_no
}

/**
 * Whoever types the number of a batch that is there may only want to say more of it: the shelf life of what was made here, or
 * the right date. Answers whether that was so. What has left already gets the same date, as it may come back.
 */
export async function describeBatch(change: Acting, receipt: BatchReceipt) {
  const { sql, session } = change
  const { sku, price = null, loc = '' } = receipt
  const batch_no = receipt.batch_no?.trim()
  const held = await batchesOf(change, sku)
  if (!held.some((each) => each.batch_no === batch_no)) return false
  const question = `批次 ${batch_no} 的货已在库存里。是为这批货更新日期，还是又到了一批？`
  const found = { id: `batch ${sku} ${batch_no}`, question, same: '这批货', again: true } as const
  if (!(await isSame(change, found))) return false
  const { prod_date, exp_date } = checkedDates(receipt)
  await sql`update batches set price = coalesce(${price}, price), loc = coalesce(nullif(${loc.trim()}, ''), loc),
      prod_date = coalesce(nullif(${prod_date}, ''), prod_date), exp_date = coalesce(nullif(${exp_date}, ''), exp_date)
    where company = ${session.company} and sku = ${sku} and batch_no = ${batch_no!}`
  return true
}

/**
 * Takes the quantity from the oldest batches, each at its own price, or refuses the whole action. The answer holds
 * prices whoever the caller is: don't pass it on unchecked.
 */
export async function issueBatches(change: Booker, { sku, qty }: BatchIssue) {
  const wanted = checkedQuantity(qty)
  const held = await batchesOf(change, sku)
  const total = sum(held, ({ qty }) => qty)
  if (total < wanted) refuse(`批次库存不足：${sku} 仅 ${total}，需要 ${wanted}`)
  const used = await takeFrom(change, held, wanted, { rel: '' })
  const cost = sum(used, ({ qty, price }) => qty * price)
  return { cost: round(cost), avg_price: round(cost / wanted, 4), used }
}

export interface Leaving extends Cause {
  qty: number
  wh: string
  batch?: number
  /** The batches from which they may have left, and how many of the goods there weren't spoilt. */
  held: readonly HeldBatch[]
  usable: number
  /** Those that an inspection had kept. */
  bad: readonly KeptShelf[]
}

/**
 * Lets the batches follow goods that left a warehouse: the given one, else the `bad` ones and those that the paper names, as when a
 * faulty batch goes back to its supplier, then the oldest that lie there, then those whose place isn't known. Not all goods
 * came in with a batch, so they give only as much as they hold. What has expired stays as long as the `usable` goods there
 * were enough.
 */
export async function drawBatches(change: Booker, { qty, wh, batch, held, usable, bad, ...cause }: Leaving) {
  const there = [wh, ''].flatMap((place) => held.filter((each) => each.wh === place))
  const own = there.filter(({ id }) => id === batch)
  if (batch) return takeFrom(change, own, qty, cause)
  const named = there.filter(({ batch_no }) => names(cause.rel, batch_no))
  const others = there.filter((each) => !named.includes(each))
  const kept = others.map((each) => partOf(each, Math.min(each.kept, inBatch(bad, each))))
  const free = others.map((each) => partOf(each, rest(each.qty, each.kept)))
  const good = [...named, ...kept, ...free.filter(({ spoilt }) => !spoilt)]
  const used = await takeFrom(change, good, qty, cause)
  const taken = sum(used, (each) => each.qty)
  const spoilt = free.filter((each) => each.spoilt)
  return [...used, ...(await takeFrom(change, spoilt, rest(qty, Math.max(usable, taken)), cause))]
}

const inBatch = (parts: readonly KeptShelf[], { batch_no }: HeldBatch) =>
  sum(parts, (part) => (part.batch_no === batch_no ? part.qty : 0))

/** At most so many of a batch, which keeps the others. */
const partOf = (of: HeldBatch, most: number) => ({ ...of, qty: Math.min(of.qty, most), of })

/** Whether a text has the number as a whole: "退回 ZD-26" names no batch ZD-2. */
function names(text: string, no: string) {
  const isWithin = (letter = '') => /[\w-]/.test(letter)
  const around = text.split(no)
  return around.slice(1).some((after, at) => !isWithin(around[at]!.at(-1)) && !isWithin(after[0]))
}

/**
 * After goods have changed their warehouse, the first batches that one can't hold any more lie in another. Those that an inspection had
 * kept go first, and those that it keeps last.
 */
export async function moveBatches(change: InCompany, sku: string, shelves: readonly Shelf[], to: string) {
  const held = await batchesOf(change, sku)
  const bad = await keptOf(change, sku, to)
  const first = held.map((each) => partOf(each, inBatch(bad, each)))
  const free = first.map(({ of, qty }) => partOf(of, rest(of.qty, qty + of.kept)))
  const last = free.map(({ of, qty }, at) => partOf(of, rest(of.qty, qty + first[at]!.qty)))
  for (const { each, shelf } of displaced([...first, ...free, ...last], shelves, to))
    await movePart(change, each.of, held, shelf)
}

/** A part of a batch joins what lies of it there already. */
async function movePart(
  { sql, session }: InCompany,
  batch: HeldBatch,
  held: HeldBatch[],
  { wh, loc, qty }: Shelf,
) {
  const { company } = session
  const setQty = (each: HeldBatch, now: number) => {
    each.qty = round(now, 6)
    return sql`update batches set qty = ${each.qty} where company = ${company} and id = ${each.id}`
  }
  const there = held.find((each) => each.age === batch.age && each.wh === wh)
  if (there) await setQty(there, there.qty + qty)
  else {
    const id = await addPart({ sql, session }, batch.id, { wh, loc, qty })
    held.push({ ...batch, id, wh, qty })
  }
  await setQty(batch, batch.qty - qty)
}

/** A further row of the batch, as old as its first. Answers its id. */
export async function addPart({ sql, session }: InCompany, batch: number, { wh, loc, qty }: Shelf) {
  const id = await nextCount({ sql, session }, 'batches')
  await sql`insert into batches
      (company, id, age, sku, mat_name, batch_no, qty, price, loc, wh, prod_date, exp_date, demo, disposal, planned)
    select company, ${id}, age, sku, mat_name, batch_no, ${qty}, price, ${loc}, ${wh}, prod_date, exp_date, demo, disposal, planned
    from batches where company = ${session.company} and id = ${batch}`
  return id
}

/**
 * How much of a batch can leave a warehouse when the stores hold `stored` of its material: never what the other batches
 * hold. A batch whose place isn't known may lie in any.
 */
export async function leftOfBatch(
  reading: InCompany,
  { sku, wh, batch, stored }: { sku: string; wh: string; batch: number; stored: number },
) {
  const held = await batchesOf(reading, sku)
  const own = held.find(({ id }) => id === batch)
  if (!own || (own.wh && own.wh !== wh)) return 0
  const others = sum(held, ({ qty }) => qty) - own.qty
  return Math.min(own.qty, Math.max(round(stored - others, 6), 0))
}

interface HeldBatch extends Pick<
  BatchRow,
  'id' | 'age' | 'sku' | 'batch_no' | 'qty' | 'price' | 'wh' | 'exp_date'
> {
  /** 1 once it has expired, unless somebody has decided that it is used all the same. */
  spoilt: number
  /** What an inspection keeps of it: that isn't among what somebody has released. */
  kept: number
}

/** As they are used: what expires first, then the oldest of those without a date, and last what has expired already. */
export async function batchesOf({ sql, session }: InCompany, sku: string) {
  const held = await sql<HeldBatch>`
  select id, age, sku, batch_no, qty, price, wh, exp_date,
    case when exp_date <> '' and exp_date < ${dayText()} and disposal = '' then 1 else 0 end as spoilt, (
      select coalesce(sum(qty), 0) from kept_goods where company = batches.company and sku = batches.sku
        and batch_no = batches.batch_no and batches.wh in (wh, '') and gone = '' and qty > 0 and disposal = '') as kept
  from batches where company = ${session.company} and sku = ${sku} and qty > 0
  order by spoilt, exp_date = '', exp_date, age, id`
  // What is kept of a batch that lies in several parts is in one of them, or the first ones.
  const kept = new Map<string, number>()
  for (const each of held) {
    const shelf = `${each.batch_no} ${each.wh}`
    const before = kept.get(shelf) ?? 0
    each.kept = Math.min(each.qty, rest(each.kept, before))
    kept.set(shelf, before + each.kept)
  }
  return held
}

async function takeFrom(
  change: Booker,
  held: readonly (HeldBatch & { of?: HeldBatch })[],
  wanted: number,
  cause: Cause,
) {
  const { sql, session } = change
  const used = partsOf(held, wanted)
  for (const { id, sku, batch_no, qty, price, left, of } of used) {
    if (of) of.qty = round(of.qty - qty, 6)
    await sql`update batches set qty = ${of?.qty ?? left} where company = ${session.company} and id = ${id}`
    await logMove(change, { sku, batch_no, qty: -qty, price, ...cause })
  }
  return used.map(({ batch_no, qty, price }) => ({ batch_no, qty, price }))
}

/** So many goods of the batch never came, to that store first. */
export async function takeOffBatch(
  change: Booker,
  { sku, batch_no, wh, qty, ...cause }: Pick<BatchRow, 'sku' | 'batch_no' | 'wh' | 'qty'> & Cause,
) {
  const own = (await batchesOf(change, sku)).filter((each) => each.batch_no === batch_no)
  return takeFrom(
    change,
    own.toSorted((a, b) => Number(b.wh === wh) - Number(a.wh === wh)),
    qty,
    cause,
  )
}

/** What a paper has brought of each batch, or brought back, the last first. */
export const broughtBy = ({ sql, session }: InCompany, { no, sku }: Record<'no' | 'sku', string>) =>
  sql<{ batch_no: string; qty: number }>`
    select batch_no, sum(qty) as qty from batch_moves
    where company = ${session.company} and sku = ${sku} and (rel like ${`${no} %`} or rel like ${`% ${no}`})
    group by batch_no having sum(qty) > 0 order by max(id) desc`

/** The batch that a paper has brought, or brought back, for what has come with it besides. */
export async function batchOf(
  { sql, session }: InCompany,
  { no, sku, record }: Record<'no' | 'sku' | 'record', string>,
) {
  const [batch] = await sql<NewBatch>`
    select own.batch_no, own.price, prod_date, exp_date from batches as own
    join batch_moves as move on move.company = own.company and move.sku = own.sku and move.batch_no = own.batch_no
    where own.company = ${session.company} and own.sku = ${sku} and move.qty > 0
      and (rel like ${`${no} %`} or rel like ${`% ${no}`} or (record = ${record} and record <> ''))
    order by case when rel like ${`${no} %`} or rel like ${`% ${no}`} then 0 else 1 end, move.id desc limit 1`
  return batch
}

/**
 * So many goods are back in the store `wh`, and belong to their batches again: those from which the paper, the work order or the
 * shipment `no` has taken them. Others may name a paper in their text, but only its own begin with its number.
 */
export async function returnToBatches(
  change: Booker,
  { no, sku, wh, rel, qty: back }: Record<'no' | 'sku' | 'wh' | 'rel', string> & { qty: number },
) {
  const { sql, session } = change
  const drawn = await sql<{ batch_no: string; qty: number; price: number; record: string }>`
    select batch_no, -sum(qty) as qty, max(price) as price, max(record) as record from batch_moves
    where company = ${session.company} and sku = ${sku}
      and (record = ${no} or rel like ${`${no} %`})
    group by batch_no having sum(qty) < 0 order by min(id)`
  const share = Math.min(1, back / sum(drawn, ({ qty }) => qty))
  // Whole pieces stay whole: 3 of 5 and 5 are 2 and 1.
  const isWhole = drawn.every(({ qty }) => Number.isInteger(qty))
  const digits = isWhole && !isDivisible((await stockRowOf(change, sku))?.unit ?? '') ? 0 : 6
  let all = 0
  const shares = drawn.map(({ qty, ...batch }) => {
    const before = round(all * share, digits)
    all += qty
    return { ...batch, sku, qty: round(round(all * share, digits) - before, 6) }
  })
  const returned = shares.filter(({ qty }) => qty)
  for (const each of returned) {
    const [part] = await sql<{ id: number; wh: string }>`
      select id, wh from batches where company = ${session.company} and sku = ${sku} and batch_no = ${each.batch_no}
      order by case when wh = ${wh} then 0 else 1 end, case when disposal = '' then 0 else 1 end, id desc limit 1`
    const isThere = !part!.wh || part!.wh === wh
    const id = isThere ? part!.id : await addPart(change, part!.id, { wh, loc: '', qty: 0 })
    // Its rest may have been sent back or scrapped since.
    await sql`update batches set qty = qty + ${each.qty},
        disposal = case when disposal in ('退货', '报废') then '' else disposal end
      where company = ${session.company} and id = ${id}`
    await logMove(change, { ...each, rel })
    await nameReturned(change, each)
  }
  return returned
}

/** The batches that a material left the stores from for a work order, oldest first. */
export async function batchesUsed({ sql, session }: InCompany, wo: string, sku = '') {
  const used = await sql<{ batch_no: string }>`
    select batch_no, min(id) as first from batch_moves
    where company = ${session.company} and sku = ${sku} and record = ${wo} and qty < 0
    group by batch_no order by first`
  return used.map(({ batch_no }) => batch_no)
}

/** Who has got goods of a batch, and the work order that has made it. */
export const usersOfBatch = ({ sql, session }: InCompany, batch_no: string) =>
  sql<{ usedBy: string; sku: string }>`
    select distinct record as "usedBy", sku from batch_moves
    where company = ${session.company} and batch_no = ${batch_no} and record <> ''
      and sku in (select sku from batches where company = ${session.company} and batch_no = ${batch_no})`

/** What was entered by hand of each code beside what the stores hold, and hasn't expired. */
export async function usableBatches({ sql, session }: InCompany) {
  const totals = await sql<{ sku: string; qty: number }>`
    select sku, sum(qty) as qty from batches
    where company = ${session.company} and wh = '' and qty > 0
      and (exp_date = '' or exp_date >= ${dayText()} or disposal <> '')
    group by sku`
  return new Map(totals.map(({ sku, qty }) => [sku, round(qty, 6)]))
}

export interface BatchRow extends Pick<Batch, 'sku' | 'mat_name' | 'batch_no' | 'qty' | 'loc' | 'wh'> {
  id: number
  age: number
  price: number
  exp_date: string
}

function checkedDates({ prod_date = '', exp_date = '' }: NewBatch) {
  if ([prod_date, exp_date].some((day) => day && Number.isNaN(instantOf(day)))) refuse('日期不正确')
  if (exp_date && exp_date < prod_date) refuse('有效期不能早于生产日期')
  return { prod_date, exp_date }
}

function checkedQuantity(qty: number) {
  return Number.isFinite(qty) && round(qty, 6) > 0 ? round(qty, 6) : refuse('数量要大于 0')
}

/** "B261226-001". It passes over numbers that somebody has typed. */
async function batchNumber(change: InCompany) {
  for (;;) {
    const no = `B${dayText().slice(2).replaceAll('-', '')}-${padded(await nextCount(change, 'batch numbers'))}`
    const [taken] =
      await change.sql`select 1 as one from batches where company = ${change.session.company} and batch_no = ${no} limit 1`
    if (!taken) return no
  }
}

type Move = Pick<BatchRow, 'sku' | 'batch_no' | 'qty' | 'price'> & Cause

export const logMove = (
  { sql, session }: Booker,
  { sku, batch_no, qty, price, rel, record = '' }: Move,
) => sql`insert into batch_moves (company, id, sku, batch_no, qty, price, rel, record, handler, at)
  values (${session.company}, ${newId()}, ${sku}, ${batch_no}, ${qty}, ${price}, ${rel}, ${record}, ${session.name},
    ${timeText()})`
