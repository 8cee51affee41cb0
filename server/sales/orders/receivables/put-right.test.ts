/** A bill that was lowered by mistake and is put right a month later ends as if nobody had touched it. */
import { afterAll, expect, test, vi } from 'vitest'
import { shareTestApp } from '../../../testing/app'
import { on, openBooks } from '../../../testing/hand-kept'
import type { Bill } from './bill-rows'

/**
 * Plays the same two months of sales and payments in two companies, one of which mistypes a bill
 * and corrects it in the second month. A small generator of numbers draws the deals from the seed,
 * so both companies get the same road as long as they draw equally often. At the end the ledger's
 * balances of both months and what each bill has received must agree.
 */
const app = await shareTestApp()
afterAll(() => void vi.useRealTimers())

/** `MONTHS=30` tries so many companies, in place of two that once ended otherwise. */
const { MONTHS } = process.env
const SEEDS = MONTHS ? [...Array(Number(MONTHS)).keys()] : [1, 21]

/** What two months of sales and payments come to, in a company that has mistyped a bill between them, or hasn't. */
async function play(company: number, seed: number, isMistyped: boolean) {
  const books = await openBooks(app, company)
  const { post, get, inside, months } = books
  // The 1 keeps seed 0 from starting at 0, where the multiplication below would stay for good.
  let state = seed * 7919 + 1
  const upTo = (most: number) => {
    state = (state * 48_271) % 2_147_483_647
    // `state` stays below the divisor, so the result runs from 1 to `most`, both included.
    return 1 + Math.floor((state / 2_147_483_647) * most)
  }
  const sku = await books.stocked('钢板', 1e5)
  const party = await books.customer('远帆机械')
  const orders: string[] = []
  const road: string[] = []
  async function deal(day: string) {
    on(day)
    // The first deal is a sale, as a payment may have to name an order. The number is drawn before
    // `orders` is looked at, whatever the outcome.
    if (upTo(2) === 1 || !orders.length) {
      const [qty, price] = [upTo(9), 100 * upTo(3)]
      orders.push(await books.sell(party, sku, qty, price))
      road.push(`${day} sold ${qty * price}`)
    } else {
      const amount = 100 * upTo(20)
      const note = upTo(3) === 1 ? `订单 ${orders[upTo(orders.length) - 1]}` : ''
      await post('/sales/payment/save', { party, amount, way: '银行转账', at: '', note, confirmed: true })
      road.push(`${day} paid ${amount} ${note}`)
    }
  }
  const bills = () =>
    inside(
      ({ sql, session }) =>
        sql<Bill>`select * from receivables where company = ${session.company} order by id`,
    )
  const correct = async (id: number, was: number, amount: number) => {
    road.push(`corrected ${was} → ${amount}`)
    await post('/ar/save', { id, was: { amount: was }, now: { amount } })
  }
  for (const day of ['04', '06', '08', '10']) await deal(`${months[0]}-${day}`)
  const all = await bills()
  const { id, amount: cents } = all[upTo(all.length) - 1]!
  // Drawn also where nothing is mistyped, or the later deals of the two companies would differ. A
  // bill of 300 yuan is 30000 cents, so `upTo(29)` makes the error 10 to 290 either way, and the
  // typed amount stays above 0.
  const [amount, less] = [cents / 100, 10 * upTo(cents / 1000 - 1) * (upTo(2) === 1 ? 1 : -1)]
  if (isMistyped) await correct(id, amount, amount - less)
  for (const day of ['14', '20', '26']) await deal(`${months[0]}-${day}`)
  for (const day of ['02', '03']) await deal(`${months[1]}-${day}`)
  on(`${months[1]}-04`)
  if (isMistyped) await correct(id, amount - less, amount)
  for (const day of ['05', '06']) await deal(`${months[1]}-${day}`)

  const ends = []
  for (const month of months) {
    const { list } = await get(`/fin/trial?period=${month}`)
    // An account that the trial balance doesn't list counts as 0.
    for (const code of ['1002', '1122', '2203', '6001'])
      ends.push([month, code, list.find((each: { code: string }) => each.code === code)?.end ?? 0])
  }
  return { ends, bills: (await bills()).map(({ received }) => received), road: road.join('\n') }
}

test.each(SEEDS)('road %i', { timeout: 60_000 }, async (seed) => {
  // Seed 21 plays in companies 78042 and 78043, so no two runs share their books.
  const mistyped = await play(78_000 + 2 * seed, seed, true)
  const right = await play(78_001 + 2 * seed, seed, false)
  // The road is the message of the check, so a failure prints the deals that led to it.
  expect([mistyped.ends, mistyped.bills], mistyped.road).toEqual([right.ends, right.bills])
})
