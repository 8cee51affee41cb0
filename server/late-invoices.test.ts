/** The same random road in two companies: one gets each invoice with its goods, the other gets them all in the end. */
import { afterAll, expect, test, vi } from 'vitest'
import { round } from '../api/money'
import { PURCHASES } from './purchasing/orders/orders'
import { SHIPMENTS } from './sales/orders/records'
import { shareTestApp } from './testing/app'
import { openBooks } from './testing/hand-kept'
import { material } from './testing/materials'
import { valueOf } from './warehouse/values'

const app = await shareTestApp()
afterAll(() => void vi.useRealTimers())
const paper = { wh: 'WH-01', loc: '', rel: '', by: '' }

/**
 * Plays one road in a fresh company and returns its log and its final figures. Which purchases,
 * picks and undoings are tried follows from `seed` alone, so two calls that differ in `isLate` can
 * be compared figure by figure.
 */
async function road(company: number, seed: number, isLate: boolean) {
  const log: string[] = []
  // Each draw replaces `seed`, and the product stays small enough to be exact. Seed 7919 becomes
  // 382258049, so the first `random(3)` gives 2, the third order.
  const random = (below: number) => (seed = (seed * 48_271) % 2_147_483_647) % below
  const books = await openBooks(app, company)
  const { post, get, inside } = books
  const [month] = books.months
  await post('/fin/opening/import', {
    text: '1002\t银行存款\t500000\t0\n4001\t实收资本\t0\t500000',
    replace: true,
  })
  const goods: string[] = []
  for (const name of ['木料', '钢板'])
    goods.push((await post('/mat/save', material({ name, price: 20 }))).sku)
  const suppliers = [await books.supplier('北林'), await books.supplier('南林')]
  const waiting: (() => Promise<unknown>)[] = []
  let invoices = 0
  // Receives the goods at once, but only prepares the invoice. The price includes tax: 100 pieces
  // of wood at 20 make 2000, of which about 1834.86 is net and 165.14 tax.
  async function buy(from: number, sku: string, qty: number, price: number) {
    await books.buy(suppliers[from]!, sku, qty, price, 'WH-01')
    // Wood is taxed less than steel.
    const amount = round((qty * price) / (sku === goods[0] ? 1.09 : 1.13))
    // The number is given at the purchase, not at the booking, so an invoice has the same number
    // on both roads.
    const number = `${20_000_000 + ++invoices}`
    // The tax is what the rounded net amount leaves of the total, so the two add up to what the
    // goods cost.
    waiting.push(() => books.invoice(number, ['北林', '南林'][from]!, amount, round(qty * price - amount)))
    // The early road takes the invoice off the list again and books it now, which leaves nothing
    // for the loop at the end.
    if (!isLate) await waiting.pop()!()
  }
  for (const [at, sku] of goods.entries()) await buy(0, sku, 100 + at, 20)
  // `held` notes roughly how much material an order has, and `isSent` that its goods went to the
  // customer. Both only steer which steps are tried.
  const orders: { no: string; id: number; order_no: string; held: number; isSent?: true }[] = []
  for (const n of [1, 2, 3]) {
    const customer_id = Number((await books.customer(`客${n}`)).slice(2))
    const items = [{ product_code: `G${n}`, product_name: `凳${n}`, unit: '个', qty: 4, price: 5000 }]
    const head = { customer_id, customer_name: '', order_date: '', deliver_date: '' }
    const { id, order_no } = await post('/so/save', { ...head, items })
    const plan = { order: order_no, rt: '', qty: 4, unit: '个', machine: '', team: '', plan: '', due: '' }
    orders.push({ no: (await post('/prod/wo/save', plan)).no, id, order_no, held: 0 })
  }
  // A step draws the order, the action, the quantity and the material before it looks at any
  // state, and only a purchase draws more. A refused or skipped step therefore doesn't shift the
  // later draws.
  for (let step = 0; step < 16; step++) {
    const order = orders[random(3)]!
    const [what, qty, sku] = [random(11), 1 + random(9), goods[random(2)]!]
    const held = (await inside((change) => valueOf(change, sku)))!.qty
    const tell = (text: string) => log.push(`${text} ${sku}`)
    try {
      // When the condition beside a draw fails, nothing happens and nothing is logged.
      if (what < 2 && !order.isSent && held > qty) {
        await post('/prod/wo/pick', { no: order.no, sku, wh: 'WH-01', qty, by: '' })
        order.held += qty
        tell(`pick ${qty} ${order.no}`)
      } else if (what === 2 && order.held > 2) {
        // More than 2 must be held, so something is left with the order after the return.
        await post('/wms/doc/book', { ...paper, kind: '入库', sku, qty: 2, order: order.no })
        order.held -= 2
        tell(`back 2 ${order.no}`)
      } else if (what === 3) {
        const [from, price] = [random(2), 19 + random(4)]
        await buy(from, sku, qty * 5 + step, price)
        tell(`buy ${qty * 5 + step} at ${price}`)
      } else if (what === 4 && order.held && !order.isSent) {
        await post('/prod/wo/report', { no: order.no, qty: 4 })
        await post('/prod/wo/receive', { no: order.no, qty: 4, wh: 'WH-02', loc: '', quality: '合格' })
        await post('/so/deliver', { order_id: order.id })
        // Set only after all three calls went through. A refusal on the way leaves the order open
        // for another try.
        order.isSent = true
        tell(`deliver ${order.no}`)
      } else if (what === 5 && held > qty) {
        await post('/wms/doc/book', { ...paper, kind: '出库', sku, qty })
        tell(`out ${qty}`)
      } else if (what === 6 && held > 5) {
        const lines = [{ sku, sys: held, real: held - 1 }]
        const { no } = (await post('/wms/count/submit', { wh: 'WH-01', by: '', lines })).count
        await post('/wms/count/approve', { no })
        tell('count -1')
      } else if (what === 7 && order.isSent) {
        const [sent] = await inside((change) => SHIPMENTS.all(change, { of: order.order_no }))
        const back = { ...paper, kind: '入库', sku: sent!.sku, wh: 'WH-02', qty: 1, order: sent!.no }
        await post('/wms/doc/book', back)
        tell(`customer returns 1 of ${order.no}`)
      } else if (what === 10) {
        // Deletes the first invoice voucher in the list, then books whatever invoices are open.
        // The late road may have none yet, so the log line stands outside the condition and is the
        // same for both.
        const { list } = await get(`/fin/voucher/list?period=${month}`)
        const booked = list.find(({ summary }: { summary: string }) => summary.startsWith('发票入账'))
        if (booked) {
          await post('/fin/voucher/del', { id: booked.id })
          const open = (await get('/fin/invoice/to-book')).list
          await post('/fin/invoice/to-voucher', { ids: open.map(({ id }: { id: number }) => id) })
        }
        tell('book the newest invoice anew')
      } else if (what > 7) {
        const { list } = await get('/wms/docs')
        // With nothing to undo, the destructuring throws, and the log takes it like a refusal.
        const { id, kind, rel } = list.find(({ undoable }: { undoable?: true }) => undoable)
        await post('/wms/doc/undo', { id })
        // What was bought is entered anew, and has one invoice.
        const line = (await inside((change) => PURCHASES.all(change))).find((each) => rel.includes(each.no))
        if (line) {
          const { iid, qty: total } = line
          await post('/pur/receipt/create', { iid, total, good: total, why: '其他', wh: 'WH-01', loc: '' })
        }
        const own = orders.find((each) => rel.includes(each.no))
        // Once the order has no cost left, it holds nothing. Otherwise the note stays as it was.
        if (own) own.held = (await get(`/prod/wo/cost?no=${own.no}`)).cost ? own.held : 0
        tell(`undo ${kind}`)
      }
    } catch (refusal) {
      // A refusal belongs to the road. Its message is logged, so both companies must refuse the
      // same step for the same reason.
      tell(`${what}: ${(refusal as Error).message}`)
    }
  }
  // The late invoices are booked in the order of the purchases, after all steps and before any
  // figure is read.
  for (const book of waiting) await book()
  const worth = []
  for (const sku of goods) {
    const { qty, cents } = (await inside((change) => valueOf(change, sku)))!
    worth.push(qty, cents / 100)
  }
  const costs = []
  for (const { no } of orders) costs.push((await get(`/prod/wo/cost?no=${no}`)).cost)
  const { rows } = await get('/prod/wo/margins')
  const margins = rows.map((row: { no: string; material: number }) => row.material)
  const balances = async () => {
    const { list } = await get(`/fin/trial?period=${month}`)
    return Object.fromEntries(list.map(({ code, end }: { code: string; end: number }) => [code, end]))
  }
  const before = await balances()
  const { gap, causes } = await get('/fin/stock/gap')
  // A refused settlement doesn't end the road. `after` then simply shows the balances as they
  // stand.
  await post('/fin/stock/settle', { rest: '6602' }).catch(() => {})
  const figures = {
    worth,
    costs,
    margins,
    before,
    gap,
    causes: causes.map((each: any) => each.amount),
    after: await balances(),
  }
  return { log, figures }
}

