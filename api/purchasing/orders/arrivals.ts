/** The inspection of what arrives for the warehouse's orders, and what is sent back. */
import { type Static, Type } from '@sinclair/typebox'
import { Adding, Figure, Filled, OneOf, Positive, Signed, Text } from '../../schemas'
import type { Tried } from '../../warehouse/units'
import type { Bought, Purchase } from './orders'
import { RETURN_WAYS } from './rules'
import type { ReturnState } from './states'

export type ReturnWay = keyof typeof RETURN_WAYS

export interface PurchaseReturn extends Bought {
  no: string
  po: string
  qty: number
  unit: string
  why: string
  at: string
  st: ReturnState
  way?: ReturnWay
  /** The inspection that has refused them; unknown of the oldest. */
  arrival?: string
}

export interface Inspection extends Bought {
  no: string
  po: string
  /** Unknown of the oldest. */
  unit?: string
  total: number
  good: number
  at: string
  /** The voucher that books what was accepted. */
  vno?: string
  /** The hub's receipt, where that tells of it. */
  grn?: string
}

export const Arrival = Adding(
  { got: Figure('已到数量') },
  Type.Object({
    iid: Type.Integer(),
    total: Signed('本次到货总数'),
    good: Signed('合格数量'),
    /** One of `REASONS`, in the words of the company's trade: documents and notices quote it. */
    why: Filled('不合格原因', 40),
    wh: Filled('入库仓库'),
    loc: Text('库位', 40),
  }),
)
export type Arrival = Static<typeof Arrival>

export const ReturnClosing = Type.Object({
  no: Filled('退货单'),
  way: OneOf('处理方式', Object.keys(RETURN_WAYS) as ReturnWay[]),
  /** How much of it is dealt with so; all without it. */
  qty: Type.Optional(Positive('处理数量')),
  /** Where goods that are kept after all go; the raw-material store without it. */
  wh: Type.Optional(Text('入库仓库', 20)),
})
export type ReturnClosing = Static<typeof ReturnClosing>

/** All that was inspected of one supplier, by its unit. */
interface Delivered extends Pick<Bought, 'vid' | 'vendor'> {
  tried: Tried[]
}

/** What an order will still bring of a material. Without `iid`, it is one of the hub's. */
export interface AwaitedGoods extends Pick<Purchase, 'no' | 'vendor' | 'mat' | 'unit' | 'qty'> {
  iid?: number
}

export interface AwaitedApi {
  /** `?sku=`: the orders whose goods may be what somebody takes in. Without it, all that suppliers will still bring. */
  'GET /pur/awaited': { data: AwaitedGoods[] }
  /** What is still to come of each code that somebody has ordered, in the stock's unit or as it was ordered. */
  'GET /pur/coming': { data: Record<string, string> }
}

export interface ArrivalsApi {
  /** Whose goods were inspected last comes first. */
  'GET /pur/receipt/quality': { data: Delivered[] }
  /** What was taken into the stores of each supplier's goods, in yuan, by the supplier's id. */
  'GET /pur/receipt/accepted': { data: Record<string, number> }
  /** What the books say is still owed for the warehouse's purchases. */
  'GET /pur/receipt/owed': { data: number }
  'POST /pur/receipt/create': { body: Arrival; data: { st: Purchase['st']; returnNo?: string } }
  /** The rest of the goods waits as the return `rest`. */
  'POST /pur/return/close': { body: ReturnClosing; data: { rest?: string } }
}
