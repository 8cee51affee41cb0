/**
 * Stock by receipt batch, issued first in, first out. Batches keep their own quantities, apart from the one stock, and
 * change only by `receiveBatch` and `issueBatches`.
 */
import { DEMO_COMPANY, DEMO_PEOPLE } from '../../api/demo'
import { round, sum } from '../../api/money'
import type { Disposal } from '../../api/production/materials/usage/lots'
import { DAY, dayText, instantOf, timeText } from '../../api/times'
import {
  type Batch,
  type BatchesApi,
  BatchIssue,
  type BatchMove,
  BatchReceipt,
} from '../../api/warehouse/batches'
import { KEEPS_BATCHES, SEES_BATCHES } from '../../api/warehouse/duties'
import type { Caller } from '../base/caller'
import type { Change } from '../base/database'
import { type Endpoints, refuse } from '../base/endpoints'
import { newId } from '../base/ids'
import type { Acting, InCompany } from '../base/lists'
import { nextCount, padded } from '../base/numbers'
import { audit } from '../base/audit'
import { declared } from '../base/edits'
import { demoMaterials } from './demo'
import { MATERIALS, materialsByCode } from './materials'
import { stockRowOf } from './stock'

export const batchTables = [
  `create table batches (
    company bigint not null, id bigint not null, sku text not null, mat_name text not null, batch_no text not null,
    qty double precision not null check (qty >= 0), price double precision not null check (price >= 0),
    loc text not null, wh text not null, prod_date text not null, exp_date text not null, demo bigint not null,
    primary key (company, id));
  create index batches_with_stock on batches (company, sku, id) where qty > 0;
  create index batches_by_number on batches (company, batch_no);
  create table batch_moves (
    company bigint not null, id bigint not null, sku text not null, batch_no text not null,
    qty double precision not null, price double precision not null, rel text not null, handler text not null,
    at text not null, primary key (company, id))`,
  `alter table batches add column disposal text not null default ''`,
  `create index batch_moves_by_batch on batch_moves (company, sku, batch_no, at)`,
]

interface Booker extends InCompany {
  session: Pick<Caller, 'company' | 'name'>
}

interface Receipt extends BatchReceipt {
  /** For goods that neither the material master nor the stock knows, such as a work order's product. */
  name?: string
  wh?: string
  /** The document that brings the goods. */
  rel?: string
}

/** Makes a batch and answers its number. A typed number may come again, as a supplier's lot can arrive in parts. */
export async function receiveBatch(change: Booker, receipt: Receipt) {
  const { sku, loc = '', wh = '', prod_date = '', exp_date = '', rel = '' } = receipt
  const qty = checkedQuantity(receipt.qty)
  if ([prod_date, exp_date].some((day) => day && Number.isNaN(instantOf(day)))) refuse('日期不正确')
  if (exp_date && exp_date < prod_date) refuse('有效期不能早于生产日期')
  const material = await MATERIALS.get(change, sku)
  const known = material ?? (await stockRowOf(change, sku))
  const name = receipt.name ?? known?.name ?? refuse(`没有这种物料：${sku}`)
  const price = receipt.price ?? material?.price ?? 0
  const batch_no = receipt.batch_no?.trim() || (await batchNumber(change))
  // The id is a count, not a time: it decides what is issued first, whichever back end took the receipt.
  await change.sql`insert into batches (company, id, sku, mat_name, batch_no, qty, price, loc, wh, prod_date, exp_date, demo)
    values (${change.session.company}, ${await nextCount(change, 'batches')}, ${sku}, ${name}, ${batch_no}, ${qty}, ${price},
      ${loc.trim()}, ${wh}, ${prod_date}, ${exp_date}, ${known?.demo === true})`
  await logMove(change, { sku, batch_no, qty, price, rel })
  return batch_no
}

/**
 * Takes the quantity from the oldest batches, each at its own price, or refuses the whole action. The answer holds
 * prices whoever the caller is: don't pass it on unchecked.
 */
