/** The books: vouchers, statements, opening balances, fixed assets and received invoices. */
import type { LedgerApi } from '../../../api/finance/ledger'
import { joined } from '../../../api/joined'
import type { Subsystem } from '../../base/subsystem'
import { collectAgain } from '../../sales/orders/receivables/receipts'
import { alike } from './alike'
import { assetChecks } from './assets/check'
import { assets, moveAssets, assetsOfDevice } from './assets/assets'
import { depreciationTables, forgetDepreciation } from './assets/depreciation'
import { bookChecks } from './book-checks'
import { demoBooks } from './demo'
import { idleCostChecks } from './idle-costs'
import { invoiceBooking } from './invoices/booking'
import { invoiceChecks, invoices, invoiceTables } from './invoices/invoices'
import { journal } from './journal'
import { openings, openingTables } from './openings'
import { receivableCheck } from './receivable-check'
import { entryTables, reports } from './reports'
import { unbook } from './typed-bills'
import { shopBooks, shopsCheck, reopenTakings } from './shop-books'
import { stockChecks, stockValue } from './stock-value'
import { voucherTables } from './vouchers'
import { uncorrect } from './invoices/purchase-invoices'

/**
 * Binds the modules of the ledger together; a new group of endpoints, tables, checks or listeners
 * becomes part of it once it is entered here. The `checks` report findings by name, as
 * `idleCostChecks` does for 制造费用 and 生产成本, and `healthOver` merges them in this order, so two
 * checks must not share a name. The listeners under `voucherGone` come from typed bills, receipts,
 * shop takings, purchase invoices and depreciation. A module that begins to remember vouchers
 * needs its own place there to learn that one is gone.
 */
export const ledger: Subsystem<LedgerApi> = {
  endpoints: joined(
    journal,
    reports,
    openings,
    stockValue,
    shopBooks,
    assets,
    invoices,
    invoiceBooking,
    alike,
  ),
  tables: {
    vouchers: voucherTables,
    openings: openingTables,
    statementEntries: entryTables,
    depreciations: depreciationTables,
    financeInvoices: invoiceTables,
  },
  demo: { books: demoBooks },
  checks: [bookChecks, stockChecks, idleCostChecks, receivableCheck, shopsCheck, assetChecks, invoiceChecks],
  hears: {
    departmentsJoined: [moveAssets],
    recordEnds: [assetsOfDevice],
    voucherGone: [unbook, collectAgain, reopenTakings, uncorrect, forgetDepreciation],
  },
}
