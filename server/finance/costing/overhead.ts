import { toYuan } from '../../../api/money'
import type { InCompany } from '../../base/lists'

/** 制造费用 in the chart of accounts. */
const OVERHEAD = '5101'

/** What the ledger has charged to overhead in each month, in yuan. Credits only carry it on, so they don't count. */
export async function overheadByMonth({ sql, session }: InCompany) {
  const months = await sql<{ period: string; debit: number }>`
    select period, debit from fin_totals where company = ${session.company} and code = ${OVERHEAD} and debit > 0`
  return new Map(months.map(({ period, debit }) => [period, toYuan(debit)]))
}
