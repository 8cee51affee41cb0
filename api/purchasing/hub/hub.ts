/** The requests of the purchase hub: what each takes and answers. */
import { type Static, Type } from '@sinclair/typebox'
import { Adding, type Editing, Filled, OneOf, Signed, Text } from '../../schemas'
import type { Amount } from '../../warehouse/units'
import { Drawn, Photos } from '../fields'
import type { SupplierFile } from '../../sales/customers/archive'
import type { PurchasePrice } from '../orders/orders'
import { PAY_WAYS, PREPAY_WAYS, REFUND_WAYS } from './choices'
import type { UnpricedLine } from './figures'
import {
  type Figures,
  type InboundNote,
  type Order,
  type OrderFile,
  type Payment,
  type Prepayment,
  PurchaseInvoice,
  type Shipment,
} from './records'

/** What a payment has paid beyond the accepted goods of its order, as after a receipt that was another order's. */
export interface Overpaid {
  /** Empty where it is a prepayment by now. */
  payment: string
  po: string
  invoice: string
  amt: number
}

export interface OrderDetail extends OrderFile {
  notes: InboundNote[]
  /** At the supplier's other orders. It pays for this one, once that is requested with its invoice. */
  overpaid: Overpaid[]
  /** From the archive, while it holds the supplier. */
  supplier?: SupplierFile
}

export interface AwaitedOrder extends Pick<Order, 'no' | 'sup' | 'expectDate'> {
  lines: UnpricedLine[]
  receipts: number
}

export interface HubTotals {
  orders: number
  awaiting: number
  payableOrders: number
  /** The amounts of all payment orders, and of those whose money has gone out. */
  paid: number
  settled: number
  receipts: number
  accepted: Amount[]
  notes: number
  payments: number
  prepayments: number
  transit: { qty: Amount[]; amt: number; count: number; overdue: number; unshipped: Amount[] }
}

/** One supplier's line of the statement, under its present name. */
export interface Account {
  supId: string
  sup: string
  n: number
  amt: number
  recv: number
  paid: number
  transit: number
  preBal: number
  payable: number
}

export type StatementOrder = Pick<Order, 'no' | 'st' | 'date' | 'expectDate'> &
  Pick<Figures, 'amount' | 'payable' | 'paid' | 'settled'>
/** Of one supplier: how often it was paid ahead, and what can still be offset. */
export interface PrepaidSum {
  count: number
  balance: number
}

export type StatementPrepayment = Pick<Prepayment, 'no' | 'date' | 'amt' | 'used'>
export type StatementPayment = Pick<Payment, 'no' | 'po' | 'planDate' | 'amt' | 'st' | 'offset'>

const Day = (title: string) => Text(title, 10)

/** How many such records the form showed. */
const Count = (title: string) => Type.Integer({ minimum: 0, title })

export const NewOrder = Adding(
  { orders: Count('采购单') },
  Type.Object({
    supId: Text('供应商'),
    /** The stock's code of the material, where it was chosen from the suggestions. */
    sku: Type.Optional(Text('物料编码')),
    name: Text('物料名称'),
    qty: Signed('数量'),
    unit: Text('单位', 20),
    price: Signed('单价'),
    expectDate: Day('预计到货时间'),
    contractNo: Text('合同号', 40),
    payTerm: Text('付款方式', 40),
    terms: Text('合同条款', 500),
  }),
)
export type NewOrder = Static<typeof NewOrder>

export const ByOrder = Type.Object({ no: Filled('采购单') })
export const ByOrderLine = Type.Object({ ...ByOrder.properties, name: Filled('物料名称') })

export const NewShipment = Adding(
  { shipments: Count('发货登记') },
  Type.Object({
    po: Filled('采购单'),
    date: Day('发货日期'),
    eta: Day('预计到达'),
    carrier: Text('承运方', 40),
    tracking: Text('运单号', 60),
    /** One for each of the order's lines. */
    quantities: Type.Array(Signed('本次发货数量'), { maxItems: 100 }),
  }),
)
export type NewShipment = Static<typeof NewShipment>

const Sign = (who: string) => Type.Object({ name: Text(`${who}姓名`, 40), img: Drawn(`${who}签名`) })

export const NewReceipt = Adding(
  { receipts: Count('验收单') },
  Type.Object({
    po: Filled('采购单'),
    date: Day('收货时间'),
    whId: Text('收货仓库'),
    bin: Text('入库仓位', 40),
    /** One for each of the order's lines. */
    counts: Type.Array(Type.Object({ ok: Signed('合格数'), bad: Signed('不良数') }), { maxItems: 100 }),
    photos: Type.Object({ delivery: Photos('供应商送货单原件'), receipt: Photos('收货现场照片') }),
    signs: Type.Object({ delivery: Sign('送货人'), receiver: Sign('验收人'), reviewer: Sign('复核人') }),
  }),
)
export type NewReceipt = Static<typeof NewReceipt>

export const NewPayment = Adding(
  { open: Type.Number({ title: '可付金额' }) },
  Type.Object({
    po: Filled('采购单'),
    planDate: Day('计划付款日期'),
    budgetItem: Text('预算科目', 40),
    memo: Text('付款说明', 200),
    /** The deliveries that it pays; all that nobody has paid, without them. */
    grns: Type.Optional(Type.Array(Filled('验收单'), { maxItems: 1000, title: '验收单' })),
    /** All that is open of them, without it. */
    amt: Type.Optional(Signed('本次付款金额')),
    invoice: PurchaseInvoice,
  }),
)
export type NewPayment = Static<typeof NewPayment>

