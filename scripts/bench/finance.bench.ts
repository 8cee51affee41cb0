/** 200,000 voucher lines over 24 months, all booked through the ledger's one door. */
import { SUBJECTS } from '../../api/finance/ledger/subjects'
import { dayText } from '../../api/times'
import type { Acting } from '../../server/base/lists'
import { postVoucher } from '../../server/finance/ledger/vouchers'
import { bench, milliseconds, row } from './harness'

async function fill(change: Acting) {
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

await bench(fill, async ({ ask }) => {
  const period = dayText(-31).slice(0, 7)
  const requests = [
    ['Three statements, 200,000 voucher lines', `GET /fin/report?period=${period}`],
    ['The trial balance', `GET /fin/trial?period=${period}`],
    ['The bank’s ledger of a month', `GET /fin/ledger?period=${period}&code=1002`],
    ['A month’s 2,000 vouchers', `GET /fin/voucher/list?period=${period}`],
    ['The health checks', 'GET /fin/health'],
  ] as const
  for (const [name, key] of requests) {
    const times = []
    for (let i = 0; i < 5; i++) times.push((await ask(key)).time)
    row(name, milliseconds(times.sort((a, b) => a - b)[2]!), 'at most 300 ms')
  }
})
