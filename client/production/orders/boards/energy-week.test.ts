/*
 * Runs energyAlerts on a three-day week whose two earlier days are alike, so the mean is plain,
 * and checks which titles appear at and just above the limits.
 */
import { expect, test } from 'vitest'
import { energyAlerts } from './energy-week'

test.each([
  [{ ele: 4200, water: 44 }, 35, []],
  [{ ele: 4201, water: 44 }, 35, ['今日用电超 7 日均值']],
  [{ ele: 4200, water: 44.1 }, 35.1, ['用水偏高', '一号线 用电占比偏高']],
])('after days of 4,000 kWh and 40 tonnes, %o and a share of %s', (today, share, titles) => {
  const usual = { d: '', ele: 4000, water: 40, gas: 0, out: 0 }
  const { alerts } = energyAlerts({
    day: [usual, usual, { ...usual, ...today }],
    byLine: [{ line: '一号线', share }],
  })
  expect(alerts.map(({ title }) => title)).toEqual(titles)
})
