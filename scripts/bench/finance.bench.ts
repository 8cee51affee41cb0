/** The statements and ledgers over 200,000 voucher lines. */
import { dayText } from '../../api/times'
import { fillLedger } from './fillers/finance'
import { bench, row } from './harness'

const AIM = 'at most 300 ms'

await bench(fillLedger, async ({ time }) => {
  // No month is longer than 31 days, so this falls in an earlier month and not in the current one.
  // It may skip one: 1 March leads to January.
  const period = dayText(-31).slice(0, 7)
  row('Three statements, 200,000 voucher lines', await time(`GET /fin/report?period=${period}`), AIM)
  row('The trial balance', await time(`GET /fin/trial?period=${period}`), AIM)
  row('The bank’s ledger of a month', await time(`GET /fin/ledger?period=${period}&code=1002`), AIM)
  row('A month’s 2,000 vouchers', await time(`GET /fin/voucher/list?period=${period}`), AIM)
  row('The health checks', await time('GET /fin/health'), AIM)
})
