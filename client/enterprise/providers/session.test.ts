import { expect, test } from 'vitest'
import { device } from '../../shell/storage/device'
import { agSetTk, agTk } from './session'

test('the centre’s token is gone for whoever signs in next, even without a sign-out', () => {
  device.set('ly_token', 'session-of-one')
  agSetTk('secret')
  expect(agTk()).toBe('secret')
  device.set('ly_token', 'session-of-another')
  expect(agTk()).toBe('')
})
