import { type Static, Type } from '@sinclair/typebox'
import { ById, type Editing, Figure, Filled, OneOf, Positive, Text } from '../schemas'
import { type DocumentKind, PAPER_KINDS } from './states'

/** What one warehouse holds of one material or product. */
export interface StockRow {
  sku: string
  name: string
  cat: string
  unit: string
  /** Never below 0. */
  qty: number
  /** What may be used of them, where some have expired or are kept by an inspection. Devices alone are told. */
  usable?: number
  /** The goods' safety line. It holds for all stores together, so only a `StockLevel` tells whether they are low. */
  min: number
  wh: string
  loc: string
  /** The time of the last change. */
  upd: string
}

/** What there is of some goods in all, also on the road between two warehouses, but not what was laid out for an order. */
export interface StockLevel extends Pick<StockRow, 'sku' | 'name' | 'cat' | 'unit' | 'qty' | 'min' | 'loc'> {}

export const NewWarehouse = Type.Object({
  name: Text('仓库名称', 40),
  type: Text('类型', 20),
  mgr: Text('负责人', 40),
  loc: Text('位置'),
  area: Figure('面积'),
  stack: Text('堆位'),
  stacks: Type.Integer({ minimum: 0, maximum: 2000, title: '堆位数量' }),
  /** 0 where nobody has stated it. */
  cap: Figure('容量'),
  /** It is for goods that mustn't be used: broken, sent back, recalled or still to be inspected. They only leave it by hand. */
  bad: Type.Boolean({ title: '用途' }),
})
export type NewWarehouse = Static<typeof NewWarehouse>

export interface Warehouse extends NewWarehouse {
  id: string
  /** The keeper's user id, when the keeper is a member. */
  mgrId?: number
}

export const WarehouseUse = Type.Object({ id: Type.String(), bad: Type.Boolean() })

export interface WarehousesApi {
  'POST /wms/warehouse/save': { body: NewWarehouse; data: Warehouse }
  'POST /wms/warehouse/use': { body: Static<typeof WarehouseUse>; data: null }
}

/** An entry of the log of stock documents. */
export interface StockDocument {
  id: number
  no: string
  kind: DocumentKind
  /** The material's name, or a summary such as "3 项". */
  mat: string
  /** "—" in a summary. */
  sku: string
  /** Never negative: the kind tells the direction. */
  qty: number
  unit: string
  loc: string
  /** Empty in a document that isn't one warehouse's. */
  wh: string
  /** The handler's name. */
  by: string
  /** The source, order or reason. */
  rel: string
  at: string
  st: string
  /** It can be taken back, as when its quantity was mistyped: only as a whole, or by saying how much has really come. */
  undoable?: 'whole' | 'quantity'
  /** What one was priced at when it came in by hand. Only for who may see prices. */
  price?: number
}
export const DocumentPrice = Type.Object({ price: Figure('单价') })

/** So many of its goods have really come. Without `qty`, nothing of its number has ever moved. */
export const RightQuantity = Type.Object({ ...ById.properties, qty: Type.Optional(Positive('实际数量')) })

/** What whoever enters goods that leave or come in answers about them. */
export const Answered = {
  /** The work order or sales order for which they leave, or from which they come back; `OUTSIDE` for what others work on. */
  order: Type.Optional(Text('关联单据', 40)),
  /** The supplier that delivers them, or works on them. */
  vid: Type.Optional(Text('供应商', 20)),
  /** By the transfer on which goods were with such a firm: so many aren't there any more. They are back, in what has come, or lost. */
  settles: Type.Optional(Type.Array(Type.Object({ no: Filled('单号'), qty: Positive('数量') }))),
}
export type Answers = Pick<Booking, keyof typeof Answered>

export const Booking = Type.Object({
  kind: OneOf('类型', PAPER_KINDS),
  sku: Filled('物料'),
  qty: Positive('数量'),
  wh: Filled('仓库'),
  /** Where the whole row lies from now on. Empty, it stays where it is. */
  loc: Text('库位', 40),
  /** The location that a transfer leaves, as its user saw it. */
  from: Type.Optional(Text('从库位', 40)),
  rel: Text('关联', 200),
  by: Text('经手人', 40),
  ...Answered,
})
export type Booking = Static<typeof Booking>

/** Each field narrows the log down. */
export interface DocumentQuery {
  wh?: string
  sku?: string
  /** A warehouse's id: documents that name it, or a material that it holds. */
  touching?: string
  /** A supplier's id: what it delivered. */
  vid?: string
  /** The id of the last document that the device has. */
  before?: number
  /** How many at most: 100 unless it is given, and never over 5,000. */
  limit?: number
}

export interface DocumentPage {
  /** Newest first. */
  list: StockDocument[]
  total: number
}

export interface DocumentsApi {
  /** Of goods that have left, `all` is what there still is in all, as in a `StockLevel`; of others, the row's own quantity. */
  'POST /wms/doc/book': { body: Booking; data: StockRow & { all: number } }
  /** Takes back what a document has moved, or puts right how much. The record for which it moved follows. */
  'POST /wms/doc/undo': { body: Static<typeof RightQuantity>; data: null }
  /** The price was mistyped. What came in at it has cost the right one, also where it was used since. */
  'POST /wms/doc/price': { body: Editing<ById, Static<typeof DocumentPrice>>; data: null }
  /** Takes a `DocumentQuery`. */
  'GET /wms/docs': { data: DocumentPage }
  /** How many documents there are, today's inbound and outbound ones, and the newest of today's. */
  'GET /wms/docs/today': { data: { total: number; in: number; out: number; newest: StockDocument[] } }
  /** What came in and went out this month, by material. */
  'GET /wms/docs/month': { data: Moved[] }
}

export interface ReplenishingApi {
  /** What runs short and was neither ordered nor asked for yet, and how much to buy of it. */
  'GET /wms/doc/replenish': { data: { sku: string; name: string; unit: string; need: number }[] }
  /** Asks for that to be bought. */
  'POST /wms/doc/replenish': { data: { no: string; items: number } }
}

export interface Moved {
  sku: string
  in: number
  out: number
}
