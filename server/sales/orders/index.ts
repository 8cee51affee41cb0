/*
 * Gathers the parts of the sales side, from quotes and orders through work and shipments to
 * receivables, into one `Subsystem` object. Nothing is computed and no state is kept here: each
 * part comes from its own module and is put under the key by which it is to be found. The endpoint
 * groups are joined into one set, while the handlers under `hears` are listed by the event they
 * answer, so one event can reach several modules.
 */
import { joined } from '../../../api/joined'
import type { SalesOrdersApi } from '../../../api/sales/orders'
import type { Subsystem } from '../../base/subsystem'
import { accounts } from './accounts'
import { receivableTables } from './receivables/bill-rows'
import { chainDelivery } from './chain/deliver-order'
import { chainMaking } from './chain/making'
import { chainOrders } from './chain/orders'
import { chainWork, finishUndo } from './chain/work'
import { demoReceivables } from './demo'
import { demoChain, demoDecidedQuotes, demoWaitingQuote } from './chain/demo-work'
import { purchasesOfOrder, invoicesOfOrder } from './hanging'
import { materialOfChainWork } from './chain/unused-material'
import { invoices, waitingInvoices } from './receivables/invoices'
import { findGoods, missGoods } from './chain/lost-goods'
import { mrp, planTables, endShortage } from './materials/mrp'
import { codeOfProduct, takenBy } from './materials/product-bills'
import { shipmentUndo, deliveryUndo } from './not-sent'
import { ordersOfToday, ordersToDispatch, overviews } from './overviews'
import { payments } from './receivables/payments'
import { quotes, quoteDocuments } from './quotes'
import { receivables } from './receivables/receivables'
import { unbilledCheck } from './receivables/unbilled'
import { replacing } from './replacing'
import { sentGoods } from './sent-goods'
import { repairedUndo, soldGoods, returnUndo } from './returns'
import { shipments, wantedByCustomers } from './shipments'
import { ordersToShip, overdueBills, unplannedOrders } from './waiting'
import { takeOverBills } from './receivables/bills'
import { costsOfMadeGoods, onlyPaidPieces } from './upgrades'

/**
 * `endShortage` stands under both `goodsIn` and `ordered`. The keys in `upgrades` are the names of
 * the imported functions, so renaming one renames its key too. Of the `recordEnds` entries,
 * `purchasesOfOrder` and `invoicesOfOrder` work in two steps: `find` lists what hangs on a sales
 * order, and `end` rejects the purchases or removes an invoice request for which nothing was made
 * or delivered. Purchases use up the spare quantity in turn: with 100 spare and two waiting lines
 * of 60, the first is found idle and leaves 40, and the second stays.
 */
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
  upgrades: { costsOfMadeGoods, onlyPaidPieces },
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
    goodsIn: [endShortage],
    goodsLeft: [missGoods],
    goodsBack: [findGoods],
    handedOut: [soldGoods],
    ordered: [endShortage],
    madeOf: [takenBy],
    productNamed: [codeOfProduct],
    undo: [returnUndo, repairedUndo, shipmentUndo, deliveryUndo, finishUndo],
    wanted: [wantedByCustomers],
    sent: [sentGoods],
  },
}
