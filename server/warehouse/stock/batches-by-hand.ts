/** 批次库存: the screen of the batches, and what is received into them or issued from them by hand. */
import { DEMO_COMPANY, DEMO_PEOPLE } from '../../../api/demo'
import { round } from '../../../api/money'
import { dayText } from '../../../api/times'
import {
  type Batch,
  type BatchesApi,
  type BatchMove,
  BatchReceipt,
  NewIssue,
  NewReceipt,
} from '../../../api/warehouse/batches'
import { KEEPS_BATCHES, SEES_BATCHES } from '../../../api/warehouse/duties'
import { isLow } from '../../../api/warehouse/rules'
import { audit, type Endpoints } from '../../base/endpoints'
import type { Change } from '../../base/database'
import { declared } from '../../base/edits'
import type { Acting } from '../../base/lists'
import { nameBatch, storeMeant } from './origins'
import { type BatchRow, describeBatch, issueBatches, receiveBatch, usableBatches } from './batches'
import { daysUntil } from './expiring'
import { demoMaterials } from '../demo'
import { lowLevels } from './levels'
import { materialsByCode } from '../masters/materials'
import { codeMeant, stockAt, stockRowOf } from './rows'

export const batches: Endpoints<BatchesApi> = {
  'GET /inv/batch': {
    right: SEES_BATCHES,
    async run(reading) {
      const [last] = await reading.sql<{ newest: number | null }>`
        select max(id) as newest from batch_moves where company = ${reading.session.company}`
      return { list: await batchesShown(reading), newest: last!.newest ?? 0 }
    },
  },

  'GET /inv/alerts': {
    right: SEES_BATCHES,
    async run(reading) {
      const { sql, session } = reading
      const usable = await usableBatches(reading)
      const low = await lowLevels(reading)
      // Whoever keeps no batches of a material isn't told that they lack it.
      const kept = await sql<{ sku: string }>`
        select distinct sku from batches where company = ${session.company}`
      const codes = new Set(kept.map(({ sku }) => sku))
      return {
        low_stock: low
          // Not all of a material came with a batch, so the stores tell what is there, unless more was entered here by hand.
          .map((level) => ({ ...level, qty: Math.max(level.qty, usable.get(level.sku) ?? 0) }))
          .filter((level) => codes.has(level.sku) && isLow(level))
          .map(({ name, qty, min, unit }) => ({ name, qty, safe_qty: min, unit })),
        expiring: (await batchesShown(reading)).filter(({ expiring }) => expiring),
      }
    },
  },

  'GET /inv/moves': {
    right: SEES_BATCHES,
    async run({ sql, session }, query) {
      const kw = (query.kw ?? '').trim().toLowerCase()
      const moves = await sql<BatchMove>`
        with named as (
          select id, sku, batch_no, qty, price, rel, record, handler, at, coalesce((
            select name from stock where company = batch_moves.company and sku = batch_moves.sku order by place limit 1
          ), sku) as mat_name, coalesce((
            select unit from stock where company = batch_moves.company and sku = batch_moves.sku order by place limit 1
          ), '') as unit from batch_moves where company = ${session.company})
        select sku, mat_name, batch_no, qty, unit, price, rel, record, handler as "by", at from named
        where ${kw} = '' or replace(lower(batch_no), ${kw}, '') <> lower(batch_no)
          or replace(lower(mat_name), ${kw}, '') <> lower(mat_name) or replace(lower(rel), ${kw}, '') <> lower(rel)
        order by id desc limit 200`
      return { list: session.seesPrices ? moves : moves.map(unpriced) }
    },
  },

  'POST /inv/batch/in': {
    right: KEEPS_BATCHES,
    body: NewReceipt,
    stands: (change) => sameMove(change, change.body.qty),
    async run(change, body) {
      const receipt = {
        ...declared(BatchReceipt, body),
        sku: await codeMeant(change, body.sku),
      }
      const { sku, qty } = receipt
      if (await describeBatch(change, receipt)) {
        await audit(change, '更新批次', `${sku} ${receipt.batch_no}`)
        return { batch_no: receipt.batch_no!, known: true }
      }
      const wh = await placeOf(change, receipt)
      const batch_no = await receiveBatch(change, { ...receipt, wh }, await stockRowOf(change, sku))
      await nameBatch(change, { sku, qty, batch_no })
      await audit(change, '批次入库', `${sku} ${batch_no} ${qty}`)
      return { batch_no }
    },
  },

  'POST /inv/batch/out': {
    right: KEEPS_BATCHES,
    body: NewIssue,
    stands: (change) => sameMove(change, -change.body.qty),
    async run(change, body) {
      const { qty } = body
      const sku = await codeMeant(change, body.sku)
      const issued = await issueBatches(change, { sku, qty })
      await audit(change, '批次出库', `${sku} ${qty}`)
      return change.session.seesPrices ? issued : { used: issued.used.map(unpriced) }
    },
  },
}

/** The store in which a typed batch must lie, so that it travels with its goods; none where that has no room for it. */
async function placeOf(change: Acting, { sku, qty }: { sku: string; qty: number }) {
  const { sql, session } = change
  const wh = await storeMeant(change, { sku, qty })
  const row = wh && (await stockAt(change, sku, wh))
  if (!row) return undefined
  const [batched] = await sql<{ qty: number | null }>`
    select sum(qty) as qty from batches where company = ${session.company} and sku = ${sku} and wh in (${wh}, '')`
  return round(row.qty - (batched!.qty ?? 0), 6) >= qty ? wh : undefined
}

/** Whether somebody has entered the same here since the form was opened. An issue may have drawn on several batches. */
async function sameMove(change: Acting & { body: { sku: string; seen: { newest: number } } }, qty: number) {
  const { sql, session, body } = change
  const { seen } = body
  const sku = await codeMeant(change, body.sku)
  const [same] = await sql<{ newest: number; by: string }>`
    select max(id) as newest, handler as "by" from batch_moves
    where company = ${session.company} and sku = ${sku} and id > ${seen.newest} and rel = '' and qty * ${qty} > 0
    group by at, handler having abs(sum(qty) - ${qty}) < 0.000001 order by newest desc limit 1`
  if (!same) return seen
  const row = await stockRowOf(change, sku)
  const goods = row ? `${row.name} ${Math.abs(qty)} ${row.unit}` : `${sku} ${Math.abs(qty)}`
  return { newest: same.newest, why: `${same.by} 刚登记过同样的批次${qty > 0 ? '入库' : '出库'}（${goods}）` }
}

async function batchesShown(reading: Acting): Promise<Batch[]> {
  const { sql, session } = reading
  const materials = await materialsByCode(reading)
  const rows = await sql<BatchRow & { present: string | null; unit: string | null }>`
    select batches.*, (
        select name from stock where company = batches.company and sku = batches.sku order by place limit 1) as present, (
        select unit from stock where company = batches.company and sku = batches.sku order by place limit 1) as unit
    from batches where company = ${session.company} and qty > 0 order by age, id`
  return rows.map(({ sku, mat_name: then, present, batch_no, qty, unit, price, loc, wh, exp_date }) => {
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
    }
  })
}

const unpriced = <Row>(row: Row) => ({ ...row, price: undefined })

/** Two batches of most materials, the older one cheaper. One batch is about to expire, and one material is short. */
export async function demoBatches({ sql }: Change) {
  const change = { sql, session: { company: DEMO_COMPANY, name: DEMO_PEOPLE[1]!.name } }
  for (const { sku, min, price = 0, loc, cat } of demoMaterials()) {
    const batch = { sku, loc, qty: min / 2, price: round(price * 0.96), prod_date: dayText(-300) }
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
