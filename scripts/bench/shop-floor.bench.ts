/** The shop floor with 50,000 closed shifts and 5,000 stock rows. */
import { fillShopFloor, report } from './fillers/shop-floor'
import { bench, row, SEEN_ALL } from './harness'

await bench(fillShopFloor, async ({ ask, rate }) => {
  // Only its success counts here: the time and the reply are dropped.
  await ask('GET /floor/workers')
  row('The shift ledger’s totals', (await ask('GET /floor/ledger')).time, 'at most 300 ms')
  row('The energy board’s sums', (await ask('GET /floor/energy')).time, 'at most 300 ms')
  // `SEEN_ALL` is spread last, so its `seen` wins over one that the report may bring along.
  const rated = await rate('POST /floor/quick-report', { ...report, ...SEEN_ALL })
  row('Quick reports with two materials', `${rated}/s`)
})
