/*
 * Buys materials through the test app in two different months and checks the monthly prices that
 * the endpoint reports.
 */
import { afterAll, expect, test, vi } from 'vitest'
import { shareTestApp } from '../testing/app'
import { on, openBooks } from '../testing/hand-kept'

const app = await shareTestApp()
afterAll(() => void vi.useRealTimers())

test('the prices of a material follow what was paid in each month, and one purchase alone makes no trend', async () => {
  const { supplier, stocked, buy, get, post, months } = await openBooks(app, 8530)
  const [mill, paper, ink] = [await supplier('宝山'), await stocked('铜版纸', 1), await stocked('油墨', 1)]
  await buy(mill, paper, 100, 0.5)
  await buy(mill, paper, 300, 0.6)
  on(`${months[1]}-02`)
  await buy(mill, paper, 100, 0.7)
  await buy(mill, ink, 5, 80)
  // What was entered by mistake and taken back has no price.
  await buy(mill, paper, 100, 7)
  await post('/wms/doc/undo', { id: (await get('/wms/docs')).list[0].id })
  // Prices are weighted by quantity: (100 × 0.5 + 300 × 0.6) / 400 = 0.575, where a plain mean
  // would give 0.55. Ink was bought in one month only and is absent.
  expect(await get('/pur/paid-prices')).toEqual([
    {
      sku: paper,
      name: '铜版纸',
      unit: '张',
      months: [
        { month: months[0], price: 0.575 },
        { month: months[1], price: 0.7 },
      ],
    },
  ])
})
