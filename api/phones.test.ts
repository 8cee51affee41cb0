/*
 * Shows that a mobile number is stripped bare, while a landline is only trimmed.
 */
import { expect, test } from 'vitest'
import { plainPhone } from './phones'

test.each([
  ['+86 139-0000-1234', '13900001234'],
  ['１３９ ００００ １２３４', '13900001234'],
  [' 0571-8888 1234 ', '0571-8888 1234'],
])('the phone number %s is kept as %s', (typed, kept) => expect(plainPhone(typed)).toBe(kept))
