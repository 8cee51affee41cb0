import { render } from 'lit-html'
import { expect, test } from 'vitest'
import { button, links } from './page'
import { row } from './records'

test('a button that is not due leaves no word in its place', () => {
  const place = document.createElement('div')
  const due = button('报价', () => {})
  render([row({ title: '周姐', buttons: [false, due] }), links(false, due)], place)
  expect(place.textContent.replace(/\s+/g, ' ').trim()).toBe('周姐 报价 报价')
})
