/** The recipes, and the pick of all that a work order's products need. */
import { round, sum } from '../../../../api/money'
import { pickedOf, pickNeed, shortages } from '../../../../api/production/materials/recipes/rules'
import {
  type PickNeed,
  type Recipe,
  type RecipeItem,
  RecipePick,
  type RecipesApi,
} from '../../../../api/production/materials/recipes/recipes'
import type { MaterialPick, WorkOrder } from '../../../../api/production/orders/work-orders'
import type { OrderLine } from '../../../../api/sales/orders/chain'
import { LINE_STORE, RAW_STORE } from '../../../../api/warehouse/rules'
import { type Endpoints, refuse, audit } from '../../../base/endpoints'
import { type InCompany, isDemoCompany } from '../../../base/lists'
import { billOf, billsOf } from '../../../sales/orders/materials/product-bills'
import { CHAIN_ORDERS } from '../../../sales/orders/records'
import { bookStock, type StockLine } from '../../../warehouse/stock/stock'
import { usableLevels } from '../../../warehouse/stock/levels'
import { stockAt } from '../../../warehouse/stock/rows'
import { inStockUnit, inStockUnitIfKnown } from '../../../warehouse/stock/units'
import { takenByDate, usableRowsOf } from '../../../warehouse/stock/usable'
import { warehouseNames } from '../../../warehouse/masters/warehouses'
import { bookPick, keepCosts } from '../../orders/progress'
import { PICKS, unfinishedWorkOrders, workOrderOf, WORKORDERS } from '../../orders/records'
import { refuseStopped } from '../../orders/stopped'
import { allRecipes, recipeFor, recipesOf } from './products'
import { edit, read } from '../records'

/**
 * Answers three requests: the recipe list with stock, the match of one work order with its recipe,
 * and the pick that moves its materials to the line-side store. Match and pick both go through
 * needsOf, which sets the recipe against earlier picks and what the stores hold, so what is shown
 * and what is booked are worked out alike. Amounts are brought to the recipe item's unit by
 * totalIn before they are compared. The pick makes its checks first, then records the pick, books
 * the stock and lastly keeps the costs, using the results of the earlier steps.
 */
