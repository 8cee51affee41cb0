import { type Static, Type } from '@sinclair/typebox'
import type { Stamps } from '../lists'
import { Adding, Figure, Filled, Positive, Text } from '../schemas'
import type { TransferState } from './states'

/**
 * Goods on their way from one warehouse to another, or all that one firm has got to work on, its `carrier`. Meanwhile no warehouse holds
 * them.
 */
export interface StockTransfer extends Static<typeof TransferFields> {
  no: string
  name: string
  unit: string
  fromLoc: string
  date: string
  by: string
  carrier: string
  st: TransferState
  /** Of so many that went to that firm, `qty` are still there. */
  sent?: number
  /** The firm's id, where it is a supplier. */
  vid?: string
  eta: string
  recvAt?: string
  recvBy?: string
}

export const TransferFields = Type.Object({
  sku: Filled('物料'),
  fromWh: Filled('所在仓库'),
  qty: Positive('调拨数量'),
  toWh: Filled('目标仓库'),
  /** `UNPLACED` where nobody named one: the goods then join what lies there already. */
  toLoc: Text('目标库位', 40),
  note: Text('调拨事由', 200),
})

/** All that is on its way arrives, or `qty` of it. What was sent by mistake goes `back` into the store that sent it. */
export const TransferArrival = Adding(
  { qty: Figure('在途数量') },
  Type.Object({
    no: Filled('单号'),
    qty: Type.Optional(Positive('实收数量')),
    back: Type.Optional(Type.Boolean()),
  }),
)

export interface TransfersApi {
  'POST /wms/move/send': { body: Static<typeof TransferFields>; data: StockTransfer & Stamps }
  'POST /wms/move/receive': { body: Static<typeof TransferArrival>; data: null }
}
