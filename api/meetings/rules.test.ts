/*
 * Pins down the pure rules for meeting times, agendas and seats, mostly at their limits. The
 * current time is passed in or fixed, so no result depends on the clock of the machine.
 */
import { expect, test } from 'vitest'
import {
  agendaTimeline,
  coversHour,
  plusMinutes,
  seatEverybody,
  minuteText,
  gridOfSeats,
  sessionState,
} from './rules'

// Bare times do here because the rule compares texts. An empty start sorts before any time, hence
// "live" with an end still ahead and "over" without one.
test.each([
  [1, '10:00', '', '10:00', 'live'],
  [1, '10:00', '', '10:05', 'done'],
  [1, '10:00', '11:00', '09:59', 'todo'],
  [1, '10:00', '11:00', '11:00', 'live'],
  [1, '', '11:00', '09:00', 'live'],
  [1, '', '', '09:00', 'over'],
  [2, '10:00', '11:00', '09:00', 'done'],
  [3, '10:00', '11:00', '10:30', 'cancel'],
] as const)(
  'a meeting of status %i from "%s" to "%s" is at %s %s',
  (status, start_at, end_at, now, shown) => {
    expect(sessionState({ status, start_at, end_at }, now)).toBe(shown)
  },
)

test('at 23:30 UTC it is already the next day', () => {
  expect(minuteText(Date.UTC(2026, 11, 31, 23, 30))).toBe('2027-01-01 07:30')
})

test('twenty minutes later', () => {
  expect(['9:40', '23:50', '九点'].map((time) => plusMinutes(time, 20))).toEqual(['10:00', '00:10', ''])
})

// The hour in which a booking ends is left out, unless it is also the hour of the start.
test.each([
  ['09:00', '09:00', [9]],
  ['09:00', '10:00', [9]],
  ['09:30', '11:00', [9, 10]],
  ['09:00', '', [9]],
])('a booking from %s to "%s" marks the hours %j', (start, end, hours) => {
  expect([8, 9, 10, 11].filter((hour) => coversHour({ start, end }, hour))).toEqual(hours)
})

// In the first case, item 3 starts at 54 of 60 minutes, thus 90%, and its width of 26.7% is cut to
// 10. In the third, the item without a start is dropped, yet the last is still called 第3项, and two
// minutes of 120 are widened to 2.5%.
test.each([
  [
    '09:00',
    60,
    '09:00-10:00 09:30-09:45 09:54-10:10',
    '0+100 50+25 90+10',
    '第1项与第2项时间重叠；第3项结束时间晚于会议结束',
  ],
  ['09:00', 100, '08:50-09:10', '0+20', '第1项开始时间早于会议开始'],
  ['09:00', 120, '-09:30 09:00-09:02 11:30-11:40', '0+2.5 100+0', '第3项结束时间晚于会议结束'],
  ['23:00', 100, '23:50-00:10', '50+20', ''],
])('the timeline of a meeting at %s of %i minutes with %s', (begins, span, agenda, drawn, warned) => {
  const items = agenda.split(' ').map((item) => ({ start: item.split('-')[0]!, end: item.split('-')[1]! }))
  const { segments, warnings } = agendaTimeline(items, begins, span)
  expect(segments.map(({ left, width }) => `${left}+${width}`).join(' ')).toBe(drawn)
  expect(warnings.join('；')).toBe(warned)
})

test('a layout that is built anew keeps its labels and aisles, within the limits', () => {
  const old = [
    { r: 1, c: 2, label: '主席台', off: 1 as const },
    { r: 3, c: 1, label: '后排', off: 0 as const },
  ]
  expect(gridOfSeats(old, 2, 2).map(({ label, off }) => label + off)).toEqual([
    '1排1号0',
    '主席台1',
    '2排1号0',
    '2排2号0',
  ])
  // Zero rows fall back to 4, and 40 columns are cut to 30.
  expect(gridOfSeats([], 0, 40).at(-1)).toMatchObject({ r: 4, c: 30 })
  // -2 isn't zero, so it is raised to 1 instead of falling back.
  expect(gridOfSeats([], -2).at(-1)).toMatchObject({ r: 1, c: 6 })
})

test('automatic seating fills the free seats from the front, and moves nobody', () => {
  // Reversed, so that the order from the front must come from the sorting.
  const layout = gridOfSeats([{ r: 1, c: 2, label: '', off: 1 }], 2, 2).toReversed()
  const attendees = [9, 5, 7, 3].map((id) => ({ id, name: '' }))
  // Three seats are usable and 7 holds one, so nothing is left for 3.
  expect(seatEverybody({ attendees, seats: { 7: '2排1号' } }, layout)).toEqual({
    9: '1排1号',
    5: '2排2号',
    7: '2排1号',
  })
})
