/** Whatever three customers order, get, send back, pay and are invoiced for, their bills, their money and the books agree. */
import { afterAll, expect, test, vi } from 'vitest'
import { sum } from '../../../../api/money'
import { dayText } from '../../../../api/times'
import { SO_STATES } from '../../../../api/sales/orders/states'
import { shareTestApp } from '../../../testing/app'
import { on, openBooks } from '../../../testing/hand-kept'
import { CUSTOMERS } from '../../customers/parties'
import { CHAIN_ORDERS, INVOICES, isPaid, PAYMENTS, SHIPMENTS } from '../records'
import { type Bill, soldCents } from './bill-rows'

const app = await shareTestApp()
afterAll(() => void vi.useRealTimers())

/** `MONTHS=30` tries so many companies. */
const MONTHS = Number(process.env.MONTHS ?? 2)

// The seed is in the test's title and starts the draws, so a failure can be repeated by its
// number. By default, 'dealings 0' and 'dealings 1' run.
test.each(Array.from({ length: MONTHS }, (_, seed) => seed))(
  'dealings %i',
  { timeout: 300_000 },
  async (seed) => {
    const books = await openBooks(app, 79_000 + seed)
    const { post, get, inside, months } = books
    // The 1 keeps the state above 0 for seed 0. From 0, each product would be 0 again and every
    // draw the same.
    let state = seed * 7919 + 1
    // A multiplicative generator, so a seed gives the same series of draws. The product stays
    // below 2^53 and is therefore exact. The result lies strictly between 0 and 1.
    const chance = () => (state = (state * 48_271) % 2_147_483_647) / 2_147_483_647
    // Gives 1 to `most`, both included. For a `most` of 0 it still gives 1, so an order line with
    // nothing left is asked for one piece more.
    const upTo = (most: number) => 1 + Math.floor(chance() * most)
    // An empty list gives undefined but uses up a draw all the same. Steps that find nothing
    // either return early or fail on it, and the loop below takes both.
    const any = <Item>(items: readonly Item[]) => items[Math.floor(chance() * items.length)]

    const sku = await books.stocked('钢板', 1e5)
    const names = ['远帆机械', '佳美门窗', '天工汽配']
    const parties: string[] = []
    // One after another, so that a customer's id has the same index in `parties` as the name in
    // `names`. The steps turn ids back into names by that index.
    for (const name of names) parties.push(await books.customer(name))
    const orders = () => inside((change) => CHAIN_ORDERS.all(change))
    const open = async () => any((await orders()).filter(({ status }) => SO_STATES[status].open))
    const payments = () => inside((change) => PAYMENTS.all(change))
    const bills = () =>
      inside(
        ({ sql, session }) =>
          sql<Bill>`select * from receivables where company = ${session.company} order by id`,
      )
    // Answers the questions about twins in advance, each at even odds. The ids must be worded as
    // the questions are, such as `bill 12`, or the answer belongs to no question.
    const maybe = (...ids: string[]) =>
      Object.fromEntries(ids.map((id) => [id, chance() < 0.5 ? 'same' : 'other']))

    // Each step picks its subject from what stands at that moment and acts through the endpoints.
    // It may be refused: only agreement afterwards counts.
    const steps: Record<string, () => Promise<unknown>> = {
      async order() {
        const items = [
          { product_code: sku, product_name: '钢板', unit: '张', qty: upTo(9), price: 113 * upTo(3) },
        ]
        const customer_id = Number(any(parties)!.slice(2))
        await post('/so/save', { customer_id, customer_name: '', order_date: '', deliver_date: '', items })
      },
      async deliver() {
        const order = await open()
        const [line] = order?.items ?? []
        if (!order || !line) return
        // What is still to be delivered is the upper limit: of 9 pieces with 4 delivered, 1 to 5
        // leave.
        const qtyN = upTo(line.qty - line.delivered_qty)
        const goods = { sku, whId: 'WH-02', loc: '', qtyN, qty: `${qtyN} 张`, amount: qtyN * line.price }
        const { party, order_no } = order
        await post('/sales/shipment/save', { party, order: order_no, ...goods, carrier: '', st: '已发货' })
        // One shipment in ten goes out without this second call, so that both ways of delivering
        // occur.
        if (chance() < 0.9) await post('/so/deliver', { order_id: order.id, goods: [] })
      },
      async stage() {
        const order = await open()
        const customer = names[parties.indexOf(order!.party)]
        const dated = { bill_date: dayText(), due_date: dayText(30 * upTo(9)) }
        const texts = { customer, received: '', order_no: order!.order_no, invoice_no: '', ...dated }
        // A bill that nobody typed comes from a delivery. Where the order has none, the answer is
        // for `bill undefined` and fits no question.
        const [whole] = (await bills()).filter((bill) => bill.order_no === order!.order_no && !bill.typed_by)
        await post('/ar/save', { ...texts, amount: 113 * upTo(6), twins: maybe(`bill ${whole?.id}`) })
      },
      book: () => post('/ar/book'),
      async close() {
        const order = await open()
        const twins = maybe(`rest ${order?.order_no}`)
        if (order)
          await post('/so/deliver', { order_id: order.id, close: true, goods: [], confirmed: true, twins })
      },
      async pay() {
        const party = any(parties)!
        const named = any((await orders()).filter((order) => order.party === party))
        // About half the payments name an order, if the customer has one. `standing` reads this
        // note again to tell money that waits for an open order from idle money.
        const note = named && chance() < 0.5 ? `订单 ${named.order_no} 首款` : ''
        await post('/sales/payment/save', {
          party,
          amount: 100 * upTo(20),
          way: '银行转账',
          at: '',
          note,
          confirmed: true,
        })
      },
      async unpay() {
        const payment = any(await payments())
        if (payment) await post('/sales/payment/undo', { no: payment.no })
      },
      async refund() {
        const payment = any((await payments()).filter(({ advance }) => advance > 0))
        if (payment)
          await post('/sales/payment/refund', { no: payment.no, amount: payment.advance, way: '现金' })
      },
      async keep() {
        const payment = any((await payments()).filter(({ goesBack }) => goesBack))
        if (payment) await post('/sales/payment/keep', { no: payment.no })
      },
      async receive() {
        const bill = any((await bills()).filter(({ amount, received }) => received < amount))
        // About three in ten are written off instead of paid. Either way the bill is settled in
        // full, with its cents turned into yuan.
        const way = chance() < 0.3 ? '坏账核销' : '现金'
        if (bill) await post('/ar/receive', { id: bill.id, amount: (bill.amount - bill.received) / 100, way })
      },
      async writeOff() {
        const bill = any((await bills()).filter(({ amount, received }) => received < amount))
        const name = names[parties.indexOf(bill!.party)]
        const note = chance() < 0.5 ? bill!.order_no : ''
        // Here the loss starts in the books and not at the bill. Only the text says whose it is,
        // and half the time for which order.
        await books.voucher('6701', '1122', (bill!.amount - bill!.received) / 100, `坏账 ${name} ${note}`)
      },
      async deleteLoss() {
        const loss = any((await payments()).filter(({ voucher }) => voucher))
        await post('/fin/voucher/del', { id: loss!.voucher })
      },
      async correct() {
        const bill = any(await bills())
        const was = bill && bill.amount / 100
        // From 226 yuan it goes to 216 or 246. Without a bill this is NaN, which is never sent.
        const amount = was! + any([-10, 20])!
        if (bill) await post('/ar/save', { id: bill.id, was: { amount: was }, now: { amount } })
      },
      async moveBill() {
        const bill = any(await bills())
        // The new name may be the old one, so a move to the same customer is tried too.
        const was = bill && { customer: names[parties.indexOf(bill.party)] }
        const twins = maybe(`customer ${bill?.order_no}`)
        if (bill) await post('/ar/save', { id: bill.id, was, now: { customer: any(names) }, twins })
      },
      async undo() {
        // Papers of 1000 pieces or more are left out, so that the stock of 1e5 that all deliveries
        // draw on isn't undone.
        const paper = any(
          (await get('/wms/docs')).list.slice(0, 6).filter(({ qty }: { qty: number }) => qty < 1000) as {
            id: number
          }[],
        )
        if (paper) await post('/wms/doc/undo', { id: paper.id })
      },
      async comeBack() {
        const shipment = any(await inside((change) => SHIPMENTS.all(change)))
        const paper = {
          kind: '入库',
          sku,
          wh: 'WH-02',
          loc: '',
          rel: '',
          by: '',
          order: shipment?.no,
          qty: 1,
        }
        if (shipment) await post('/wms/doc/book', paper)
      },
      async invoice() {
        const party = any(parties)!
        const named = any((await orders()).filter((order) => order.party === party))
        // An invoice names an order in at most four cases of ten. The others leave it to the
        // server which orders they cover.
        const order = named && chance() < 0.4 ? named.order_no : ''
        const twins = maybe(`invoiced ahead ${party}`)
        const asked = { party, order, amt: 100 * upTo(15), taxRate: 13, title: '', confirmed: true, twins }
        const { id } = await post('/sales/invoice/save', asked)
        if (chance() < 0.8) await post('/sales/invoice/issue', { id })
      },
      async reverse() {
        const invoice = any(
          (await inside((change) => INVOICES.all(change))).filter(({ st }) => st === '已开票'),
        )
        if (invoice) await post('/sales/invoice/reverse', { id: invoice.id })
      },
    }

    // What was typed for an order is sold, and what was paid for it no advance any more, as far as its goods have left.
    const isBooked = ({ typed_by, unsold, voucher }: Bill) => !typed_by || unsold !== null || voucher > 0
    // Works out five figures twice, from the ledger and from the records, in the same order:
    // receivables, advances, sales, tax and losses. Sales are compared with their tax, which 6001
    // leaves out. The three lists after them name whatever disagrees and must be empty.
    async function standing() {
      const [owed, paid, ordered] = [await bills(), await payments(), await orders()]
      const issued = (await inside((change) => INVOICES.all(change))).filter(({ st }) => st === '已开票')
      // The records are summed over both months, so the balances at the end of the second one are
      // the ones to compare.
      const { list } = await get(`/fin/trial?period=${months[1]}`)
      const end = (code: string) => list.find((each: { code: string }) => each.code === code)?.end ?? 0
      const tax = sum(issued, (invoice) => invoice.tax)
      // The tax of what was invoiced and is still to be delivered.
      const parts = issued.flatMap(({ order, orders: own = { [order]: 0 }, total, tax: whole }) =>
        Object.entries(own).map(([no, part]) => ({
          no,
          total: order ? total : part,
          tax: order ? whole : (whole * part) / total,
        })),
      )
      // Invoices of 1130 with 130 of tax, for an order billed 678, are 452 ahead: 130 × 452 / 1130
      // = 52 of tax. A negative `credited` counts as billed too: with -113 only 339 is ahead, and
      // 39 of tax. Billing beyond the invoices gives 0, not less.
      const taxAhead = sum([...new Set(parts.map(({ no }) => no))], (no) => {
        const own = parts.filter((part) => part.no === no)
        const all = sum(own, ({ total }) => total)
        const { billed = 0, credited = 0 } = ordered.find(({ order_no }) => order_no === no) ?? {}
        return (sum(own, (part) => part.tax) * Math.max(0, all - billed + Math.min(0, credited))) / all
      })
      const advance = sum(paid, (payment) => payment.advance)
      // This money is in `received` of its bills already, while the books still hold it as an
      // advance. So it is added back to what is owed and counted among the advances.
      const ahead =
        sum(paid, (payment) => sum(Object.values(payment.ahead ?? {}), (cents = 0) => cents)) / 100
      // An entry that isn't paid settles a bill without money, so it has to stand in 6701 as a
      // loss.
      const lost = sum(paid, (payment) => (isPaid(payment) ? 0 : payment.amount))
      return {
        books: [end('1122'), end('2203') + taxAhead, end('6001') + tax - taxAhead, end('2221'), end('6701')],
        records: [
          sum(owed, (bill) => soldCents(bill) * Number(isBooked(bill)) - bill.received) / 100 + ahead,
          advance + ahead,
          sum(ordered, ({ billed = 0, credited = 0 }) => billed - credited) +
            sum(owed, (bill) => (bill.typed_by && bill.unsold === null && bill.voucher ? bill.amount : 0)) /
              100,
          tax,
          lost,
        ],
        // Each bill has just the money that payments say it has taken.
        taken: owed
          .map(({ id, received }) => [id, received - sum(paid, ({ settled }) => settled?.[id] ?? 0)])
          .filter(([, rest]) => rest),
        idle: paid.filter(({ advance: free, party, goesBack, note }) => {
          // Money whose note names an order that is still open may wait for it, even while other
          // bills are due.
          const isKept = ordered.some(
            ({ order_no, status }) => SO_STATES[status].open && note.includes(order_no),
          )
          const due = owed.some((bill) => bill.party === party && bill.received < bill.amount)
          return free > 0 && !goesBack && !isKept && due
        }),
        customers: await inside(async (change) => {
          const wrong = []
          for (const { id, realDue = 0, back } of await CUSTOMERS.all(change)) {
            // Every open bill counts here, booked or not, unlike in the comparison with the
            // ledger.
            const due =
              sum(owed, ({ party, amount, received }) => (party === id ? amount - received : 0)) / 100
            // Losses settle bills but bring in no money, so they are left out. A sum below 0 is
            // compared as 0.
            const got = sum(paid, (payment) => (payment.party === id && isPaid(payment) ? payment.amount : 0))
            if (Math.abs(realDue - due) > 0.001 || Math.abs(back - Math.max(0, got)) > 0.001)
              wrong.push([id, realDue, due, back, got])
          }
          return wrong
        }),
      }
    }

    const done: Record<string, number> = {}
    const road: string[] = []
    for (let step = 0; step < 90; step++) {
      // The second half happens in the next month, so corrections, returns and undone papers also
      // meet sales of the month before.
      if (step === 45) on(`${months[1]}-05`)
      // Seven extra entries join the 18 steps: `deliver` has 4 chances in 25, `order` and `pay`
      // have 3 each, and the others one.
      const name = any([
        'order',
        'order',
        'deliver',
        'deliver',
        'deliver',
        'pay',
        'pay',
        ...Object.keys(steps),
      ])!
      // Any error counts as a refusal, also that of a step that found nothing to work on. Its
      // message goes into `road`, for the text of a later failure.
      const refusal = await steps[name]!().then(
        () => '',
        (error: Error) => error.message,
      )
      road.push(refusal ? `${name}: ${refusal}` : name)
      // A step that returned early, with nothing to do, counts as done too.
      if (!refusal) done[name] = (done[name] ?? 0) + 1
      // Checked after refused steps as well: a refusal must leave no half-made change behind.
      const now = await standing()
      const where = road.slice(-4).join(' → ')
      // Ledger and records are paired by index. The tolerance is for shares of tax, which needn't
      // come to whole cents.
      for (const [at, figure] of now.records.entries())
        expect(Math.abs(now.books[at]! - figure), `${where}: ${now.books} / ${now.records}`).toBeLessThan(
          0.05,
        )
      expect([now.taken, now.idle, now.customers], where).toEqual([[], [], []])
    }
    // At least nine different steps must have gone through, or a run in which nearly everything is
    // refused would pass.
    expect(Object.keys(done).length).toBeGreaterThan(8)
  },
)
