import type { FinanceApi } from '../../api/finance'
import type { Subsystem } from '../base/subsystem'
import { ledgerEndpoints, ledgerTables } from './ledger'
import { demoBooks } from './ledger/demo'

export const finance: Subsystem<FinanceApi> = {
  endpoints: {
    ...ledgerEndpoints,
    // No company has cost accounting to set up yet, so no `config` is sent and no wizard opens.
    'GET /cost/config': { right: { module: 'fin' }, run: async () => ({}) },
  },
  tables: { ...ledgerTables },
  demo: { books: demoBooks },
}
