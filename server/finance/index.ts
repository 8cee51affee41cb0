import type { FinanceApi } from '../../api/finance'
import type { Subsystem } from '../base/subsystem'
import { expenses } from './expenses'
import { voucherTables } from './ledger/vouchers'

export const finance: Subsystem<FinanceApi> = {
  endpoints: {
    ...expenses.endpoints,
    // No company has cost accounting to set up yet, so no `config` is sent and no wizard opens.
    'GET /cost/config': { right: { module: 'fin' }, run: async () => ({}) },
  },
  tables: { vouchers: voucherTables, ...expenses.tables },
  demo: expenses.demo,
  waiting: expenses.waiting,
  reminders: expenses.reminders,
}
