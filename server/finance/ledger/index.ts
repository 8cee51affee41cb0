/** The books: vouchers, statements, opening balances, fixed assets and received invoices. */
import type { LedgerApi } from '../../../api/finance/ledger'
import { joined } from '../../../api/joined'
import type { Subsystem } from '../../base/subsystem'
import { alike } from './alike'
import { assets, depreciationTables } from './assets'
import { demoBooks } from './demo'
import { health } from './health'
import { invoiceBooking } from './invoice-booking'
import { invoices, invoiceTables, taxedByHand } from './invoices'
import { journal } from './journal'
import { openings, openingTables } from './openings'
import { nameParties } from './parties'
import { entryTables, reports } from './reports'
import { shopBooks } from './shop-books'
import { stockValue } from './stock-value'
import { voucherTables } from './vouchers'

export const ledger: Subsystem<LedgerApi> = {
  endpoints: joined(
    journal,
    reports,
    openings,
    health,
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
  upgrades: {
    taxedByHand,
    nameParties,
    reimbursedTax: taxedByHand,
  },
  demo: { books: demoBooks },
}
