/*
 * Writes one balanced voucher straight into the tables, moving an amount in cents between two
 * accounts. The voucher row comes first; then each side gets its line and is added to the month's
 * total, so the totals grow by just what the lines say. Everything runs through the caller's
 * `change`.
 */
import type { VoucherSource } from '../../../api/finance/ledger/sources'
import { dayText } from '../../../api/times'
import { newId } from '../../base/ids'
import type { InCompany } from '../../base/lists'
import { nextCount, padded } from '../../base/numbers'

interface Entry {
  source: VoucherSource
  summary: string
  /** The accounts. Neither holds cash. */
  debit: string
  credit: string
  cents: number
}

/** Books what an upgrade moves between two accounts. It stays as it is, whatever `postVoucher` checks and asks by now. */
export async function bookInUpgrade(change: InCompany, { source, summary, debit, credit, cents }: Entry) {
  const { sql, session } = change
  const { company } = session
  const [id, date] = [newId(), dayText()]
  const period = date.slice(0, 7)
  // The count has a key of its own for each month. For 2031-05, the number begins with 记-203105-.
  const vno = `记-${period.replace('-', '')}-${padded(await nextCount(change, `vouchers ${period}`))}`
  await sql`insert into fin_vouchers (company, id, vno, period, vdate, source, summary, attach)
    values (${company}, ${id}, ${vno}, ${period}, ${date}, ${source}, ${summary}, 0)`
  // Place 0 is the debit, place 1 the credit: 500 cents give [500, 0], then [0, 500].
  for (const [place, code] of [debit, credit].entries()) {
    const [owed, paid] = place ? [0, cents] : [cents, 0]
    await sql`insert into fin_lines (company, voucher, place, period, code, debit, credit, cash, closing, dept, memo)
      values (${company}, ${id}, ${place}, ${period}, ${code}, ${owed}, ${paid}, 0, 0, '', '')`
    await sql`insert into fin_totals (company, period, code, debit, credit, cash_in, cash_out, closing)
      values (${company}, ${period}, ${code}, ${owed}, ${paid}, 0, 0, 0) on conflict (company, period, code) do update
        set debit = fin_totals.debit + excluded.debit, credit = fin_totals.credit + excluded.credit`
  }
}
