/**
 * Carriers and shipments as this page sees them. The device keeps a copy of the carriers and of the newest shipments,
 * for the loading bay without a network.
 */
import type { Reply } from '../../../api/contract'
import type { Stored } from '../../../api/records'
import { TRANSPORTING } from '../../../api/warehouse/duties'
import type { Unnoted } from '../../../api/warehouse/logistics'
import { shipmentFigures } from '../../../api/warehouse/logistics/rules'
import { copiedWindow, mirror, rowOf } from '../../shell/requests/mirrors'
import { apiGet, settled } from '../../shell/requests/rest'
import { may } from '../../shell/session/user'

export const CARRIERS = mirror('carriers', { copy: 'ly_logi_v1' })

export const loadShipments = (newest?: number) => copiedWindow('logiOrders', 'ly_logiOrd_v1', newest)

export const loadFigures = () =>
  orFromCopy(apiGet('/logi/order/figures'), (shipments) => shipmentFigures(shipments))

export const loadShipment = (id: number) =>
  orFromCopy(rowOf('logiOrders', id), (shipments) => shipments.find((each) => each.id === id))

/** The list opens without them, too. */
export async function loadUnnoted(): Promise<Reply<Unnoted[]>> {
  const reply = may(TRANSPORTING) ? await settled(apiGet('/logi/unnoted')) : undefined
  return { ok: true, data: reply?.data ?? [] }
}

/** Without a network, `find` makes the answer of what the device has. */
async function orFromCopy<Data>(
  request: Promise<Reply<Data>>,
  find: (shipments: Stored<'logiOrders'>[]) => Data,
): Promise<Reply<Data>> {
  const reply = await settled(request)
  if (reply.ok || !reply.offline) return reply
  const copy = await loadShipments()
  return copy.ok ? { ok: true, data: find(copy.data.rows) } : reply
}
