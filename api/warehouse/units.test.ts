import { expect, test } from 'vitest'
import { inUnit } from './units'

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
  [3, '张', '本', 0, undefined],
  [3, '令', '张', 0, undefined],
  [40, '桶', 'kg', 0, undefined],
  [0, '令', '张', 0, undefined],
])('%d %s in %s, where one weighs %d kg: %d', (qty, from, to, kg, expected) => {
  expect(inUnit(qty, from, to, kg)).toBe(expected)
})
