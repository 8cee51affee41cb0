/** Recipes, and the pick of all that a work order's products need. */
import type { Stored } from '../../../lists'
import type { ByNumber } from '../../../schemas'
import type { WorkOrder } from '../../orders/work-orders'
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

/** An item of a pick, against what the raw store holds of it, in the item's unit. */
export interface PickNeed extends Goods {
  /** What earlier picks have taken for the work order already, and what it needs beyond that. */
  picked: number
  need: number
  stock: number
  short: number
  /** Where it lies in the raw store; nothing where that has none. */
  loc?: string
}

export interface RecipesApi {
  'GET /bom/recipes': { data: ListedRecipe[] }
  /** `?no=`: a work order with the recipe of its products; null when there is no such work order. */
  'GET /bom/match': {
    data: {
      workOrder: Pick<Stored<'workOrders'>, 'no' | 'prod' | 'qty' | 'unit'>
      recipe?: Recipe
      needs: PickNeed[]
    } | null
  }
  /** Moves all that the work order still needs by its recipe from the raw store to the line-side store, or nothing. */
  'POST /bom/pick': { body: ByNumber; data: { pick: Stored<'picks'>; st: WorkOrder['st'] } }
}
