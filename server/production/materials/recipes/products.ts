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
import type { BillLine } from '../../../../api/sales/orders/mrp'
import { materialFor, perPiece } from '../../../../api/sales/orders/rules'
import { type InCompany, isDemoCompany } from '../../../base/lists'
import { billsOf } from '../../../sales/orders/product-bills'
import { ORDERS } from '../../../sales/orders/orders'
import { chainOrderOf } from '../../../sales/orders/records'
import { materialsByCode } from '../../../warehouse/materials'
import { stockRows } from '../../../warehouse/stock'
import { demoRegister } from '../assembly/demo'
import { demoRecipes } from './demo'

export async function allRecipes(reading: InCompany): Promise<Recipe[]> {
  const goods = await goodsOf(reading)
  const bills = [...(await billsOf(reading))].map(([code, lines]): Recipe => {
    const { name, unit } = goods(code, lines.at(-1)!.product_name)
    const items = lines.map((line) => itemOf(line, goods))
    return { code, prod: name, unit, base: 1, items }
  })
  return [...(isDemoCompany(reading) ? demoRecipes() : []), ...bills]
}

/** The goods that can be assembled. */
export async function finishedGoods(reading: InCompany): Promise<FinishedGood[]> {
  const goods = await goodsOf(reading)
  const bills = [...(await billsOf(reading))].map(([sku, lines]): FinishedGood => ({
    sku,
    ...goods(sku, lines.at(-1)!.product_name),
    items: lines.map((line) => {
      const { sku, name, unit, ...item } = itemOf(line, goods)
      return { sku, name, per: round(withLoss(item), 6), unit }
    }),
  }))
  return [...(isDemoCompany(reading) ? demoRegister() : []), ...bills]
}

/** All that the products of the work order's sales order take. Its base is the whole order, as production counts it. */
export async function recipeFor(
  reading: InCompany,
  { order: no, prod, unit }: Pick<WorkOrder, 'order' | 'prod' | 'unit'>,
): Promise<Recipe | undefined> {
  const sold = await ORDERS.get(reading, no)
  const order = sold && (await chainOrderOf(reading, sold))
  if (!order) return recipeNamed(isDemoCompany(reading) ? demoRecipes() : [], prod)
  const bills = await billsOf(reading)
  const known = order.items.filter(({ product_code }) => bills.has(product_code))
  if (!known.length) return undefined
  const needs = known.flatMap((line) =>
    bills.get(line.product_code)!.map((bill) => ({ bill, need: materialFor(bill, line.qty) })),
  )
  const goods = await goodsOf(reading)
  const items = [...groupBy(needs, ({ bill }) => bill.sku).values()].map((same): RecipeItem => ({
    ...itemOf(same[0]!.bill, goods),
    qty: sum(same, ({ need }) => need),
    loss: 0,
  }))
  const codes = new Set(known.map(({ product_code }) => product_code))
  const base = sum(order.items, (line) => line.qty / perPiece(order, line))
  return { code: [...codes].join('、'), prod, unit, base, items }
}

type Goods = Awaited<ReturnType<typeof goodsOf>>

function itemOf({ sku, mat_name, qty, loss_pct }: BillLine, goods: Goods): RecipeItem {
  return { sku, ...goods(sku, mat_name), qty, loss: loss_pct }
}

/** Finds what a code is called today, and the unit in which it is kept. */
async function goodsOf(reading: InCompany) {
  const stock = new Map((await stockRows(reading)).toReversed().map((row) => [row.sku, row]))
  const materials = await materialsByCode(reading)
  return (sku: string, name: string) => {
    const known = materials.get(sku) ?? stock.get(sku)
    return { name: known?.name ?? (name || sku), unit: known?.unit || '件' }
  }
}
