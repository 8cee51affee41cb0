/*
 * Checks that a centre token can be read back only in the platform session that stored it.
 */
import { expect, test } from 'vitest'
import { device } from '../../shell/storage/device'
import { keepSellerToken, sellerToken } from './session'

test('the centre’s token is gone for whoever signs in next, even without a sign-out', () => {
  device.set('ly_token', 'session-of-one')
  keepSellerToken('secret')
  expect(sellerToken()).toBe('secret')
  // The stored mark is the session token's last eight characters: 'n-of-one' before, '-another'
  // now.
  device.set('ly_token', 'session-of-another')
  expect(sellerToken()).toBe('')
})
