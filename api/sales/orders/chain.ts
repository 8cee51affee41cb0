/** The business chain: a sales order, its work orders, and its delivery. */
import { type Static, Type } from '@sinclair/typebox'
import type { WorkOrder } from '../../production/orders/work-orders'
import { WorkedHours } from '../../production/floor/steps'
import type { Question } from '../../question'
import type { Amount } from '../../warehouse/units'
import { Adding, Figure, Id, Newest, Text } from '../../schemas'
import type { ChainOrderStatus, ChainWorkStatus, HeldBack } from './states'

export interface ChainOrder {
  id: number
  order_no: string
  /** The customer's id, or empty. */
  party: string
  customer_name: string
  /** The company has ordered it of itself: it comes into its own stores, and nobody pays for it. */
  own?: true
  /** Who entered it. */
  byId?: number
  /** The days of the order and of its delivery; the second may be empty. */
  od: string
  dd: string
  amount: number
  status: ChainOrderStatus
  items: OrderLine[]
  /** What its deliveries have been billed for so far. */
  billed?: number
  /** What of that was taken off the bills again, as for goods that came back. */
  credited?: number
}

export interface OrderLine {
  product_code: string
  product_name: string
  unit: string
  qty: number
  price: number
  amount: number
  /** What has been made for it, or was shipped out of the stock instead. */
  produced_qty: number
  /** How many of those came into a store before their last operation, as they may have to be plated before they are packed. */
  begun_qty?: number
  /** How many others of those were spoilt before they were done. Their work order may still wait for them. */
  begun_lost?: number
  /** What has left for the customer, by the chain's delivery or by the sales desk's shipments. */
  delivered_qty: number
  /** How much of that its bills tell of. */
  billed_qty?: number
  /** How many of its billed goods came back, without those that were replaced, and what the customer needn't pay for them. */
  returned_qty?: number
  refunded?: number
  /** How many of `qty` replace goods that came back. The customer has paid for those already. */
  replaced?: number
  /** How many had been delivered before the first of those left: they go before what is still to be paid. */
  paidFirst?: number
  /** How much was made for it and has left for something else, by which papers. */
  lostBy?: { no: string; qty: number }[]
  /**
   * Set once production has dispatched it; the chain then makes no more work orders for this order. `unit` is what
   * production counts in, `each` how many of the line's unit one of those is, and `sku` the code under which it has
   * stocked the goods.
   */
  dispatched?: { unit: string; each: number; sku?: string }
}

export interface WorkOrderSummary {
  id: number
  wo_no: string
  /** The sales order that it serves. */
  order_no?: string
  /** It makes this part of the order's products, by its code, which the company needn't buy then. */
  part?: string
  product_name: string
  customer_name: string
  /** The planned start and end. */
  ps: string
  pe: string
  /** Empty while it isn't scheduled on a line. */
  line_name: string
  qty: number
  done_qty: number
  /** Of both quantities: that of the order's line. */
  unit: string
  status: ChainWorkStatus
  /** It has materials that nobody has issued yet. */
  unissued?: boolean
}

export interface ChainWorkOrder extends WorkOrderSummary {
  order_id: number
  order_no: string
  /** Its line's place among the order's `items`. */
  item: number
  issued: boolean
  mats: Need[]
  reports: { wd: string; op_name: string; good_qty: number; bad_qty: number; hours?: number }[]
  /** What workers have earned on it, and in how many hours, by the step. */
  wages?: Record<string, number>
  hours?: Record<string, number>
  /** The hours that were entered for all of it, and what they cost. */
  whole?: WorkOrder['whole']
  rates?: WorkOrder['rates']
}

interface Need {
  sku: string
  mat_name: string
  need_qty: number
}

export type OrderSummary = Omit<ChainOrder, 'items' | 'billed' | 'credited' | 'byId'> & { item_count: number }

/** An order with what can be done for it now. */
export interface ListedOrder extends OrderSummary {
  /** Something of it has no work order yet. */
  makeable: boolean
  /** A work order for it isn't finished yet. */
  making: boolean
  /** Nobody makes it yet, and some of it lies in a store. */
  stocked: boolean
  /** It is made by production's own work orders, not by the chain's. */
  dispatched: boolean
  /** Goods of it can be delivered. */
  ready: boolean
  /** Goods of it have left, and are to be billed. */
  unbilled: boolean
  /** How much is still to be made. */
  missing: Amount[]
  /** As "已发 70/200 件", once a part has left. */
  sent: string
  /** How much came back after its bill, and has neither been replaced nor taken off the bill. */
  back: Amount[]
}

interface Trade {
  open_orders: number
  open_amount: number
  month_amount: number
}

export interface ChainOverview {
  purchase: Pick<Trade, 'open_orders'> & Partial<Trade>
  /** What is bought and held has amounts only for who may see prices. */
  stock: { sku_count: number; value?: number; low_stock: number }
  production: { open_wo: number; late_wo: number }
  sales: Trade
  finance: { ar_balance: number; ap_balance?: number }
}

