/** How the prices of the company's materials went, by what it has bought. */
import { groupBy } from '../../api/groups'
import { round, sum, toYuan } from '../../api/money'
import type { PaidPricesApi } from '../../api/purchasing/paid-prices'
import { monthBefore, thisMonth } from '../../api/times'
import type { Endpoints } from '../base/endpoints'
import { MATERIALS } from '../warehouse/masters/materials'

/** So many materials are followed. */
const MOST = 12

export const paidPrices: Endpoints<PaidPricesApi> = {
  'GET /pur/paid-prices': {
    right: 'prices',
    async run(reading) {
      const { sql, session } = reading
      const bought = await sql<{ sku: string; month: string; cents: number; qty: number }>`
        select sku, substr(at, 1, 7) as month, sum(owed) as cents, sum(moved) as qty from stock_docs
        where company = ${session.company} and reason = 'purchase' and at >= ${monthBefore(thisMonth(), 5)}
        group by sku, substr(at, 1, 7) order by 2`
      const priced = bought.filter(({ cents, qty }) => Number(cents) > 0 && qty > 0)
      const followed = [...groupBy(priced, ({ sku }) => sku)]
        .filter(([, months]) => months.length > 1)
        .map(([sku, months]) => ({ sku, months, spent: sum(months, ({ cents }) => Number(cents)) }))
        .sort((a, b) => b.spent - a.spent)
        .slice(0, MOST)
      return Promise.all(
        followed.map(async ({ sku, months }) => {
          const { name = sku, unit = '' } = (await MATERIALS.get(reading, sku)) ?? {}
          const prices = months.map(({ month, cents, qty }) => ({
            month,
            price: round(toYuan(Number(cents)) / qty, 4),
          }))
          return { sku, name, unit, months: prices }
        }),
      )
    },
  },
}
