/** Material is drawn and used before its invoice comes, which takes the tax off what it has cost. */
import { afterAll, expect, test, vi } from 'vitest'
import { thisMonth } from '../../../api/times'
import { shareTestApp } from '../../testing/app'
import { openBooks } from '../../testing/hand-kept'
import { heldInWork } from '../../finance/ledger/sale-vouchers'
import { material } from '../../testing/materials'
import { SHIPMENTS } from '../../sales/orders/records'
import { valueOf } from '../../warehouse/costs/values'

/**
 * Both kinds of the sales side's and production's work orders run through this one app, and all
 * tests below write into the same company's books, so names, suppliers and invoice numbers have to
 * differ from case to case.
 */
const app = await shareTestApp()
afterAll(() => void vi.useRealTimers())

const books = await openBooks(app, 794)
const { post, get, keep } = books
const [month] = books.months
const customer_id = Number((await books.customer('江北家具')).slice(2))
/**
 * Counts on through all the tests, so that each invoice gets a number of its own: 20000001, then
 * 20000002.
 */
let invoices = 0

test.each([
  ['production', 'before'],
  ['production', 'after'],
  ['chain', 'before'],
  ['chain', 'after'],
] as const)('an order that %s has made, with the invoice %s its delivery', async (way, time) => {
  // The list price of 20 differs from the 11.3 that is paid below. A cost taken from the list
  // would come to 800 for 40 kg, not 452, and would fail the test.
  const { sku } = await post('/mat/save', material({ name: `钢板${way}${time}`, unit: '公斤', price: 20 }))
  const seller = `林场${way}${time}`
  await books.buy(await books.supplier(seller), sku, 100, 11.3, 'WH-01')
  // Debits are positive and credits negative, so each entry adds up to zero. The 100 kg come in at
  // 11.3 with the tax still in it, which makes 1130.
  keep(month, { 1403: 1130, 2202: -1130 })

  const product = `G-${way}-${time}`
  // Ten kilograms go into a piece without any loss, so the four pieces of the order take 40 kg.
  const bill = { product_code: product, product_name: product, sku, mat_name: '', qty: 10, loss_pct: 0 }
  await post('/cost/bom/save', bill)
  const items = [{ product_code: product, product_name: product, unit: '个', qty: 4, price: 500 }]
  const head = { customer_id, customer_name: '', order_date: '', deliver_date: '' }
  const { id: order_id, order_no } = await post('/so/save', { ...head, items })
  let no: string
  if (way === 'chain') {
    await post('/so/to-wo', { order_id })
    const [{ id: wo_id, wo_no }] = (await get(`/so/detail?id=${order_id}`)).wos
    no = wo_no
    await post('/wo/issue', { wo_id })
    await post('/wo/finish', { wo_id, good_qty: 4, bad_qty: 0 })
  } else {
    const plan = { order: order_no, rt: '', qty: 4, unit: '个', machine: '', team: '', plan: '', due: '' }
    no = (await post('/prod/wo/save', plan)).no
    // Two picks make up the 40 kg that the bill asks for. The chain's way names no quantity of
    // material at all.
    for (const qty of [30, 10]) await post('/prod/wo/pick', { no, sku, wh: 'WH-01', qty, by: '' })
    await post('/prod/wo/report', { no, qty: 4 })
    await post('/prod/wo/receive', { no, qty: 4, wh: 'WH-02', loc: '', quality: '合格' })
  }
  // Asks for the same cost on each screen that shows it. The margins are read before the costs are
  // calculated anew, so they have to be right without that step, while the list is read after it.
  const expectCost = async (cost: number) => {
    await books.expectAlike()
    const { rows } = await get('/prod/wo/margins')
    expect(rows.find((row: { no: string }) => row.no === no).material).toBeCloseTo(cost)
    if (way === 'production') expect((await get(`/prod/wo/cost?no=${no}`)).cost).toBeCloseTo(cost)
    await post('/cost/wo/calc')
    const { list } = await get('/cost/wo/list')
    expect(list.find((row: { wo_no: string }) => row.wo_no === no).mat_cost).toBeCloseTo(cost)
  }
  const deliver = async (cost: number) => {
    await post('/so/deliver', { order_id })
    // The customer owes 4 pieces at 500, and what they have cost moves from the stock to the cost
    // of sales.
    keep(month, { 1122: 2000, 6001: -2000, 6401: cost, 1403: -cost })
  }
  // If the order is delivered first, 40 kg at 11.3 have left the stock as 452 before the invoice
  // is known.
  if (time === 'after') await deliver(452)
  await expectCost(452)

  // The invoice takes 1.3 off each kilogram. For the 40 kg that are sold already, those 52 come
  // off the cost of sales, and the stock is lowered by the other 78. With nothing sold yet, the
  // stock bears all 130.
  const sold = time === 'after' ? 52 : 0
  const invoiced = { 2202: 1130, 1002: -1130, 2221: 130, 1403: sold - 130, 6401: -sold }
  const book = () => books.invoice(`${20_000_000 + ++invoices}`, seller, 1000, 130)
  await book()
  keep(month, invoiced)
  await expectCost(400)

  // It was the wrong one, and is booked anew.
  const deleteVoucher = async () => {
    const vouchers = (await get(`/fin/voucher/list?period=${thisMonth()}`)).list
    const { id } = vouchers.find(({ summary }: { summary: string }) => summary.startsWith('发票入账'))
    await post('/fin/voucher/del', { id })
    // A deleted voucher is expected to reverse every amount of its booking, so the hand-kept book
    // takes the same accounts with their signs turned.
    keep(month, Object.fromEntries(Object.entries(invoiced).map(([code, amount]) => [code, -amount])))
  }
  await deleteVoucher()
  await expectCost(452)
  // The invoice itself outlives its voucher, and is offered for booking again. The seller's name
  // tells it from those of the other cases.
  const { list } = await get('/fin/invoice/to-book')
  const { id } = list.find((invoice: { seller: string }) => invoice.seller === seller)
  await post('/fin/invoice/to-voucher', { ids: [id] })
  keep(month, invoiced)
  await expectCost(400)

  // Ten weren't used.
  await post('/wms/doc/book', {
    sku,
    wh: 'WH-01',
    loc: '',
    rel: '',
    by: '',
    kind: '入库',
    qty: 10,
    order: no,
  })
  // Whoever has the products bears as much less: their customer, or still the store.
  const returned = time === 'after' ? 100 : 0
  // Ten kilograms at 10 come back. While the products are unsold, they and their material both lie
  // in 1403, so nothing moves between accounts.
  keep(month, { 1403: returned, 6401: -returned })
  await expectCost(300)
  // The order that had not been delivered goes out only now, at the 300 that 30 kg cost without
  // tax.
  if (time === 'before') {
    await post('/so/deliver', { order_id })
    keep(month, { 1122: 2000, 6001: -2000, 6401: 300, 1403: -300 })
    await expectCost(300)
  }
  await deleteVoucher()
  // By then, its order is delivered, and has used 30 of what was invoiced.
  const less = time === 'before' ? 39 : -13
  // Deleting the voucher has put back the tax as it stood at the booking, with 0 or 52 on sales.
  // For the 30 kg that were used in the end, sales should bear 39, so 39 are added or 13 taken
  // off.
  keep(month, { 6401: less, 1403: -less })
  await expectCost(339)
})

