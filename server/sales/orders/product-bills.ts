/** The products' bills of materials, which the chain and the material planning expand. Costing edits them. */
import { groupBy } from '../../../api/groups'
import type { BillLine } from '../../../api/sales/orders/mrp'
import { type InCompany, list } from '../../base/lists'

export const PRODUCT_BILLS = list('productBills', {
  key: 'id',
  read: { module: 'fin' },
  of: ({ product_code }) => product_code,
  demo() {
    const lines = [
      ['P-001', '铜版纸 250g', 0.02, 4],
      ['P-009', '红色专用油墨', 0.002, 2],
      ['P-018', '装订白乳胶', 0.001, 0],
    ] as const
    return lines.map(([sku, mat_name, qty, loss_pct], at) => {
      return { id: at + 1, product_code: 'P001', product_name: '精装画册', sku, mat_name, qty, loss_pct }
    })
  },
})

/** The lines of every product's bill, by the product's code. */
export async function billsOf(reading: InCompany): Promise<Map<string, BillLine[]>> {
  return groupBy(await PRODUCT_BILLS.all(reading), ({ product_code }) => product_code)
}
