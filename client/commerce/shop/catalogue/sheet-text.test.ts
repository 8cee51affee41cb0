/*
 * Feeds pasted text to the sheet reader and checks what comes out: first the meaning of single
 * headers, then whole sheets with and without a header, then the limits of size.
 */
import { expect, test } from 'vitest'
import { expectSoonRead } from '../../../../test/large-texts'
import { columnsOf, readSheet } from './sheet-text'

// 原价格 holds both 原价 at 0 and 价格 at 1, and the earlier one decides. Cost prices mean nothing to the
// shop and give an empty column.
test.each([
  ['商品名称', 'name'],
  ['库存数量', 'stock'],
  ['原价格', 'orig_price'],
  ['Original Price', 'orig_price'],
  ['分类名称', 'cat'],
  ['价 格', 'price'],
  ['进价', ''],
  ['进货单价', ''],
])('the header %s is the column "%s"', (cell, column) => expect(columnsOf([cell])).toEqual([column]))

// 商品名称 wins over the earlier 规格名称 because it is a synonym word for word. In the second header
// neither is exact, so the first one stays.
test.each([
  ['规格名称,商品名称,成本价格,售价,库存', ',name,,price,stock'],
  ['商品标题,规格名称,售价(元),成本价格', 'name,,price,'],
])('each field has one column: %s', (header, columns) =>
  expect(String(columnsOf(header.split(',')))).toBe(columns),
)

// The third entry is the count of unknown header cells, the fourth the lines left unread.
// `梨,1,200,10` has four cells under three headers, so it is not read. `Cat food` contains `cat`
// and so passes for a header, which leaves no name column and no rows.
test.each([
  ['商品名\t售价\tSKU\r\n\n梨\t5\tx\n\t6', [{ name: '梨', price: '5' }], 1, ['\t6']],
  ['名称;价格,元\n梨;1,200', [{ name: '梨', price: '1,200' }], 0],
  [
    '名称，价格\n镀锌管 2"，8\n弯头 3"，6',
    [
      { name: '镀锌管 2"', price: '8' },
      { name: '弯头 3"', price: '6' },
    ],
    0,
  ],
  [
    '名称,价格,库存\n梨,1,200,10\n"管,2""",5,1',
    [{ name: '管,2"', price: '5', stock: '1' }],
    0,
    ['梨,1,200,10'],
  ],
  [
    '名称，价格，库存\n水管,3,10\n阀，4，5\n梨，脆,甜',
    [
      { name: '水管', price: '3', stock: '10' },
      { name: '阀', price: '4', stock: '5' },
      { name: '梨', price: '脆', stock: '甜' },
    ],
    0,
  ],
  ['Cat food,12,3\n梨,1,2', [], 2, ['梨,1,2']],
  ['2026 年商品价格表\t\t\n商品名\t售价\n梨\t5', [{ name: '梨', price: '5' }], 0],
  [
    '商品名\t描述\t售价\n梨\t"脆\n甜"\t5\n\'=1+1\t\t6',
    [
      { name: '梨', descr: '脆 甜', price: '5' },
      { name: '=1+1', descr: '', price: '6' },
    ],
    0,
  ],
])('a sheet with a header: %j', (text, rows, unknown, unread = []) =>
  expect(readSheet(text)).toEqual({ rows, hasHeader: true, unknown, unread }),
)

// `100件` counts as a number once its other characters are stripped, while `现货` has no digit and
// leaves the stock out.
test.each([
  ['苹果　5 100\n梨', { name: '苹果', price: '5', stock: '100' }],
  ['苹果,5,现货\n梨', { name: '苹果', price: '5' }],
  [
    '苹果,5,100件,水果,/p/a.png\n梨',
    { name: '苹果', price: '5', stock: '100件', cat: '水果', img: '/p/a.png' },
  ],
])('without a header, columns are told by their places: %j', (text, first) =>
  expect(readSheet(text)?.rows).toEqual([first, { name: '梨' }]),
)

test('a single line is no sheet', () => expect(readSheet('苹果 5\n  \n')).toBeUndefined())

test('200 kB of anything are soon read as products', () =>
  expectSoonRead((text) => readSheet(`名称,价格\n${text}\n梨,1,${text}`)))
