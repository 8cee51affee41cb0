/** What has left for a customer, for the driver's paper. */
import { groupBy } from '../../../api/groups'
import { sum } from '../../../api/money'
import type { Shipment } from '../../../api/sales/orders/desk'
import { inUnit } from '../../../api/warehouse/units'
import type { Hears } from '../../base/hears'
import type { InCompany } from '../../base/lists'
import { weightOf } from '../../warehouse/stock/weights'
import { CUSTOMERS } from '../customers/parties'
import { productOf } from './chain/store'
import { chainOrderOf, SHIPMENTS } from './records'

export const sentGoods: Hears['sent'] = async (reading, no) => {
  const shipments = await shipmentsBy(reading, no)
  const [first] = shipments
  if (!first) return undefined
  const { party, cus, order: cited, paper = first.no, whId = '' } = first
  const { addr: toAddr = '', phone: toTel = '' } = (await CUSTOMERS.get(reading, party)) ?? {}
  const order = await chainOrderOf(reading, { id: cited, party })
  // A shipment bears the names of all that was ordered.
  const nameOf = ({ served, item }: Shipment) =>
    served && order ? productOf(order.items[served.line]!) : item
  const items = []
  for (const own of groupBy(shipments, (each) => `${nameOf(each)} ${each.unit}`).values()) {
    const { sku = '', unit: spec = '' } = own[0]!
    const qty = sum(own, ({ qtyN = 0 }) => qtyN)
    const wt = inUnit(qty, spec, 'kg', await weightOf(reading, sku)) ?? 0
    items.push({ name: nameOf(own[0]!), spec, vol: 0, wt, qty })
  }
  return { no: paper, order: cited || undefined, toCo: cus, toAddr, toTel, whId, items }
}

/** The goods of one delivery have a shipment each, and share the stock's document. Of an order, it is the newest one. */
async function shipmentsBy(reading: InCompany, no: string): Promise<Shipment[]> {
  const named = (await SHIPMENTS.get(reading, no)) ?? (await SHIPMENTS.all(reading, { of: no })).at(-1)
  if (named && !named.paper) return [named]
  const { sql, session } = reading
  const paper = named?.paper ?? no
  // Papers are made out for what has just left, so the newest documents are searched first.
  const [document] = await sql<{ undo: string }>`select undo from stock_docs
    where company = ${session.company} and no = ${paper} and undo <> '' order by id desc limit 1`
  const [kind, record = ''] = document?.undo.split(' ') ?? []
  if (kind === 'shipment') return [(await SHIPMENTS.get(reading, record)) ?? []].flat()
  const own = kind === 'delivery' ? await SHIPMENTS.all(reading, { of: record }) : []
  return own.filter((each) => each.paper === paper)
}
