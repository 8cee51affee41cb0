/**
 * Links what companies stored while materials and suppliers were known by their names. A name that several have now is
 * left alone, unless another record tells which of them was meant.
 */
import { groupBy } from '../../api/groups'
import type { Order } from '../../api/purchasing/hub/records'
import type { HubOrderState } from '../../api/purchasing/hub/states'
import type { Vendor } from '../../api/warehouse/vendors'
import type { StockRow } from '../../api/warehouse/stock'
import { byOwnName } from '../base/references'
import { renewRows, type Upgrade } from '../base/upgrades'
import { postOffset } from '../finance/ledger/automatic'
import { SUPPLIERS } from './suppliers'
import { MATERIALS } from '../warehouse/materials'
import { stockRows } from '../warehouse/stock-rows'
import { inStockUnitIfKnown } from '../warehouse/stock-units'
import { WEIGHTS } from '../warehouse/weights'
import { offsetText } from './hub/payments'
import { INBOUND_NOTES, SUPPLIER_PAYMENTS, PREPAYMENTS } from './hub/records'
import { ARRIVAL_INSPECTIONS, RETURNS } from './orders/arrivals'
import { PURCHASES } from './orders/orders'
import { PRICE_BOOK, SUPPLIER_QUOTATIONS } from './quotations'
import { VENDORS } from '../warehouse/vendors'

/** The oldest stock row of each code. */
const firstRows = (stock: readonly StockRow[]) =>
  [...groupBy(stock, ({ sku }) => sku).values()].map(([first]) => first!)

/** The master data, and the warehouse's own purchase orders with all that belongs to them. */
export const linkPurchases: Upgrade = async (change) => {
  const vendors = await VENDORS.all(change)
  const vendorNamed = byOwnName(vendors)
  const goods = firstRows(await stockRows(change))
  const goodsNamed = byOwnName(goods)
  const codesOf = groupBy(goods, ({ name }) => name)

  for (const weight of await WEIGHTS.all(change)) {
    if (weight.sku) continue
    await WEIGHTS.remove(change, weight.name)
    // A weight held for whatever had the name.
    const codes = codesOf.get(weight.name)?.map(({ sku }) => sku) ?? [weight.name]
    for (const sku of codes) await WEIGHTS.put(change, { ...weight, sku })
  }

  const vendorIdOf = ({ vendor }: { vendor: string }) => vendorNamed.get(vendor)?.id
  await renewRows(change, MATERIALS, (row) => ({ ...row, vid: row.vid ?? vendorIdOf(row) }))
  await renewRows(change, VENDORS, (vendor) => withCodes(vendor, codesOf))
  await renewRows(change, SUPPLIER_QUOTATIONS, (row) => ({ ...row, vid: row.vid ?? vendorIdOf(row) ?? '' }))

  const ordered = groupBy(await PURCHASES.all(change), ({ no }) => no)
  const orderOf = ({ po, mat }: { po: string; mat: string }) =>
    ordered.get(po)?.find((line) => line.mat === mat)
  await renewRows(change, RETURNS, (row) => ({ ...row, vid: row.vid ?? orderOf(row)?.vid ?? '' }))
  await renewRows(change, ARRIVAL_INSPECTIONS, (row) => ({
    ...row,
    vid: row.vid ?? orderOf(row)?.vid ?? vendorIdOf(row) ?? '',
    sku: row.sku ?? orderOf(row)?.sku ?? goodsNamed.get(row.mat)?.sku ?? '',
  }))

  for (const entry of await PRICE_BOOK.all(change)) {
    if (entry.sku) continue
    await PRICE_BOOK.remove(change, entry.mat)
    const quotes = (entry.quotes as unknown as { v: string; p: number }[]).map(({ v: vendor, ...quote }) => {
      return { ...quote, vendor, vid: vendorIdOf({ vendor }) ?? '' }
    })
    await PRICE_BOOK.put(change, { ...entry, sku: goodsNamed.get(entry.mat)?.sku ?? entry.mat, quotes })
  }

  for (const { id, name } of vendorNamed.values()) {
    // A name within another's would find that one's documents too.
    if (vendors.some((other) => other.id !== id && other.name.includes(name))) continue
    await change.sql`update stock_docs set vid = ${id}
      where company = ${change.session.company} and vid = '' and replace(rel, ${name}, '') <> rel`
  }
}

