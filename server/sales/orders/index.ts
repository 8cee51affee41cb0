import { joined } from '../../../api/joined'
import type { SalesOrdersApi } from '../../../api/sales/orders'
import type { Subsystem } from '../../base/subsystem'
import { accounts } from './accounts'
import { receivableTables } from './bill-rows'
import { chainDelivery } from './deliver-order'
import { chainMaking } from './chain-making'
import { chainOrders } from './chain-orders'
import { chainWork, tellMaterialIsIn, finishUndo } from './chain-work'
import { demoReceivables } from './demo'
import { demoChain, demoDecidedQuotes, demoWaitingQuote } from './demo-work'
import { purchasesOfOrder, invoicesOfOrder } from './hanging'
import { materialOfChainWork } from './unused-material'
import { invoices, waitingInvoices } from './invoices'
import { missGoods } from './lost-goods'
import { mrp, planTables, endShortage } from './mrp'
import { shipmentUndo, deliveryUndo } from './not-sent'
import { ordersOfToday, ordersToDispatch, overviews } from './overviews'
import { payments } from './payments'
import { quotes, quoteDocuments } from './quotes'
import { receivables } from './receivables'
import { replacing } from './replacing'
import { soldGoods, returnUndo } from './returns'
import { shipments, unbilledCheck, wantedByCustomers } from './shipments'
import { ordersToShip, overdueBills, unplannedOrders } from './waiting'
import { takeOverBills } from './bills'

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
  hears: {
    customerAdded: [takeOverBills],
    documents: [quoteDocuments],
    recordEnds: [materialOfChainWork, purchasesOfOrder, invoicesOfOrder],
    goodsIn: [endShortage, tellMaterialIsIn],
    goodsLeft: [missGoods],
    handedOut: [soldGoods],
    ordered: [endShortage],
    undo: [returnUndo, shipmentUndo, deliveryUndo, finishUndo],
    wanted: [wantedByCustomers],
  },
}
