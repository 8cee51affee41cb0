/** A web shop, and 2,000 products for it. */
import type { Acting } from '../../../server/base/lists'
import { importRows } from '../../../server/commerce/shop/catalogue'
import { ownShop, putShop } from '../../../server/commerce/shop/records'

/**
 * Prices run from ¥10 to ¥54.5 in steps of a half, and 20 categories hold 100 products each. Price
 * and stock are texts with their signs.
 */
export const PRODUCTS = Array.from({ length: 2000 }, (_, i) => ({
  name: `招牌卤味 ${i}`,
  price: `¥${10 + (i % 90) / 2}`,
  stock: `${i % 300}件`,
  cat: `分类 ${i % 20}`,
  descr: `每日现卤，第 ${i * 7919} 锅老汤`,
}))

export const openShop = (change: Acting) => putShop(change, { name: '老王卤味', slug: 'laowang' })

/**
 * The shop must be opened first, because the import needs its id.
 */
export async function fillShop(change: Acting) {
  await openShop(change)
  await importRows(change, (await ownShop(change)).id, PRODUCTS)
}
