/** The shipments of an order's goods. */
import type { Shipment } from '../../../../api/sales/orders/desk'
import type { Acting, InCompany } from '../../../base/lists'
import { dayOf } from '../../../base/twins'
import { type StockLine } from '../../../warehouse/stock/stock'
import { SHIPMENTS } from '../records'

export async function addShipment(change: Acting, shipment: Omit<Shipment, 'no' | 'at'>) {
  const no = await SHIPMENTS.newKey(change, (count) => `S-${2201 + count}`)
  return SHIPMENTS.put(change, { ...shipment, no, at: dayOf(change) })
}

/** What has given way to the goods that leave now was no shipment of its own. */
export async function dropShipments(change: InCompany, replaced: readonly string[]) {
  for (const movement of replaced) {
    const [name, no = ''] = movement.split(' ')
    if (name === 'shipment') await SHIPMENTS.remove(change, no)
  }
}

/** Others of their kind may be worth something: those that were bought, or came back from a customer. */
export const asMade = (line: StockLine) => ({ ...line, paid: 0 })
