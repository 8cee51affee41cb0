/*
 * Draws rows, links, pages and bars into elements outside the document and checks the resulting
 * text, spans and bar shares. Numbers and dates are compared with the exact text expected of them.
 */
import { render } from 'lit-html'
import { afterEach, expect, test, vi } from 'vitest'
import { nowHM, today, todayShort, withWeekday } from './dates'
import { button, links, page } from './page'
import { barRow, fmt, row } from './records'

test('a button that is not due leaves no word in its place', () => {
  const place = document.createElement('div')
  const due = button('报价', () => {})
  // The same button is drawn twice, by the row and by the links, so its word is expected two
  // times.
  render([row({ title: '周姐', buttons: [false, due] }), links(false, due)], place)
  expect(place.textContent.replace(/\s+/g, ' ').trim()).toBe('周姐 报价 报价')
})

test('what is false isn’t drawn, however deep it stands in a page', () => {
  const place = document.createElement('div')
  render(page({}, false, [false, ['内容', [false]]]), place)
  expect(place.textContent.trim()).toBe('内容')
})

test('a line breaks beside the number of an order, and not at its hyphens', () => {
  const place = document.createElement('div')
  render(row({ title: '远山 · SO-2701-008', text: '交期 01-07' }), place)
  expect([...place.querySelectorAll('.whole')].map((each) => each.textContent)).toEqual([
    'SO-2701-008',
    '01-07',
  ])
})

// Runs even when an assertion fails, so the fixed date can't leak into other tests.
afterEach(() => void vi.useRealTimers())

// In floating point 0.3 - 0.1 - 0.2 leaves about -2.8e-17, which must read as 0 without a minus
// sign.
test.each([
  [0, '0'],
  [186000, '186,000'],
  [2 / 3, '0.667'],
  [0.0201, '0.0201'],
  [1.0375, '1.0375'],
  [10.1 + 0.0375, '10.1375'],
  [0.00123456, '0.00123'],
  [999.99999, '1,000'],
  [-96000, '-96,000'],
  [0.3 - 0.1 - 0.2, '0'],
  ['12 卷', '12 卷'],
])('the number %s reads %s', (value, text) => expect(fmt(value)).toBe(text))

// 1 of 100 rounds to 1% but is raised to the bar's minimum of 4%, and 150 of 100 is capped. Zero
// returns before the division, so 0 of 0 gives 0%.
test.each([
  [1, 100, '4%'],
  [2, 3, '67%'],
  [150, 100, '100%'],
  [0, 0, '0%'],
  [0, 100, '0%'],
])('a bar for %s of %s is filled to %s', (value, max, share) => {
  const place = document.createElement('div')
  render(barRow('铜版纸', value, max), place)
  expect(place.querySelector('i')!.style.getPropertyValue('--share').trim()).toBe(share)
})

test('dates read as people write them', () => {
  const morning = new Date(2025, 2, 5, 8, 5)
  // Months count from zero, so 2 is March. With the clock in 2025, withWeekday names the year only
  // for the 2024 date.
  vi.useFakeTimers({ toFake: ['Date'], now: morning })
  expect([today(morning), todayShort(morning), nowHM(morning)]).toEqual(['3月5日 周三', '03-05', '08:05'])
  expect(['2025-03-05', '2024-03-05', '2025-03-05 08:05', '3月5日 周三'].map(withWeekday)).toEqual([
    '3月5日 周三',
    '2024年3月5日 周二',
    '3月5日 周三 08:05',
    '3月5日 周三',
  ])
})
