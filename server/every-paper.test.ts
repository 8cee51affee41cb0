/**
 * Random months of a factory with every kind of paper. Whatever happens, what was paid lies in the stores or in production, was sold, or is a
 * loss that has a name, and each piece has cost what it has taken.
 */
import { afterAll, expect, test, vi } from 'vitest'
import { groupBy } from '../api/groups'
import { sum, toYuan } from '../api/money'
import { operationsCost } from '../api/production/orders/cost-rules'
import { undeliveredOf } from '../api/sales/orders/rules'
import { SO_STATES, WO_STATES } from '../api/sales/orders/states'
import { OUTSIDE } from '../api/warehouse/wanted'
import { costOfMade, heldByWork } from './production/orders/made-goods'
import { PICKS, WORKORDERS } from './production/orders/records'
import { PURCHASES } from './purchasing/orders/orders'
import { CHAIN_ORDERS, CHAIN_WORK } from './sales/orders/records'
import { shareTestApp } from './testing/app'
import { on, openBooks } from './testing/hand-kept'
import { material } from './testing/materials'
import { type Costing, gainOf } from './warehouse/costs/document-costs'
import { isUnbooked, valueOf } from './warehouse/costs/values'

const app = await shareTestApp()
// The clock may have been moved on during a month, so it is given back after the last one, as it
// is at the start of each.
afterAll(() => void vi.useRealTimers())

/**
 * `SEEDS` is how many months are run and `FROM` the first of them. SEEDS=1 with FROM=7 repeats
 * month 7 alone.
 */
const SEEDS = Number(process.env.SEEDS ?? 4)
const FROM = Number(process.env.FROM ?? 1)
const PAPER = { loc: '', rel: '', by: '' }

