/*
 * Checks how a device is named and classed by its user agent, and when the automatic theme counts
 * as night. Agents and times are passed in, so neither the browser nor the clock of the test run
 * matters.
 */
import { expect, test } from 'vitest'
import { deviceName, deviceType } from './identity'
import { isNight } from '../frame/theme'

test('a device is named after what its browser tells', () => {
  // The agents carry several marks at once, such as Chrome, Safari and Edg, and one model has a
  // double space that the name must not keep.
  const cases = [
    [
      'Mozilla/5.0 (iPad; CPU OS 16_4 like Mac OS X) Version/16.4 Mobile/15E148 Safari/604.1',
      'tablet',
      'iOS · Safari',
    ],
    ['Mozilla/5.0 (Windows NT 10.0; Win64) Chrome/120.0 Safari/537.36 Edg/120.0', 'pc', 'Windows · Edge'],
    [
      'Mozilla/5.0 (Linux; Android 13; M 2102  K1C Build/TKQ1) Chrome/111.0 Mobile Safari/537.36 MicroMessenger/8',
      'phone',
      'M 2102 K1C · Android · 微信',
    ],
    ['Mozilla/5.0 (Linux; Android 10; K) Chrome/120.0 Mobile Safari/537.36', 'phone', 'K · Android · Chrome'],
    ['', 'pc', '未知系统 · 浏览器'],
  ] as const
  for (const [agent, type, name] of cases)
    expect([deviceType(agent), deviceName(agent)]).toEqual([type, name])
})

test('the automatic theme is dark from 18:30 up to 06:29', () => {
  const at = (hour: number, minute: number) => isNight(new Date(2026, 0, 1, hour, minute))
  expect([at(18, 29), at(18, 30), at(6, 29), at(6, 30)]).toEqual([false, true, true, false])
})
