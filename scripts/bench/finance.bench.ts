/** The statements and ledgers over 200,000 voucher lines. */
import { dayText } from '../../api/times'
import { fillLedger } from './fillers/finance'
import { bench, milliseconds, row } from './harness'

await bench(fillLedger, async ({ time }) => {
  const period = dayText(-31).slice(0, 7)
  const requests = [
    ['Three statements, 200,000 voucher lines', `GET /fin/report?period=${period}`],
    ['The trial balance', `GET /fin/trial?period=${period}`],
    ['The bank’s ledger of a month', `GET /fin/ledger?period=${period}&code=1002`],
    ['A month’s 2,000 vouchers', `GET /fin/voucher/list?period=${period}`],
    ['The health checks', 'GET /fin/health'],
  ] as const
  for (const [name, key] of requests) row(name, milliseconds(await time(key)), 'at most 300 ms')
})
