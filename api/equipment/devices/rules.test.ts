/*
 * Runs the device status table and the due dates of plans through rows of input and expected
 * outcome, each row a test of its own.
 */
import { expect, test } from 'vitest'
import { instantOf } from '../../times'
import { planStatus, statusAfter } from './rules'

// An expected undefined means that the event isn't possible. A disposal counts only while the
// status is 停用.
test.each([
  ['待检', undefined, 'switch', '运行'],
  ['故障', undefined, 'switch', undefined],
  ['停用', '封存', 'switch', undefined],
  ['故障', undefined, 'pass', '运行'],
  ['停用', undefined, 'pass', '运行'],
  ['停用', '封存', 'pass', '停用'],
  ['停用', '报废', 'fault', '停用'],
  ['停用', '报废', 'repair', '停用'],
  // The form has put this one back to work, and has left its mark.
  ['运行', '封存', 'fault', '故障'],
  ['维修中', undefined, 'shelve', '停用'],
  ['停用', '封存', 'shelve', undefined],
  ['停用', '报废', 'reactivate', '待机'],
  ['故障', undefined, 'reactivate', undefined],
] as const)('a device in %s (%s) after "%s" is in %s', (st, disposal, event, after) =>
  expect(statusAfter({ st, disposal }, event)).toBe(after),
)

// The window is today and the three days after it, so 2 January is the last day inside.
test.each([
  ['2026-12-29', '已逾期'],
  ['2026-12-30', '即将到期'],
  ['2027-01-02', '即将到期'],
  ['2027-01-03', '正常'],
])('early on 30 December, a plan that is due on %s is %s', (next, status) =>
  expect(planStatus({ next }, instantOf('2026-12-30 00:30'))).toBe(status),
)
