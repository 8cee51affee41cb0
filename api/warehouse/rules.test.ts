/*
 * Runs the stock rules on the demonstration's rows, and the material, energy and price rules on
 * small inputs. The rows are shared by several tests, so a change to the demonstration moves the
 * expected figures here.
 */
import { expect, test } from 'vitest'
import { demoStock, demoWarehouses } from '../../server/warehouse/demo'
import { matKind } from './material-kinds'
import { stepEnergy } from '../production/energy'
import { priceTrend } from './price-trend'
import { isLow, isNear, needOf, stacksByLocation, stacksSpread, turnover } from './rules'

const stock = demoStock().map((row) => ({ ...row, upd: '' }))
/**
 * A tuple, so that it spreads into the two parameters of the stack functions.
 */
const held = (id: string) =>
  [demoWarehouses().find((each) => each.id === id)!, stock.filter(({ wh }) => wh === id)] as const

// With a line of 10, near ends below 13, so 12 is near and 13 is enough. The need fills up to one
// and a half lines: 15 - 12 = 3.
test.each([
  [35, 50, 'low', 40],
  [0, 1, 'low', 2],
  [10, 10, 'near', 5],
  [12, 10, 'near', 3],
  [13, 10, 'enough', 2],
  [3.9, 3, 'enough', 1],
  [0.352, 0.5, 'low', 0.398, '吨'],
  [40, 50, 'low', 35, '克'],
])('%s with a safety line of %s is %s and needs %s', (qty, min, level, need, unit = '件') => {
  const row = { qty, min, unit }
  expect([isLow(row) ? 'low' : isNear(row, 1.3) ? 'near' : 'enough', needOf(row)]).toEqual([level, need])
})

test('the demonstration spreads its rows over the stack positions', () => {
  const positions = stacksSpread(...held('WH-01'))
  expect([positions.filter(({ occ }) => occ).length, positions.filter(({ full }) => full).length]).toEqual([
    18, 10,
  ])
  // A2 is full because 625 exceeds its cap, about two thirds of that. A6 holds 3, under the least
  // cap of 10, and is full only because its seed 105 divides by 7.
  expect(positions[1]).toMatchObject({ code: 'A2', full: true, held: [{ qty: 625, row: { sku: 'P-020' } }] })
  expect(positions[5]).toMatchObject({ code: 'A6', full: true, held: [{ qty: 3, row: { sku: 'P-012' } }] })
  expect(stacksSpread(...held('WH-04')).filter(({ full }) => full)).toMatchObject([{ code: 'W7', held: [] }])
})

test('a real stack map shows only what lies at a position', () => {
  const [warehouse, rows] = held('WH-01')
  // The added row's a01 is read as A1, so that position lists two rows.
  const taken = stacksByLocation(warehouse, [...rows, { ...rows[0]!, loc: 'a01', qty: 4 }])
  const shown = taken.flatMap(({ code, held }) => held.map(({ qty }) => `${code} ${qty}`))
  expect(shown).toEqual(['A1 86', 'A1 4', 'A2 320', 'A3 420', 'A5 38', 'A6 26', 'A8 5000'])
})

test('turnover counts a code once, however many warehouses hold it', () => {
  // The transfer's row comes last, so its own category is ignored and the code stays under 油墨.
  const transferred = { ...stock.find(({ sku }) => sku === 'P-009')!, qty: 0, wh: 'WH-06', cat: '调拨入库' }
  const categories = turnover(
    [...stock, transferred],
    [
      { sku: 'F-01', in: 0, out: 120 },
      { sku: 'P-009', in: 36, out: 50 },
      { sku: '—', in: 0, out: 9 },
    ],
  )
  expect(categories.map(({ cat, turn, days }) => `${cat} ${turn} ${days}`)).toEqual([
    '纸张 0 999',
    '成品 0.04 750',
    '油墨 1 30',
    '耗材 0 999',
    '半成品 0 999',
  ])
})

// The result is wrapped because `toMatchObject` needs an object, while some cases give a string or
// undefined. A rise of exactly 3 percent still counts as 平稳.
test.each([
  [matKind('OPP 包装袋'), '辅料'],
  [matKind('半成品·标签'), '半成品'],
  [matKind('opp 膜'), '原料'],
  [matKind('半成品防护袋', '包装'), '辅料'],
  [stepEnergy({ energy: { type: '电', rate: 0, price: 1 } }), undefined],
  [stepEnergy({ energy: { type: '电', rate: 45 } }), { costH: 36.9, unit: 'kWh/小时' }],
  [stepEnergy({ energy: { type: '煤', rate: 2 } }), { costH: 0, unit: '单位/小时' }],
  [priceTrend([100, 101, 103]), { trend: '平稳', mean: 101 }],
  [priceTrend([100, 99, 96.9]), { trend: '下降' }],
  [priceTrend([0.5, 0.7]), { trend: '上涨', mean: 0.6 }],
])('%j is %j', (found, expected) => expect({ found }).toMatchObject({ found: expected }))
