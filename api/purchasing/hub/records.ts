/** What the purchase hub keeps: an order, and what follows it up to its payment. Pictures are addresses of stored files. */
import { type Static, Type } from '@sinclair/typebox'
import { OneOf, Signed, Text } from '../../schemas'
import { Photos } from '../fields'
import { INVOICE_TYPES } from './choices'
import type { HubOrderState, PaymentState } from './states'

export interface Order {
  no: string
  /** The supplier's id in the archive, and its name that day. */
  supId: string
  sup: string
  date: string
  createdAt: string
  expectDate: string
  by: string
  st: HubOrderState
  items: OrderLine[]
  /** Oldest first. */
  shipments: Shipment[]
  contract: { no: string; signDate: string; price: number; payTerm: string; terms: string }
  /** The numbers of its payment orders, newest first. */
  pays: string[]
  /** What was paid for goods that the company doesn't have. It pays other orders of the supplier. */
  credited?: number
  /** When it was said to be over, and by whom. What was on the road by then `mayCome` all the same. */
  ended?: { date: string; by: string; mayCome?: boolean }
}

/** The order's shipments and receipts name its lines as the order does, and no two of them alike. */
export interface OrderLine {
  /** The stock's code of the goods. Goods that the stock doesn't know get one when they arrive. */
  sku: string
  name: string
  qty: number
  unit: string
  price: number
  /** How much of what was accepted went back to the supplier. */
  back?: number
}

export interface Shipment {
  no: string
  date: string
  carrier: string
  tracking: string
  eta: string
  by: string
  items: { name: string; qty: number }[]
}

export type Signer = 'delivery' | 'receiver' | 'reviewer'

export interface Receipt {
  no: string
  po: string
  /** The order's, for telling whether the goods were late. */
  expectDate: string
  date: string
  by: string
  lines: { name: string; qty: number; ok: number; bad: number }[]
  whId: string
  wh: string
  bin: string
  photos: { delivery: string[]; receipt: string[] }
  signs: Record<Signer, { name: string; img: string }>
}

export interface InboundNote extends Pick<Receipt, 'no' | 'po' | 'date' | 'by' | 'whId' | 'wh' | 'bin'> {
  sup: string
  grn: string
  lines: (Omit<OrderLine, 'price'> & { price?: number })[]
}

export interface Payment {
  no: string
  po: string
  supId: string
  sup: string
  date: string
  planDate: string
  /** What the payment order settles: the cash and the offset together. */
  amt: number
  /** What was requested, where corrected receipts have lowered `amt` since. */
  asked?: number
  st: PaymentState
  by: string
  /** The deliveries that it pays. Older ones have all that had come. */
  grns: string[]
  budgetItem: string
  memo: string
  invoice: PurchaseInvoice
  /** So much of its deliveries' price it doesn't ask for. */
  left?: number
  /** What of it pays for another order's goods by now. So much of its invoice went with it. */
  moved?: number
  offset: number
  offsetAt?: string
  paidDate?: string
  paidWay?: string
  paidBy?: string
  serial?: string
  proof?: string[]
  /** What it asked for until it was paid. */
  due?: number
  /** Under this id, the books and the deliveries know that it is paid. Those that were paid earlier have none. */
  booked?: number
  /** So much more its deliveries have cost by it. */
  dearer?: number
}

/** Its state follows from `amt` and `used`: see `offsetState`. */
export interface Prepayment {
  no: string
  /** An old prepayment has the supplier's name here, where it isn't known which supplier was meant. */
  supId: string
  sup: string
  /** Only shown: an offset draws on any of the supplier's prepayments. */
  po: string
  date: string
  amt: number
  used: number
  way: string
  budgetItem?: string
  by: string
  memo: string
  serial: string
  proof: string[]
  paidAt?: string
  /** It was paid by this invoice for goods that never came. Whichever order turns out to have them takes both. */
  invoice?: string
  /** The prepayment of which this is a refund. */
  refunds?: string
}

/** An order with all that its figures follow from. Receipts and payments are newest first. */
export interface OrderFile {
  order: Order
  receipts: Receipt[]
  payments: Payment[]
  /**
   * By receipt, what its goods have cost by the store's papers: an invoice or a payment may have told another price than the order. ""
   * stands for what went back, or was taken back.
   */
  cost?: Record<string, number>
}

export interface Figures {
  amount: number
  /** The value of what was accepted. */
  payable: number
  /** The amounts of all payment orders, whether their money has gone out or not. */
  paid: number
  /** What of that has been paid out, or was offset by a prepayment. */
  settled: number
  isFull: boolean
  transitQty: number
  transitAmt: number
  unshipped: number
}

export const PurchaseInvoice = Type.Object({
  type: OneOf('发票类型', INVOICE_TYPES),
  code: Text('发票代码'),
  no: Text('发票号码', 60),
  date: Text('开票日期', 10),
  amt: Signed('发票金额'),
  img: Photos('发票照片'),
})
export type PurchaseInvoice = Static<typeof PurchaseInvoice>
