/**
 * Finds the shipments that took the goods of a work order, and the work orders whose goods a shipment took. What is
 * left over from one sales order may leave for another. Users of goods are no people here, but the records that have taken them: a
 * work order, a sales order or a shipment.
 */
import type { Shipment } from '../../../api/sales/orders/desk'
import { sortedOut } from '../../base/list-memory'
import type { InCompany } from '../../base/lists'
import { usersOfBatch } from '../../warehouse/stock/batches'
import { originsFor, usersBeforeBatch, usersOf } from '../../warehouse/stock/origins'
import { stockRowOf } from '../../warehouse/stock/rows'
import { SHIPMENTS } from './records'

const shipped = SHIPMENTS.derived(({ no, order, paper = no, sku, cus }) => ({ no, order, paper, sku, cus }))
type Sent = Awaited<ReturnType<typeof shipped>>[number]

/** Goods leave the store for their shipment, or with the paper of several. Until January 2027, these left for their order. */
const sentFor = sortedOut(({ paper, order }: Sent) => [paper, order])

const originsOf = async (
  reading: InCompany,
  { no, order, paper = no, sku = '' }: Pick<Shipment, 'no' | 'order' | 'paper' | 'sku'>,
) => {
  const own = await originsFor(reading, { usedBy: paper, sku, paper: '' })
  return own.length || !order ? own : originsFor(reading, { usedBy: order, sku, paper: '' })
}

/** The order's own shipments are among them, unless their goods are known to come from another work order. */
export async function shipmentsWith(
  reading: InCompany,
  { order = '', wo = '' }: { order?: string; wo?: string },
) {
  const own = []
  for (const shipment of order ? await SHIPMENTS.all(reading, { of: order }) : []) {
    const origins = wo ? (await originsOf(reading, shipment)).filter(Boolean) : []
    if (!origins.length || origins.includes(wo)) own.push(shipment)
  }
  return shipmentsTo(reading, wo ? await usersOf(reading, wo) : [], own)
}

/** By which shipments goods have left for these, newest first. */
async function shipmentsTo(
  reading: InCompany,
  users: readonly { usedBy: string; sku: string }[],
  others: readonly Shipment[] = [],
) {
  const found = new Map(others.map((each) => [each.no, each]))
  for (const { usedBy, sku } of users)
    for (const sent of usedBy ? sentFor(await shipped(reading), usedBy) : [])
      if (sent.sku === sku) found.set(sent.no, (await SHIPMENTS.get(reading, sent.no))!)
  return [...found.values()].sort((a, b) => (a.at < b.at ? 1 : a.at > b.at ? -1 : b.no.localeCompare(a.no)))
}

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
 * shipments that took what these made. Of a purchase that brought several `parts`, the one that is meant.
 */
export async function wayOfLot(reading: InCompany, lot: string, meant = '') {
  const all = [
    ...(await usersOfBatch(reading, lot)),
    ...(await usersBeforeBatch(reading, lot)),
    ...(await usersOf(reading, lot)),
  ]
  const rows = await Promise.all(
    [...new Set(all.map(({ sku }) => sku))].map((sku) => stockRowOf(reading, sku)),
  )
  const parts = rows.flatMap((row) => (row ? { sku: row.sku, name: row.name } : []))
  const users = all.filter(({ sku }) => !meant || sku === meant)
  const origins = new Set([lot])
  // Those that are found on the way are followed too.
  for (const { usedBy } of users) {
    if (!origins.has(usedBy)) users.push(...(await usersOf(reading, usedBy)))
    origins.add(usedBy)
  }
  const shipments = await shipmentsTo(reading, users)
  return { origins, shipments, parts: parts.length > 1 ? parts : undefined }
}
