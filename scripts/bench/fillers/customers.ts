/** 10,000 customers, and for each year 2,000 contracts and as many opportunities. */
import type { Customer } from '../../../api/sales/customers/parties'
import { dayText, instantOf } from '../../../api/times'
import type { Acting } from '../../../server/base/lists'
import { addCustomer } from '../../../server/sales/customers/parties'
import { addRow, CONTRACTS, OPPORTUNITIES } from '../../../server/sales/customers/records'
import { overYears } from './years'

/**
 * Adds all customers first, because contracts and opportunities need the id and rid that
 * addCustomer hands back. Then each step through the years gives one customer a contract and an
 * opportunity, which share their end date.
 */
export async function fillCustomers(change: Acting, years = 1) {
  const customers: Customer[] = []
  for (let i = 0; i < 10_000; i++) {
    const customer = await addCustomer(change, {
      name: `远帆贸易 ${i} 号店`,
      type: ['批发商', '商超', '经销商'][i % 3],
      contact: `联系人${i}`,
      phone: String(13_900_000_000 + i),
      addr: `杭州市余杭区文一西路 ${i} 号`,
      credit: 20_000,
      owner: '岚峪',
      ownerId: 1,
    })
    // Every fifth makes 2,000, one for each contract of a year: contract 7 goes to customer 35,
    // and customer 9876 gets none.
    if (i % 5 === 0) customers.push(customer)
  }
  for (const { i, day, isOld } of overYears(years, 2000)) {
    const { id, rid, name } = customers[i % 2000]!
    // An old contract covers the 300 days up to its day. The others began 300 days ago and end
    // from 30 days ago, where i % 400 is 0, to 369 days ahead, where it is 399.
    const [from, to] = isOld ? [dayText(-300, instantOf(day)), day] : [dayText(-300), dayText((i % 400) - 30)]
    const contract = { party: id, no: `XS-${i}`, name: '年度供货合同', amount: 90_000, from, to, sign: from }
    await addRow(change, CONTRACTS, { ...contract, st: isOld ? '已到期' : '履行中' })
    const opp = {
      title: `画册 ${i}`,
      customer_id: rid,
      customer_name: name,
      amount: 8000,
      expect_date: to,
      remark: '',
    }
    await addRow(change, OPPORTUNITIES, {
      ...opp,
      stage: isOld ? 'win' : 'need',
      win_rate: isOld ? 100 : 30,
      owner: '岚峪',
      owner_id: 1,
      won_on: isOld ? day : '',
    })
  }
}
