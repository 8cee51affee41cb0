/** Brings records of older versions up to date. */
import { groupBy } from '../../api/groups'
import { takenInTurn, toCents } from '../../api/money'
import type { Order } from '../../api/purchasing/hub/records'
import type { HubOrderState } from '../../api/purchasing/hub/states'
import { DAY } from '../../api/times'
import type { Upgrade } from '../base/upgrades'
import { bookInUpgrade } from '../finance/ledger/old-entries'
import { SUPPLIER_PAYMENTS } from './hub/records'
import { ARRIVAL_INSPECTIONS } from './orders/arrivals'
import { PURCHASES } from './orders/orders'
import { REQUESTED } from './requested'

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

/** The purchases without an invoice were once known by their sum alone: they are the newest. */
export const owePurchases: Upgrade = async ({ sql, session: { company } }) => {
  const held = await sql<{ vid: string; sku: string; cents: number }>`select vid, sku, sum(cents) as cents
    from stock_uninvoiced where company = ${company} group by vid, sku having sum(cents) >= 1`
  for (const { vid, sku, cents } of held) {
    const papers = await sql<{ id: number; cost: number }>`select id, cost from stock_docs
      where company = ${company} and sku = ${sku} and vid = ${vid} and kind = '入库' and qty > 0 order by id desc`
    const owed = takenInTurn(
      Math.round(cents),
      papers.map(({ cost }) => toCents(cost)),
    )
    for (const [at, { id }] of papers.entries())
      await sql`update stock_docs set owed = ${owed[at]!} where company = ${company} and id = ${id}`
  }
  // A voucher that is deleted later gives its goods their cost back.
  await sql`insert into stock_invoiced (company, id, voucher, doc, vid, sku, bought, cents)
    select company, id, voucher, case when place = 'awaited' then 0 else coalesce((
        select max(id) from stock_docs as paper where paper.company = old.company and paper.sku = old.sku
          and paper.vid = old.vid and kind = '入库' and qty > 0 and paper.id < old.id), 0) end,
      vid, sku, round(bought), cents
    from stock_corrected as old where company = ${company} and sku <> ''`
}

/** Requests that were agreed to weren't kept until they are ordered. Those of the last month are, without what was. */
export const keepRequested: Upgrade = async (change) => {
  const { sql, session } = change
  const { company } = session
  const bought = (await PURCHASES.all(change)).map(({ at, mat }) => ({ at, names: [mat] }))
  const orders = await sql<{ data: string }>`select data from hub_orders where company = ${company}`
  for (const { data } of orders) {
    const { date: at, items }: Order = JSON.parse(data)
    bought.push({ at, names: items.map(({ name }) => name) })
  }
  const passed = await sql<{ data: string }>`
    select c.data from approval_documents d join approval_contents c on c.company = d.company and c.doc = d.id
    where d.company = ${company} and d.ended_at > ${Date.now() - 31 * DAY} order by d.id`
  for (const { data } of passed) {
    const { template, st, no, by, endedAt = '', vals } = JSON.parse(data)
    const at = endedAt.slice(0, 10)
    const ordered = bought.flatMap((order) => (order.at >= at ? order.names : []))
    const lines: string[] = (vals['采购明细'] ?? '').split(/ ; | ｜ |\n/)
    const goods = lines.filter(
      (line) =>
        / .*\d/.test(line) &&
        !line.startsWith('合计 ') &&
        !ordered.some((name) => line.startsWith(`${name} `)),
    )
    if (template === 'purchase' && st === '已通过' && goods.length)
      await REQUESTED.put(change, { no, by, at, goods })
  }
}

/** An offset was once booked with the payment that followed it. */
export const bookOffsets: Upgrade = async (change) => {
  for (const { no, sup, offset } of await SUPPLIER_PAYMENTS.open(change))
    if (offset)
      await bookInUpgrade(change, {
        source: 'payment',
        summary: `预付款冲抵 ${no} ${sup}`,
        debit: '2202',
        credit: '1123',
        cents: toCents(offset),
      })
}
