/*
 * Drives numberBox through a real input: each text is set and followed by a change event.
 */
import { render } from 'lit-html'
import { expect, test, vi } from 'vitest'
import { numberBox } from './controls'

test('a number box reports the number that was typed, and nothing for what is none', () => {
  const set = vi.fn()
  const place = document.createElement('div')
  document.body.append(place)
  render(numberBox('审批时限', 24, set), place)
  const field = place.querySelector('input')!
  for (const text of ['1,200', '0.5', '0,5', '']) {
    field.value = text
    field.dispatchEvent(new Event('change'))
  }
  // Four texts give three calls: "0,5" is refused without a report, and the empty text counts as
  // 0.
  expect(set.mock.calls.flat()).toEqual([1200, 0.5, 0])
})
