/** Pasted lines of bills of materials, and the order in which their products are shown. */
import { belowTitles, cellsOf, linesOf } from '../../csv'
import { groupBy } from '../../groups'
import { shareIn, typedNumber } from '../../money'
import type { BillLine } from '../../sales/orders/mrp'

/**
 * A line of fewer than four fields has no `bill`; the back end judges the others. A copied heading is left out. Where a
 * product's cells are merged in the spreadsheet, only its first line names it, so the lines below take it from there.
 */
export function billLinesOf(text: string): { typed: string; bill?: BillLine }[] {
  let above: string[] = []
  const isHeading = (cells: string[]) => cells[3]?.includes('用量') === true
  return belowTitles(linesOf(text), isHeading).flatMap((line, at) => {
    const cells = cellsOf(line)
    if (!at && isHeading(cells)) return []
    const isMerged = !cells[0] && !cells[1] && cells.length > 3 && above.length > 0
    if (isMerged) cells.splice(0, 2, ...above)
    const [product_code = '', product_name = '', sku = '', qty, loss = ''] = cells
    // What is sent again by itself still names its product.
    const typed = isMerged ? cells.join('\t') : line
    if (qty === undefined) return { typed }
    above = [product_code, product_name]
    return {
      typed,
      bill: {
        product_code,
        product_name,
        sku,
        mat_name: sku,
        qty: shareIn(qty),
        loss_pct: typedNumber(loss.replace(/[%％]\s*$/, '')),
      },
    }
  })
}

/** Codes that are plain whole numbers come first, rising; the others follow in the order of their first lines. */
export function byProduct<Line extends Pick<BillLine, 'product_code'>>(lines: readonly Line[]) {
  const place = (code: string) => (/^(0|[1-9]\d*)$/.test(code) ? Number(code) : Number.MAX_VALUE)
  return [...groupBy(lines, ({ product_code }) => product_code)].toSorted(([a], [b]) => place(a) - place(b))
}

/**
 * The products that have a bill of their own, and are used in others under another code, or have two bills. Goods of one name are taken
 * for one thing, as a name is unique among the materials.
 */
export function twoCodesIn(products: readonly (readonly [code: string, lines: readonly BillLine[]])[]) {
  const codes = groupBy(
    products.flatMap(([code, lines]) => [
      { name: lines[0]!.product_name.trim(), code, made: true },
      ...lines.map(({ mat_name, sku }) => ({ name: mat_name.trim(), code: sku, made: false })),
    ]),
    ({ name }) => name,
  )
  return [...codes].flatMap(([name, own]) => {
    const different = [...new Set(own.map(({ code }) => code))]
    return name && different.length > 1 && own.some(({ made }) => made) ? { name, codes: different } : []
  })
}
