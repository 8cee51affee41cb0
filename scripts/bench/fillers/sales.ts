/** 50,000 receivables of 500 customers, and 500 open orders whose products need 5,000 materials. */
import { dayText } from '../../../api/times'
import type { Acting } from '../../../server/base/lists'
import { addCustomer } from '../../../server/sales/customers/parties'
import { storeOrder } from '../../../server/sales/orders/chain-orders'
import { PRODUCT_BILLS } from '../../../server/sales/orders/product-bills'
import { MATERIALS } from '../../../server/warehouse/materials'
import { bookStock } from '../../../server/warehouse/stock'

export async function fillSales(change: Acting) {
  for (let i = 0; i < 5000; i++) {
    const [sku, fresh] = [`M-${i}`, { name: `铜版纸 ${i}`, cat: '纸张', unit: '卷', min: 40 }]
    const texts = { spec: '—', vendor: '', std: '—', use: '—', loc: 'A-01' }
    await MATERIALS.put(change, { ...fresh, ...texts, sku, price: 14.6, shelf: 24 })
    await bookStock(change, [{ sku, wh: 'WH-01', qty: i % 700, fresh }])
    const line = { product_code: `G${i % 500}`, product_name: '', sku, mat_name: '', qty: 0.5, loss_pct: 4 }
    await PRODUCT_BILLS.put(change, { ...line, id: i + 1 })
  }
  for (let i = 0; i < 500; i++) {
    const { id: party, n } = await addCustomer(change, { n: `客户 ${i}`, credit: 1e6 })
    const line = { product_code: `G${i}`, product_name: `画册 ${i}`, unit: '本', qty: 800, price: 6.25 }
    await storeOrder(change, {
      id: i + 1,
      order_no: `SO-${i}`,
      party,
      customer_name: n,
      od: dayText(),
      dd: '',
      amount: 5000,
      status: 0,
      items: [{ ...line, amount: 5000, produced_qty: 0, delivered_qty: 0 }],
    })
    for (let bill = 0; bill < 100; bill++) {
      const age = (i + 7 * bill) % 730
      await change.sql`insert into receivables
        (company, id, party, customer, amount, received, receipted, order_no, invoice_no, bill_date, due_date)
        values (${change.session.company}, ${100 * i + bill + 1}, ${party}, ${n}, 500000, ${(bill % 4) * 100_000}, 0, '', '',
          ${dayText(-age)}, ${dayText(30 - age)})`
    }
  }
}
