/** Reads a product sheet from pasted text: finds its separator, and its columns by their headers or their places. */
import type { SheetRow } from '../../../../api/commerce/shop/catalogue'
import { belowTitles, cellsOf, linesOf, marksIn } from '../../../../api/csv'

type Column = keyof SheetRow | ''

const HEADERS: Record<keyof SheetRow, string> = {
  name: '商品名 商品名称 名称 标题 宝贝名称 宝贝标题 title name product',
  price: '价格 售价 单价 现价 销售价 price',
  orig_price: '原价 划线价 市场价 orig original',
  stock: '库存 数量 stock qty',
  cat: '分类 类目 类别 分组 cat category',
  img: '图片 主图 图片链接 图片地址 img image pic',
  descr: '描述 详情 简介 备注 descr desc',
}
const SYNONYMS = Object.entries(HEADERS).flatMap(([column, words]) =>
  words.split(' ').map((word) => ({ word, column: column as Column })),
)

export interface Sheet {
  rows: SheetRow[]
  hasHeader: boolean
  /** How many of the header's cells mean nothing to us. */
  unknown: number
  /** The lines without a name, and those with more cells than the first one: a comma may have cut a price to pieces. */
  unread: string[]
}

/** Nothing when the text has fewer than two lines. */
export function readSheet(text: string): Sheet | undefined {
  const lines = belowTitles(linesOf(text), (cells) => columnsOf(cells).filter(Boolean).length > 1)
  if (lines.length < 2) return undefined
  const marks = marksIn(lines[0]!)
  const cut = (line: string) => (marks ? cellsOf(line, marks) : line.trim().split(/\s+/))
  const first = cut(lines[0]!)
  /** The next line may have other marks. */
  const split = (line: string) => {
    const [cells, others] = [cut(line), cellsOf(line)]
    return cells.length < first.length && others.length > cells.length ? others : cells
  }
  const header = columnsOf(first)
  const hasHeader = header.some(Boolean)
  const columns = hasHeader ? header : guessed(first)
  const rows: SheetRow[] = []
  const unread: string[] = []
  for (const line of hasHeader ? lines.slice(1) : lines) {
    const cells = split(line)
    const row: SheetRow = Object.fromEntries(
      columns.flatMap((column, at) => (column ? [[column, cells[at]]] : [])),
    )
    if (row.name && !cells.slice(first.length).some(Boolean)) rows.push(row)
    else unread.push(line)
  }
  return { rows, hasHeader, unknown: header.filter((column) => !column).length, unread }
}

/**
 * What each cell of a header means. Of several columns for one field, such as 商品名称 and 规格名称, the one that is
 * called exactly like it wins, else the first; the others count as unknown.
 */
export function columnsOf(header: readonly string[]): Column[] {
  const read = header.map(columnOf)
  const choices = new Map<Column, number>()
  read.forEach(({ column, isExact }, at) => {
    const chosen = choices.get(column)
    if (chosen === undefined || (isExact && !read[chosen]!.isExact)) choices.set(column, at)
  })
  return read.map(({ column }, at) => (choices.get(column) === at ? column : ''))
}

/** The synonym that begins earliest decides, so that 分类名称 is the category and 原价格 the list price. */
function columnOf(cell: string): { column: Column; isExact: boolean } {
  const text = cell.toLowerCase().replace(/\s/g, '')
  // What the shop pays is no price of its own.
  if (/进货|进价|成本|采购|供货/.test(text)) return { column: '', isExact: false }
  const found = SYNONYMS.filter(({ word }) => text.includes(word))
  const exact = found.find(({ word }) => word === text)
  const [earliest] = found.sort((a, b) => text.indexOf(a.word) - text.indexOf(b.word))
  return { column: (exact ?? earliest)?.column ?? '', isExact: !!exact }
}

function guessed([, price, stock = '', cat = '', img = '']: string[]): Column[] {
  const hasNumber = (cell: string) => /^(\d+(\.\d*)?|\.\d+)$/.test(cell.replace(/[^\d.]/g, ''))
  return [
    'name',
    price === undefined ? '' : 'price',
    hasNumber(stock) ? 'stock' : '',
    cat && !hasNumber(cat) ? 'cat' : '',
    /^(http|\/)/.test(img) ? 'img' : '',
  ]
}
