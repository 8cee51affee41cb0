/** What customers owe. Amounts are yuan. */
import { type Static, type TObject, Type } from '@sinclair/typebox'
import { Adding, type ById, Filled, Id, OneOf, type Saving, Text, Typed } from '../../schemas'
import { PaidBack, type Payment, type Receipted } from './desk'
import { PAY_WAYS, WRITTEN_OFF } from './rules'

export interface Receivable extends Omit<ReceivableFields, 'amount' | 'received' | 'sent' | 'difference'> {
  id: number
  amount: number
  received: number
  bal: number
  overdue: boolean
  overdue_days: number
}

/** As the page lists it. */
export interface ListedReceivable extends Receivable, Static<TObject<typeof PaidBack>> {
  label: string
  /** Somebody typed it, so that no delivery has booked it. */
  typed: boolean
  /** The numbers of the shipments that it bills. */
  sent: string[]
  /** What of its goods came back. */
  returned?: string
}

export type ReceivableSums = Record<
  'total' | 'received' | 'bal' | 'overdue' | 'overdue_cnt' | 'count',
  number
>

export const ReceivableFields = Type.Object({
  customer: Text('客户'),
  amount: Typed('应收金额'),
  received: Typed('已收'),
  order_no: Text('单据号', 40),
  invoice_no: Text('发票号', 40),
  bill_date: Text('开单日', 10),
  due_date: Text('到期日', 10),
  /** The shipments without an order that it bills. */
  sent: Type.Optional(Type.Array(Filled('发货单号', 20), { maxItems: 500, title: '对应的发货' })),
  /**
   * Why the amount of a delivery changes: a mistake is corrected in the month of the bill, as it is without this. What goods that
   * came back were worth is taken off on that day, and what was agreed later, such as a discount, today.
   */
  difference: Type.Optional(OneOf('差额记在', ['billed', 'returned', 'today'])),
})
export type ReceivableFields = Static<typeof ReceivableFields>

export const Receipt = Adding(
  PaidBack,
  Type.Object({
    id: Id,
    amount: Typed('收款金额'),
    way: Type.Optional(OneOf('收款账户', [...PAY_WAYS, WRITTEN_OFF])),
    /** Today without it. */
    at: Type.Optional(Text('收款日期', 10)),
  }),
)

export interface ReceivablesApi {
  /**
   * The most urgent ones, 30 or `?most=`, and the sums of all. The advance is what customers have paid ahead of their bills, and
   * `refunds` are the payments of which that is to go back to them.
   */
  'GET /ar/list': {
    data: { list: ListedReceivable[]; sum: ReceivableSums; advance: number; refunds: Payment[] }
  }
  /** `?id=`. What was received for the bill, newest first. */
  'GET /ar/receipts': { data: Receipted[] }
  'GET /ar/aging': { data: { buckets: { name: string; cnt: number; amt: number; pct: number }[] } }
  /**
   * `vno` is the voucher by which the sale follows another amount, and `invoiced` what its order was invoiced for, if that
   * is too much now.
   */
  'POST /ar/save': { body: Saving<ById, ReceivableFields>; data: ById & { vno?: string; invoiced?: number } }
  /** Books what somebody has typed, and answers how many bills. */
  'POST /ar/book': { data: { booked: number } }
  'POST /ar/del': { body: ById; data: null }
  /** The status is 1 while a balance is left, and 2 once it is settled. */
  'POST /ar/receive': { body: Static<typeof Receipt>; data: { status: number } }
}
