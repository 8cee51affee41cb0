/** Toll work: the customer brings the material, and pays a fee for each piece that is made of it. */
import { type Static, Type } from '@sinclair/typebox'
import { Adding, type ById, type Editing, Figure, Filled, OneOf, Signed, Text } from '../schemas'
import { DayOrNone } from './fields'
import { TOLL_STATES, type TollStatus } from './rules'

export const NewTollOrder = Type.Object({
  customer: Filled('客户名称'),
  material: Text('来料名称'),
  in_qty: Figure('来料数量'),
  /** What the material is counted or weighed in; pieces when nothing is named. */
  unit: Type.Optional(Text('来料单位', 10)),
  price: Figure('加工单价'),
  in_date: DayOrNone('来料日期'),
  due_date: DayOrNone('交期'),
})
/** Running totals, which replace the stored ones. */
const TollProgress = Type.Object({
  used_qty: Figure('累计领料数量'),
  out_qty: Figure('累计产出数量'),
  loss_qty: Figure('累计损耗数量'),
  status: OneOf<TollStatus>('状态', Object.keys(TOLL_STATES) as TollStatus[]),
})
/** A price that was mistyped is put right as well. */
export const TollEdit = Type.Object({ ...TollProgress.properties, price: NewTollOrder.properties.price })
/** A customer with a record goes by its present name. */
export interface TollOrder extends Static<typeof NewTollOrder>, Static<typeof TollProgress> {
  id: number
  order_no: string
  /** The customer's id, or empty for one without a record. */
  party: string
  unit: string
  /** What was lost, in per cent of what was issued. */
  lossRate: number
  fee: number
}
/** What is held of one material of one customer. */
interface TollStock {
  customer: string
  material: string
  unit: string
  inq: number
  used: number
  left: number
}
export interface TollStats {
  total: { n: number; fee: number; lossRate: number }
  stock: TollStock[]
}

/** Orders whose work is done, with what their customers have still to be billed for. */
interface UnbilledToll {
  fee: number
  orders: { id: number; order_no: string; customer: string; fee: number }[]
}
export const TollBilling = Adding({ fee: Signed('加工费') }, Type.Object({}))

export interface TollWorkApi {
  'GET /oem/stats': { data: TollStats }
  'GET /oem/orders': { data: TollOrder[] }
  'POST /oem/orders': { body: Static<typeof NewTollOrder>; data: { order_no: string } }
  'POST /oem/orders/update': { body: Editing<ById, Static<typeof TollEdit>>; data: null }
  'POST /oem/orders/del': { body: ById; data: null }
  'GET /oem/unbilled': { data: UnbilledToll }
  /** Each order becomes a receivable, booked in the month in which its work was done. */
  'POST /oem/bill': { body: Static<typeof TollBilling>; data: { billed: number } }
}