export const recipes: Endpoints<RecipesApi> = {
  // The material master and the work orders both lead to the recipes. They hold no prices.
  'GET /bom/recipes': {
    right: 'member',
    async run(reading) {
      const stock = await usableLevels(reading)
      const listed = []
      for (const recipe of await allRecipes(reading)) {
        const items = []
        // A code without a stock level gives an empty list here, and so a stock of 0.
        for (const item of recipe.items)
          items.push({ ...item, stock: await totalIn(reading, item, [stock.get(item.sku) ?? []].flat()) })
        listed.push({ ...recipe, items })
      }
      return listed
    },
  },

  'GET /bom/match': {
    right: read,
    async run(reading, query) {
      const found = await WORKORDERS.get(reading, query.no ?? '')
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
    body: RecipePick,
    async run(change, body) {
      const { wh, part } = body
      const workOrder = await workOrderOf(change, body.no)
      await refuseStopped(change, { order: workOrder })
      const { no, order } = workOrder
      const recipe = (await recipeFor(change, workOrder)) ?? refuse('该产品未配置 BOM 配方')
      // Earlier picks are already taken into account, so a second pick fetches only what is still
      // open.
      const open = (await needsOf(change, recipe, workOrder, wh)).filter(({ need }) => need)
      if (!open.length) refuse('该工单所需的物料已领齐')
      // A partial pick drops the materials that have no stock and cuts the others down to what is
      // there.
      const there = part ? open.flatMap((each) => (each.stock ? { ...each, ...asFarAsThere(each) } : [])) : []
      // When a partial pick finds nothing at all, the full needs stand, so the shortage check
      // below can refuse with the gaps instead of an empty pick being booked.
      const needs = there.length ? there : open
      const storeName = await warehouseNames(change)
      const place = wh ? `「${storeName(wh)}」` : ''
      if (shortages(needs)) refuse(`${place}部分物料库存不足，无法一键领料\n缺口：${shortages(needs)}`)
      const items: MaterialPick['items'] = []
      const lines: StockLine[] = []
      const left = new Set<string>()
      for (const { sku, need: qty, unit } of needs) {
        const rows = await storedRows(change, sku, wh)
        const { name, cat, unit: own } = rows[0]!
        // The need is in the recipe's unit while the rows are kept in their own, so it is
        // converted before stock is taken from them.
        const needed = await inStockUnit(change, { qty, unit }, rows[0]!)
        const taken = await takenByDate(change, rows, needed, wh || RAW_STORE)
        const from = taken.map((line) => storeName(line.wh))
        for (const store of from) left.add(store)
        const fresh = { name, unit: own, cat: cat || '原料', min: 0 }
        const loc = (await stockAt(change, sku, LINE_STORE))?.loc ?? 'L-待分配'
        // What leaves the stores comes in at the line within the same booking, stated in the
        // recipe's unit. The material is moved here, not yet used up.
        lines.push(...taken, { sku, wh: LINE_STORE, qty, unit, loc, fresh, wo: no })
        items.push({ sku, name, qty, unit, from: from.join('、') })
      }
      // Must come before bookStock, whose undo mark carries the number of this pick.
      const picked = await bookPick(change, no, { items })
      // Costs and works stay out of the reply, while keepCosts below still gets the whole record.
      const { costs: _costs, works: _works, ...pick } = picked
      const booked = await bookStock(change, lines, {
        as: 'issue',
        order,
        loc: `${[...left].join('、')} → 线边仓`,
        rel: `${no} BOM领料（领至线边仓）`,
        serves: { kind: 'work', no, rest: true },
        undo: `laid ${pick.no}`,
      })
      const takenOf = ({ sku }: { sku: string }) => {
        const own = booked.lines.filter(({ row }) => row?.sku === sku)
        return { cost: sum(own, ({ cost = 0 }) => cost), work: sum(own, ({ work = 0 }) => work) }
      }
      // The costs come from the booked stock lines, so this can't run earlier. The list has one
      // entry per item, in the order of items.
      await keepCosts(change, picked, items.map(takenOf))
      await audit(change, 'BOM领料', `${no} ${items.length}项`)
      // Read afresh, as workOrder was loaded before the booking and may hold an outdated status.
      return { pick, st: (await workOrderOf(change, no)).st }
    },
  },
}

/** The unfinished work orders whose products are made of one of these goods, newest first, with what each still needs. */
export async function workOrdersMadeOf(reading: InCompany, goods: { has(sku: string): boolean }) {
  const isOfThese = ({ sku }: { sku: string }) => goods.has(sku)
  const bills = await billsOf(reading)
  const isMade = (line: OrderLine) => billOf(bills, line)?.some(isOfThese)
  // When no bill holds any of the goods, the open sales orders aren't read at all.
  const sold = [...bills.values()].flat().some(isOfThese)
    ? (await CHAIN_ORDERS.open(reading)).filter(({ items }) => items.some(isMade))
    : []
  if (!sold.length && !isDemoCompany(reading)) return []
  const orders = new Map(sold.map((order) => [order.order_no, order]))
  // The demonstration keeps all its unfinished work orders here, since its recipes can be found by
  // product name without a sales order.
  const may = (await unfinishedWorkOrders(reading)).filter(
    ({ order }) => isDemoCompany(reading) || orders.has(order),
  )
  if (!may.length) return []
  const recipeOf = await recipesOf(reading, orders)
  const found = []
  for (const order of may) {
    const recipe = await recipeOf(order)
    // A sales order can have several products, so passing the filters above isn't enough: the
    // recipe of this very work order must contain one of the goods.
    if (recipe?.items.some(isOfThese)) found.push({ order, needs: await needsOf(reading, recipe, order) })
  }
  return found
}

/**
 * The shortage becomes 0 because the reduced need is covered: a need of 10 with a stock of 4 turns
 * into a need of 4.
 */
const asFarAsThere = ({ need, stock }: PickNeed) => ({ need: Math.min(need, stock), short: 0 })

/** What a work order still needs of each material, after all that was picked for it. */
async function needsOf(
  reading: InCompany,
  recipe: Recipe,
  { no, qty }: Pick<WorkOrder, 'no' | 'qty'>,
  wh?: string,
) {
  const picks = (await PICKS.all(reading, { of: no })).flatMap(({ items }) => items)
  const storeName = await warehouseNames(reading)
  const needs: PickNeed[] = []
  for (const item of recipe.items) {
    const own = await storedRows(reading, item.sku, wh)
    const picked = await totalIn(reading, item, pickedOf(picks, item.sku))
    const stock = await totalIn(reading, item, own)
    // Empty rows are left out of the place text unless all are empty. Then the first is kept, so a
    // place can still be shown.
    const held = own.some((row) => row.qty) ? own.filter((row) => row.qty) : own.slice(0, 1)
    const loc = held.map((row) => `${storeName(row.wh)} ${row.loc}`.trim()).join('、')
    needs.push({ ...pickNeed(recipe, item, qty, { picked, stock }), loc: loc || undefined })
  }
  return needs
}

/** What the stores, or the one that is named, hold of a code for use. What lies at the line has been issued already. */
const storedRows = async (reading: InCompany, sku: string, only?: string) =>
  (await usableRowsOf(reading, sku)).filter(({ wh }) => (only ? wh === only : wh !== LINE_STORE))

/** What these amounts of an item are together, in the item's unit. */
async function totalIn(
  reading: InCompany,
  { sku, unit }: RecipeItem,
  amounts: readonly { qty: number; unit?: string }[],
) {
  let total = 0
  // An amount whose unit can't be converted counts as 0, so such stock looks missing rather than
  // being added in the wrong unit.
  for (const each of amounts) total += (await inStockUnitIfKnown(reading, each, { sku, unit })) ?? 0
  // Rounding removes the drift of floating-point sums: 0.1 + 0.2 gives 0.3.
  return round(total, 6)
}
