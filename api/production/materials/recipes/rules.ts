/** What a recipe needs and costs, losses included. */
import { round, sum } from '../../../money'
import { handedOut } from '../../../warehouse/units'
import type { MaterialPick } from '../../orders/work-orders'
import type { PickNeed, Recipe, RecipeItem } from './recipes'

const KEYS = [
  ['春联', 'CL'],
  ['福字', 'FZ'],
  ['包装', 'BZ'],
] as const

/** The demonstration's recipe of a product. It goes by stored names, so only the back end can ask. */
export function recipeNamed<Found extends Recipe>(recipes: readonly Found[], prod: string) {
  const key = KEYS.find(([word]) => prod.includes(word))?.[1]
  return key && recipes.find(({ code }) => code.includes(key))
}

/** What one base quantity really takes of an item. */
export const withLoss = ({ qty, loss }: Pick<RecipeItem, 'qty' | 'loss'>) => qty * (1 + loss / 100)

/** What so much of the product takes of an item. */
export const itemNeed = ({ base }: Recipe, item: RecipeItem, qty: number) => (withLoss(item) * qty) / base

/** What is left to pick of an item for that quantity, against what the stores hold of its code. */
export function pickNeed(
  recipe: Recipe,
  item: RecipeItem,
  qty: number,
  { picked, stock }: Pick<PickNeed, 'picked' | 'stock'>,
) {
  const need = handedOut(Math.max(round(itemNeed(recipe, item, qty) - picked, 6), 0), item.unit)
  return { ...item, picked, need, stock, short: Math.max(round(need - stock, 6), 0) }
}

/** What was picked of a material, or in its place. */
export const pickedOf = (items: MaterialPick['items'], sku: string): { qty: number; unit?: string }[] =>
  items.flatMap((item) =>
    item.sku === sku ? item : item.instead?.sku === sku ? { qty: item.instead.qty } : [],
  )

export function shortages(needs: readonly PickNeed[]) {
  const lacking = needs.filter(({ short }) => short)
  return lacking.map(({ name, short, unit }) => `${name} 缺 ${short}${unit}`).join('、')
}

type PriceOf = (sku: string) => number

/** The material cost of one base quantity. */
export function recipeCost({ items }: Recipe, priceOf: PriceOf) {
  return sum(items, (item) => withLoss(item) * priceOf(item.sku))
}

/** What each material costs over one base quantity of every recipe, dearest first, with its percentage of the total. */
export function costStructure(recipes: readonly Recipe[], priceOf: PriceOf) {
  const costs = new Map<string, number>()
  for (const item of recipes.flatMap(({ items }) => items))
    costs.set(item.name, (costs.get(item.name) ?? 0) + withLoss(item) * priceOf(item.sku))
  const total = sum([...costs.values()])
  const materials = [...costs].map(([name, cost]) => ({
    name,
    cost,
    share: total && round((cost / total) * 100, 6),
  }))
  return { total, materials: materials.toSorted((a, b) => b.cost - a.cost) }
}

export function costAdvice(share: number) {
  if (share > 40) return '用量最大，建议与供应商锁价或寻找替代料'
  if (share > 25) return '占比偏高，可通过批量采购压低单价'
  return share > 10 ? '关注价格波动，纳入比价监控' : '占比较小，正常管理即可'
}
