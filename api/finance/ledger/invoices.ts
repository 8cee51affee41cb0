/** The finance staff's register of received invoices. Amounts are yuan. */
import { type Static, Type } from '@sinclair/typebox'
import { toCents } from '../../money'
import { Adding, type ById, Id, Newest, type Saving, Text, Typed } from '../../schemas'
import { INVOICE_STATES, type InvoiceStatus } from './states'

/** In per cent, the usual one first. */
export const TAX_RATES = [13, 9, 6, 5, 3, 1, 0] as const

export const InvoiceDraft = Type.Object({
  itype: Text('发票类型'),
  code: Text('发票代码'),
  number: Text('发票号码'),
  idate: Text('开票日期', 10),
  amount: Typed('金额'),
  tax: Typed('税额'),
  /** Empty stands for amount and tax together. */
  total: Typed('价税合计'),
  seller: Text('销售方名称'),
  seller_taxno: Text('销方税号'),
  check_code: Text('校验码'),
  category: Text('费用类别'),
  applicant: Text('报销人'),
})
export type InvoiceDraft = Static<typeof InvoiceDraft>
/** What is checked while a user types: with its id, where it is there already. */
export const CheckedInvoice = Type.Object({ id: Id, ...InvoiceDraft.properties })

export type InvoiceFields = Omit<InvoiceDraft, 'amount' | 'tax' | 'total'> &
  Record<'amount' | 'tax' | 'total', number>

/** Only their tax can be deducted. That of any other invoice is a part of the expense. */
const DEDUCTIBLE = ['special', 'digital_special']
export const deductible = ({ itype, tax }: InvoiceFields) => (DEDUCTIBLE.includes(itype) ? toCents(tax) : 0)

/** An invoice that is booked, by itself or with what it was for, needs no further voucher, unless its tax can still be deducted. */
export const isBooked = (invoice: FinanceInvoice) =>
  Boolean(
    invoice.expense_id ||
    ((invoice.payment || invoice.claim) && (invoice.taxedByHand || !deductible(invoice))),
  )
export const isBookable = (invoice: FinanceInvoice) =>
  !isBooked(invoice) && Boolean(INVOICE_STATES[invoice.status].bookable)

export interface FinanceInvoice extends InvoiceFields {
  id: number
  status: InvoiceStatus
  verify_at: string
  verify_msg: string
  /** The id of the voucher that books it, or 0. */
  expense_id: number
  /** The payment order of the purchase that it belongs to. Such an invoice is booked with its purchase. */
  payment?: string
  /** Its voucher has left the price a debt, which somebody pays later. */
  owed?: boolean
  /** The accountant has left it for later, at the time of this id. They are asked again once more goods have come. */
  later?: number | true
  /** The tax was booked by hand, in a version that couldn't do it by itself. */
  taxedByHand?: true
  /** The reimbursement whose payout has booked it. */
  claim?: string
}

/** With the name of its kind, which isn't kept. */
export interface ListedInvoice extends FinanceInvoice {
  type_name: string
}

/** An error keeps an invoice from being saved. A warning lets it be saved, and fails its verification. */
export interface Verdict {
  errs: string[]
  warns: string[]
}

export const ByIds = Type.Object({ ids: Type.Array(Id, { maxItems: 20_000, title: '发票' }) })
type ByIds = Static<typeof ByIds>

/** What the accountant has chosen, where that isn't what the records propose: by invoice, what it is for, and by seller, how it is paid. */
const Choices = (title: string) =>
  Type.Optional(Type.Record(Type.String(), Type.String({ maxLength: 4000 }), { title }))
export interface Choice {
  key: string
  text: string
}

/** `seen` has the newest payment that the sheet offered, and what it said that would be paid now. */
export const InvoicesToBook = Adding(
  { newest: Newest, pays: Type.Number({ title: '付款合计' }) },
  Type.Object({
    ...ByIds.properties,
    uses: Choices('用途'),
    paid: Choices('付款'),
    /** The month before, while its books are open; without it, this one. */
    month: Type.Optional(Text('记入月份', 7)),
  }),
)
export type InvoicesToBook = Static<typeof InvoicesToBook>

/** An open invoice, with all that it may be for, the likeliest first, and what is chosen. */
export interface InvoiceToBook extends Pick<FinanceInvoice, 'id' | 'number' | 'seller' | 'total'> {
  /** The seller's, whose invoice hasn't come: several may be chosen, as "goods 1204 1207". */
  deliveries: Choice[]
  purposes: Choice[]
  chosen: string
  /** Nothing else is likely. */
  isSure: boolean
  /** It isn't booked yet. */
  waits: boolean
}

/** How the invoices of one seller may be paid, the likeliest first, and what is chosen. */
export interface SellerToPay {
  seller: string
  invoices: number[]
  payments: Choice[]
  paid: string
  /** In cents. */
  pays: number
}

export interface FinanceInvoicesApi {
  /**
   * `?newest=`: so many, newest first. The sums and the ids count every invoice. `&month=` lists those that are dated in that
   * month, and sums them in `dated`, with the tax that can be deducted.
   */
  'GET /fin/invoice/list': {
    data: {
      list: ListedInvoice[]
      sum: Record<'count' | 'total' | 'tax' | 'wait' | 'verified' | 'bad', number>
      /** Those that are still to be verified. */
      waiting: number[]
      dated?: Record<'count' | 'total' | 'tax', number>
    }
  }
  'GET /fin/invoice/types': { data: { types: Record<string, string> } }
  'POST /fin/invoice/check': { body: Static<typeof CheckedInvoice>; data: Verdict }
  'POST /fin/invoice/save': { body: Saving<ById, InvoiceDraft>; data: ById }
  'POST /fin/invoice/del': { body: ById; data: null }
  /** The channel "local" means that no tax authority was asked. */
  'POST /fin/invoice/verify': { body: ByIds; data: { results: { status: InvoiceStatus }[]; channel: string } }
  /**
   * `?uses=` and `&paid=` are the choices so far, as JSON: what one invoice takes, another can't be for. `&month=` is the one into which
   * they are booked. Answers how much is paid now, and the `lastMonth`, where some of them can be booked into that.
   */
  'GET /fin/invoice/to-book': {
    data: {
      list: InvoiceToBook[]
      sellers: SellerToPay[]
      lastMonth?: string
      newest: number
      pays: number
      tax: number
      waiting: number
    }
  }
  /** `total` is that of the invoices, of which the bank `pays` a part. `msg` says why `created` is 0. */
  'POST /fin/invoice/to-voucher': {
    body: InvoicesToBook
    data: { created: number; vno: string; total: number; pays: number; msg: string }
  }
}
