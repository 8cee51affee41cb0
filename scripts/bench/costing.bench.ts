/** 2,000 work orders of 200 products, each with five issued materials and the ten steps of a printing line. */
import { FIRST_LINE, COST_TEMPLATES, stepsOf } from '../../api/finance/costing/templates'
import { dayText } from '../../api/times'
import type { Acting } from '../../server/base/lists'
import { LINE, ONLY } from '../../server/finance/costing/records'
import { demoPicks, demoWorkOrders } from '../../server/production/orders/demo'
import { PICKS, WORKORDERS } from '../../server/production/orders/records'
import { bench, row } from './harness'

/**
 * The line and its steps are stored once. Orders and picks are copies of the first demo records
 * with their own numbers, and each pick names its order in wo.
 */
async function fill(change: Acting) {
  await LINE.put(change, { id: ONLY, line: FIRST_LINE, ops: stepsOf(COST_TEMPLATES.print, FIRST_LINE, 'm') })
  const [order, pick] = [demoWorkOrders()[0]!, demoPicks()[0]!]
  for (let i = 0; i < 2000; i++) {
    // Spreads the orders over 365 days: number 364 lies 364 days back, and 365 falls on today
    // again.
    const [no, at] = [`WO-B${i}`, `${dayText(-(i % 365))} 09:00:00`]
    const items = [1, 2, 3, 4, 5].map((qty) => {
      // Order 0 takes M-1 to M-5 in amounts of 1 to 5. Order 299 wraps round to M-0 to M-4.
      return { sku: `M-${(i + qty) % 300}`, name: `物料 ${(i + qty) % 300}`, qty, unit: '卷' }
    })
    await WORKORDERS.put(change, { ...order, no, prod: `产品 ${i % 200}`, at })
    await PICKS.put(change, { ...pick, no: `PL-B${i}`, wo: no, items })
  }
}

await bench(fill, async ({ ask }) => {
  row('Costing 2,000 work orders', (await ask('POST /cost/wo/calc', { body: {} })).time)
  // The same request once more, now over orders that the first run has already costed.
  row('Costing them again', (await ask('POST /cost/wo/calc', { body: {} })).time)
  row('Their list', (await ask('GET /cost/wo/list')).time)
  row('Their cost sheets', (await ask('POST /cost/wo/to-sheet', { body: {} })).time)
})
