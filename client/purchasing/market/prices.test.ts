/*
 * Checks the look-ups and period figures against the built-in tables and a few made-up points. The
 * cases hold the edges: unmatched names, mixed trend words, single-digit amounts, a week across
 * New Year and a very long text.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { expectSoonRead } from '../../../test/large-texts'
import { byPeriod, entriesOf, marketEntryOf, rangeOf, splitPrices, trendOf } from './prices'
import { MARKET_SRC } from './tables'

// The week test replaces `Date`, which would otherwise stay frozen for later tests.
afterEach(() => void vi.useRealTimers())

test('a material finds its commodity and the span of its sources', () => {
  expect(marketEntryOf('双胶纸')).toBeUndefined()
  // Each plain object inherits a `constructor`, so a look-up without the own-key check would
  // return a function here.
  expect(entriesOf(MARKET_SRC, 'constructor')).toEqual([])
  expect(rangeOf(entriesOf(MARKET_SRC, '铜版纸 157g'))).toMatchObject({
    low: 4200,
    high: 4722,
    lowest: { p: '行业资讯' },
  })
  // "先跌后涨" holds words for both directions; rising is tested first and wins.
  expect(['弱势维稳', '平稳', '先跌后涨'].map(trendOf)).toEqual(['falling', 'level', 'rising'])
})

test.each([
  ['报 4,200 ~ 4,600 元/吨，略降', ['4,200 ~ 4,600 元/吨']],
  ['涨 5元，现价 22.5元/kg；另 80元', ['22.5元/kg', '80元']],
])('the prices in %s', (text, prices) => {
  expect(splitPrices(text).filter((_, at) => at % 2)).toEqual(prices)
})

test('a week ends on Sunday, and each period is compared with the one before', () => {
  // The year is fixed because labels leave out the current one.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2027-01-04') })
  const point = (d: string, mid: number) => ({ d, lo: mid - 100, hi: mid + 100, src: d.slice(-2) })
  // Deliberately out of order, to show that the periods get sorted.
  const points = [point('2026-12-28', 4100), point('2026-12-27', 4000), point('2027-01-04', 4100)]
  expect(byPeriod(points, 'w').map(({ label, change }) => `${label} ${change}`)).toEqual([
    '周 2026/12/21~12/27 —',
    '周 2026/12/28~01/03 +2.50%',
    '周 01/04~01/10 持平',
  ])
  expect(byPeriod(points, 'm')).toMatchObject([
    { low: 3900, high: 4200, average: 4050, sources: '27/28' },
    { low: 4000 },
  ])
})

test('news of 200 kB are soon searched for prices', () => expectSoonRead(splitPrices))
