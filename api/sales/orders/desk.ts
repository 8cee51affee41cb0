/** The sales desk: customers' accounts, shipments, receipts and invoices. */
import { type Static, Type } from '@sinclair/typebox'
import type { Question } from '../../question'
import { Adding, Figure, Filled, Newest, OneOf, Positive, type Saving, Text } from '../../schemas'
import type { Customer } from '../customers/parties'
import { CUSTOMER_CHOICES } from '../customers/states'
import type { SalesOrder } from './orders'
import { type Bands, type Owed, PAY_WAYS } from './rules'
import { type InvoiceState, SHIPMENT_STATES, type ShipmentState } from './states'

interface OfCustomer {
  /** The customer's id, or empty when the name belongs to no record. */
  party: string
  /** The customer's name at that time. */
  cus: string
  /** YYYY-MM-DD. */
  at: string
}

export interface Shipment extends OfCustomer {
  no: string
  order: string
  item: string
  /** As it is shown: "8 万副". */
  qty: string
  amount: number
  st: ShipmentState
  carrier: string
  /** What left the stock, and from where. */
  qtyN?: number
  unit?: string
  sku?: string
  whId?: string
  wh?: string
  loc?: string
  /** How much of `qtyN` the customer has sent back. */
  back?: number
  /** When the last of it came back. */
  backAt?: string
  /** How much of that came back before anybody billed it: the order awaits it again. */
  unbilledBack?: number
  /** The number of the stock's document, where that tells of all goods of one delivery. */
  paper?: string
  /** The order's line that got the goods, how many in its unit, and how many of them needn't be made for it any more. */
  served?: { line: number; qty: number; unmade: number }
  /** The receivable by which its order was billed for it; 0 where that cost nothing. */
  bill?: number
  /** How much of it each receivable that somebody has typed is for, by its id. */
  billed?: Partial<Record<number, number>>
  /** What a receivable was lowered by for what came back of it, on which day, and which. */
  credited?: { amount: number; day: string; bill?: number }
}

export interface Payment extends OfCustomer {
  no: string
  amount: number
  /** The part that no receivable has taken yet. The customer's next delivery uses it up, or that of the order in its note. */
  advance: number
  /** The cents that each receivable has taken of it, by its id. */
  settled?: Partial<Record<number, number>>
  /** Those of them that are for goods which are still to leave. */
  ahead?: Partial<Record<number, number>>
  /** The receivable for which it was entered. */
  bill?: number
  /** The voucher by hand that has written it off. */
  voucher?: number
  /** So much of its advance goes back to the customer, and pays for nothing else. */
  goesBack?: number
  way: string
  by: string
  note: string
  /** The payment whose rest went back to the customer; the amount is then below 0. */
  refunds?: string
}

/** A payment as tables of one customer's show it. */
export type Receipted = Pick<Payment, 'no' | 'amount' | 'way' | 'at' | 'note'> &
  Partial<Pick<Payment, 'advance' | 'goesBack'>>

export interface Invoice extends OfCustomer {
  id: string
  order: string
  /** Without an `order`: how much of it, with tax, is for the deliveries of each, and under '' for those still to come. */
  orders?: Record<string, number>
  /** Before tax. */
  amt: number
  taxRate: number
  tax: number
  total: number
  title: string
  st: InvoiceState
  /** The day on which it was reversed. Its month keeps it; that day's loses it. */
  reversedAt?: string
  /** Who asked for it. */
  byId?: number
}

/** Some fields of a customer, whoever may open its record. */
type Listed<Field extends keyof Customer> = Pick<Customer, Field>

/** `back` is what the customer has paid so far. `name` tells namesakes apart; `title` is the name that papers bear. */
export type CustomerName = Listed<'id' | 'name' | 'back'> & { title: string }

/** `uninvoiced` is what of its amount no invoice has been asked for yet, with tax. */
export interface CustomerOrder extends Pick<SalesOrder, 'id' | 'prod' | 'amount' | 'st'> {
  uninvoiced: number
  /** The codes and names of its goods; missing in orders that the chain doesn't know. */
  goods?: string[]
}

interface ToldApart {
  /** Which of several customers of one name it is. */
  label?: string
}

/** What a customer owes, by its age. */
export interface Account extends Listed<'id' | 'name' | 'term'>, ToldApart {
  due: number
  bands: Bands
  /** Whether the caller may open the customer's record. */
  isOpen: boolean
}

/** What a customer has ordered and paid. */
export interface Turnover extends Listed<'name' | 'term' | 'back'>, ToldApart {
  ordered: number
  /** What the customer still owes. Missing in the demonstration, which estimates it from what was ordered and paid. */
  owed?: Owed
}

const Party = Text('客户', 20)
/** The user has said yes to the `question` that the first try was answered with. */
const confirmed = Type.Optional(Type.Boolean())

export const CustomerForm = Type.Object({
  n: Text('客户名称'),
  type: Text('客户类型', 40),
  contact: Text('联系人', 50),
  ph: Text('联系电话', 40),
  addr: Text('地址', 200),
  credit: Figure('信用额度'),
  term: Text('账期', 40),
  note: Text('备注', 500),
  lv: Type.Optional(Filled('等级', 20)),
  st: Type.Optional(OneOf('状态', CUSTOMER_CHOICES)),
})
export type CustomerForm = Static<typeof CustomerForm>

export const NewShipment = Adding(
  { newest: Newest },
  Type.Object({
    party: Party,
    order: Text('关联订单', 40),
    sku: Filled('发货物料'),
    whId: Filled('发货仓库', 20),
    loc: Text('出库仓位', 40),
    qtyN: Figure('出库数量'),
    qty: Text('发货数量', 40),
    amount: Figure('金额'),
    carrier: Text('物流单号'),
    st: OneOf('状态', Object.keys(SHIPMENT_STATES) as ShipmentState[]),
    confirmed,
  }),
)