export const ByPayment = Type.Object({ no: Filled('付款单') })

/** What prepayments cover of a payment order so far, and what it asks for where corrected receipts have changed that. */
const AsItStands = {
  offset: Type.Number({ title: '已冲抵' }),
  amt: Type.Optional(Type.Number({ title: '应付金额' })),
}

export const PaymentProof = Adding(
  AsItStands,
  Type.Object({
    no: Filled('付款单'),
    cash: Signed('实付金额'),
    date: Day('付款日期'),
    way: OneOf('付款方式', PAY_WAYS),
    serial: Text('付款流水号', 60),
    proof: Photos('打款凭证'),
    /** What it leaves open of its deliveries isn't owed: the invoice was lower. */
    isFinal: Type.Optional(Type.Boolean({ title: '其余不再付款' })),
  }),
)
export type PaymentProof = Static<typeof PaymentProof>

export const NewPrepayment = Adding(
  { prepayments: Count('预付款') },
  Type.Object({
    supId: Text('供应商'),
    po: Text('关联采购单'),
    amt: Signed('预付金额'),
    date: Day('付款日期'),
    way: OneOf('付款方式', PREPAY_WAYS),
    budgetItem: Text('预算科目', 40),
    serial: Text('付款流水号', 60),
    memo: Text('预付说明', 200),
    proof: Photos('打款凭证截图'),
  }),
)
export type NewPrepayment = Static<typeof NewPrepayment>

export const PrepaymentRefund = Adding(
  { balance: Type.Number({ title: '余额' }) },
  Type.Object({
    no: Filled('预付款'),
    amt: Signed('退款金额'),
    way: OneOf('退款方式', REFUND_WAYS),
  }),
)
export const ByPrepayment = Type.Object({ no: Filled('预付款') })

export const Offset = Adding(
  AsItStands,
  Type.Object({
    no: Filled('付款单'),
    amt: Signed('本次冲抵金额'),
  }),
)
export type Offset = Static<typeof Offset>

export interface HubApi {
  'GET /pur/hub': { data: HubTotals }
  /** `?newest=`: so many, and all that still await goods or money, newest first. */
  'GET /pur/po/list': { data: { rows: (Order & Figures)[]; more: boolean } }
  /** `?no=`; null when there is no such order. */
  'GET /pur/po/detail': { data: OrderDetail | null }
  /** `?no=`: what whoever takes its goods in has to know, without prices; null when there is no such order. */
  'GET /pur/po/arrival': { data: AwaitedOrder | null }
  /** Every order's number and supplier, newest first. */
  'GET /pur/po/numbers': { data: { no: string; supId: string; sup: string }[] }
  /** The archive's suppliers to choose from: of two with one name, each says which it is. */
  'GET /pur/po/suppliers': { data: { id: string; name: string }[] }
  'POST /pur/po/save': { body: NewOrder; data: { no: string } }
  /** The price was mistyped. What came in at it has cost the right one, also where it was used since. */
  'POST /pur/po/price': { body: Editing<Static<typeof ByOrderLine>, PurchasePrice>; data: null }
  'POST /pur/po/ship': { body: NewShipment; data: Shipment }
  'POST /pur/po/receive': { body: NewReceipt; data: { no: string; isStocked: boolean; isFull: boolean } }
  /** What hasn't arrived by now won't come any more. */
  'POST /pur/po/end': { body: Static<typeof ByOrder>; data: null }
  /** `?no=`; null when there is no such note. */
  'GET /pur/inbound': { data: InboundNote | null }
  /** `?no=` */
  'GET /pur/pay': { data: Payment }
  'POST /pur/pay/request': { body: NewPayment; data: Payment }
  /** Nobody is to pay it any more, so its invoice and its prepayments are free. */
  'POST /pur/pay/withdraw': { body: Static<typeof ByPayment>; data: null }
  'POST /pur/pay/offset': { body: Offset; data: Payment }
  'POST /pur/pay/confirm': { body: PaymentProof; data: Payment }
  /** That money never went out for it, so it waits again. */
  'POST /pur/pay/confirm/undo': { body: Static<typeof ByPayment>; data: null }
  /** What each supplier has been paid ahead, by its id. */
  'GET /pur/prepay/sums': { data: Record<string, PrepaidSum> }
  'POST /pur/prepay/save': { body: NewPrepayment; data: Prepayment }
  /** The supplier has paid back some of what no payment has drawn of it. */
  'POST /pur/prepay/refund': { body: Static<typeof PrepaymentRefund>; data: null }
  /** That money never went out; or that of a refund never came, so a payment may draw on it again. */
  'POST /pur/prepay/undo': { body: Static<typeof ByPrepayment>; data: null }
  'GET /pur/accounts': { data: Account[] }
  /** `?supId=`. The lists are newest first. */
  'GET /pur/statement': {
    data: {
      account: Account
      orders: StatementOrder[]
      prepayments: StatementPrepayment[]
      payments: StatementPayment[]
    }
  }
}