/**
 * Turns nested figures into pairs with dotted keys: `{ worth: [96, 1920] }` becomes `worth.0` with
 * 96 and `worth.1` with 1920. A null inside would throw.
 */
const flat = (all: object): [string, number][] =>
  Object.entries(all).flatMap(([key, value]) =>
    typeof value === 'object'
      ? flat(value).map(([inner, figure]) => [`${key}.${inner}`, figure] as [string, number])
      : [[key, value]],
  )

/**
 * Every road takes the next number, so the first test plays in 9100 and 9101 and no road meets the
 * books of another.
 */
let company = 9100
const found: string[] = []
test.each(Array.from({ length: Number(process.env.ROADS ?? 5) }, (_, at) => at + 1))(
  'road %i',
  async (seed) => {
    const early = await road(company++, seed * 7919, false)
    const late = await road(company++, seed * 7919, true)
    // Compared first, because figures of roads that took different steps would say nothing about
    // the invoices.
    expect(late.log).toEqual(early.log)
    const [was, now] = [new Map(flat(early.figures)), new Map(flat(late.figures))]
    // The keys of both sides are joined, and a figure that one side lacks counts as 0. Differences
    // up to 0.1 pass as rounding.
    const off = [...new Set([...was.keys(), ...now.keys()])]
      .map((key) => [key, was.get(key) ?? 0, now.get(key) ?? 0] as const)
      .filter(([, one, other]) => Math.abs(one - other) > 0.1)
    // Noted before the check below throws, so the steps of each failing road can be printed at the
    // end.
    if (off.length) found.push(`${seed}: ${early.log.join(', ')}\n   ${JSON.stringify(off)}`)
    expect(off).toEqual([])
  },
)
afterAll(() => console.log(found.join('\n')))
