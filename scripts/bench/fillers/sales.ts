/** 500 customers with 25,000 receivables a year, and 500 open orders whose products need 5,000 materials. */
import type { Customer } from '../../../api/sales/customers/parties'
import { SO } from '../../../api/sales/orders/states'
import { dayText, instantOf } from '../../../api/times'
import type { Acting } from '../../../server/base/lists'
import { addCustomer } from '../../../server/sales/customers/parties'
import { storeOrder } from '../../../server/sales/orders/chain/store'
import { PRODUCT_BILLS } from '../../../server/sales/orders/materials/product-bills'
import { material } from '../../../server/testing/materials'
import { MATERIALS } from '../../../server/warehouse/masters/materials'
import { stockShelf } from '../../../server/testing/shelf'
import { overYears } from './years'

export async function fillSales(change: Acting, years = 2) {
  for (let i = 0; i < 5000; i++) {
    const [sku, fresh] = [`M-${i}`, { name: `铜版纸 ${i}`, cat: '纸张', unit: '卷', min: 40 }]
    await MATERIALS.put(change, material({ ...fresh, sku, price: 14.6, shelf: 24 }))
    // Stock runs from 0 to 699, so some shelves are empty and others lie below the minimum of 40:
    // M-700 has none, M-739 has 39 and M-740 has 40.
    await stockShelf(change, [{ sku, wh: 'WH-01', qty: i % 700, fresh }])
    // 5,000 materials over 500 products make ten for each: G3 needs M-3, M-503 and so on to
    // M-4503. An order of 800 takes 400 of each before loss.
    const line = { product_code: `G${i % 500}`, product_name: '', sku, mat_name: '', qty: 0.5, loss_pct: 4 }
    await PRODUCT_BILLS.put(change, { ...line, id: i + 1 })
  }
  const customers: Pick<Customer, 'id' | 'name'>[] = []
  // The customers are kept in order of entry, so that orders and receivables can carry the ids
  // that `addCustomer` gave.
  for (let i = 0; i < 500; i++) customers.push(await addCustomer(change, { name: `客户 ${i}`, credit: 1e6 }))
  for (const { i, day, isOld } of overYears(years, 500)) {
    const { id: party, name } = customers[i % 500]!
    // An old order is made and delivered in full, and one of the last year not at all. The amount
    // of 5,000 is 800 pieces at 6.25.
    const done = isOld ? 800 : 0
    const line = {
      product_code: `G${i % 500}`,
      product_name: `画册 ${i % 500}`,
      unit: '本',
      qty: 800,
      price: 6.25,
    }
    await storeOrder(change, {
      id: i + 1,
      order_no: `SO-${i}`,
      party,
      customer_name: name,
      od: isOld ? day : dayText(),
      dd: '',
      amount: 5000,
      status: isOld ? SO.sent : SO.taken,
      items: [{ ...line, amount: 5000, produced_qty: done, delivered_qty: done }],
    })
  }
  for (const { i, day, isOld } of overYears(years, 25_000)) {
    const { id: party, name } = customers[i % 500]!
    // Old receivables are paid in full. The last year's have 0 to 300,000 of 500,000 paid, so all
    // of them are still open. As 500 is a multiple of 4, a customer's share stays the same:
    // customer 3 has paid 300,000 on each of that year's.
    const received = isOld ? 500_000 : (i % 4) * 100_000
    // Payment is due 30 days after the day of the bill, counted from that day and not from today.
    await change.sql`insert into receivables
      (company, id, party, customer, amount, received, unsold, order_no, invoice_no, bill_date, due_date)
      values (${change.session.company}, ${i + 1}, ${party}, ${name}, 500000, ${received}, 0, '', '',
        ${day}, ${dayText(30, instantOf(day))})`
  }
}
