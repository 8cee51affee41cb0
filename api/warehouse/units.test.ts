/*
 * Pins down how quantities are converted, rounded, added up and rated, mostly in tables of one
 * case per row. The functions share one reading of a unit as a base unit and a size, so a wrong
 * size shows up in several tests at once.
 */
import { expect, test } from 'vitest'
import { added, buyable, goodRate, inUnit, isDivisible, piecesIn, together, wholePieces } from './units'

// A weight of 0 means that none is known. 0.333333 × 24 is 7.999992, which the four digits left at
// a factor of 24 round to 8. Without a factor even a quantity of 0 gives undefined.
test.each([
  [3, '张', '张', 0, 3],
  [3, ' 张', '张 ', 0, 3],
  [1.5, '万张', '张', 0, 15_000],
  [500, '张', '万张', 0, 0.05],
  [2, '吨', 'kg', 0, 2000],
  [300, '克', '公斤', 0, 0.3],
  // A roll weighs 250 kg.
  [500, 'kg', '卷', 250, 2],
  [2, '卷', '吨', 250, 0.5],
  [20, '万件', '本', 0, 200_000],
  [3, 'KG', ' kg', 0, 3],
  [3, '千 PCS', '件', 0, 3000],
  [2, '万吨', '千克', 0, 20_000_000],
  [250, '毫升', 'L', 0, 0.25],
  [1.5, '千米', 'm', 0, 1500],
  [3, 'm²', '㎡', 0, 3],
  [2, '打', '双', 0, 24],
  [5, 'KPCS', '个', 0, 5000],
  [100, '码', '米', 0, 91.44],
  [3, '百支', '支', 0, 300],
  [250, '米', '百米', 0, 2.5],
  [3, '张', '本', 0, undefined],
  [3, '令', '张', 0, 1500],
  [250, '张', '令', 0, 0.5],
  [2, '万张', '令', 0, 40],
  // A sheet weighs 0.04 kg, and the whole 令 20 kg.
  [100, 'kg', '令', 0.04, 5],
  [100, 'kg', '令', 20, 5],
  [2, '令', 'kg', 20, 40],
  [3, '箱', '张', 0, undefined],
  [10, '箱(24瓶)', '瓶', 0, 240],
  [36, '瓶', '箱（24 瓶）', 0, 1.5],
  [0.333333, '箱(24瓶)', '瓶', 0, 8],
  [2, '卷(500米)', '米', 0, 1000],
  [40, '桶', 'kg', 0, undefined],
  [0, '箱', '张', 0, undefined],
])('%d %s in %s, where one weighs %d kg: %d', (qty, from, to, kg, expected) => {
  expect(inUnit(qty, from, to, kg)).toBe(expected)
})

test.each([
  ['吨', 1000],
  ['克', 0.001],
  ['万张', 10_000],
  ['令', 500],
  ['桶', 1],
  ['', 1],
])('one %s counts as %d', (unit, expected) => {
  expect(piecesIn(unit)).toBe(expected)
})

// Rounding up forgives a hundred-thousandth of the pieces plus 0.001, so 10.00008 stays 10 while
// 137.5 becomes 138.
test.each([
  [137.5, '根', 138],
  [137.5, 'kg', 137.5],
  [0.2, '卷', 1],
  [0.1 * 3 * 10, '箱', 3],
  [10.00008, '个', 10],
  [0.00008, '个', 0],
  [300_000.5, '个', 300_000],
  [1.23456, '万张', 1.2346],
  [2.5, '', 2.5],
])('of %d %s one buys %d', (qty, unit, expected) => {
  expect(buyable(qty, unit)).toBe(expected)
})

// Only 张 and its multiples are rounded here, and less than one piece stays as it is, or 0.6 would
// be lost or overstated.
test.each([
  [1234.6, '张', 1235],
  [1.6, '令', 1.6],
  [1.23456, '万张', 1.2346],
  [0.6, '张', 0.6],
  [1.6, '桶', 1.6],
])('%d %s that were weighed are %d', (qty, unit, whole) => {
  expect(wholePieces(qty, 'kg', unit)).toBe(whole)
})

test('0.04 of a 万张 counts, and of a roll it doesn’t', () => {
  expect(['吨', '万张', '令', '张', '卷'].filter(isDivisible)).toEqual(['吨', '万张', '令'])
})

test('pieces of whatever kind are added up, and kilograms apart from them', () => {
  const amounts = [
    { qty: 20, unit: 'kg' },
    { qty: 0.5, unit: '万张' },
    { qty: 30, unit: '箱' },
    { qty: 0.01, unit: '吨' },
    { qty: 5, unit: '' },
  ]
  // 5,000 + 30 + 5 pieces, as an empty unit counts as 件, and 20 + 10 kg.
  expect(together(amounts)).toEqual([
    { qty: 5035, unit: '件' },
    { qty: 30, unit: 'kg' },
  ])
})

test('what was done at a step is one figure where its units can be told in each other', () => {
  const sheets = [
    { qty: 2, unit: '万张' },
    { qty: 500, unit: '张' },
  ]
  expect(added(sheets)).toEqual([{ qty: 2.05, unit: '万张' }])
  // One amount that can't be converted to 万张 sends them all to `together`.
  expect(added([...sheets, { qty: 7, unit: 'kg' }])).toEqual([
    { qty: 20_500, unit: '件' },
    { qty: 7, unit: 'kg' },
  ])
})

test('a heap of pieces doesn’t hide the milk that was spoilt', () => {
  const cups = { unit: '杯', all: 10_000, good: 10_000, reports: 3 }
  const milk = { unit: '吨', all: 2, good: 1, reports: 1 }
  // Weighted by reports: (1 × 3 + 0.5 × 1) / 4 is 87.5%.
  expect([goodRate([]), goodRate([cups]), goodRate([milk]), goodRate([cups, milk])]).toEqual([
    0, 100, 50, 87.5,
  ])
  // 吨 and kg are one measure, so reports don't weigh: 3,000 of 4,000 kg.
  expect(goodRate([milk, { unit: 'kg', all: 2000, good: 2000, reports: 9 }])).toBe(75)
})
