/*
 * Checks what html draws: false leaves no text, even in nested lists or a separate part, while 0
 * and attribute values stay.
 */
import { expect, test } from 'vitest'
import { part } from './drawing'
import { html, type View } from './page'
import { render } from './render'

function drawn(view: View) {
  const place = document.createElement('div')
  render(view, place)
  return place
}

test.each<[string, View]>([
  ['by itself', false],
  ['in a template', html`<p>${false}</p>`],
  ['in a list within a list', html`<p>${[['', [false]]]}</p>`],
  ['in a part that is drawn apart', part(() => [false, ''])],
])('what is false isn’t drawn %s', (_, view) => expect(drawn(view).textContent?.trim()).toBe(''))

// Only values between tags are filtered; one inside a tag reaches lit as it is, so aria-pressed
// reads "false".
test('0 is drawn, and an attribute may say "false"', () => {
  const [button] = drawn(html`<button aria-pressed=${false}>${0}</button>`).children
  expect([button!.textContent, button!.getAttribute('aria-pressed')]).toEqual(['0', 'false'])
})