test.each(Array.from({ length: SEEDS }, (_, at) => FROM + at))(
  'with every kind of paper, what was paid is somewhere: month %i',
  async (month) => {
    // The month's number fixes the whole course, so a failure can be repeated. Each call moves the
    // one shared seed on, which means that an added, dropped or reordered call changes everything
    // after it. The product stays below 2^53 and is therefore exact.
    let seed = month * 7919
    const random = (below: number) => (seed = (seed * 48_271) % 2_147_483_647) % below
    // Of an empty list this is undefined despite the type. Taking fields from it then throws, and
    // the step counts as refused.
    const any = <T>(all: readonly T[]) => all[random(all.length)]!
    vi.useRealTimers()
    // Each month has its own company, so the months can share one app without mixing their books.
    const company = 30_000 + month
    const books = await openBooks(app, company)
    const { post, get, inside } = books
    const supplier = await books.supplier('林场')
    const parties = [await books.customer('远帆'), await books.customer('海科')]
    const enter = async (name: string) =>
      (await post('/mat/save', material({ name, unit: '件', price: 0 }))).sku as string
    const steel = (await post('/mat/save', material({ name: '钢材', unit: 'kg', price: 10 }))).sku as string
    const [paste, paint, shelf] = [await enter('漆浆'), await enter('油漆'), await enter('货架')]
    // What one piece takes. Paint is made of paste, which is itself made of steel, so costs have
    // to pass through two stages. The steps draw material by the same figures that are saved as
    // bills of material.
    const uses = { [paste]: [steel, 1], [paint]: [paste, 20], [shelf]: [steel, 5] } as const
    for (const [product_code, [sku, qty]] of Object.entries(uses))
      await post('/cost/bom/save', { product_code, product_name: '', sku, mat_name: '', qty, loss_pct: 0 })
    const wh = (sku: string) => (sku === steel ? 'WH-01' : 'WH-02')
    const buy = () => books.buy(supplier, steel, 1500 + random(1500), 5 + random(10), 'WH-01')
    await buy()
    await buy()

    const orders = async () => inside((change) => CHAIN_ORDERS.all(change))
    // Paste is made for the store alone, and one in five of the other orders is as well. Half of
    // the orders get their work through the sales order, three in eight get a separate work order,
    // and one in eight has none yet.
    const order = async (sku = any([paste, paint, shelf, shelf])) => {
      const own = sku === paste || !random(5)
      const qty = sku === paste ? 100 + random(300) : 5 + random(30)
      const customer_id = own ? 0 : Number(any(parties).slice(2))
      const items = [{ product_code: sku, product_name: '', unit: '件', qty, price: own ? 0 : 500 }]
      const head = { customer_id, customer_name: '', own: own || undefined, order_date: '', deliver_date: '' }
      const { id, order_no } = await post('/so/save', { ...head, items })
      if (random(2)) await post('/so/to-wo', { order_id: id })
      else if (random(4)) {
        const plan = { order: order_no, rt: '', qty, unit: '件', machine: '', team: '', plan: '', due: '' }
        await post('/prod/wo/save', plan)
      }
      return `${order_no} ${qty} ${sku}`
    }
    // Brings the two kinds of work into one shape. An `id` of 0 marks those that are addressed by
    // their `no`. `left` is still to be received and `waiting` is reported but not received: with
    // 30 ordered, 12 done and 10 received they are 20 and 2.
    const works = async () => [
      ...(await inside((change) => WORKORDERS.all(change))).map(
        ({ no, prod, qty, done, receipt, inDone }) => {
          return {
            id: 0,
            no,
            prod,
            left: inDone ? 0 : qty - (receipt?.qty ?? 0),
            waiting: done - (receipt?.qty ?? 0),
          }
        },
      ),
      ...(await inside((change) => CHAIN_WORK.all(change))).map((work) => {
        const { id, wo_no: no, product_name: prod, qty, done_qty, status } = work
        return { id, no, prod, left: WO_STATES[status].open ? qty - done_qty : 0, waiting: 0 }
      }),
    ]
    const codes: Record<string, string> = { 漆浆: paste, 油漆: paint, 货架: shelf }
    // Work may carry the name of a product or its code; a code isn't in the table and is returned
    // as it is.
    const skuOf = (prod: string) => codes[prod] ?? prod
    // The first paper in the list that can still be undone and whose `rel` fits. If there is none,
    // the step that asked for it fails on the missing fields and is logged as refused.
    const newest = async (sku: string, what: RegExp) =>
      (await get(`/wms/docs?sku=${sku}`)).list.find(
        ({ undoable, rel }: { undoable: unknown; rel: string }) => undoable && what.test(rel),
      )
    const paper = (kind: string, sku: string, qty: number, more = {}) =>
      post('/wms/doc/book', { ...PAPER, kind, sku, wh: wh(sku), qty, ...more })

    // Grows after an invoice has been accepted, so a refused one leaves it alone. The profit check
    // at the end counts on that.
    let fees = 0
    // Each step plays one event and may return a text for the log. It may also throw, even
    // halfway: what its earlier calls have stored then stands, and the books must be right with
    // it.
    const steps: Record<string, () => Promise<unknown>> = {
      order: () => order(),
      buy,
      async draw() {
        const all = await works()
        const { no, prod, left } = any(random(6) ? all.filter((work) => work.left > 0) : all)
        const [sku, each] = uses[skuOf(prod)]!
        // Enough for 1 to `left` + 2 pieces, so now and then more is drawn than the work needs.
        // With 3 paints left that is at most 5 × 20 = 100 paste.
        const qty = (1 + random(Math.max(1, left + 2))) * each
        await paper('出库', sku, qty, { order: no })
        return `${qty} ${sku} for ${no}`
      },
      /** A work order mends what it has made. */
      async mend() {
        const { no, prod } = any((await works()).filter(({ left }) => left > 0))
        const qty = 1 + random(5)
        await paper('出库', skuOf(prod), qty, { order: no })
        return `${qty} ${prod} of ${no}`
      },
      async giveBack() {
        const { no, prod } = any(await works())
        const [sku] = uses[skuOf(prod)]!
        // Nothing is looked up about what had been drawn; giving back too much is for the app to
        // accept or refuse.
        const qty = 1 + random(20)
        await paper('入库', sku, qty, { order: no })
        return `${qty} ${sku} of ${no}`
      },
      async make() {
        const open = (await works()).filter(({ left }) => left > 0)
        const { id, no, prod, left, waiting } = any(open)
        const qty = 1 + random(left)
        const hours = random(4)
        const picked = await inside((change) => PICKS.count(change, no))
        const [sku, each] = uses[skuOf(prod)]!
        // Work that has drawn nothing gets its material first, so that what it makes has a cost.
        if (!picked) await paper('出库', sku, qty * each, { order: no })
        if (id) await post('/wo/finish', { wo_id: id, good_qty: qty, bad_qty: random(6) ? 0 : 1, hours })
        else {
          // Only the missing part is reported. To receive 5 while 2 are waiting, 3 more are
          // reported.
          if (waiting < qty) await post('/prod/wo/report', { no, qty: qty - waiting, hours })
          await post('/prod/wo/receive', { no, qty, wh: 'WH-02', loc: '', quality: '合格' })
        }
        return `${qty} ${no} ${prod}`
      },
      async unmake() {
        const { id, no } = await newest(any([paste, paint, shelf]), /完工/)
        await post('/wms/doc/undo', { id })
        return no
      },
      /** More, or less, had come. */
      async rightMade() {
        const { id, no, qty } = await newest(any([paste, paste, paint, shelf]), /完工/)
        // Between 0.6 and 1.3 times the old quantity, and at least 1: a receipt of 10 becomes 6 to
        // 13. Undoing with a `qty` corrects the paper instead of cancelling it.
        const right = Math.max(1, Math.round(qty * (0.6 + random(8) / 10)))
        await post('/wms/doc/undo', { id, qty: right })
        return `${no} ${qty} → ${right}`
      },
      async undraw() {
        const { id, no } = await newest(any([steel, paste]), /领料/)
        await post('/wms/doc/undo', { id })
        return no
      },
      async deliver() {
        const open = (await orders()).filter(({ status, own }) => !own && SO_STATES[status].open)
        // Mostly an order that still has something to deliver, but one time in nine any open one.
        // Half of the deliveries name no quantity, and one in eight closes the order although
        // goods may be missing.
        const ready = open.filter(({ items }) => items.some(undeliveredOf))
        const { id, order_no, items } = any(random(9) ? ready : open)
        const goods = random(2) ? undefined : [1 + random(undeliveredOf(items[0]!))]
        const close = !random(8) || undefined
        await post('/so/deliver', { order_id: id, goods, close, confirmed: close })
        return `${order_no} ${goods} ${close}`
      },
      async ship() {
        const sku = any([paint, shelf])
        const { order_no, party } = any((await orders()).filter(({ own }) => !own))
        const qtyN = 1 + random(10)
        const goods = { sku, whId: 'WH-02', loc: '', qtyN, qty: `${qtyN} 件`, amount: qtyN * 500 }
        // One shipment in four names no order. The others name one without regard to its product
        // or state.
        const to = random(4) ? order_no : ''
        await post('/sales/shipment/save', {
          party,
          order: to,
          ...goods,
          carrier: '',
          st: '已发货',
          confirmed: true,
        })
        return `${qtyN} ${sku} for ${to}`
      },
      async undeliver() {
        const { id, no } = await newest(any([paint, shelf]), /销售发货/)
        await post('/wms/doc/undo', { id })
        return no
      },
      async sendBack() {
        const sku = any([paint, shelf])
        const { no, qty: most } = any(
          (await get(`/wms/sent?sku=${sku}`)).filter(({ way }: { way: string }) => way === '退货'),
        ) as { no: string; qty: number }
        const qty = 1 + random(most)
        await paper('入库', sku, qty, { order: no })
        // Returned goods wait for inspection, so whatever waits is passed in full. Otherwise later
        // steps would find it held back.
        const { list } = await get('/qc/insp/list?result=待检')
        for (const { id, qty: ok } of list)
          await post('/qc/insp/submit', { id, ok_qty: `${ok}`, ng_qty: '0', defect_type: '', note: '' })
        return `${qty} of ${no}`
      },
      /** Others have worked for an order. */
      async bill() {
        // Orders with work of their own, leaving out work that is for a part. Those entries become
        // `false`, which matches no order number.
        const served = await inside(async (change) => [
          ...(await WORKORDERS.all(change)).map(({ order, part }) => !part && order),
          ...(await CHAIN_WORK.all(change)).map(({ order_no, part }) => !part && order_no),
        ])
        const { order_no } = any((await orders()).filter((each) => served.includes(each.order_no)))
        const amount = 10 + random(500)
        // Unique within the run: the log grows by one with each step and stays far below the 1000
        // numbers a month has.
        const number = `${50_000_000 + month * 1000 + log.length}`
        await books.invoice(number, '宏光电镀', amount, 0, () => `order ${order_no}`, 'owed')
        fees += amount
        return `${order_no} ${amount}`
      },
      async hours() {
        const { no, whole } = any(await inside((change) => WORKORDERS.all(change)))
        // Sends the figures as they stand, with defaults where nothing has been entered, so that
        // `now` differs from them in `actH` alone.
        const was = { stdH: 0, actH: 0, laborRate: 45, machRate: 0, ...whole }
        await post('/prod/op/hours', { no, id: 0, was, now: { ...was, actH: 1 + random(5) } })
        return no
      },
      async replace() {
        const { id, order_no } = any(await orders())
        await post('/so/replace', { order_id: id })
        return order_no
      },
      async again() {
        const { id, order_no } = any((await orders()).filter(({ status }) => SO_STATES[status].open))
        await post('/so/to-wo', { order_id: id })
        return order_no
      },
      async burn() {
        const sku = any([steel, paste, paint, shelf])
        const qty = 1 + random(10)
        // No order is named, so neither production nor a sale can bear this; it has to turn up
        // among the losses.
        await paper('出库', sku, qty, { rel: '仓库失火' })
        return `${qty} ${sku}`
      },
      async find() {
        const sku = any([steel, paste, paint, shelf])
        const qty = 1 + random(5)
        await paper('入库', sku, qty, { rel: '找回' })
        return `${qty} ${sku}`
      },
      async count() {
        const sku = any([steel, paste, paint, shelf])
        const row = (await get('/stock/list')).list.find((each: { sku: string }) => each.sku === sku)
        // Counts between 3 less and 1 more than the books say, but never below zero: with 2 on the
        // books, 0 to 3.
        const real = Math.max(0, row.qty - 3 + random(5))
        const lines = [{ sku, sys: row.qty, real }]
        const { count } = await post('/wms/count/submit', { wh: wh(sku), by: '', lines })
        await post('/wms/count/approve', { no: count.no })
        return `${row.qty} → ${real} ${sku}`
      },
      async plate() {
        const sku = any([paint, shelf])
        await paper('出库', sku, 1 + random(4), { order: OUTSIDE })
        return sku
      },
      async plated() {
        const sku = any([paint, shelf])
        const out = (await get(`/wms/sent?sku=${sku}`)).find(({ way }: { way: string }) => way === '加工')
        // Sometimes one piece fewer returns than was sent. The order text names the outgoing paper
        // and its quantity.
        const qty = out.qty - random(2)
        await paper('入库', sku, qty, { order: `${out.no} ${out.qty}` })
        return `${qty} of ${out.qty} ${sku}`
      },
      async endWork() {
        const { no } = any((await works()).filter(({ id }) => !id))
        await post('/prod/wo/received', { no, confirmed: true })
        return no
      },
      async price() {
        // Only purchases of which something has come. Their steel may be used already, so the new
        // price has to reach what was made of it.
        const bought = (await inside((change) => PURCHASES.all(change))).filter(({ got }) => got)
        const { iid, price: was } = any(bought)
        const now = 4 + random(12)
        await post('/pur/order/price', { iid, was: { price: was }, now: { price: now } })
        return `${iid} ${was} → ${now}`
      },
      async settle() {
        await post('/fin/stock/settle', { rest: '6602' })
      },
      async nextMonth() {
        // The first 20 steps stay in one month, so there is something to carry over. Later calls
        // set the same day again.
        if (log.length < 20) return
        on(`${books.months[1]}-01`)
      },
    }

    // Works out stock, production, sales and losses once more from the single papers and compares
    // them with what the app says. Differences are collected rather than thrown at once, so a
    // failure shows them together, with the log of the month as its message.
    async function expectRight(told: string) {
      // The order by id matters: the average cost below is built up paper by paper.
      const papers = await inside(
        ({ sql }) =>
          sql<Costing & { sku: string; kind: string }>`
            select * from stock_docs where company = ${company} and moved <> 0 order by id`,
      )
      const lines = await inside(
        ({ sql }) => sql<{ code: string; memo: string; cents: number }>`
          select code, memo, sum(debit - credit) as cents from fin_lines where company = ${company} group by code, memo`,
      )
      // Debit less credit in cents, so a credit balance is negative. Without a memo, the account
      // is added up over all of them.
      const end = (code: string, memo?: string) =>
        sum(lines, (line) =>
          line.code === code && (memo ?? line.memo) === line.memo ? Number(line.cents) : 0,
        )
      const faults: string[] = []
      // Amounts are in cents and are shown in yuan. `most` allows for the rounding that adds up
      // over many papers.
      const compare = (what: string, found: number, right: number, most = 2) => {
        if (Math.abs(found - right) > most) faults.push(`${what}: ${found / 100}, by hand ${right / 100}`)
      }

      // Each piece leaves at what it has cost.
      for (const [sku, own] of groupBy(papers, (each) => each.sku)) {
        let [qty, cents] = [0, 0]
        for (const each of own) {
          const gain = gainOf(each)
          // Goods leave at the average of what lies there: if 30 kg stand at 24,000 cents, 5 kg
          // take 4,000 with them. No more than the whole stock can be taken, hence the `Math.max`.
          // Papers marked `priced` are left out of this comparison but still move the running
          // totals.
          if (each.moved < 0 && !each.priced && qty > 0)
            compare(`${each.no} ${sku} ${each.reason}`, gain, (cents / qty) * Math.max(each.moved, -qty), 5)
          qty += each.moved
          cents += gain
          // A stock may not be worth less than nothing, and once it is empty no value may stay
          // behind, give or take 5 cents.
          if (cents < -5 || (Math.abs(qty) < 1e-6 && Math.abs(cents) > 5))
            faults.push(`${each.no} ${sku}: ${qty} for ${cents / 100}`)
        }
        const value = await inside((change) => valueOf(change, sku))
        compare(`worth of ${sku}`, value.cents, cents)
        if (Math.abs(value.qty - qty) > 1e-5) faults.push(`${value.qty} ${sku}, by hand ${qty}`)
      }
      // What came out of production has cost what that has drawn.
      for (const { no } of await works()) {
        const { more } = await inside((change) => costOfMade(change, no))
        compare(`made by ${no}`, sum([...more.values()]), 0, 3)
      }
      // What has left for an order is in production until it is billed, and then its cost of sales.
      for (const { order_no, status } of await orders()) {
        const gained = (...reasons: string[]) =>
          sum(papers, (each) =>
            each.order_no === order_no && reasons.includes(each.reason) ? gainOf(each) : 0,
          )
        const [billed] = await inside(
          ({ sql }) => sql<{ cents: number | null }>`select sum(debit) as cents from fin_lines
            where company = ${company} and invoice <> 0 and code = '5001' and memo = ${order_no}`,
        )
        // Outgoing papers have a negative gain, so subtracting it adds cost. With 4,000 cents
        // issued and 3,000 received as made, 1,000 are still held, plus what was billed for the
        // order. Without any bill the sum is null, which becomes 0.
        const held = Number(billed!.cents) - gained('issue', 'line', 'made', 'sale')
        const sold = -gained('sold')
        // The two accounts together must hold this in any state of the order; the state decides
        // merely how it is split between them.
        compare(`books of ${order_no}`, end('5001', order_no) + end('6401', order_no), held + sold)
        if (SO_STATES[status].open) compare(`sold of ${order_no}`, end('6401', order_no), sold)
        else {
          // Only what unfinished work orders have drawn for it is still to come out of production.
          const inWork = await inside((change) => heldByWork(change, order_no))
          compare(`held for ${order_no}`, end('5001', order_no), inWork)
        }
      }
      const losses = sum(papers, (each) => (isUnbooked(each.reason) && !each.order_no ? -gainOf(each) : 0))
      // Open and settled amounts are taken together, so that settling does not change the total.
      // `union all` matters, as a plain union would merge equal amounts. They are noted as gains,
      // hence the minus below.
      const waiting = await inside(
        ({ sql }) => sql<{ cents: number | null }>`select sum(cents) as cents from (
          select cents from stock_unbooked where company = ${company}
          union all select cents from stock_settled where company = ${company}) as noted`,
      )
      compare('losses', -Number(waiting[0]!.cents ?? 0), losses)
      const gap = await get('/fin/stock/gap')
      const named = sum([...gap.causes, ...gap.rests], ({ amount }: { amount: number }) => amount)
      // The gap shown must be explained to the cent by the causes and rests listed with it.
      compare('gap', gap.gap * 100, named * 100, 1)

      // The orders, what nobody waits for, and the losses bear all that was paid and worked.
      const { total } = await get('/prod/wo/margins')
      // What customers with open orders still wait for, by product. Own orders are left out, as
      // nobody waits for those.
      const awaited = new Map<string, number>()
      for (const { own, items, status } of await orders())
        for (const line of own || !SO_STATES[status].open ? [] : items)
          awaited.set(line.product_code, (awaited.get(line.product_code) ?? 0) + undeliveredOf(line))
      let free = 0
      for (const sku of [steel, paste, paint, shelf]) {
        const { qty, cents, work } = await inside((change) => valueOf(change, sku))
        // The share of the stock that no open order waits for: with 40 there and 10 awaited, three
        // quarters of its value. The awaited rest is left to the orders, or it would count twice.
        // `|| 1` avoids dividing by an empty stock.
        free += toYuan(cents + work) * Math.max(0, 1 - (awaited.get(sku) ?? 0) / (qty || 1))
      }
      // `cost` and `work` carry no sign and are in yuan, so the direction of the paper decides:
      // what went out adds to the loss, and what was found lessens it.
      const lost = sum(papers, (each) =>
        isUnbooked(each.reason) && !each.order_no ? (each.moved < 0 ? 1 : -1) * (each.cost + each.work) : 0,
      )
      const bought = sum(papers, (each) => (each.reason === 'purchase' ? each.cost : 0))
      const ofChain = await inside((change) => CHAIN_WORK.all(change))
      // The 45 applies to the hours of the sales orders' work alone; the separate work orders
      // already come as money.
      const worked =
        sum(await inside((change) => WORKORDERS.all(change)), operationsCost) +
        sum(ofChain, ({ hours = {} }) => sum(Object.values(hours))) * 45
      // What has cost nothing so far is estimated there.
      if (!papers.some(({ reason, cost }) => reason === 'issue' && cost < 0.005))
        compare(
          'profit',
          (total.material + total.operations + free + lost) * 100,
          (bought + worked + fees) * 100,
          50,
        )
      expect(faults, told).toEqual([])
    }

    // Besides being the message of a failure, its length numbers the invoices and holds back the
    // next month, so each step must add exactly one entry.
    const log: string[] = []
    const names = Object.keys(steps)
    for (let step = 0; step < 60; step++) {
      // Four orders come first, so that the rest has something to work on. After that, half of the
      // steps come from the short list, where making and delivering stand twice, and half from all
      // the steps.
      const name =
        step < 4
          ? 'order'
          : random(2)
            ? any(['draw', 'make', 'make', 'deliver', 'deliver', 'sendBack'])
            : any(names)
      // A refusal belongs to the month like anything else. The first line of its message goes into
      // the log in brackets, and the run continues.
      const done = await steps[name]!().catch((refusal: Error) => `(${refusal.message.split('\n')[0]})`)
      log.push(`${name} ${typeof done === 'string' ? done : ''}`)
      // Checked after each step, so the last entry of the log names the one that broke the books.
      await expectRight(log.join('\n'))
    }
  },
)
