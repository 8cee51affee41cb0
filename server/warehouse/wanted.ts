/**
 * For which order goods leave a store by hand. Production and sales say which of their orders still want some, and count
 * what is handed out as a pick or a shipment. So the order's own form doesn't take it again.
 */
import type { StockRow } from '../../api/warehouse/stock'
import type { SentGoods, WantedApi, WantedGoods } from '../../api/warehouse/wanted'
import type { Endpoints } from '../base/endpoints'
import type { Acting, InCompany } from '../base/lists'
import { refuse } from '../base/refusal'
import { stockRowOf } from './stock-rows'

export interface Handed {
  row: StockRow
  /** In the row's unit. */
  qty: number
  /** The handler's name; the caller's without it. */
  by?: string
}

interface Orders {
  wanting(reading: InCompany, goods: StockRow): Promise<WantedGoods[]>
  /**
   * Books what leaves the store for this order, and answers what is left there. Answers nothing where the number is none
   * of these orders'.
   */
  handOut(change: Acting, no: string, handed: Handed): Promise<StockRow | undefined>
}

const all: Orders[] = []

/** A subsystem names its orders that goods are handed out for. */
export const whoWants = (orders: Orders) => void all.push(orders)

interface Sales {
  sent(reading: InCompany, sku: string): Promise<SentGoods[]>
  /** Goods of this shipment come back. Answers what the store's paper says of them. */
  takeBack(
    change: Acting,
    shipment: string,
    goods: Pick<StockRow, 'sku' | 'name' | 'qty' | 'unit'>,
  ): Promise<string>
}

let sales: Sales | undefined

/** The subsystem that sells says who has got goods, and hears when they come back. */
export const whoHasGoods = (own: Sales) => void (sales = own)

export const takeBackGoods: Sales['takeBack'] = (change, shipment, goods) =>
  sales!.takeBack(change, shipment, goods)

export const wanted: Endpoints<WantedApi> = {
  'GET /wms/wanted': {
    right: { module: ['wms', 'mes'] },
    async run(reading) {
      const goods = await stockRowOf(reading, reading.query.sku ?? '')
      const found = goods ? await Promise.all(all.map((orders) => orders.wanting(reading, goods))) : []
      return found.flat()
    },
  },

  'GET /wms/sent': {
    right: { module: 'wms' },
    run: async (reading) => (await sales?.sent(reading, reading.query.sku ?? '')) ?? [],
  },
}

export async function handOut(change: Acting, no: string, handed: Handed) {
  for (const orders of all) {
    const left = await orders.handOut(change, no, handed)
    if (left) return left
  }
  return refuse(`没有单据 ${no}`)
}
