import { joined } from '../../../api/joined'
import type { SalesOrdersApi } from '../../../api/sales/orders'
import type { Subsystem } from '../../base/subsystem'
import { accounts } from './accounts'
import { receivableTables } from './bill-rows'
import { chainDelivery } from './deliver-order'
import { chainMaking } from './chain-making'
import { chainOrders } from './chain-orders'
import { chainWork } from './chain-work'
import { demoReceivables } from './demo'
import { demoChain, demoDecidedQuotes, demoWaitingQuote } from './demo-work'
import './hanging'
import './unused'
import { invoices, waitingInvoices } from './invoices'
import './lost-goods'
import { mrp, planTables } from './mrp'
import './not-sent'
import { ordersOfToday, ordersToDispatch, overviews } from './overviews'
import { payments } from './payments'
import { quotes } from './quotes'
import { receivables } from './receivables'
import { replacing } from './replacing'
import './returns'
import { shipments, unbilledCheck } from './shipments'
import { ordersToShip, overdueBills, unplannedOrders } from './waiting'

export const salesOrders: Subsystem<SalesOrdersApi> = {
  endpoints: joined(
    overviews,
    quotes,
    accounts,
    shipments,
    payments,
    invoices,
    chainOrders,
    chainMaking,
    chainDelivery,
    replacing,
    chainWork,
    receivables,
    mrp,
  ),
  tables: { receivables: receivableTables, materialPlans: planTables },
  demo: {
    receivables: demoReceivables,
    chainOrders: demoChain,
    waitingQuote: demoWaitingQuote,
    decidedQuotes: demoDecidedQuotes,
  },
  waiting: [unplannedOrders, ordersToShip, waitingInvoices, overdueBills],
  figures: [ordersOfToday, ordersToDispatch],
  checks: [unbilledCheck],
}
