/** The parts that a company makes itself for its products, such as boards, and has to make now. */
import type { ChainOrder } from '../../../../api/sales/orders/chain'
import { materialFor } from '../../../../api/sales/orders/rules'
import { SO } from '../../../../api/sales/orders/states'
import { buyable } from '../../../../api/warehouse/units'
import type { InCompany } from '../../../base/lists'
import { openDemand } from './demand'
import { reckon } from './mrp'
import { add, billsOf, needsOf, productsIn, type Quantities, withPartsOf } from './product-bills'

interface OwnPart {
  sku: string
  name: string
  unit: string
  qty: number
}

/**
 * Finds what an order in production lacks of such parts, to any depth: neither lies it there, nor is it being made. Where several orders
 * lack it, each gets what it needs itself.
 */
export async function missingParts(reading: InCompany) {
  const bills = await billsOf(reading)
  const isUsed = [...bills.values()].some((bill) => bill.some(({ sku }) => bills.has(sku)))
  if (!isUsed) return () => []
  const demand = await openDemand(reading, ({ status, own }) => own || status === SO.making)
  const { rows } = await reckon(reading, demand, { safe: false, transit: true })
  const short = new Map(rows.flatMap((row) => (bills.has(row.sku) && row.net_qty ? [[row.sku, row]] : [])))
  const [needsFor, products] = [await needsOf(reading), await productsIn(reading)]
  return ({ items }: Pick<ChainOrder, 'items'>) => {
    const needed: Quantities = new Map()
    for (const line of items)
      for (const need of needsFor(line, line.qty) ?? []) add(needed, need.sku, need.qty)
    const missing: OwnPart[] = []
    for (const sku of withPartsOf(bills, needed.keys())) {
      const row = short.get(sku)
      const qty = row ? buyable(Math.min(row.net_qty, needed.get(sku) ?? 0), row.unit) : 0
      if (!qty) continue
      missing.push({ sku, name: row!.mat_name, unit: row!.unit || '件', qty })
      const made = products(sku, qty).qty
      for (const part of made ? bills.get(sku)! : []) add(needed, part.sku, materialFor(part, made!))
    }
    return missing
  }
}
