/** 10,000 customers, 2,000 contracts and 2,000 opportunities. */
import { dayText } from '../../../api/times'
import type { Acting } from '../../../server/base/lists'
import { addCustomer } from '../../../server/sales/customers/parties'
import { addRow, CONTRACTS, OPPORTUNITIES } from '../../../server/sales/customers/records'

export async function fillCustomers(change: Acting) {
  for (let i = 0; i < 10_000; i++) {
    const { id, rid, n } = await addCustomer(change, {
      n: `远帆贸易 ${i} 号店`,
      type: ['批发商', '商超', '经销商'][i % 3],
      contact: `联系人${i}`,
      ph: String(13_900_000_000 + i),
      addr: `杭州市余杭区文一西路 ${i} 号`,
      credit: 20_000,
      owner: '岚峪',
      ownerId: 1,
    })
    if (i % 5) continue
    const [from, to] = [dayText(-300), dayText((i % 400) - 30)]
    const contract = { party: id, no: `XS-${i}`, name: '年度供货合同', amount: 90_000, from, to, sign: from }
    await addRow(change, CONTRACTS, { ...contract, st: '履行中' })
    const opp = {
      title: `画册 ${i}`,
      customer_id: rid,
      customer_name: n,
      amount: 8000,
      expect_date: to,
      remark: '',
    }
    await addRow(change, OPPORTUNITIES, {
      ...opp,
      stage: 'need',
      win_rate: 30,
      owner: '岚峪',
      owner_id: 1,
      won_on: '',
    })
  }
}
