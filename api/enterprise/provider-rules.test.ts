/*
 * Tests the address line and the idle-time text of a lead, with a fixed clock in place of the
 * current time.
 */
import { expect, test } from 'vitest'
import { DAY, instantOf } from '../times'
import { activityOf, addressText } from './provider-rules'

test.each([
  ['上海市', '上海市', '浦东', '上海市 浦东'],
  ['北京', '北京市', '', '北京'],
  ['', ' 杭州 ', '', '杭州'],
  ['', '', '', '华东'],
])('the address of %s, %s, %s', (pool_province, pool_city, pool_district, address) => {
  expect(addressText({ pool_province, pool_city, pool_district, pool_street: '', region: ' 华东' })).toBe(
    address,
  )
})

// Urgency starts at 15 days left. In the last row the visit lies 9 days and 23 hours back, which
// rounds down to 9.
test.each([
  [74, undefined, 16, '录入 74 天未跟进 · 剩 16 天不活跃将流出', false],
  [75, undefined, 15, '录入 75 天未跟进 · 剩 15 天不活跃将流出', true],
  [300, undefined, null, '录入 300 天未跟进', false],
  [30, '2026-01-21 09:00:00', 81, '最后跟进 9 天前 · 剩 81 天不活跃将流出', false],
])('a lead entered %i days ago, visited %s', (days, last_visit, flow_days, text, urgent) => {
  const created_at = '2026-01-01 08:00:00'
  expect(activityOf({ created_at, last_visit, flow_days }, instantOf(created_at) + days * DAY)).toEqual({
    text,
    urgent,
  })
})
