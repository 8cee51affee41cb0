/** The books: vouchers, statements, opening balances, fixed assets and received invoices. */
import { joined } from '../../../api/joined'
import { assets, depreciationTables } from './assets'
import { health } from './health'
import { invoices, invoiceTables } from './invoices'
import { journal } from './journal'
import { openings, openingTables } from './openings'
import { entryTables, reports } from './reports'
import { voucherTables } from './vouchers'

export const ledgerEndpoints = joined(journal, reports, openings, health, assets, invoices)

export const ledgerTables = {
  vouchers: voucherTables,
  openings: openingTables,
  statementEntries: entryTables,
  depreciations: depreciationTables,
  financeInvoices: invoiceTables,
}
