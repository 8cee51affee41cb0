/*
 * Draws two groups of choices one after the other into the same element and checks that the second
 * shows its own checked option, not what the first one left behind.
 */
import { render } from 'lit-html'
import { expect, test } from 'vitest'
import { ALLOCS, METHODS } from '../../../api/finance/costing/choices'
import { choices } from './lines-and-choices'

test('a group of choices that takes the place of another one shows its own choice', () => {
  const place = document.createElement('div')
  // Radio buttons form their groups within the document, so the element is attached to it.
  document.body.append(place)
  const chosen = () => place.querySelector('input:checked')?.parentElement?.querySelector('b')?.textContent
  render(
    choices('费用分摊', ALLOCS, 'output', () => {}),
    place,
  )
  expect(chosen()).toBe('按产量分摊')
  render(
    choices('核算方法', METHODS, 'batch_step', () => {}),
    place,
  )
  expect(chosen()).toBe('分批+分步结转')
})
