/** The recipes, and the pick of all that a work order's products need. */
import { round } from '../../../../api/money'
import { pickNeeds, shortages } from '../../../../api/production/materials/recipes/rules'
import type {
  PickNeed,
  Recipe,
  RecipeItem,
  RecipesApi,
} from '../../../../api/production/materials/recipes/recipes'
import type { WorkOrder } from '../../../../api/production/orders/work-orders'
import { ByNumber } from '../../../../api/schemas'
import { LINE_STORE, RAW_STORE } from '../../../../api/warehouse/rules'
import { type Endpoints, refuse } from '../../../base/endpoints'
import type { InCompany } from '../../../base/lists'
import { audit } from '../../../base/audit'
import {
  bookStock,
  stockAt,
  stockByCode,
  type StockLine,
  stockRows,
  toldInStock,
} from '../../../warehouse/stock'
import { warehouseOf } from '../../../warehouse/warehouses'
import { bookPick } from '../../orders/progress'
import { PICKS, workOrderOf, WORKORDERS } from '../../orders/records'
import { allRecipes, recipeFor } from './products'
import { edit, read } from '../records'

export const recipes: Endpoints<RecipesApi> = {
  // The material master and the work orders both lead to the recipes. They hold no prices.
  'GET /bom/recipes': {
    right: 'member',
    async run(reading) {
      const stock = await stockByCode(reading)
      const listed = []
      for (const recipe of await allRecipes(reading)) {
        const items = []
        for (const item of recipe.items)
          items.push({ ...item, stock: await toldIn(reading, item, stock.get(item.sku)) })
        listed.push({ ...recipe, items })
      }
      return listed
    },
  },

  'GET /bom/match': {
    right: read,
    async run(reading) {
      const found = await WORKORDERS.get(reading, reading.query.no ?? '')
      if (!found) return null
      const { no, prod, qty, unit } = found
      const recipe = await recipeFor(reading, found)
      return {
        workOrder: { no, prod, qty, unit },
        recipe,
        needs: recipe ? await needsOf(reading, recipe, found) : [],
      }
    },
  },

  'POST /bom/pick': {
    right: edit,
    body: ByNumber,
    async run(change) {
      const workOrder = await workOrderOf(change, change.body.no)
      const { no, order } = workOrder
      const recipe = (await recipeFor(change, workOrder)) ?? refuse('该产品未配置 BOM 配方')
      const needs = (await needsOf(change, recipe, workOrder)).filter(({ need }) => need)
      if (!needs.length) refuse('该工单所需的物料已领齐')
      if (shortages(needs)) refuse(`部分物料库存不足，无法一键领料\n缺口：${shortages(needs)}`)

      const { name: from } = await warehouseOf(change, RAW_STORE)
      const items = []
      const lines: StockLine[] = []
      for (const { sku, need, unit } of needs) {
        const raw = (await stockAt(change, sku, RAW_STORE))!
        const { name, cat } = raw
        const fresh = { name, unit: raw.unit, cat: cat || '原料', min: 0 }
        const loc = (await stockAt(change, sku, LINE_STORE))?.loc ?? 'L-待分配'
        lines.push(
          { sku, wh: RAW_STORE, qty: -need, unit },
          { sku, wh: LINE_STORE, qty: need, unit, loc, fresh, wo: no },
        )
        items.push({ sku, name, qty: need, unit, from })
      }
      const booked = await bookStock(change, lines, {
        as: 'issue',
        order,
        loc: `${from} → 线边仓`,
        rel: `${no} BOM领料（领至线边仓）`,
      })
      // Each material left its store by one line, and came to the line by the next.
      const picked = items.map((item, at) => ({ ...item, cost: booked.lines[2 * at]!.cost }))
      const { costs: _, ...pick } = await bookPick(change, no, { items: picked })
      await audit(change, 'BOM领料', `${no} ${items.length}项`)
      return { pick, st: (await workOrderOf(change, no)).st }
    },
  },
}

async function needsOf(reading: InCompany, recipe: Recipe, { no, qty }: Pick<WorkOrder, 'no' | 'qty'>) {
  const rows = new Map((await stockRows(reading, RAW_STORE)).map((row) => [row.sku, row]))
  const picks = (await PICKS.all(reading, { of: no })).flatMap(({ items }) => items)
  const known = new Map<string, Pick<PickNeed, 'picked' | 'stock'>>()
  for (const item of recipe.items) {
    const { sku } = item
    const row = rows.get(sku)
    const own = picks.filter((each) => each.sku === sku)
    known.set(sku, {
      picked: await toldIn(reading, item, own),
      stock: await toldIn(reading, item, row && [row]),
    })
  }
  const needs = pickNeeds(recipe, qty, (sku) => known.get(sku)!)
  return needs.map((each) => ({ ...each, loc: rows.get(each.sku)?.loc }))
}

/** What these amounts of an item are together, in the item's unit. */
async function toldIn(
  reading: InCompany,
  { sku, unit }: RecipeItem,
  amounts: readonly { qty: number; unit: string }[] = [],
) {
  let total = 0
  for (const each of amounts) total += (await toldInStock(reading, each, { sku, unit })) ?? 0
  return round(total, 6)
}