export async function issueBatches(
  change: Booker,
  { sku, rel = '', ...issue }: BatchIssue & { rel?: string },
) {
  const { sql, session } = change
  const wanted = checkedQuantity(issue.qty)
  const held = await sql<Pick<Columns, 'id' | 'batch_no' | 'qty' | 'price'>>`
    select id, batch_no, qty, price from batches where company = ${session.company} and sku = ${sku} and qty > 0 order by id`
  const total = sum(held, ({ qty }) => qty)
  if (total < wanted) refuse(`批次库存不足：${sku} 仅 ${total}，需要 ${wanted}`)

  const used = []
  let missing = wanted
  for (const { id, batch_no, qty: there, price } of held) {
    if (!missing) break
    const qty = Math.min(there, missing)
    missing = round(missing - qty, 6)
    await sql`update batches set qty = ${round(there - qty, 6)} where company = ${session.company} and id = ${id}`
    await logMove(change, { sku, batch_no, qty: -qty, price, rel })
    used.push({ batch_no, qty, price })
  }
  const cost = sum(used, ({ qty, price }) => qty * price)
  return { cost: round(cost), avg_price: round(cost / wanted, 4), used }
}

/** What all batches of each code hold together. */
export async function batchTotals({ sql, session }: InCompany) {
  const totals = await sql<{ sku: string; qty: number }>`
    select sku, sum(qty) as qty from batches where company = ${session.company} and qty > 0 group by sku`
  return new Map(totals.map(({ sku, qty }) => [sku, round(qty, 6)]))
}

/** The batches that expire, oldest first, with the days that they have left. Of those that are gone, only the disposed ones. */
export async function datedBatches({ sql, session }: InCompany) {
  const rows = await sql<Columns & { disposal: string; received: string | null }>`
    select batches.*, (
        select min(at) from batch_moves moves where moves.company = batches.company and moves.sku = batches.sku
          and moves.batch_no = batches.batch_no) as received
    from batches where company = ${session.company} and exp_date <> '' and (qty > 0 or disposal <> '') order by id`
  return rows.map(({ id, sku, batch_no, mat_name, qty, loc, wh, exp_date, disposal, received }) => ({
    id,
    sku,
    batch_no,
    mat_name,
    qty,
    loc,
    wh,
    in: received?.slice(0, 10) ?? '',
    left: daysUntil(exp_date),
    way: disposal as Disposal['way'] | '',
  }))
}

/** Notes what becomes of a batch. One that `leaves` the company is issued whole. */
export async function disposeOfBatch(change: Booker, id: number, way: Disposal['way'], leaves: boolean) {
  const { sql, session } = change
  const [batch] = await sql<Columns>`select * from batches where company = ${session.company} and id = ${id}`
  const { sku, batch_no, qty, price } = batch ?? refuse('批次不存在')
  await sql`update batches set disposal = ${way}, qty = ${leaves ? 0 : qty}
    where company = ${session.company} and id = ${id}`
  if (leaves && qty) await logMove(change, { sku, batch_no, qty: -qty, price, rel: `${way} 保质期处置` })
}

const daysUntil = (day: string) => (instantOf(day) - instantOf(dayText())) / DAY

