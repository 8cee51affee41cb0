/**
 * Finds the shipments that took the goods of a work order, and the work orders whose goods a shipment took. What is
 * left over from one sales order may leave for another.
 */
import type { Shipment } from '../../../api/sales/orders/desk'
import type { InCompany } from '../../base/lists'
import { originsFor, usersOf, usersOfBatch } from '../../warehouse/origins'
import { SHIPMENTS } from './records'

/** A shipment's goods leave the store for itself, or for its order. */
const originsOf = async (
  reading: InCompany,
  { no, order, sku = '' }: Pick<Shipment, 'no' | 'order' | 'sku'>,
) => {
  const own = await originsFor(reading, { usedBy: no, sku, paper: '' })
  return own.length || !order ? own : originsFor(reading, { usedBy: order, sku, paper: '' })
}

/**
 * Newest first. The order's own shipments are among them, unless their goods are known to come from another work order.
 */
export async function shipmentsWith(
  reading: InCompany,
  { order = '', wo = '' }: { order?: string; wo?: string },
) {
  const found = new Map<string, Shipment>()
  for (const shipment of order ? await SHIPMENTS.all(reading, { of: order }) : []) {
    const origins = wo ? (await originsOf(reading, shipment)).filter(Boolean) : []
    if (!origins.length || origins.includes(wo)) found.set(shipment.no, shipment)
  }
  for (const { usedBy, sku } of wo ? await usersOf(reading, wo) : []) {
    const own = await SHIPMENTS.get(reading, usedBy)
    const sent = own
      ? [own]
      : (await SHIPMENTS.all(reading, { of: usedBy })).filter((each) => each.sku === sku)
    for (const shipment of sent) found.set(shipment.no, shipment)
  }
  return [...found.values()].sort((a, b) => (a.at < b.at ? 1 : a.at > b.at ? -1 : b.no.localeCompare(a.no)))
}

const shipped = SHIPMENTS.derived(({ no, order, sku, cus }) => ({ no, order, sku, cus }))
const MOST = 50

/** The work orders whose goods went into the newest shipments of that number, order or customer. */
export async function workShippedAs(reading: InCompany, wanted: string) {
  const fitting = (await shipped(reading)).filter(({ no, order, cus }) =>
    `${no} ${order} ${cus}`.toLowerCase().includes(wanted),
  )
  const origins = []
  for (const shipment of fitting.slice(-MOST)) origins.push(...(await originsOf(reading, shipment)))
  return new Set(origins)
}

/**
 * Where the goods of a purchase or a batch have gone: the work orders that used them, also by way of other goods, and the
 * shipments that took what these made.
 */
export async function wayOfLot(reading: InCompany, lot: string) {
  const origins = new Set([lot, ...(await usersOfBatch(reading, lot))])
  const shipments = new Map<string, Shipment>()
  // Those that are found on the way are followed too.
  for (const origin of origins) {
    for (const shipment of await shipmentsWith(reading, { wo: origin })) shipments.set(shipment.no, shipment)
    for (const { usedBy } of await usersOf(reading, origin)) origins.add(usedBy)
  }
  return { origins, shipments: [...shipments.values()] }
}
