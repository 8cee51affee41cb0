/** Ageing over 50,000 receivables, and MRP over 500 orders with 5,000 materials. */
import { fillSales } from './fillers/sales'
import { bench, row } from './harness'

await bench(fillSales, async ({ time }) => {
  // One line for each product from G0 to G499, so no product occurs twice in the plan.
  const items = Array.from({ length: 500 }, (_, i) => ({ product_code: `G${i}`, qty: 800, due_date: null }))
  const requests = [
    ['Ageing of 50,000 receivables', 'GET /ar/aging'],
    ['Their list with its sums', 'GET /ar/list'],
    ['Their ageing by customer', 'GET /sales/accounts'],
    ['MRP of 500 orders, 5,000 materials', 'POST /mrp/from-so', {}],
    ['MRP of a typed plan of 500 lines', 'POST /mrp/calc', { items, include_safe: true }],
  ] as const
  // The reads have no third element, so `body` is undefined and nothing is sent with them; `fetch`
  // refuses a GET that has a body.
  for (const [name, key, body] of requests) row(name, await time(key, { body }), 'at most 300 ms')
})
