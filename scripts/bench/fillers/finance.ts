/** 200,000 voucher lines over 24 months, all booked through the ledger's one door. */
import { SUBJECTS } from '../../../api/finance/ledger/subjects'
import { dayText } from '../../../api/times'
import type { Acting } from '../../../server/base/lists'
import { postVoucher } from '../../../server/finance/ledger/vouchers'

export async function fillLedger(change: Acting) {
  const codes = [...SUBJECTS.keys()]
  for (let i = 0; i < 50_000; i++) {
    const lines = [
      { code: codes[i % codes.length]!, debit: 10_000 + i },
      { code: '2221', debit: 1300 },
      { code: '1002', credit: 10_000 + i },
      { code: '2202', credit: 1300 },
    ]
    await postVoucher(change, { source: 'manual', date: dayText(-(i % 730)), summary: `凭证 ${i}`, lines })
  }
}
