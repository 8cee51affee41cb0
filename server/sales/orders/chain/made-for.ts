/** For whom goods were made: they may bear that customer's print. */
import type { InCompany } from '../../../base/lists'
import { goodsOf } from './store'
import { CHAIN_ORDERS } from '../records'

/** What was ordered without a code, or got another one in production. */
const madeToOrder = CHAIN_ORDERS.derived((order) => {
  const { party, customer_name: cus } = order
  const lines = order.items.map(({ product_code: code }, item) => ({ sku: goodsOf(order, item).sku, code }))
  const made = lines.filter(({ sku, code }) => sku !== code)
  return made.length ? made.map((line) => ({ ...line, party, cus })) : undefined
})

/**
 * The other customer for whom the goods of this code were made. A product that has a code of its own is the same for everybody.
 */
export async function madeFor(
  reading: InCompany,
  sku: string,
  { party, product_code }: { party: string; product_code?: string },
) {
  const made = (await madeToOrder(reading)).flat().filter((line) => line.sku === sku)
  const isTheirs = made.some(
    (line) => line.party === party || (line.code && line.code === (product_code ?? line.code)),
  )
  return isTheirs ? undefined : made.at(-1)?.cus
}
