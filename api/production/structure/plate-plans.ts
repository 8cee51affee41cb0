/** Saved plans for printing several orders on one press sheet. Sizes are millimetres. */
import { type Static, Type } from '@sinclair/typebox'
import { type ById, Text } from '../../schemas'

const Any = Type.Number()
const order = { name: Text('名称'), w: Any, h: Any, qty: Any }
const GangOrder = Type.Object(order)
export type GangOrder = Static<typeof GangOrder>

const GangResult = Type.Object({
  sheet_w: Any,
  sheet_h: Any,
  /** The percentage added for spoilage. */
  add: Any,
  /** `nup` copies fit on a sheet; `single` is the sheets that one copy on each would take. */
  items: Type.Array(Type.Object({ ...order, nup: Any, sheets: Any, single: Any }), { maxItems: 200 }),
  total: Any,
  single: Any,
  /** The percentage of sheets saved. */
  save: Any,
})
export type GangResult = Static<typeof GangResult>

export const NewPlatePlan = Type.Object({
  name: Text('方案名称'),
  sheet_w: Any,
  sheet_h: Any,
  orders: Type.Array(GangOrder, { maxItems: 200, title: '订单' }),
  result: GangResult,
})
export type PlatePlan = Static<typeof NewPlatePlan> & { id: number }

export interface PlatePlansApi {
  /** Newest first. */
  'GET /plate/plans': { data: PlatePlan[] }
  'POST /plate/plans': { body: Static<typeof NewPlatePlan>; data: null }
  'POST /plate/plans/del': { body: Static<typeof ById>; data: null }
}
