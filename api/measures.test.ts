/*
 * Checks a typed figure together with the field label that names the wanted unit.
 */
import { expect, test } from 'vitest'
import { numberIn, unitOf } from './measures'

// 万元 has the size 10,000, so 30000元 gives 30000 × 1 / 10,000 = 3.
test.each([
  ['重量（kg）', '2吨', 2000],
  ['重量kg', '500 克', 0.5],
  ['核定载重(吨)', '18吨', 18],
  ['体积m³', '2 m3', 2],
  ['体积m³', '2吨', NaN],
  ['单价', '20元', 20],
  ['单价（元/kg）', '￥1 200', 1200],
  ['设备价值（万元）', '5万', 5],
  ['设备价值（万元）', '30000元', 3],
  ['税率(%)', '13%', 13],
  ['数量', '1.2万', 12_000],
  ['数量', '20张', NaN],
  ['数量', '5元/100张', NaN],
  ['数量', '12-15', NaN],
  ['数量', '0,5', NaN],
  ['数量', '1,234', 1234],
])('in the field "%s", "%s" is %d', (label, text, number) =>
  expect(numberIn(text, unitOf(label))).toBe(number),
)
