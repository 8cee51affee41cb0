import type { FinanceApi } from '../../api/finance'
import type { Subsystem } from '../base/subsystem'
import { voucherTables } from './ledger/vouchers'

export const finance: Subsystem<FinanceApi> = {
  endpoints: {
    // No company has cost accounting to set up yet, so no `config` is sent and no wizard opens.
    'GET /cost/config': { right: { module: 'fin' }, run: async () => ({}) },
  },
  tables: { vouchers: voucherTables },
}
