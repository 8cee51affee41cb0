/** The orders for which goods may leave a store. */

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

export interface WantedApi {
  /** `?sku=`: the orders for which somebody may be taking them, those that are due first. */
  'GET /wms/wanted': { data: WantedGoods[] }
}
