/** The demonstration company's warehouse orders, inspections and quotations, oldest first. */
import { DEMO_PEOPLE, DEMO_SUPPLIERS } from '../../api/demo'
import type { Purchase } from '../../api/purchasing/orders/orders'
import type { Inspection } from '../../api/purchasing/orders/arrivals'
import type { PriceBookEntry, Quotation } from '../../api/purchasing/quotations/quotations'
import { withTax } from '../../api/purchasing/quotations/rules'
import { dayText } from '../../api/times'
import { RAW_STORE } from '../../api/warehouse/rules'

const PAPER = { sku: 'P-001', mat: '铜版纸 250g', unit: '卷' }
const CARD = { sku: 'P-002', mat: '金卡纸 200g', unit: '版' }
const INK = { sku: 'P-009', mat: '红色专用油墨', unit: '桶' }
const BOARD = { sku: 'P-015', mat: '瓦楞纸板 B级', unit: '扎' }

/**
 * `at` counts from zero and the ids from one: 2 gives S-003 and the third supplier. The two zeros
 * are fixed, so the ids keep their three digits up to index 8.
 */
const vendorAt = (at: number) => ({ vid: `S-00${at + 1}`, vendor: DEMO_SUPPLIERS[at]! })
type Which = ReturnType<typeof vendorAt>

export function demoPurchases(): Purchase[] {
  // Supplier's index, goods, quantity, price, quantity received, state, and days from today. State
  // and received quantity have to agree: 300 of 500 is a part, 80 of 80 is all.
  const all = [
    [2, INK, 80, 520, 80, '已入库', -12],
    [1, CARD, 500, 86, 300, '部分到货', -6],
    [0, PAPER, 100, 420, 0, '已下单', -2],
  ] as const
  // An order's number follows from its place: the second row is PO-3300. Inserting a row above it
  // would part it from the inspection that names PO-3300.
  return all.map(([supplier, goods, qty, price, got, st, days], at) => ({
    iid: at + 1,
    oid: 3299 + at,
    no: `PO-${3299 + at}`,
    ...vendorAt(supplier),
    ...goods,
    qty,
    price,
    at: dayText(days),
    due: dayText(days + 8),
    st,
    wh: RAW_STORE,
    got,
    byId: DEMO_PEOPLE[1]!.id,
  }))
}

export function demoInspections(): Inspection[] {
  // `good` stays within `total`: of 300 cards, 291 passed and 9 didn't. Orders below 3299 aren't
  // among the demo purchases.
  const all = [
    [1120, 3292, 0, PAPER, 200, 198, -18],
    [1122, 3300, 1, CARD, 300, 291, -4],
    [1124, 3295, 3, BOARD, 50, 44, -3],
    [1125, 3297, 2, INK, 120, 118, -1],
  ] as const
  return all.map(([no, po, supplier, { sku, mat }, total, good, days]) => {
    return {
      no: `QC-${no}`,
      po: `PO-${po}`,
      ...vendorAt(supplier),
      sku,
      mat,
      total,
      good,
      at: dayText(days),
    }
  })
}

export function demoPriceBook(): PriceBookEntry[] {
  // Isn't one of the demo suppliers, so it has a name but no id.
  const stranger = { vid: '', vendor: '鲁东纸品商行' }
  const [first, second, ink, packaging, foil] = [0, 1, 2, 3, 4].map(vendorAt) as Which[]
  // prettier-ignore
  const all = [
    [PAPER, [[first, 420, 3, 'A'], [second, 435, 5, 'A'], [stranger, 408, 7, 'B']]],
    [CARD, [[second, 86, 5, 'A'], [first, 92, 3, 'A']]],
    [INK, [[ink, 520, 2, 'A'], [foil, 545, 4, 'B']]],
    [BOARD, [[packaging, 96, 4, 'B'], [first, 104, 3, 'A']]],
  ] as const
  return all.map(([goods, quotes]) => ({
    ...goods,
    quotes: quotes.map(([supplier, p, lead, q]) => ({ ...supplier!, p, lead, q })),
  }))
}

export function demoQuotations(): Quotation[] {
  // Supplier's index, goods, price without tax, day of the quotation and last valid day. The first
  // one ran out five days ago, the others are still valid.
  const all = [
    [4, { sku: 'P-012', mat: '烫金箔 金色', unit: '卷' }, 260, -35, -5],
    [3, BOARD, 96, -25, 5],
    [2, INK, 520, -8, 40],
    [1, PAPER, 435, -5, 45],
    [0, PAPER, 420, -3, 60],
  ] as const
  return all.map(([supplier, goods, price, quoted, valid], at) => ({
    id: `Q-${3301 + at}`,
    ...vendorAt(supplier),
    ...goods,
    price,
    taxRate: 13,
    taxIn: withTax(price, 13),
    valid: dayText(valid),
    quoteDate: dayText(quoted),
  }))
}
