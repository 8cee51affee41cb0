/** The warehouse's own purchase orders. The hub's orders are other records. */
import { type Static, Type } from '@sinclair/typebox'
import { Adding, type Editing, Filled, Newest, Positive, Signed, Text } from '../../schemas'
import type { PurchaseState } from './states'

/** Who delivers what: the ids of the supplier and the material, and what the paper called them that day. */
export interface Bought {
  vid: string
  vendor: string
  sku: string
  mat: string
}

/** One line of an order. The form makes orders of one line; the lines of a longer one share `no` and `oid`. */
export interface Purchase extends Bought {
  iid: number
  oid: number
  no: string
  qty: number
  unit: string
  /** Only for who may see prices. */
  price?: number
  /** The day of the order: until its approval, the one on which somebody asked for it. */
  at: string
  due: string
  st: PurchaseState
  wh: string
  /** What has arrived, accepted or not. */
  got: number
  /** What of the accepted goods has gone back to the supplier since. */
  back?: number
  /** What was ordered at first. `qty` fell to what had come when the rest was given up. */
  ordered?: number
  /** The buyer, who hears of a rejection. */
  byId: number
}

export const NewPurchase = Adding(
  { newest: Newest },
  Type.Object({
    supplier_id: Text('供应商'),
    expect_date: Text('交期', 10),
    wh: Filled('入库仓库'),
    /** Without a `unit`, both figures are for the stock's own. */
    items: Type.Array(
      Type.Object({
        sku: Filled('物料'),
        qty: Signed('数量'),
        unit: Type.Optional(Text('单位', 20)),
        price: Signed('单价'),
      }),
      {
        minItems: 1,
        maxItems: 1,
        title: '物料',
      },
    ),
  }),
)
export type NewPurchase = Static<typeof NewPurchase>

export const ByLine = Type.Object({ iid: Type.Integer() })

export const PurchasePrice = Type.Object({ price: Positive('单价') })
export type PurchasePrice = Static<typeof PurchasePrice>

export const Decision = Type.Object({
  /** The order's `oid`. */
  id: Type.Integer(),
  /** 1 places the order, 4 rejects it. */
  status: Type.Union([Type.Literal(1), Type.Literal(4)]),
  reason: Type.Optional(Text('驳回原因', 200)),
})
export type Decision = Static<typeof Decision>

/** Of all orders. A rejected one counts too, but not in `month`: that is what was placed in this month. */
interface OrderFigures {
  orders: number
  amount: number
  month: number
  /** How many orders have lines in each state. */
  states: Partial<Record<PurchaseState, number>>
}

export interface OrdersApi {
  'GET /pur/order/figures': { data: OrderFigures }
  'POST /pur/order/save': { body: NewPurchase; data: { id: number; no: string; due: string; waits: boolean } }
  /** The rest of a line won't come any more. */
  'POST /pur/order/end': { body: Static<typeof ByLine>; data: null }
  'POST /pur/order/status': { body: Decision; data: null }
  /** The price was mistyped. What came in at it has cost the right one, also where it was used since. */
  'POST /pur/order/price': { body: Editing<Static<typeof ByLine>, PurchasePrice>; data: null }
}