/** What a customer has paid so far, or what was paid of a bill that belongs to no customer's record. */
export const PaidBack = { back: Figure('累计回款') }

export const NewPayment = Adding(
  PaidBack,
  Type.Object({
    party: Party,
    amount: Figure('回款金额'),
    way: OneOf('回款方式', PAY_WAYS),
    at: Text('日期', 10),
    note: Text('说明', 200),
    confirmed,
  }),
)

export const ByPayment = Type.Object({ no: Filled('回款单号', 20) })
/** `paidBack` is how much of a refund has really left. Without it, nothing has. */
export const WrongPayment = Type.Object({
  ...ByPayment.properties,
  paidBack: Type.Optional(Positive('实际退款')),
})
export const Refund = Adding(
  { advance: Type.Number({ title: '多收金额' }) },
  Type.Object({
    no: Filled('回款单号', 20),
    amount: Positive('退款金额'),
    way: OneOf('退款方式', PAY_WAYS),
  }),
)

export const NewInvoice = Adding(
  { newest: Newest },
  Type.Object({
    party: Party,
    order: Text('订单', 40),
    amt: Figure('不含税金额'),
    taxRate: Type.Number({ minimum: 0, maximum: 100, title: '税率' }),
    /** What the form has found left to invoice, with tax. */
    left: Type.Optional(Figure('未开票金额')),
    title: Text('发票抬头'),
    confirmed,
  }),
)

export const ByInvoice = Type.Object({ id: Filled('票号', 20) })

/** A shipment without an order, or beyond it. `amount` is what of that nobody has entered as a receivable. */
export type Unbilled = Pick<Shipment, 'no' | 'party' | 'cus' | 'item' | 'qty' | 'at' | 'amount'>

export interface DeskApi {
  'GET /sales/accounts': { data: Account[] }
  'GET /sales/turnovers': { data: Turnover[] }
  'GET /sales/customer-names': { data: CustomerName[] }
  /** `?id=`, or else of the first customer, with whom a form begins. Newest first. */
  'GET /sales/customer-orders': { data: CustomerOrder[] }
  /** Of the first eight customers. */
  'GET /sales/invoice-titles': { data: Listed<'name' | 'taxno'>[] }
  /** Of all invoices; `amount` is what has been issued, with tax. `?month=` adds what was issued in that month, and its tax. */
  'GET /sales/invoice-totals': {
    data: Record<'all' | 'issued' | 'waiting' | 'amount', number> & {
      dated?: Record<'amount' | 'tax', number>
    }
  }
  /** `?but=` is a receivable: what it is for is listed, too. */
  'GET /fin/unbilled': { data: Unbilled[] }
  /** What was delivered of orders and hasn't been invoiced, newest first. */
  'GET /sales/uninvoiced': { data: { order: string; party: string; cus: string; amount: number }[] }
  /** The sums of all accounts, and how many of them are active and paused. */
  'GET /sales/account-totals': { data: Record<'all' | 'active' | 'paused' | 'amt' | 'back' | 'due', number> }
  /** The figures of the sales desk. `ordered` and `paid` are this month's. */
  'GET /sales/desk': {
    data: Record<'ordered' | 'paid', { count: number; amount: number }> &
      Record<'shipments' | 'shipped' | 'payments' | 'due', number>
  }
  'POST /bizdata/customer/save': {
    body: Saving<{ id: string }, CustomerForm>
    data: { id: string; n: string }
  }
  /**
   * `?order=` and `?wo=`: the order's shipments, and those that took the work order's goods to anybody else. For production's
   * trace, so without amounts. Newest first.
   */
  'GET /sales/shipped': { data: Pick<Shipment, 'no' | 'cus' | 'qty' | 'at' | 'wh' | 'loc'>[] }
  'POST /sales/shipment/save': {
    body: Static<typeof NewShipment>
    data:
      | Question
      | {
          no: string
          name: string
          unit: string
          wh: string
          left: number
          /** When it counts: on an earlier day where it corrects something. */
          at: string
          /** The chain's order that is still to be billed for it. */
          order_id?: number
          /** Who bills it, where the caller may not. */
          billers?: string[]
          /** How much more than the order lacked, which is billed by itself. */
          beyond?: number
        }
  }
  'POST /sales/payment/save': {
    body: Static<typeof NewPayment>
    data:
      | Question
      | {
          no: string
          cus: string
          due: number
          /** What it has paid, newest first; the rest is the `advance`. */
          paid: { order_no: string; bill_date: string; amount: number }[]
          advance: number
        }
  }
  /** Takes back a payment that never came: what it has settled is open again. */
  'POST /sales/payment/undo': { body: Static<typeof WrongPayment>; data: null }
  /** What was to go back to the customer pays for their other goods after all. */
  'POST /sales/payment/keep': { body: Static<typeof ByPayment>; data: null }
  /** Pays back some of what no receivable has taken of a payment. */
  'POST /sales/payment/refund': { body: Static<typeof Refund>; data: null }
  'POST /sales/invoice/save': { body: Static<typeof NewInvoice>; data: Question | Invoice }
  'POST /sales/invoice/issue': { body: Static<typeof ByInvoice>; data: null }
  /** Nobody needs the invoice that was asked for. */
  'POST /sales/invoice/withdraw': { body: Static<typeof ByInvoice>; data: null }
  'POST /sales/invoice/reverse': { body: Static<typeof ByInvoice>; data: null }
}
