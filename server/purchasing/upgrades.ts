/** Brings records of older versions up to date. */
import { toCents } from '../../api/money'
import { orderFigures } from '../../api/purchasing/hub/figures'
import type { Order } from '../../api/purchasing/hub/records'
import { DAY } from '../../api/times'
import { newId } from '../base/database'
import type { Upgrade } from '../base/upgrades'
import { fileOf } from './hub/records'
import { PURCHASES } from './orders/orders'
import { REQUESTED } from './requested'

/**
 * What an order's goods had cost stood in the order itself, and older papers don't tell all of it. What they lack is noted as invoiced,
 * so that the order owes as much as before.
 */
export const costsOfOrders: Upgrade = async (change) => {
  const { sql, session } = change
  const { company } = session
  const orders = await sql<{ no: string; payable: number }>`
    select no, payable from hub_orders where company = ${company} and receipts > 0`
  for (const { no, payable } of orders) {
    const file = { ...(await fileOf(change, no)), payments: [] }
    const missing = toCents(payable - orderFigures(file).payable)
    const [paper] = await sql<{ id: number; vid: string; sku: string }>`select id, vid, sku from stock_docs
      where company = ${company} and record = ${no} and reason = 'purchase' order by id desc limit 1`
    if (missing && paper)
      await sql`insert into stock_invoiced (company, id, voucher, doc, vid, sku, bought, cents)
        values (${company}, ${newId()}, 0, ${paper.id}, ${paper.vid}, ${paper.sku}, ${missing}, 0)`
  }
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
