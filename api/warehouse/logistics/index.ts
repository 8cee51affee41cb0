import { type Static, Type } from '@sinclair/typebox'
import { type ById, Figure, OneOf, type Saving, Text } from '../../schemas'
import {
  VEHICLES,
  CONTRACT_STATES,
  COOPERATIONS,
  INSURANCES,
  LICENCES,
  LOGISTICS_STATES,
  CARRIER_TYPES,
  type LogisticsState,
  type shipmentFigures,
} from './rules'

export const CarrierFields = Type.Object({
  name: Text('名称', 60),
  type: OneOf('类型', CARRIER_TYPES),
  coop: OneOf('合作性质', COOPERATIONS),
  tel: Text('联系电话', 40),
  route: Text('常跑线路'),
  plate: Text('车牌号', 20),
  /** In tonnes; 0 when it isn't known. */
  loadT: Figure('核定载重'),
  carLen: Text('车长', 40),
  cars: Type.Array(OneOf('车型', VEHICLES), { uniqueItems: true, title: '车型' }),
  driver: Text('驾驶员姓名', 40),
  licType: OneOf('准驾车型', ['', ...LICENCES]),
  driverId: Text('驾驶证号', 40),
  licExp: Text('驾驶证有效期', 20),
  /** The quote as free text, which `feeOf` reads. */
  price: Text('报价'),
  pay: Text('结算方式', 40),
  contract: OneOf('运输合同', CONTRACT_STATES),
  insur: OneOf('保险', ['', ...INSURANCES]),
  contractNo: Text('合同编号', 40),
  contractExp: Text('合同到期日', 20),
  note: Text('备注', 200),
})
export type CarrierFields = Static<typeof CarrierFields>

export interface Carrier extends Omit<CarrierFields, 'driverId'> {
  id: number
  /** From 1 to 5. */
  rate: number
  /** Only for who may edit carriers. */
  driverId?: string
}

export const NewLogisticsOrder = Type.Object({
  vid: Type.Integer({ title: '物流商' }),
  items: Type.Array(
    Type.Object({
      name: Text('品名', 60),
      spec: Text('规格', 60),
      vol: Figure('体积'),
      wt: Figure('重量'),
      qty: Figure('数量'),
    }),
    { maxItems: 100, title: '商品明细' },
  ),
  from: Text('出发城市', 40),
  via: Text('途经城市', 40),
  to: Text('到达城市', 40),
  /** Empty when the sender was typed by hand. */
  whId: Text('发货仓库', 20),
  fromAddr: Text('发货详细地址', 200),
  fromTel: Text('发货电话'),
  toCo: Text('收货单位'),
  toAddr: Text('收货地址', 200),
  toTel: Text('收货电话', 40),
  car: OneOf('车型', VEHICLES),
  /** Without it, the carrier's quote decides. */
  fee: Type.Optional(Figure('运费')),
  /** The paper by which the goods have left for their customer, as `SentGoods` names it. */
  sent: Type.Optional(Text('销售发货', 40)),
})
export type NewLogisticsOrder = Static<typeof NewLogisticsOrder>

/** A shipment. It holds the carrier's and the warehouse's names as they were, so it prints without their lists. */
export interface LogisticsOrder extends NewLogisticsOrder {
  id: number
  no: string
  vname: string
  wh?: { name: string; loc: string }
  cargo: string
  weight: number
  vol: number
  pieces: number
  fee: number
  date: string
  st: LogisticsState
  trackingNo: string
  /** The sales order for which the goods travel. */
  soNo?: string
  /** One entry for each step, oldest first. */
  track: TrackEntry[]
}

/** Goods that have left for a customer, as the form of their delivery note begins. */
export interface SentGoods extends Pick<NewLogisticsOrder, 'items' | 'toCo' | 'toAddr' | 'toTel' | 'whId'> {
  no: string
  /** Their sales order, if they have one. */
  order?: string
}

/** What has left for a customer by one paper, and has no delivery note yet. */
export interface Unnoted {
  no: string
  /** For which order and customer. */
  rel: string
  goods: string
  at: string
}

interface TrackEntry {
  node: string
  att: string
  location: string
  operator: string
  remark: string
}

export const LogisticsStep = Type.Object({
  id: Type.Integer(),
  status: OneOf('状态', LOGISTICS_STATES),
  /** An empty one keeps the stored number. */
  trackingNo: Text('运单号', 60),
})
export type LogisticsStep = Static<typeof LogisticsStep>

export interface LogisticsApi {
  /** Of all shipments. */
  'GET /logi/order/figures': { data: ReturnType<typeof shipmentFigures> }
  /** `?no=` is the number of a shipment, of a stock document, or of the order whose goods have just left. `note` is the delivery note that its goods have already. */
  'GET /logi/sent': { data: SentGoods & { note?: number } }
  /** Of the last days, newest first. */
  'GET /logi/unnoted': { data: Unnoted[] }
  'POST /logi/vendor/save': { body: Saving<ById, CarrierFields>; data: { id: number } }
  'POST /logi/vendor/del': { body: { id: number }; data: null }
  'POST /logi/order/save': { body: NewLogisticsOrder; data: { id: number; no: string } }
  'POST /logi/order/status': { body: LogisticsStep; data: null }
  'POST /logi/order/del': { body: { id: number }; data: null }
}
