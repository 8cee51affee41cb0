/** Recipes, and the pick of all that a work order's products need. */
import { type Static, Type } from '@sinclair/typebox'
import type { Stamps } from '../../../lists'
import { ByNumber, Text } from '../../../schemas'
import type { MaterialPick, WorkOrder } from '../../orders/work-orders'
import type { Goods } from '../assembly/line-side'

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

/** `stock` is what all warehouses hold of the item, in its unit, without what work orders have taken to the line. */
export interface ListedRecipe extends Recipe {
  items: (RecipeItem & { stock: number })[]
}

/** An item of a pick, against what the stores hold of it, in the item's unit. */
export interface PickNeed extends Goods {
  /** What earlier picks have taken for the work order already, and what it needs beyond that. */
  picked: number
  need: number
  stock: number
  short: number
  /** The stores that have it, each with its place there; nothing where none has. */
  loc?: string
}

/**
 * `wh` is the store that gives it all; without it, each material comes from whichever has it. With `part`, what is short is picked as far
 * as it is there, and the rest another time.
 */
export const RecipePick = Type.Object({
  ...ByNumber.properties,
  wh: Type.Optional(Text('仓库', 20)),
  part: Type.Optional(Type.Boolean({ title: '先领现有的' })),
})

export interface RecipesApi {
  'GET /bom/recipes': { data: ListedRecipe[] }
  /** `?no=`: a work order with the recipe of its products; null when there is no such work order. */
  'GET /bom/match': {
    data: {
      workOrder: Pick<WorkOrder, 'no' | 'prod' | 'qty' | 'unit'>
      recipe?: Recipe
      needs: PickNeed[]
    } | null
  }
  /** Moves what the work order still needs by its recipe from the stores to the line-side store: all of it, without `part`. */
  'POST /bom/pick': {
    body: Static<typeof RecipePick>
    data: { pick: MaterialPick & Stamps; st: WorkOrder['st'] }
  }
}
