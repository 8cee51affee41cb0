/**
 * 100,000 voucher lines a year, all booked through the ledger's one door. One voucher of eleven is entered by hand, and tells nobody's
 * name.
 */
import { SUBJECT_CODES } from '../../../api/finance/ledger/subjects'
import type { Acting } from '../../../server/base/lists'
import { postVoucher } from '../../../server/finance/ledger/vouchers'
import type { VoucherLine } from '../../../server/finance/ledger/voucher-draft'
import { overYears } from './years'

export async function fillLedger(change: Acting, years = 2) {
  const codes = SUBJECT_CODES
  for (const { i, day } of overYears(years, 25_000)) {
    const lines: VoucherLine[] = [
      { code: codes[i % codes.length]!, debit: 10_000 + i },
      { code: '2221', debit: 1300 },
      { code: '1002', credit: 10_000 + i },
      { code: '2202', credit: 1300 },
    ]
    const posted = { date: day, summary: `凭证 ${i}`, lines }
    const party = { id: `S9${i % 50}`, name: `供应商 ${i % 50}` }
    await postVoucher(change, i % 11 ? { ...posted, source: 'sale', party } : { ...posted, source: 'manual' })
  }
}
