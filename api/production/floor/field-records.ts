/** What a worker notes on the floor: a request for material, goods in or out, or the day's work. */
import { type Static, Type } from '@sinclair/typebox'
import { Figure, OneOf, Text } from '../../schemas'
import { Answered, type Answers } from '../../warehouse/stock'
import type { FieldRecordState } from '../states'
import type { Decision } from './reports'

export const NewFieldRecord = Type.Object({
  kind: OneOf('类型', ['pick', 'in', 'out', 'log']),
  note: Type.Optional(Text('备注', 1000)),
  hours: Type.Optional(Figure('工时')),
  mat_name: Type.Optional(Text('物料名称')),
  /** The code, when the material was chosen from the stock. */
  sku: Type.Optional(Text('物料编码')),
  qty: Type.Optional(Figure('数量')),
  unit: Type.Optional(Text('单位', 20)),
  wh: Type.Optional(Text('仓库', 40)),
  price: Type.Optional(Figure('单价')),
  ...Answered,
})
export type NewFieldRecord = Static<typeof NewFieldRecord>
export type FieldKind = NewFieldRecord['kind']

export interface FieldRecord extends Required<Omit<NewFieldRecord, 'price' | keyof Answers>>, Answers {
  id: number
  user_name: string
  /** The day and the time of day. */
  wd: string
  hm: string
  /** Only for those who may see prices. */
  amount?: number
  status: FieldRecordState
}

export interface FieldRecordsApi {
  'POST /ops/save': { body: NewFieldRecord; data: null }
  /** `?pending=1`: those that wait for the caller, oldest first. Otherwise the caller's own of today, newest first. */
  'GET /ops/list': { data: { list: FieldRecord[] } }
  /** Passing a record books its stock. */
  'POST /ops/handle': { body: Decision; data: null }
}
