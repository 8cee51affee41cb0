/** The books, cost accounting, and the control of expenses. */
import type { FinanceApi } from '../../api/finance'
import { joined } from '../../api/joined'
import type { Subsystem } from '../base/subsystem'
import { costing } from './costing'
import { expenses } from './expenses'
import { ledgerEndpoints, ledgerTables } from './ledger'
import { demoBooks } from './ledger/demo'

export const finance: Subsystem<FinanceApi> = {
  endpoints: joined(ledgerEndpoints, costing.endpoints, expenses.endpoints),
  tables: joined(ledgerTables, expenses.tables),
  demo: joined({ books: demoBooks }, expenses.demo),
  waiting: expenses.waiting,
  reminders: expenses.reminders,
}
