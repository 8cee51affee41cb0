/** Suppliers, the warehouse's purchase orders, the hub from an order to its payment, and market news. */
import { joined } from '../../api/joined'
import type { PurchasingApi } from '../../api/purchasing'
import type { Subsystem } from '../base/subsystem'
import { awaited } from './goods-to-come'
import { deliveries, receiptUndo } from './hub/deliveries'
import { hubOrders } from './hub/orders'
import { overviews } from './hub/overviews'
import { payments } from './hub/payments'
import { prepayments } from './hub/prepayments'
import { hubPrices } from './hub/prices'
import { fillTheDemo, hubTables, reckonOrder } from './hub/records'
import { unaskedPayments, waitingPayments, withdrawal } from './hub/waiting-payments'
import { sentBackUndo, hubReturns } from './hub/returned-goods'
import { arrivals, waitingReturns, arrivalUndo } from './orders/arrivals'
import { orders, waitingPurchases } from './orders/orders'
import { returnedUndo, purchaseReturns } from './orders/returned-goods'
import { paidPrices } from './paid-prices'
import { quotations } from './quotations'
import { latePurchases } from './late-purchases'
import { lowStock, replenishing } from './replenishing'
import {
  buyersActNext,
  requested,
  requestedPurchases,
  replenishDocuments,
  purchaseDocuments,
} from './requested'
import { market } from './market'
import { vendors } from './vendors'
import { reweigh } from './weighed'

/**
 * Gathers what the purchasing parts offer under the names a subsystem is read by. Request handlers
 * are joined into one table typed as PurchasingApi, so a part left out of `joined` leaves its
 * requests without a handler here. Tables and demo data both go under the key `purchaseHub`. Each
 * entry of `waiting` brings its own type, right and `find`, as latePurchases does. The lists under
 * `hears` hold what other subsystems set off: arrivalUndo, for one, takes back the stock papers
 * that an arrival booked with the mark `arrival` and its number, so it has to stand under `undo`.
 */
export const purchasing: Subsystem<PurchasingApi> = {
  endpoints: joined(
    vendors,
    awaited,
    orders,
    arrivals,
    quotations,
    paidPrices,
    replenishing,
    requested,
    hubOrders,
    hubPrices,
    deliveries,
    payments,
    withdrawal,
    prepayments,
    overviews,
    market,
  ),
  tables: { purchaseHub: hubTables },
  demo: { purchaseHub: fillTheDemo },
  waiting: [
    lowStock,
    requestedPurchases,
    latePurchases,
    waitingPurchases,
    waitingReturns,
    unaskedPayments,
    waitingPayments,
  ],
  hears: {
    actsNext: [buyersActNext],
    documents: [replenishDocuments, purchaseDocuments],
    priceTold: [reckonOrder],
    undo: [returnedUndo, arrivalUndo, sentBackUndo, receiptUndo],
    wanted: [purchaseReturns, hubReturns],
    weighed: [reweigh],
  },
}
