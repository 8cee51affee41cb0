/*
 * Checks the usual price and the question it can lead to, by filling the client's own record
 * stores with a few goods. The tested functions read those stores directly, so the rows go in
 * before the calls.
 */
import { expect, test } from 'vitest'
import { WEIGHTS } from '../production/goods'
import { MATERIALS } from '../warehouse/materials/records'
import { WSTOCK } from '../warehouse/stock/records'
import { isPriceMeant, usualPrice } from './usual-price'

test('what is bought by weight is proposed at a price without odd decimals, and by the piece at its own', () => {
  // Weight and price of one piece, the unit asked for, and the price expected: 120 for 7 kg is
  // 17,142.86 a tonne. Without a weight there is no price.
  const cases = [
    [24, 120, '吨', 5000],
    [24, 120, '公斤', 5],
    [7, 120, '吨', 17_142.86],
    [0.002, 0.008, '吨', 4000],
    [24, 1.235, '张', 1.235],
    [0, 120, '吨', undefined],
  ] as const
  const goods = cases.map(([kg, price], at) => ({ sku: `M-${at}`, name: '钢板', unit: '张', kg, price }))
  Object.assign(WSTOCK, goods)
  Object.assign(MATERIALS, goods)
  Object.assign(WEIGHTS, goods)
  expect(cases.map(([, , unit], at) => usualPrice(`M-${at}`, unit))).toEqual(cases.map((each) => each[3]))
})

test.each([
  [0.12, true],
  [12, true],
  [60, false],
  [240, false],
  [1200, true],
])('at ¥%d for what costs ¥120 at other times, its user is asked: %s', async (price, isAsked) => {
  Object.assign(MATERIALS, [{ sku: 'M-0', name: '钢板', unit: '张', price: 120 }])
  const answer = isPriceMeant({ sku: 'M-0', name: '钢板', unit: '张', price })
  const question = document.querySelector('dialog')
  // Where no dialog opened, the chain gives undefined rather than false.
  expect(question?.textContent.includes('确认单价没有填错')).toBe(isAsked || undefined)
  question?.close()
  expect(await answer).toBe(!isAsked)
})
