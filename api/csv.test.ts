import { expect, test } from 'vitest'
import { cellsOf, csvText } from './csv'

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

test.each([
  ['=HYPERLINK("http://x")', `'=HYPERLINK("http://x")`],
  ['+SUM(A1)', `'+SUM(A1)`],
  ['-2+cmd|x', `'-2+cmd|x`],
  ['@x', `'@x`],
  ['@提醒', '@提醒'],
  [-12.5, '-12.5'],
  ['-3%', '-3%'],
  ['+86 138 0000 0000', '+86 138 0000 0000'],
  ['-', '-'],
  ['—', '—'],
])('a spreadsheet program takes %s for no formula', (cell, text) => {
  expect(
    csvText([[cell]], { quotes: 'needed' })
      .replaceAll('""', '"')
      .replace(/^"|"$/g, ''),
  ).toBe(text)
})

test.each([
  ['a, b ，,', ['a', 'b', '', '']],
  ['P1\t1,234\t钢管 6"\t', ['P1', '1,234', '钢管 6"', '']],
  ['"8,500", "a ""b""",6" 管,c', ['8,500', 'a "b"', '6" 管', 'c']],
  ['"open,c', ['"open', 'c']],
])('the cells of the pasted line %j', (line, cells) => expect(cellsOf(line)).toEqual(cells))
