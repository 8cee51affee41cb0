/*
 * Checks a work order's figures against small tables of inputs and results, from quantities read
 * out of text to overruns, costs and margins. The cases keep no state between them, and many sit
 * right on a threshold or feed text that can't be read.
 */
import { expect, test } from 'vitest'
import { itemsOf, marginOf, materialCost, operationCost, overrunsOf } from './cost-rules'
import { barOf, percentDone, quantityOf, spoiltOf, unitPrice } from './rules'
import type { Operation } from './work-orders'

test.each([
  ['8 万张', 8, '万张'],
  ['1.5 万副', 15_000, '副'],
  ['0.07万', 700, '件'],
  ['12,000 个', 12_000, '个'],
  ['2.5 吨', 2.5, '吨'],
  ['0,5 万张', undefined, '万张'],
  ['', undefined, '件'],
])('the quantity "%s" presets %s %s', (text, qty, unit) => {
  expect(quantityOf(text)).toEqual({ qty, unit })
})

test('what is left of a quantity is told in the unit of the whole', () => {
  // The whole decides the unit, not the part: 1.5 is no integer, so the part 1 becomes 10,000 副,
  // while 2 keeps 0.5 in 万副.
  expect(quantityOf('1.5 万副', 1)).toEqual({ qty: 10_000, unit: '副' })
  expect(quantityOf('2 万副', 0.5)).toEqual({ qty: 0.5, unit: '万副' })
})

test('a spoilt sheet counts for all its pieces, and a piece at the last operation for itself', () => {
  const op = { id: 1, seq: 1, machine: '', owner: '', done: 0, st: '进行中' } as const
  const [printing, packing] = [
    { ...op, name: '印刷', qty: 10, bad: 1 },
    { ...op, name: '包装', qty: 60, bad: 3 },
  ]
  // Each of the 10 printed sheets stands for 100 / 10 pieces, so one bad sheet costs 10, and the 3
  // bad at packing count singly.
  expect(spoiltOf({ qty: 100, ops: [printing, packing] })).toBe(13)
})

test.each([
  [1500, 2000, 75],
  [0.04, 0.04, 100],
  [0, 0, 0],
])('%s of %s are %s %%', (done, qty, percent) => expect(percentDone({ done, qty })).toBe(percent))

test.each([
  ['8 万张', '万张', 12_000],
  ['8 万张', '张', 1.2],
  ['80000 张', '万张', 12_000],
  ['8 万张', '箱', undefined],
  ['若干', '若干', undefined],
])('96,000 yuan for "%s" make one %s cost %s', (qty, unit, price) => {
  expect(unitPrice({ qty, amount: 96_000 }, unit)).toBe(price)
})

test.each([
  ['2026-11-25', '2026-12-02', 0, 7],
  ['2026-11-28', '2026-11-30', 2, 3],
  ['2026-11-28', '2026-11-20', 2, 1],
  ['2026-11-27', '春节前', 1, 1],
  ['2026-11-26', '2027-01-01', 0, 37],
])('a bar from %s to %s begins in column %s and covers %s days', (plan, due, start, days) => {
  // A due date before the start, or one that can't be read, falls into column 0, and the minimum
  // of one day keeps the bar visible.
  expect(barOf({ plan, due }, '2026-11-26')).toEqual({ start, days })
})

/**
 * The work orders below leave `machine` undefined, not '—', so this doesn't count as work by hand.
 * Both default rates apply, 45 + 60 an hour, and 3 hours over cost 315.
 */
const op = (hours: Partial<Operation>) => ({ id: 1, seq: 1, name: '印刷', ...hours }) as Operation

test.each([
  [10, 13, [{ over: 3, percent: 30, level: '高', extra: 315 }]],
  [10, 11.5, [{ over: 1.5, percent: 15, level: '中', extra: 157.5 }]],
  [10, 11, [{ percent: 10, level: '低' }]],
  [10, 10, []],
  [0, 40, []],
])('%s standard hours against %s actual ones', (stdH, actH, found) => {
  expect(overrunsOf({ no: 'WO-1', ops: [op({ stdH, actH })] })).toMatchObject(found)
})

test('actual hours replace the standard ones, and material without a price adds nothing', () => {
  expect(operationCost({}, op({ stdH: 10 }))).toBe(1050)
  expect(operationCost({ rates: { 1: { laborRate: 30, machRate: 0.1 } } }, op({ stdH: 10, actH: 3 }))).toBe(
    90.3,
  )
  const items = ['纸', '墨'].map((name) => ({ sku: '', name, qty: 3, unit: '卷' }))
  const priced = itemsOf({ items }, ({ name }) => (name === '纸' ? 0.1 : undefined))
  expect(materialCost([...priced, ...priced]).cost).toBe(0.6)
})

// Exactly 15% isn't low yet. Without revenue the rate is 0, but no warning follows.
test.each([
  [1000, 850, 15, false],
  [1000, 851, 14.9, true],
  [0, 500, 0, false],
])('a revenue of %s at a cost of %s is a margin of %s', (revenue, material, rate, isLow) => {
  expect(marginOf({ revenue, material, operations: 0 })).toMatchObject({ rate, isLow })
})
