/** A shipment's number and its tracking entries, for real shipments and the demonstration's alike. */
import type { LogisticsOrder } from '../../../api/warehouse/logistics'
import { padded } from '../../base/numbers'

/** Ids begin at 1001, so the first shipment of 28 November 2026 is LG261128001. */
export function shipmentNumber(id: number, day: string) {
  return `LG${day.slice(2).replaceAll('-', '')}${padded(id - 1000)}`
}

/** The shipment with one more tracking entry, for the state that it has just reached. */
export function tracked(order: LogisticsOrder, operator: string, at: string): LogisticsOrder {
  const { st, from, to, vname, trackingNo } = order
  const [node, location, remark] = {
    待接单: ['已下单', from, `等待 ${vname} 接单`],
    已接单: ['已接单', from, ''],
    运输中: ['运输中', from, trackingNo && `运单号 ${trackingNo}`],
    已签收: ['已签收', to, ''],
  }[st] as [string, string, string]
  return { ...order, track: [...order.track, { node, att: at.slice(0, 16), location, operator, remark }] }
}