// Each story ends with everything invoiced, so whatever the order of its steps, a kilogram must
// have cost 10 in the end. In the first, 50 kg stay drawn and 50 in the store, each worth 500.
test.each([
  [
    'what comes back was drawn partly before its invoice',
    'buy 100, draw 40, invoice 100, draw 20, return 10',
  ],
  [
    'a pick is withdrawn between two invoices',
    'buy 100, buy 60, draw 40, draw 10, invoice 100, undo 10, invoice 60',
  ],
  [
    'it had been drawn after the first invoice',
    'buy 100, draw 40, invoice 100, buy 60, draw 10, undo 10, invoice 60',
  ],
  [
    'a voucher is deleted after material came back',
    'buy 100, draw 40, invoice 100, return 10, delete 0, draw 5, book 0',
  ],
  ['a receipt is entered anew', 'buy 100, buy 120, draw 60, invoice 100, anew 120, invoice 120'],
])('%s: %s', async (seller, story) => {
  const { sku } = await post('/mat/save', material({ name: seller, unit: '公斤', price: 20 }))
  const vendor = await books.supplier(seller)
  const items = [{ product_code: '', product_name: `机架 ${seller}`, unit: '个', qty: 4, price: 500 }]
  const head = { customer_id, customer_name: '', order_date: '', deliver_date: '' }
  const { order_no: order } = await post('/so/save', { ...head, items })
  const { no } = await post('/prod/wo/save', {
    order,
    rt: '',
    qty: 4,
    unit: '个',
    machine: '',
    team: '',
    plan: '',
    due: '',
  })
  const paper = { sku, wh: 'WH-01', loc: '', rel: '', by: '', order: no }
  const steps: Record<string, (qty: number) => Promise<unknown>> = {
    buy: (qty) => books.buy(vendor, sku, qty, 11.3, 'WH-01'),
    // Splits the 11.3 of a kilogram into 10 and 1.3 of tax, so that an invoice for 100 kg matches
    // a receipt of 100 kg.
    invoice: (qty) => books.invoice(`${20_000_000 + ++invoices}`, seller, qty * 10, qty * 1.3),
    draw: (qty) => post('/wms/doc/book', { ...paper, kind: '出库', qty }),
    return: (qty) => post('/wms/doc/book', { ...paper, kind: '入库', qty }),
    // Finds the document by its quantity alone, so a story may undo only a quantity that no other
    // of its documents has.
    undo: async (qty) => {
      const { list } = await get(`/wms/docs?sku=${sku}`)
      return post('/wms/doc/undo', { id: list.find((doc: { qty: number }) => doc.qty === qty).id })
    },
    // The receipt is withdrawn and entered again with the same quantity. That is why the count of
    // what was bought below leaves this step out.
    anew: async (qty) => {
      await steps.undo!(qty)
      return steps.buy!(qty)
    },
    delete: async () => {
      const [{ id }] = (await get(`/fin/voucher/list?period=${thisMonth()}`)).list.filter(
        ({ summary }: { summary: string }) => summary.startsWith('发票入账'),
      )
      return post('/fin/voucher/del', { id })
    },
    book: async () => {
      const { list } = await get('/fin/invoice/to-book')
      const ids = list
        .filter((each: { seller: string }) => each.seller === seller)
        .map(({ id }: { id: number }) => id)
      return post('/fin/invoice/to-voucher', { ids })
    },
  }
  let [bought, drawn] = [0, 0]
  // The number after a step is its quantity. Deleting and booking take none, and their 0 is
  // ignored.
  for (const step of story.split(', ')) {
    const [what = '', qty = 0] = [step.split(' ')[0], Number(step.split(' ')[1])]
    await steps[what]!(qty)
    if (what === 'buy') bought += qty
    if (what === 'draw') drawn += qty
    if (what === 'return' || what === 'undo') drawn -= qty
  }
  expect((await get(`/prod/wo/cost?no=${no}`)).cost).toBeCloseTo(drawn * 10)
  // The work in progress is kept by the sales order and in cents, while the cost above is asked
  // for by the work order and in yuan.
  const inWork = await books.inside((change) => heldInWork(change, order))
  expect(inWork / 100).toBeCloseTo(drawn * 10)
  const worth = await books.inside((change) => valueOf(change, sku))
  expect(worth!.cents / 100).toBeCloseTo((bought - drawn) * 10)
})

