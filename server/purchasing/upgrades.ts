/** Brings records of older versions up to date. */
import type { Order } from '../../api/purchasing/hub/records'
import { DAY } from '../../api/times'
import type { Upgrade } from '../base/upgrades'
import { PURCHASES } from './orders/orders'
import { REQUESTED } from './requested'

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
