import { expect, test } from 'vitest'
import { exact, round, sum, toCents } from './money'

test.each([
  [Math.floor(exact(8100 / 0.27)), 30_000],
  [round(1.005), 1.01],
  [round(-1.005), -1.01],
  [round(-0.001), 0],
  [round(190 * 14.6), 2774],
  [sum([0.1, 0.2]), 0.3],
  [sum([1_000_000.1, -1_000_000]), 0.1],
  [sum(Array<number>(10_000).fill(0.01)), 100],
  [toCents(19.99), 1999],
])('%s is %s', (reckoned, expected) => expect(reckoned).toBe(expected))
