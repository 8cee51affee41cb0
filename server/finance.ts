import type { FinanceApi } from '../api/finance'
import type { Endpoints } from './base/endpoints'

export const finance: Endpoints<FinanceApi> = {
  // No company has cost accounting to set up yet, so no `config` is sent and no wizard opens.
  'GET /cost/config': { right: { module: 'fin' }, run: async () => ({}) },
}
