/** The purchase hub with 10,000 orders from 50 suppliers, of which most were shipped, received and paid. */
import { fillPurchases } from './fillers/purchasing'
import { bench, milliseconds, row } from './harness'

await bench(fillPurchases, async ({ visit, tap, ask }) => {
  await visit('go=wms')
  await tap('采购订单', 'table')
  row(
    'Purchase hub with 10,000 orders, first opening',
    milliseconds(await tap('采购付款', '.row')),
    'at most 300 ms',
  )
  row('One order', milliseconds(await tap('PO-', '.steps')), 'at most 300 ms')
  row('The hub again', milliseconds(await tap('返回采购付款', '.pur-tabs')), 'at most 300 ms')
  row('All suppliers’ statement', milliseconds(await tap('供应商对账', '.shares')), 'at most 300 ms')
  row('One supplier’s, with 200 orders', milliseconds(await tap('供应商 0', '.row')), 'at most 300 ms')
  row('The hub’s totals alone', milliseconds((await ask('GET /pur/hub')).time))
})
