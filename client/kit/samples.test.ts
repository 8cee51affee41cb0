/*
 * Runs axe over the page that importing samples draws, once in each theme, and expects no
 * violations at all.
 */
import axe from 'axe-core'
import { expect, test } from 'vitest'
import './samples'

test.each(['light', 'dark'])('every piece of the kit is accessible: %s', async (theme) => {
  document.documentElement.dataset.theme = theme
  const { violations } = await axe.run(document.body)
  expect(violations.flatMap(({ id, nodes }) => nodes.map((node) => `${id} ${node.html}`))).toEqual([])
})
