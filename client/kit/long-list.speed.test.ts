/*
 * Draws 5,000 records as a list and as a table, times it, then checks scrolling to the end, middle
 * and start, and printing.
 */
import { nothing } from 'lit-html'
import { expect, test } from 'vitest'
import { render } from './render'
import { row, rows } from './records'
import { table } from './table'
import './look.css'
import './kit.css'

const records = Array.from({ length: 5000 }, (_, at) => at)
const lines = (at: number) => (at % 3 ? '一行' : ['一行', '两行', '三行'])

test.each([
  ['rows', '.row', () => rows(records, (at) => row({ title: `第${at}号`, text: lines(at) }))],
  ['table', 'tbody tr:has(td)', () => table(records, [['编号', (at) => `第${at}号`]])],
])('%s: 5,000 records open at once, and each can be scrolled to and printed', async (_, line, view) => {
  const place = document.createElement('div')
  document.body.replaceChildren(place)
  const times = []
  for (let round = 0; round < 5; round++) {
    render(nothing, place)
    scrollTo(0, 0)
    const start = performance.now()
    render(view(), place)
    // Reading the height forces the browser's layout, so the time taken includes it.
    expect(place.offsetHeight).toBeGreaterThan(100_000)
    times.push(performance.now() - start)
  }
  // The fastest of five rounds counts, so one slow round fails nothing.
  expect(Math.min(...times)).toBeLessThan(300)

  for (const [part, text] of [
    [1, '第4999号'],
    [0.5, '第25'],
    [0, '第0号'],
  ] as const) {
    scrollTo(0, place.offsetHeight * part)
    await expect.poll(() => place.textContent).toContain(text)
    // At most three stretches of 40 may stay drawn, so those scrolled past must be emptied again.
    await expect.poll(() => place.querySelectorAll(line).length).toBeLessThanOrEqual(120)
  }
  dispatchEvent(new Event('beforeprint'))
  expect(place.querySelectorAll(line).length).toBe(5000)
})
