/** What other subsystems keep about a customer or supplier, as the archive, the contracts and the CRM show it. */
import type { Stamps } from '../../lists'
import type { OrderSummary } from '../orders/chain'
import type { SalesOrder } from '../orders/orders'

export interface Dealings {
  /** The orders of the ERP screens. */
  orders: (SalesOrder & Stamps)[]
  receipts: { no: string; amount: number; at: string; way: string; by: string; note: string }[]
  chainOrders: Pick<OrderSummary, 'order_no' | 'od' | 'item_count' | 'status' | 'amount'>[]
  /** `bd` is the day of the bill, `dd` the day on which it is due. */
  receivables: {
    order_no: string
    invoice_no: string
    bd: string
    dd: string
    amount: number
    received: number
  }[]
}

/** An approval document about a purchase that names the supplier. */
export interface LinkedDocument {
  no: string
  type: string
  st: string
  by: string
  date: string
}
