/*
 * Pins down how DingTalk's raw form values and punches are turned into what the screens show. A
 * table of stored texts covers the kinds of form field and the blanks that must vanish. The
 * punches come from a small builder that fills in the rest of each record.
 */
import { expect, test } from 'vitest'
import { formFields, placeOf, punchDays } from './records'

// "1.50" is valid JSON but not a list, so the text is kept as written and doesn't become 1.5.
test.each([
  ['[]', []],
  ['null', []],
  ['1.50', [{ label: '项', text: '1.50' }]],
  [
    '[{"fileName":"a.pdf"},{"fileSize":3}]',
    [{ label: '项', files: [{ fileName: 'a.pdf' }, { fileSize: 3 }] }],
  ],
  ['["HTTPS://a/1.png"]', [{ label: '项', images: ['HTTPS://a/1.png'] }]],
  [
    '[null,{"props":{},"value":1},{"props":{"label":"空"},"value":null},{"props":{"label":"天数"},"value":[2]}]',
    [{ label: '天数', text: '[2]' }],
  ],
])('the form value %s', (value, fields) => {
  expect(formFields([{ name: '项', value }])).toEqual(fields)
})

const punch = (userName: string, time: string, location = '') => ({
  userName,
  userCheckTime: Date.parse(time),
  checkType: '',
  timeResult: '',
  location,
})

test('punches are grouped by person, then by the day in UTC+8', () => {
  const days = punchDays([
    punch('A', '2026-03-01T23:30Z'),
    punch('B', '2026-03-01T01:00Z'),
    punch('A', '2026-03-01T10:00Z'),
  ])
  // 23:30 UTC on 1 March is 07:30 on 2 March in UTC+8, so A gets two days. B leads because names
  // run in descending order.
  expect(days.map(({ name, day }) => `${name} ${day}`)).toEqual([
    'B 2026-03-01',
    'A 2026-03-02',
    'A 2026-03-01',
  ])
})

test('an access point’s hardware address is no place', () => {
  expect(['a0:b1:c2:d3:e4:f5', '东门'].map((place) => placeOf(punch('', '', place)))).toEqual(['', '东门'])
})
