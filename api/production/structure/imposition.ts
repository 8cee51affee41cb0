/** How many pieces fit on a sheet, and the paper that an order takes. Sizes are millimetres. */
import { exact, round, sum } from '../../money'
import type { GangOrder, GangResult } from './plate-plans'

export const floor = (value: number) => Math.floor(exact(value))
export const ceil = (value: number) => Math.ceil(exact(value))

/** The pieces on one sheet, laid straight and laid turned. A tie counts as straight. */
export function layout(sheetLength: number, sheetWidth: number, length: number, width: number) {
  const straight = floor(sheetLength / length) * floor(sheetWidth / width)
  const turned = floor(sheetLength / width) * floor(sheetWidth / length)
  return { straight, turned, best: Math.max(straight, turned), isTurned: turned > straight }
}

/** An order that has no size, or doesn't fit, counts as one copy on each sheet. */
function copiesPerSheet(...sizes: Parameters<typeof layout>) {
  return sizes.includes(0) ? 1 : Math.max(1, layout(...sizes).best)
}

/** The sheets for several orders, with `add` percent for spoilage. */
export function gangUp(
  sheet: { w: number; h: number; add: number },
  orders: readonly GangOrder[],
): GangResult {
  const factor = 1 + sheet.add / 100
  const items = orders.map(({ name, w, h, qty }) => {
    const nup = copiesPerSheet(sheet.w, sheet.h, w, h)
    return { name, w, h, qty, nup, sheets: ceil((qty / nup) * factor), single: ceil(qty * factor) }
  })
  const total = sum(items, ({ sheets }) => sheets)
  const single = sum(items, (item) => item.single)
  const save = single > 0 ? round(((single - total) / single) * 100, 0) : 0
  return { sheet_w: sheet.w, sheet_h: sheet.h, add: sheet.add, items, total, single, save }
}
