/** Recipes with the pick that follows one, and batches that run out of shelf life. Only the demonstration has either. */
import { type Static, Type } from '@sinclair/typebox'
import type { Stored } from '../../lists'
import { type ByNumber, Filled, OneOf } from '../../schemas'
import type { WorkOrder } from '../orders/work-orders'
import type { LotState } from '../states'
import type { Goods } from './line-side'

declare module '../../lists' {
  interface Lists {
    recipes: Recipe
    lots: Lot
  }
}

export interface Recipe {
  code: string
  prod: string
  unit: string
  /** The quantity of the product for which the items are stated. */
  base: number
  items: RecipeItem[]
}

export interface RecipeItem extends Goods {
  /** The percentage that is lost on top. */
  loss: number
}

export interface RecipesApi {
  /** `?no=`: a work order with the recipe of its product; null when there is no such work order. */
  'GET /bom/match': {
    data: {
      workOrder: Pick<Stored<'workOrders'>, 'no' | 'prod' | 'qty' | 'unit' | 'demo'>
      recipe?: Stored<'recipes'>
    } | null
  }
  /** Moves all that the work order's recipe needs from the raw store to the line-side store, or nothing. */
  'POST /bom/pick': { body: ByNumber; data: { pick: Stored<'picks'>; st: WorkOrder['st'] } }
}

export interface Lot extends Goods {
  no: string
  /** The day of its receipt, and its shelf life in months. */
  in: string
  shelf: number
  wh: string
  loc: string
  /** The days that remain; negative past expiry. */
  left: number
  st: LotState
  way?: Disposal['way']
}

export const Disposal = Type.Object({
  no: Filled('批次'),
  way: OneOf('处置方式', ['优先投产', '降价使用', '退货', '报废']),
})
export type Disposal = Static<typeof Disposal>

export interface LotsApi {
  /** `taken` is what left the stock. */
  'POST /lot/dispose': { body: Disposal; data: { taken: number } }
}
