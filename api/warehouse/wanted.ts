/** The orders for which goods may leave a store, and the customers from whom they may come back. */

/** What an order still wants of some goods. */
export interface WantedGoods {
  /** The number of the work order or the sales order. */
  no: string
  /** The product that is made, or the customer who gets the goods. */
  whose: string
  way: '领料' | '发货'
  /** Nothing where no bill of materials tells, as for a repair. */
  qty?: number
  unit: string
}

/** Goods that went to a customer. */
export interface SentGoods {
  /** The shipment's number, and that of its order, if there is one. */
  no: string
  order: string
  whose: string
  qty: number
  unit: string
  at: string
}

export interface WantedApi {
  /** `?sku=`: the orders for which somebody may be taking them, those that are due first. */
  'GET /wms/wanted': { data: WantedGoods[] }
  /** `?sku=`: who has got them lately and may send them back, the newest shipment first. */
  'GET /wms/sent': { data: SentGoods[] }
}
