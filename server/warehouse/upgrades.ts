/** Brings the stock of older versions into today's form. */
import { groupBy } from '../../api/groups'
import { round } from '../../api/money'
import { UNPLACED } from '../../api/warehouse/rules'
import { isDemoCompany } from '../base/lists'
import type { Upgrade } from '../base/upgrades'
import { batchTotals, drawBatches } from './batches'
import { inTransit } from './in-transit'
import { materialsByCode } from './materials'
import { priceOf } from './prices'
import { stored } from './shelves'
import { goodsFollow } from './batches-follow'
import { lineStock, rowsOf, stockByCode, stockRows, storeRow } from './stock-rows'
import { inUnitOfRow } from './stock-units'
import { revalue } from './values'

/** What was taken to the line got a copy of the safety line there, so the material was asked for once more. */
export const forgetLineSideLines: Upgrade = async (change) => {
  if (isDemoCompany(change)) return
  for (const row of await lineStock(change)) if (row.min) await storeRow(change, { ...row, min: 0 })
}

/** Each store once had a safety line of its own, most of them copies. The material's holds for all of them together. */
export const oneLineForAll: Upgrade = async (change) => {
  const masters = await materialsByCode(change)
  for (const [sku, rows] of groupBy(await stockRows(change), (row) => row.sku)) {
    const line = masters.get(sku)?.min ?? Math.max(...rows.map(({ min }) => min))
    for (const row of rows) if (row.min !== line) await storeRow(change, { ...row, min: line })
  }
}

/** Goods that nobody had placed were once stored without a location, until they moved. */
export const placeGoods: Upgrade = async (change) => {
  for (const row of await stockRows(change)) if (!row.loc) await storeRow(change, { ...row, loc: UNPLACED })
}

/**
 * Goods once left the stores without their batches. The oldest give up what can't be there any more, except where
 * somebody keeps batches alone, without the stock's documents.
 */
export const batchesWithinStores: Upgrade = async (change) => {
  const { sql, session } = change
  if (isDemoCompany(change)) return
  for (const [sku, held] of await batchTotals(change)) {
    const [document] =
      await sql`select 1 as one from stock_docs where company = ${session.company} and sku = ${sku} limit 1`
    const excess = document ? round(held - (await stored(change, await rowsOf(change, sku))), 6) : 0
    const booker = { ...change, session: { ...session, name: '系统' } }
    if (excess > 0) await drawBatches(booker, { sku, qty: excess, rel: '与库存核对' })
  }
}

/** Batches, and later origins, once stayed in their warehouse when a part of the goods was moved to another one. */
export const goodsAtTheirStores: Upgrade = async (change) => {
  if (isDemoCompany(change)) return
  for (const sku of (await stockByCode(change)).keys()) await goodsFollow(change, sku)
}

/** For whom a batch had moved was once told by its text alone. */
export const recordsOfBatches: Upgrade = async ({ sql, session: { company } }) => {
  const moves = await sql<{ id: number; rel: string }>`
    select id, rel from batch_moves where company = ${company} and record = '' and rel <> ''`
  for (const { id, rel } of moves) {
    const [record] = /\b(?:WO|MO)-[\w-]+|(?<=销售发货 )[\w-]+/.exec(rel) ?? []
    if (record) await sql`update batch_moves set record = ${record} where company = ${company} and id = ${id}`
  }
}

/** The stock's value begins at the master's prices. */
export const valueStock: Upgrade = async (change) => {
  for (const [sku, rows] of await stockByCode(change)) {
    let qty = await inTransit(change, rows[0])
    for (const row of rows) qty += await inUnitOfRow(change, row.qty, row, rows[0])
    if (qty > 0) await revalue(change, sku, { qty: round(qty, 6), price: () => priceOf(change, sku) })
  }
}

/** For which work order material had left was once told by its text alone. */
export const recordsOfPapers: Upgrade = async ({ sql, session: { company } }) => {
  const rowsOf = async (list: string) =>
    (
      await sql<{ data: string }>`select data from list_rows
        where company = ${company} and list = ${list} and data is not null`
    ).map(({ data }): Record<string, string | undefined> => JSON.parse(data))
  const orders = new Map<string | undefined, string | undefined>()
  for (const { no, order } of await rowsOf('workOrders')) orders.set(no, order)
  for (const { wo_no, order_no } of await rowsOf('chainWorkOrders')) orders.set(wo_no, order_no)
  const picked = new Map<string | undefined, string | undefined>()
  for (const { no, report, wo } of await rowsOf('picks')) picked.set(no, wo).set(report, wo)
  const papers = await sql<{ id: number; no: string; undo: string; reason: string }>`
    select id, no, undo, reason from stock_docs where company = ${company} and moved <> 0 and undo <> ''`
  for (const { id, no, undo, reason } of papers) {
    const [, named = ''] = undo.split(' ')
    const record = reason === 'issue' ? (picked.get(no) ?? picked.get(named)) : named
    if (record)
      await sql`update stock_docs set record = ${record}, order_no = ${orders.get(record) ?? ''}
        where company = ${company} and id = ${id}`
  }
}

/** Whether an invoice has told another price than the order was once not kept. */
export const pricesOfInvoices: Upgrade = async ({ sql, session: { company } }) => {
  await sql`update stock_invoiced set told = bought where company = ${company} and voucher in (
    select own.voucher from stock_invoiced as own
    join fin_invoices as paper on paper.company = own.company and paper.id = own.voucher
    where own.company = ${company} group by own.voucher, total_cents having min(sku) <> '' and sum(bought) <> total_cents)`
}
