/** The hub's records as this page reads them, and the tab that it shows. */
import type { OrderDetail, PrepaidSum } from '../../../api/purchasing/hub/hub'
import { apiGet, settled } from '../../shell/requests/rest'
import { here, show } from '../../shell/routing/routing'

let prepaid: Record<string, PrepaidSum> = {}

/** Brings what suppliers have been paid ahead, for `prepaidOf`. */
export async function loadPrepaid() {
  const reply = await settled(apiGet('/pur/prepay/sums'))
  if (reply.ok) prepaid = reply.data
  return reply
}

export const prepaidOf = (supId: string): PrepaidSum => prepaid[supId] ?? { count: 0, balance: 0 }

export const TABS = ['采购单', '验收单', '入库单', '付款单', '预付款', '供应商对账'] as const
export type Tab = (typeof TABS)[number]

/** The hub opens on the tab that it showed last. */
export const hub = { tab: '采购单' as Tab }

export function showHub(tab: Tab): Promise<void> {
  hub.tab = tab
  return show('vPurchase')
}

export const loadOrder = (no: string) => apiGet(`/pur/po/detail?no=${encodeURIComponent(no)}`)

/** What the form for a receipt knows of an order. */
export const loadArrival = (no: string) => apiGet(`/pur/po/arrival?no=${encodeURIComponent(no)}`)

/** Brings the order behind an open form up to date, in place. */
export async function refreshOrder(file: OrderDetail) {
  Object.assign(file, (await here(loadOrder(file.order.no))).data)
}
