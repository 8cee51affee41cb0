/*
 * Checks that photoRow puts the back end's address before a stored photo's path and leaves a data
 * address alone.
 */
import { render } from 'lit-html'
import { expect, test, vi } from 'vitest'
import { photoRow } from './pictures'

vi.mock('./backend', () => ({ backend: (path: string) => `http://127.0.0.1:1${path}` }))

test('a stored photo is fetched from the back end, also where that has another address', () => {
  const unsent = 'data:image/png;base64,AAAA'
  render(photoRow(['/api/files/abc', unsent]), document.body)
  document.querySelector('button')!.click()
  const stored = 'http://127.0.0.1:1/api/files/abc'
  // Three images for two photos: the last, after the click, is the first photo again.
  expect([...document.images].map(({ src }) => src)).toEqual([stored, unsent, stored])
})
