/*
 * Holds the status label and the reading text of fire devices to fixed tables of cases.
 */
import { expect, test } from 'vitest'
import { fireStatusOf, readingText } from './labels'

test.each([
  [0, 2, '离线'],
  [1, 2, '告警'],
  [1, 3, '故障'],
  [1, 1, '正常'],
])('online %i with status %i is %s', (online, status, text) => {
  expect(fireStatusOf({ online, status }).text).toBe(text)
})

// A reading of 0 is still shown, while null gives a dash even for a pump that is switched on.
test.each([
  ['smoke', 12.5, '%', 'off', '12.5%'],
  ['water', 0, 'm', 'off', '0m'],
  ['temp', null, '℃', 'off', '—'],
  ['pump', 1, 'MPa', 'on', '运行中'],
  ['pump', 1, '', 'off', '停止'],
  ['pump', null, '', 'on', '—'],
])('%s with the reading %s%s, switched %s, reads %s', (type, val1, unit, ctrl_state, text) => {
  expect(readingText({ type, val1, unit, ctrl_state })).toBe(text)
})
