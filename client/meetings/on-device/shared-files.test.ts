/*
 * Checks how picked files become shared ones and how they are drawn. Real `File` objects go
 * through `readShared`, and `shown` renders the first result into a detached element, where the
 * tests count cells or read text. The order of the list is tested too, since it depends on which
 * files must be read.
 */
import { render } from 'lit-html'
import { expect, test } from 'vitest'
import { readShared, shareBody } from './shared-files'

const LIMITS = { characters: 5000, megabytes: 2, unreadable: 'drop' } as const

async function shown(name: string, text: string) {
  const place = document.createElement('div')
  render(shareBody({ files: await readShared([new File([text], name)], LIMITS), idx: 0 }), place)
  return place
}

test('files that need no reading come first; texts are cut, and large ones not read', async () => {
  const files = await readShared(
    [
      new File(['字'.repeat(6000)], 'a.TXT'),
      new File(['<script>'], 'b.pdf', { type: 'text/html' }),
      new File([new Uint8Array(3 << 20)], 'c.log'),
      new File([''], 'd.pptx'),
    ],
    LIMITS,
  )
  // The three that need no reading keep their picked order; the text comes last, cut from 6000
  // characters to 5000.
  expect(files.map(({ ext, type, note, text }) => [ext, type, note ?? text?.length])).toEqual([
    ['PDF', 'pdf', undefined],
    ['LOG', 'file', '文件过大（>2MB）'],
    ['PPTX', 'file', undefined],
    ['TXT', 'text', 5000],
  ])
  // A page that calls itself a PDF must not run in the frame.
  expect((await fetch(files[0]!.url!)).headers.get('content-type')).toBe('application/pdf')
})

test('a table shows 40 lines of 8 columns, and fills short lines up', async () => {
  // The blank line is dropped and 40 of the remaining 100 are kept: one head and 39 rows of 8
  // cells, 312 in all.
  const place = await shown(
    'a.csv',
    ['头', ' ', ...Array<string>(99).fill('1,2,3,4,5,6,7,8,9,10')].join('\r\n'),
  )
  expect(['th', 'tbody tr', 'td'].map((cell) => place.querySelectorAll(cell).length)).toEqual([8, 39, 312])
})

test('Markdown gets headings, bullets, bold text and code, and its markup stays text', async () => {
  const place = await shown('a.md', '## 计划\n- **急 `A1`** <img src=x>\n#没有空格')
  const texts = ['[aria-level="2"]', '.bullet', 'b code', 'p:last-child', 'img'].map((selector) =>
    place.querySelector(selector)?.textContent.trim(),
  )
  expect(texts).toEqual(['计划', '• 急 A1 <img src=x>', 'A1', '#没有空格', undefined])
})
