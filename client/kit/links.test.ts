/*
 * Checks that safeUrl returns accepted addresses unchanged and empties refused ones, even where a
 * space, capitals or a line break disguise the scheme.
 */
import { expect, test } from 'vitest'
import { safeUrl } from './links'

test.each([
  ['https://example.com/a?b=1', true],
  ['/api/files/7', true],
  ['blob:http://localhost/1', true],
  ['data:image/png;base64,AA==', true],
  ['tel:13800000000', true],
  [' javascript:alert(1)', false],
  ['JaVa\nScript:alert(1)', false],
  ['data:text/html,<script>', false],
  ['file:///etc/passwd', false],
  ['', false],
])('the address %j is safe: %s', (address, safe) => {
  expect(safeUrl(address)).toBe(safe ? address : '')
})
