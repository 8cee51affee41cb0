/*
 * Types a Chinese word into the search box through the browser's own input method events, while
 * every text that the box reports redraws the screen around it.
 */
import { html, render } from 'lit-html'
import { beforeEach, expect, test } from 'vitest'
import { cdp, userEvent } from 'vitest/browser'
import { search } from './choices'

const place = document.createElement('div')
beforeEach(() => {
  document.body.replaceChildren(place)
  render(null, place)
})

test('a Chinese word can be typed into a search box that redraws the screen at each change', async () => {
  const heard: string[] = []
  const draw = (query: string) => {
    const found = (text: string) => {
      heard.push(text)
      draw(text)
    }
    render(
      html`<p>${query}</p>
        ${search(query, '搜索', found)}`,
      place,
    )
  }
  draw('')
  const box = place.querySelector('input')!
  await userEvent.click(box)
  const keyboard = cdp() as unknown as { send(method: string, values: object): Promise<void> }
  for (const text of ['z', 'zh', 'zhi'])
    await keyboard.send('Input.imeSetComposition', {
      text,
      selectionStart: text.length,
      selectionEnd: text.length,
    })
  // Something else on the screen has changed meanwhile.
  draw('')
  // The redraw with an empty query came in the middle of the word: writing it to the field would
  // have broken the composition off.
  expect(box.value).toBe('zhi')
  await keyboard.send('Input.insertText', { text: '纸' })
  await userEvent.keyboard('a')

  expect(box.value).toBe('纸a')
  // One text may be heard twice, so repeats are dropped; "z", "zh" and "zhi" mustn't be among
  // them.
  expect([...new Set(heard)]).toEqual(['纸', '纸a'])
  expect(document.activeElement).toBe(box)
  draw('')
  expect(box.value).toBe('')
})
