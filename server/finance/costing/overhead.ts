import { OVERHEAD, WAGES_OWED } from '../../../api/finance/ledger/subjects'
import { toCents, toYuan } from '../../../api/money'
import type { InCompany } from '../../base/lists'

/**
 * Answers a month's overhead in yuan: what the ledger has charged to it, without the wages that work orders already bear
 * as the month's `labor`. Whatever a voucher charges against 应付职工薪酬 are wages. Credits only carry overhead on, so they
 * don't count.
 */
export async function overheadBesideLabor({ sql, session }: InCompany, labor: ReadonlyMap<string, number>) {
  const months = await sql<{ period: string; debit: number; wages: number }>`
    select period, debit, (
      select coalesce(sum(line.debit), 0) from fin_lines line
      where line.company = fin_totals.company and line.period = fin_totals.period and line.code = fin_totals.code
        and exists (select 1 from fin_lines owed where owed.company = line.company and owed.voucher = line.voucher
          and owed.code = ${WAGES_OWED} and owed.credit <> 0)
    ) as wages from fin_totals where company = ${session.company} and code = ${OVERHEAD}`
  const charged = new Map(months.map((month) => [month.period, month]))
  return (month: string) => {
    const { debit, wages } = charged.get(month) ?? { debit: 0, wages: 0 }
    return toYuan(Math.max(0, debit - Math.min(wages, toCents(labor.get(month) ?? 0))))
  }
}
