/** Pasted lines of bills of materials, and the order in which their products are shown. */
import { cellsOf, linesOf } from '../../csv'
import { shareIn, typedNumber } from '../../numbers'
import type { BillLine } from '../../sales/orders/mrp'

/** Tabs part the fields, or commas, or "|" where there is neither. A line of fewer than four has no `bill`; the back end judges the others. */
export function billLinesOf(text: string): { typed: string; bill?: BillLine }[] {
  return linesOf(text).map((typed) => {
    const [product_code = '', product_name = '', sku = '', qty, loss = ''] = cellsOf(
      /[\t,，]/.test(typed) ? typed : typed.replaceAll('|', '\t'),
    )
    if (qty === undefined) return { typed }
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
  const products = new Map<string, Line[]>()
  for (const line of lines)
    products.set(line.product_code, [...(products.get(line.product_code) ?? []), line])
  const place = (code: string) => (/^(0|[1-9]\d*)$/.test(code) ? Number(code) : Number.MAX_VALUE)
  return [...products].toSorted(([a], [b]) => place(a) - place(b))
}
