/*
 * Checks the text that `csvText` makes of a table, which cells it marks with an apostrophe so that
 * they stay text, and which addresses `safeUrl` passes on unchanged.
 */
import { expect, test } from 'vitest'
import { csvText } from './files'
import { safeUrl } from './links'

test.each([
  [{}, '"名称","备注"\r\n"a ""b"", c",""'],
  [{ lineEnd: '\n' } as const, '"名称","备注"\n"a ""b"", c",""'],
  [{ quotes: 'needed' } as const, '名称,备注\r\n"a ""b"", c",'],
])('a table as CSV: %o', (form, text) => {
  expect(
    csvText(
      [
        ['名称', '备注'],
        ['a "b", c', undefined],
      ],
      form,
    ),
  ).toBe(text)
})

// A leading sign alone doesn't earn the apostrophe: negative figures, percentages, phone numbers
// and dashes come through as they are.
test.each([
  ['=HYPERLINK("http://x")', `'=HYPERLINK("http://x")`],
  ['+SUM(A1)', `'+SUM(A1)`],
  ['-2+cmd|x', `'-2+cmd|x`],
  ['@x', `'@x`],
  [-12.5, '-12.5'],
  ['-3%', '-3%'],
  ['+86 138 0000 0000', '+86 138 0000 0000'],
  ['-', '-'],
  ['—', '—'],
])('a spreadsheet program takes %s for no formula', (cell, text) => {
  // Undoes the CSV quoting, doubled quotes before the outer pair, so the table above can list bare
  // cells.
  expect(
    csvText([[cell]], { quotes: 'needed' })
      .replaceAll('""', '"')
      .replace(/^"|"$/g, ''),
  ).toBe(text)
})

test.each([
  ['https://example.com/a?b=1', true],
  ['/api/files/7', true],
  ['blob:http://localhost/1', true],
  ['data:image/png;base64,AA==', true],
  ['tel:13800000000', true],
  [' javascript:alert(1)', false],
  ['JaVa\nScript:alert(1)', false],
  ['data:text/html,<script>', false],
  ['file:///etc/passwd', false],
  ['', false],
])('the address %j is safe: %s', (address, safe) => {
  // A refused address comes back as the empty string.
  expect(safeUrl(address)).toBe(safe ? address : '')
})