// Three of four products come back, each with 10 kg in it. Two invoices of 500 and 65 tax cover 50
// kg each, so one of them can fall between the two returns.
test.each(['before', 'between', 'after'] as const)(
  'products that come back %s the invoices of their material cost what those say',
  async (time) => {
    const seller = `退货${time}`
    const { sku } = await post('/mat/save', material({ name: seller, unit: '公斤', price: 20 }))
    await books.buy(await books.supplier(seller), sku, 100, 11.3, 'WH-01')
    const [product_code, product_name] = [`R-${time}`, `书架${time}`]
    await post('/cost/bom/save', { product_code, product_name, sku, mat_name: '', qty: 10, loss_pct: 0 })
    const items = [{ product_code, product_name, unit: '个', qty: 4, price: 500 }]
    const head = { customer_id, customer_name: '', order_date: '', deliver_date: '' }
    const { id: order_id, order_no } = await post('/so/save', { ...head, items })
    await post('/so/to-wo', { order_id })
    const [{ id: wo_id, wo_no }] = (await get(`/so/detail?id=${order_id}`)).wos
    await post('/wo/issue', { wo_id })
    await post('/wo/finish', { wo_id, good_qty: 4, bad_qty: 0 })
    await post('/so/deliver', { order_id })

    const [sent] = await books.inside((change) => SHIPMENTS.all(change, { of: order_no }))
    // The return names the shipment, not the order, which ties the pieces to the cost at which
    // they were sent.
    const back = { kind: '入库', sku: sent!.sku, wh: 'WH-02', loc: '', rel: '', by: '', order: sent!.no }
    const invoice = () => books.invoice(`${20_000_000 + ++invoices}`, seller, 500, 65)
    const giveBack = (qty: number) => post('/wms/doc/book', { ...back, qty })
    const [first, second] = [() => giveBack(1), () => giveBack(2)]
    const steps = {
      before: [first, second, invoice, invoice],
      between: [first, invoice, second, invoice],
      after: [invoice, invoice, first, second],
    }
    for (const step of steps[time]) await step()
    const worth = await books.inside((change) => valueOf(change, sent!.sku!))
    // Three pieces of 10 kg at 10 make 300. At the price with tax they would be 339.
    expect(worth!.cents / 100).toBeCloseTo(300)
    // The store bears those three by now, also before the bill is lowered, and the work order the one that is left.
    const { rows } = await get('/prod/wo/margins')
    expect(rows.find(({ no }: { no: string }) => no === wo_no).material).toBeCloseTo(100)
  },
)
