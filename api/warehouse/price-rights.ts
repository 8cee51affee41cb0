/** Who sees what the stock costs. */
import { type Static, Type } from '@sinclair/typebox'
import type { ServerRole } from '../shell/session'

export interface PriceRight {
  user_id: number
  name: string
  dept: string
  role: ServerRole
  see_price: number
}

/**
 * The right is a number here as in `PriceRight`, but the two literals narrow it: a schema check
 * refuses a 2 or a boolean, which a plain number or a loose flag might let in.
 */
export const PriceRightEdit = Type.Object({
  user_id: Type.Integer(),
  see_price: Type.Union([Type.Literal(0), Type.Literal(1)]),
})
export type PriceRightEdit = Static<typeof PriceRightEdit>

export interface PriceRightsApi {
  /** Only administrators get the list. */
  'GET /stock/perm': { data: { meCanSee: boolean; list: PriceRight[] } }
  'POST /stock/perm/set': { body: PriceRightEdit; data: null }
}
