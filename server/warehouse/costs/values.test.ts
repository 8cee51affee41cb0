/*
 * Checks how valueAfter prices returns into a negative stock.
 */
import { expect, test } from 'vitest'
import { valueAfter } from './values'

test('what comes back where more had left than there was makes up for that, and only the others are worth anything', () => {
  const lacking = { qty: -3, cents: 0, last: 800 }
  const less = valueAfter(lacking, 2)
  expect(less).toEqual({ qty: -1, cents: 0, last: 800 })
  // Three come in and one fills the gap, so 2 × 800.
  expect(valueAfter(less, 3)).toEqual({ qty: 2, cents: 1600, last: 800 })
})