export const NewOrder = Adding(
  { newest: Newest },
  Type.Object({
    customer_id: Id,
    customer_name: Text('客户'),
    /** For the company's own stores, whoever the customer is. */
    own: Type.Optional(Type.Boolean()),
    order_date: Text('下单日', 10),
    deliver_date: Text('交货日', 10),
    items: Type.Array(
      Type.Object({
        product_code: Text('产品编码', 40),
        product_name: Text('产品名称'),
        /** Empty for the one in which the product is stocked, or was agreed with the customer. */
        unit: Text('单位', 20),
        qty: Figure('数量'),
        price: Figure('单价'),
      }),
      { minItems: 1, maxItems: 50, title: '产品明细' },
    ),
    confirmed: Type.Optional(Type.Boolean()),
  }),
)
export const ByOrder = Type.Object({ order_id: Id })
/**
 * `goods` is how much of each line leaves now, in its unit: all that is there without it, and nothing where it is empty. What
 * has left before is billed in any case. `close` gives up the rest of the order, which may be all of it.
 */
export const Delivery = Adding(
  { delivered: Figure('已出库') },
  Type.Object({
    order_id: Id,
    goods: Type.Optional(Type.Array(Figure('发货数量'), { maxItems: 50, title: '发货数量' })),
    close: Type.Optional(Type.Boolean()),
    /** The store that gives the goods first. Without it, only 成品仓 does, and where they came in. */
    wh: Type.Optional(Text('发货仓库', 20)),
    /** What lies in yet another store stays there, and is made anew. */
    anew: Type.Optional(Type.Boolean()),
    confirmed: Type.Optional(Type.Boolean()),
  }),
)
/**
 * `wh` is the store that gives all the material; without it, each comes from whichever has it. With `part`, what is short is
 * issued as far as it is there, and the rest another time.
 */
export const ChainIssue = Type.Object({
  wo_id: Id,
  wh: Type.Optional(Text('仓库', 20)),
  part: Type.Optional(Type.Boolean({ title: '先领现有的' })),
})
export const Finish = Adding(
  { done_qty: Figure('已完工') },
  Type.Object({
    wo_id: Id,
    good_qty: Figure('完工数量'),
    bad_qty: Figure('不良数量'),
    hours: WorkedHours,
    /** The finished-goods store that takes them; the first without it. */
    wh: Type.Optional(Text('入库仓库', 20)),
  }),
)

/** Goods that fit an order, and lie together in one store. */
export interface Fitting {
  sku: string
  name: string
  /** As the store counts them. */
  qty: number
  unit: string
  wh: string
  store: string
  /** The line that they are for, and how many they are in its unit; none for more than the order wants. */
  item?: number
  ordered?: number
  heldBack?: HeldBack
  /** The open order for which they were made. */
  of?: string
  /** Another customer for whom they were made: they may bear that one's print. */
  whose?: string
}

export interface ChainOrdersApi {
  /** `?newest=`. The orders that are open come with them, however old they are. */
  'GET /so/list': { data: { list: ListedOrder[]; more: boolean } }
  /**
   * `stopped` says that the company no longer sells to its customer, or is empty. `goods` is all that fits the order, wherever
   * it lies, and `unbilled` the worth of what has left and hasn't been billed.
   */
  'GET /so/detail': {
    data: {
      order: OrderSummary
      items: OrderLine[]
      wos: WorkOrderSummary[]
      stopped: string
      goods: Fitting[]
      unbilled: number
    }
  }
  /** With a `question`, nothing was saved. */
  'POST /so/save': {
    body: Static<typeof NewOrder>
    data: { id: number; order_no: string } & Partial<Question>
  }
  /** What came back is to be made, or taken from the stock, and sent once more. Nobody is billed for that. */
  'POST /so/replace': { body: Static<typeof ByOrder>; data: null }
  'POST /so/to-wo': { body: Static<typeof ByOrder>; data: { created: number } }
  /** `again` is how much of its goods others have got meanwhile, so that it is to be made once more. */
  'POST /so/deliver': {
    body: Static<typeof Delivery>
    data: { amount: number; again?: Amount[] } & Partial<Question>
  }
}

export interface ChainWorkApi {
  /**
   * `?newest=`, as for the orders. `made` counts all that are finished, and `running` all that are being made, production's
   * own too.
   */
  'GET /wo/list': { data: { list: WorkOrderSummary[]; running: number; made: number; more: boolean } }
  'GET /wo/detail': {
    data: {
      wo: WorkOrderSummary
      mats: (Need & { issued_qty: number; stock: number; unit: string })[]
      reports: ChainWorkOrder['reports']
    }
  }
  /** All unfinished work orders, production's own too. `total` counts those that are being made. */
  'GET /wo/board': { data: { total: number; groups: { line_name: string; list: WorkOrderSummary[] }[] } }
  'POST /wo/issue': { body: Static<typeof ChainIssue>; data: { issued: number } }
  /** Without good pieces there is no batch. `unissued` tells that no material was taken for the work order. */
  'POST /wo/finish': { body: Static<typeof Finish>; data: { batch_no?: string; unissued?: boolean } }
}

export interface ChainApi extends ChainOrdersApi, ChainWorkApi {
  'GET /chain/overview': { data: ChainOverview }
}