/** A supplier's materials by their codes. Where several have the name, those that were offered for it are meant. */
function withCodes(vendor: Vendor, codesOf: ReadonlyMap<string, StockRow[]>): Vendor {
  const mats = vendor.mats.flatMap((material) => {
    const codes = codesOf.get(material)?.map(({ sku }) => sku) ?? []
    const offered = codes.filter((sku) => vendor.wsku?.includes(sku))
    return offered.length ? offered : codes.length === 1 ? codes : [material]
  })
  return { ...vendor, mats: [...new Set(mats)], wsku: vendor.wsku?.filter((sku) => !mats.includes(sku)) }
}

/** The hub's orders, their inbound notes, payments and prepayments. */
export const linkHub: Upgrade = async (change) => {
  const { sql, session } = change
  const goodsNamed = byOwnName(firstRows(await stockRows(change)))
  const archive = byOwnName(await SUPPLIERS.all(change))
  const stored = await sql<{ no: string; data: string }>`
    select no, data from hub_orders where company = ${session.company}`
  const orders = new Map<string, Order>()
  for (const { no, data } of stored) {
    const order: Order = JSON.parse(data)
    order.supId ||= archive.get(order.sup)?.id ?? ''
    for (const line of order.items) {
      const goods = goodsNamed.get(line.name)
      // Goods that the stock keeps in quite another unit arrive as goods of their own.
      line.sku ??= goods && (await inStockUnitIfKnown(change, line, goods)) ? goods.sku : ''
    }
    orders.set(no, order)
    await sql`update hub_orders set sup_id = ${order.supId}, data = ${JSON.stringify(order)}
      where company = ${session.company} and no = ${no}`
  }

  const codeOf = (po: string, name: string) =>
    orders.get(po)?.items.find((line) => line.name === name)?.sku ?? ''
  await renewRows(change, INBOUND_NOTES, (note) => ({
    ...note,
    lines: note.lines.map((line) => ({ ...line, sku: line.sku ?? codeOf(note.po, line.name) })),
  }))
  await renewRows(change, SUPPLIER_PAYMENTS, (row) => ({
    ...row,
    supId: row.supId ?? orders.get(row.po)?.supId ?? '',
  }))

  // A prepayment was made to whom the orders of that time call by its name. Where several fit, it stays under the name.
  const bySupplier = groupBy([...orders.values()], ({ sup }) => sup)
  await renewRows(change, PREPAYMENTS, (row) => {
    const related = orders.get(row.po)
    const called = new Set(bySupplier.get(row.sup)?.map(({ supId }) => supId))
    const supId = related?.sup === row.sup ? related.supId : called.size === 1 ? [...called][0] : undefined
    return { ...row, supId: row.supId ?? supId ?? archive.get(row.sup)?.id ?? row.sup }
  })
}

/** An order that was over once had the state of one whose goods had all been accepted. */
export const nameOrdersThatAreOver: Upgrade = async ({ sql, session }) => {
  const st: HubOrderState = '不再到货'
  const stored = await sql<{ no: string; data: string }>`
    select no, data from hub_orders where company = ${session.company} and data like '%"ended":{%'`
  for (const { no, data } of stored) {
    const order: Order = { ...JSON.parse(data), st }
    await sql`update hub_orders set st = ${st}, data = ${JSON.stringify(order)}
      where company = ${session.company} and no = ${no}`
  }
}

/** Goods that were there before it was kept whose invoices are missing: they came from whoever has delivered such ones. */
export const supplyGoods: Upgrade = async (change) => {
  const { sql, session } = change
  const delivered = groupBy(await ARRIVAL_INSPECTIONS.all(change), ({ sku }) => sku)
  for (const [sku, own] of delivered)
    for (const vid of new Set(own.map((inspection) => inspection.vid).filter(Boolean)))
      await sql`insert into stock_uninvoiced (company, vid, sku, place, cents)
        select company, cast(${vid} as text), sku, place, cents from stock_uninvoiced
        where company = ${session.company} and sku = ${sku} and vid = ''`
  await sql`delete from stock_uninvoiced where company = ${session.company} and vid = ''`
}

/** An offset was once booked with the payment that followed it. */
export const bookOffsets: Upgrade = async (change) => {
  for (const payment of await SUPPLIER_PAYMENTS.open(change))
    await postOffset(change, { amount: payment.offset, summary: offsetText(payment) })
}
