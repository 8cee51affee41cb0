/**
 * The one place where the chain and the material planning get a product's bill of materials. The bills belong to the
 * cost sheets, whose screens aren't built yet: until then their list and the request that saves a line stand here.
 */
import { BillLine, type MrpApi } from '../../../api/sales/orders/mrp'
import type { Endpoints } from '../../base/endpoints'
import { groupBy } from '../../base/groups'
import { type InCompany, list } from '../../base/lists'
import { audit } from '../../messaging/notices'
import { declared } from '../../shell/plain-lists'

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
export async function billsOf(at: InCompany): Promise<Map<string, BillLine[]>> {
  return groupBy(await PRODUCT_BILLS.all(at), ({ product_code }) => product_code)
}

export const productBills: Endpoints<Pick<MrpApi, 'POST /cost/bom/save'>> = {
  'POST /cost/bom/save': {
    right: { module: 'fin', edit: true },
    body: BillLine,
    async run(change) {
      const line = declared(BillLine, change.body)
      const held = (await PRODUCT_BILLS.all(change, { of: line.product_code })).find(
        ({ sku }) => sku === line.sku,
      )
      const id = held?.id ?? (await PRODUCT_BILLS.newKey(change, Number))
      await PRODUCT_BILLS.put(change, { ...line, id })
      await audit(change, '保存 BOM', `${line.product_code} ${line.sku} ${line.qty}`)
      return { id }
    },
  },
}
