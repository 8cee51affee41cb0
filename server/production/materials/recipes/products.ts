/**
 * What products are made of. Costing keeps the bills of materials; the demonstration has recipes and a register of its
 * own besides.
 */
import { groupBy } from '../../../../api/groups'
import { round, sum } from '../../../../api/money'
import type { FinishedGood } from '../../../../api/production/materials/assembly/routings'
import { recipeNamed, withLoss } from '../../../../api/production/materials/recipes/rules'
import type { Recipe, RecipeItem } from '../../../../api/production/materials/recipes/recipes'
import type { WorkOrder } from '../../../../api/production/orders/work-orders'
import type { ChainOrder } from '../../../../api/sales/orders/chain'
import { perPiece } from '../../../../api/sales/orders/rules'
import { type InCompany, isDemoCompany } from '../../../base/lists'
import { billsOf, needsOf } from '../../../sales/orders/materials/product-bills'
import { ORDERS } from '../../../sales/orders/orders'
import { chainOrderOf } from '../../../sales/orders/records'
import { materialsByCode } from '../../../warehouse/masters/materials'
import { stockRows } from '../../../warehouse/stock/rows'
import { demoRegister } from '../assembly/demo'
import { demoRecipes } from './demo'

export const allRecipes = async (reading: InCompany) => [
  ...(isDemoCompany(reading) ? demoRecipes() : []),
  ...(await billedRecipes(reading)),
]

/** The goods that can be assembled. */
export async function finishedGoods(reading: InCompany): Promise<FinishedGood[]> {
  const bills = (await billedRecipes(reading)).map(({ code: sku, prod: name, unit, items }) => {
    const parts = items.map((item) => ({ ...item, per: round(withLoss(item), 6) }))
    return { sku, name, unit, items: parts.map(({ sku, name, per, unit }) => ({ sku, name, per, unit })) }
  })
  return [...(isDemoCompany(reading) ? demoRegister() : []), ...bills]
}

async function billedRecipes(reading: InCompany) {
  const goods = await goodsOf(reading)
  return [...(await billsOf(reading))].map(([code, lines]): Recipe => {
    const { name, unit } = goods(code, lines.at(-1)!.product_name)
    const items = lines.map(({ sku, mat_name, qty, loss_pct: loss }) => {
      return { sku, ...goods(sku, mat_name), qty, loss }
    })
    return { code, prod: name, unit, base: 1, items }
  })
}

/** All that the work order's product takes. Its base is the whole sales order, as production counts it. */
export const recipeFor = async (reading: InCompany, order: Made) => (await recipesOf(reading))(order)

type Made = Pick<WorkOrder, 'order' | 'item' | 'prod' | 'unit'>

/** The same for many work orders. `loaded` are sales orders by their numbers, which needn't be looked up. */
export async function recipesOf(reading: InCompany, loaded: ReadonlyMap<string, ChainOrder> = new Map()) {
  const [needsFor, goods] = [await needsOf(reading), await goodsOf(reading)]
  return async ({ order: no, item, prod, unit }: Made): Promise<Recipe | undefined> => {
    const sold = loaded.has(no) ? undefined : await ORDERS.get(reading, no)
    const order = loaded.get(no) ?? (sold && (await chainOrderOf(reading, sold)))
    if (!order) return recipeNamed(isDemoCompany(reading) ? demoRecipes() : [], prod)
    const lines = item === undefined ? order.items : [order.items[item]!]
    const needs = lines.flatMap((line) => needsFor(line, line.qty) ?? [])
    if (!needs.length) return undefined
    const items = [...groupBy(needs, ({ sku }) => sku).values()].map((same): RecipeItem => {
      const { sku, mat_name } = same[0]!
      return { sku, ...goods(sku, mat_name), qty: sum(same, ({ qty }) => qty), loss: 0 }
    })
    const codes = new Set(lines.flatMap(({ product_code }) => product_code || []))
    const base = sum(lines, (line) => line.qty / perPiece(line))
    return { code: [...codes].join('、'), prod, unit, base, items }
  }
}

/** Finds what a code is called today, and the unit in which it is kept. */
async function goodsOf(reading: InCompany) {
  const stock = new Map((await stockRows(reading)).toReversed().map((row) => [row.sku, row]))
  const materials = await materialsByCode(reading)
  return (sku: string, name: string) => {
    const master = materials.get(sku) ?? stock.get(sku)
    return { name: master?.name ?? (name || sku), unit: master?.unit || '件' }
  }
}