export const batches: Endpoints<BatchesApi> = {
  'GET /inv/batch': { right: SEES_BATCHES, run: async (reading) => ({ list: await batchesShown(reading) }) },

  'GET /inv/alerts': {
    right: SEES_BATCHES,
    async run(reading) {
      const totals = await batchTotals(reading)
      // Whoever keeps no batches of a material isn't told that they lack it.
      const kept = await reading.sql<{ sku: string }>`
        select distinct sku from batches where company = ${reading.session.company}`
      const codes = new Set(kept.map(({ sku }) => sku))
      const materials = (await MATERIALS.all(reading)).filter(({ sku }) => codes.has(sku))
      const levels = materials.map(({ sku, name, min, unit, demo }) => {
        return { name, qty: totals.get(sku) ?? 0, safe_qty: min, unit, demo: demo === true || undefined }
      })
      return {
        low_stock: levels.filter(({ qty, safe_qty }) => qty < safe_qty),
        expiring: (await batchesShown(reading)).filter(({ expiring }) => expiring),
      }
    },
  },

  'GET /inv/moves': {
    right: SEES_BATCHES,
    async run({ sql, session }) {
      const moves =
        await sql<BatchMove>`select sku, batch_no, qty, price, rel, handler as "by", at from batch_moves
        where company = ${session.company} order by id desc limit 200`
      return { list: session.seesPrices ? moves : moves.map(unpriced) }
    },
  },

  'POST /inv/batch/in': {
    right: KEEPS_BATCHES,
    body: BatchReceipt,
    async run(change) {
      const receipt = declared(BatchReceipt, change.body)
      const batch_no = await receiveBatch(change, receipt)
      await audit(change, '批次入库', `${receipt.sku} ${batch_no} ${receipt.qty}`)
      return { batch_no }
    },
  },

  'POST /inv/batch/out': {
    right: KEEPS_BATCHES,
    body: BatchIssue,
    async run(change) {
      const { sku, qty } = change.body
      const issued = await issueBatches(change, { sku, qty })
      await audit(change, '批次出库', `${sku} ${qty}`)
      return change.session.seesPrices ? issued : { used: issued.used.map(unpriced) }
    },
  },
}

interface Columns extends Pick<Batch, 'sku' | 'mat_name' | 'batch_no' | 'qty' | 'loc' | 'wh'> {
  id: number
  price: number
  exp_date: string
  demo: number
}

async function batchesShown(reading: Acting): Promise<Batch[]> {
  const { sql, session } = reading
  const materials = await materialsByCode(reading)
  const rows = await sql<Columns & { present: string | null; unit: string | null }>`
    select batches.*, (
        select name from stock where company = batches.company and sku = batches.sku order by place limit 1) as present, (
        select unit from stock where company = batches.company and sku = batches.sku order by place limit 1) as unit
    from batches where company = ${session.company} and qty > 0 order by id`
  return rows.map(({ sku, mat_name: then, present, batch_no, qty, unit, price, loc, wh, exp_date, demo }) => {
    const mat_name = present ?? then
    const days = exp_date ? daysUntil(exp_date) : Infinity
    return {
      sku,
      mat_name,
      batch_no,
      qty,
      unit: unit ?? materials.get(sku)?.unit ?? '',
      loc,
      wh,
      ...(session.seesPrices && { price, amount: round(qty * price) }),
      expired: days < 0,
      expiring: days >= 0 && days <= 30,
      exp_days: exp_date ? days : undefined,
      // A material that somebody has renamed keeps the typed name.
      demo: demo && mat_name === then ? ['mat_name'] : undefined,
    }
  })
}

const unpriced = <Row>(row: Row) => ({ ...row, price: undefined })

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

function logMove(
  { sql, session }: Booker,
  { sku, batch_no, qty, price, rel }: Required<Omit<BatchMove, 'by' | 'at'>>,
) {
  return sql`insert into batch_moves (company, id, sku, batch_no, qty, price, rel, handler, at)
    values (${session.company}, ${newId()}, ${sku}, ${batch_no}, ${qty}, ${price}, ${rel}, ${session.name}, ${timeText()})`
}

/** Two batches of most materials, the older one cheaper. One batch is about to expire, and one material is short. */
export async function demoBatches({ sql }: Change) {
  const change = { sql, session: { company: DEMO_COMPANY, name: DEMO_PEOPLE[1]!.name } }
  for (const { sku, name, min, price = 0, loc, cat } of demoMaterials()) {
    const batch = { sku, name, loc, qty: min / 2, price: round(price * 0.96), prod_date: dayText(-300) }
    await receiveBatch(change, { ...batch, exp_date: dayText(cat === '油墨' ? 18 : 200) })
    if (sku !== 'P-012')
      await receiveBatch(change, {
        ...batch,
        qty: min,
        price,
        prod_date: dayText(-20),
        exp_date: dayText(480),
      })
  }
}
