/*
 * Checks `csvText` on the way out and `cellsOf` and `linesOf` on the way in. Each table row gives
 * an input and the exact text or cells expected, so a changed expression there shows up as one
 * named case.
 */
import { expect, test } from 'vitest'
import { cellsOf, csvText, linesOf } from './csv'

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

// "-3%" passes unmarked because a sign, digits and a final "%" count as a number; 18 digits get a
// tab instead.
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
  ['110101199003071234', '\t110101199003071234'],
])('a spreadsheet program takes %s for no formula', (cell, text) => {
  // A cell with a quote mark is quoted even under `needed`, so the doubling goes first, then the
  // outer pair.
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
  ['P1 | 纸，红 | 1', ['P1', '纸，红', '1']],
  ['P1；纸，红；1', ['P1', '纸，红', '1']],
])('the cells of the pasted line %j', (line, cells) => expect(cellsOf(line)).toEqual(cells))

// An unclosed quote mark must not swallow the next line.
test.each([
  ['名称,备注\r\n梨,"脆\r\n甜"\n\n李,酸', ['名称,备注', '梨,"脆 甜"', '李,酸']],
  ['王芳\t"生产部\n一车间"\t6000\n李强', ['王芳\t"生产部 一车间"\t6000', '李强']],
  ['管 6",4\n"管 8,5\n管,"9"', ['管 6",4', '"管 8,5', '管,"9"']],
])('the lines of the pasted table %j', (text, lines) => expect(linesOf(text)).toEqual(lines))
