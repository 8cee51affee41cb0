/** The purchase hub with 10,000 orders from 50 suppliers, of which most were shipped, received and paid. */
import { fillPurchases } from './fillers/purchasing'
import { bench, row } from './harness'

const AIM = 'at most 300 ms'

await bench(fillPurchases, async ({ visit, tap, ask }) => {
  await visit('go=wms')
  await tap('采购订单', 'table')
  row('Purchase hub with 10,000 orders, first opening', await tap('采购付款', '.row'), AIM)
  row('One order', await tap('PO-', '.steps'), AIM)
  row('The hub again', await tap('返回采购付款', '.pur-tabs'), AIM)
  row('All suppliers’ statement', await tap('供应商对账', '.shares'), AIM)
  row('One supplier’s, with 200 orders', await tap('供应商 0', '.row'), AIM)
  row('The hub’s totals alone', (await ask('GET /pur/hub')).time)
})
