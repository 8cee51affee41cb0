/** The orders for which goods may leave a store, and from which they may come back. */
import { PAPERS } from './states'

export interface WantedGoods {
  /** The number of the work order, the sales order, the shipment whose goods were repaired, or the purchase order whose goods go back. */
  no: string
  /** The product that is made, or who gets the goods. */
  whose: string
  way: '领料' | '发货' | '退货' | '返修'
  /** Nothing where no bill of materials tells, as for a repair. */
  qty?: number
  unit: string
  /** The paper's text names it. */
  named?: true
}

/** Stands in place of an order's number where goods go out to be worked on, as to be plated or sewn, and come back. */
export const OUTSIDE = '委外加工'
/** Whether a paper doesn't say why its goods leave. */
export const isUntold = (text: string) => ['', '—', PAPERS.出库.rel].includes(text)
/** Whether it may speak of others that work on them. */
export const soundsOutside = (text: string) => /[外送镀漆缝]|加工/.test(text)

/** Goods that went to a customer or out to be worked on, or material that a work order has got. */
export interface GoodsOut {
  /** The number of the shipment, the work order or the transfer, and that of its sales order, if there is one. */
  no: string
  order: string
  /** The customer, the product that is made, or what the paper says by which the goods went out. */
  whose: string
  /** The id of the supplier that works on them. */
  vid?: string
  /** The material that others may have made into these goods, and how much of it one of them takes, if that is known. */
  from?: string
  each?: number
  way: '退货' | '退料' | '加工'
  qty: number
  unit: string
  at: string
  named?: true
}

/** `?sku=`, and in `?text=` what the paper says of its purpose. An order that it names may have ended. */
export interface WantedApi {
  /** The orders for which somebody may be taking the goods, those that are due first. */
  'GET /wms/wanted': { data: WantedGoods[] }
  /** Who has got them lately and may bring them back, the newest first. */
  'GET /wms/sent': { data: GoodsOut[] }
}

/** The numbers of records that a text names, such as "WO-2202". */
export const numbersIn = (text: string) => text.split(/[^\w-]+/).filter((word) => /\d/.test(word))
