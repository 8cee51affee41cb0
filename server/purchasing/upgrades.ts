/** Brings records of older versions up to date. */
import { toCents } from '../../api/money'
import type { Order } from '../../api/purchasing/hub/records'
import type { HubOrderState } from '../../api/purchasing/hub/states'
import { DAY } from '../../api/times'
import type { Upgrade } from '../base/upgrades'
import { bookInUpgrade } from '../finance/ledger/old-entries'
import { SUPPLIER_PAYMENTS } from './hub/records'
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
