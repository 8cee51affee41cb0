/** What goods were made to be: they may bear a customer's print, or have the size that somebody has ordered. */
import type { InCompany } from '../../../base/lists'
import { stockRowOf } from '../../../warehouse/stock/rows'
import { goodsOf } from './store'
import { CHAIN_ORDERS } from '../records'

/** What was ordered without a code, or got another one in production. */
const madeToOrder = CHAIN_ORDERS.derived((order) => {
  const { party, customer_name: cus, own } = order
  const lines = order.items.map(({ product_code: code }, item) => ({ sku: goodsOf(order, item).sku, code }))
  const made = lines.filter(({ sku, code }) => sku !== code)
  return made.length ? made.map((line) => ({ ...line, party, cus, own })) : undefined
})

/**
 * The other customer for whom the goods of this code were made. A product that has a code of its own is the same for everybody,
 * and so is what the company has made for its own stores.
 */
export async function madeFor(
  reading: InCompany,
  sku: string,
  { party, product_code }: { party: string; product_code?: string },
) {
  const made = (await madeToOrder(reading)).flat().filter((line) => line.sku === sku)
  const isTheirs = made.some(
    (line) => line.own || line.party === party || (line.code && line.code === (product_code ?? line.code)),
  )
  return isTheirs ? undefined : made.at(-1)?.cus
}

/** The figures of a name that tells a size, such as 钢化玻璃 600×500; empty for any other. */
const sizeIn = (name: string) =>
  /\d\s*[a-z]*\s*[×x*]\s*\d/i.test(name) ? name.match(/\d+(\.\d+)?/g)!.join('×') : ''

const sized = CHAIN_ORDERS.derived(({ items }) => {
  const found = items.flatMap(({ product_code: sku, product_name, produced_qty }) =>
    sku && produced_qty && sizeIn(product_name) ? { sku, size: sizeIn(product_name) } : [],
  )
  return found.length ? found : undefined
})

/** Whether goods of another size lie under the product's code, too. Nobody can tell how many there are of each. */
export async function hasOtherSizes(reading: InCompany, sku: string, name: string) {
  const size = sizeIn(name)
  if (!size) return false
  const made = (await sized(reading)).flat().filter((line) => line.sku === sku)
  const stocked = sizeIn((await stockRowOf(reading, sku))?.name ?? size)
  return [stocked, ...made.map((line) => line.size)].some((other) => other && other !== size)
}
