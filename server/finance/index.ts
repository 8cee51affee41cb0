import type { FinanceApi } from '../../api/finance'
import { joined } from '../../api/joined'
import type { Subsystem } from '../base/subsystem'
import { costing } from './costing'
import { voucherTables } from './ledger/vouchers'

export const finance: Subsystem<FinanceApi> = {
  endpoints: joined(costing.endpoints),
  tables: { vouchers: voucherTables },
}
