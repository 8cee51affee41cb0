/** A month in a factory whose devices contain modules, and these boards, which it also sells alone. */
import { expect, test } from 'vitest'
import type { DataOf } from '../../../../api/contract'
import { sum } from '../../../../api/money'
import { REASONS } from '../../../../api/purchasing/orders/rules'
import { undeliveredOf } from '../../../../api/sales/orders/rules'
import { PURCHASES } from '../../../purchasing/orders/orders'
import { shareTestApp } from '../../../testing/app'
import { openCompany } from '../../../testing/company'
import { material } from '../../../testing/materials'
import { CHAIN_ORDERS } from '../records'

/**
 * One app serves the whole file, so each test opens a company of its own number, and orders,
 * stores and costs of one test can't mix with those of another.
 */
const app = await shareTestApp()

/**
 * Enters the materials and then the bills, which need the codes that the saved materials came back
 * with. Everything it hands back works on this one company, and `order` closes over the board's
 * code to choose the unit.
 */
async function openFactory(company: number) {
  const { inside, post, get } = await openCompany(app, company)
  const enter = async (name: string, unit: string, price = 0, supplied?: true): Promise<string> =>
    (await post('/mat/save', material({ name, unit, price, supplied }))).sku
  const [chip, resistor, shell] = [
    await enter('芯片', '个', 2),
    await enter('电阻', '个', 0.01),
    await enter('外壳', '个', 4),
  ]
  // The film has no price and is supplied by the customer, so it is never among what `buy`
  // answers, though every device needs one.
  const film = await enter('贴膜', '张', 0, true)
  const [board, module] = [await enter('主板', '片'), await enter('模块', '个')]
  // One board costs 2 + 10 × 0.01 = 2.10 in material. A device holds three of them, one itself and
  // one in each of its two modules, and so takes 3 chips and 30 + 4 = 34 resistors. The sums in
  // the tests rest on these figures.
  const bills = {
    [board]: { [chip]: 1, [resistor]: 10 },
    [module]: { [board]: 1, [resistor]: 2 },
    DEV: { [module]: 2, [board]: 1, [shell]: 1, [film]: 1 },
    TV: { [board]: 1, [shell]: 2 },
  }
  for (const [product_code, parts] of Object.entries(bills))
    for (const [sku, qty] of Object.entries(parts))
      await post('/cost/bom/save', { product_code, product_name: '', sku, mat_name: '', qty, loss_pct: 0 })

  async function order(product_code: string, qty: number, price = 0) {
    const unit = product_code === board ? '片' : '台'
    const items = [{ product_code, product_name: '', unit, qty, price }]
    // Without a price it is an order for the own store, which brings no revenue and whose goods
    // are free for other orders.
    const head = { customer_id: 0, customer_name: '海科', own: !price, order_date: '', deliver_date: '' }
    const { id: order_id } = await post('/so/save', { ...head, items })
    return {
      plan: async () => (await post('/so/to-wo', { order_id })).created as number,
      deliver: () => post('/so/deliver', { order_id }),
      replace: () => post('/so/replace', { order_id }),
      /** Whether the list offers to hand it to production. */
      lacks: async () =>
        (await get('/so/list')).list.find(({ id }: { id: number }) => id === order_id).makeable as boolean,
      /** Makes some of what it lacks most: first of the boards, then of the modules. Answers what. */
      async makeNext(most: number, hours: number) {
        const { wos }: DataOf<'GET /so/detail'> = await get(`/so/detail?id=${order_id}`)
        const levels = ['主板', '模块']
        // Adding 3 before the remainder turns the index into a rank: boards get 0, modules 1, and
        // a product that isn't in the list goes from -1 to 2, so it comes last. Parts are thus
        // made before what they go into.
        const [wo] = wos
          .filter(({ status }) => status < 2)
          .toSorted(
            (a, b) => ((levels.indexOf(a.product_name) + 3) % 3) - ((levels.indexOf(b.product_name) + 3) % 3),
          )
        // The random months count on this error: it ends the step before any hours are added, and
        // is logged like a refusal by the server.
        if (!wo) throw new Error('nothing to make')
        if (wo.unissued) await post('/wo/issue', { wo_id: wo.id })
        // Never more than the work order still has open, so a caller may ask for any number and
        // must read from the answer what was really made.
        const good_qty = Math.min(most, wo.qty - wo.done_qty)
        await post('/wo/finish', { wo_id: wo.id, good_qty, bad_qty: 0, hours })
        return `${good_qty} ${wo.product_name}`
      },
      /** Makes so many of what its open work orders are for; the spoilt ones come last. */
      async make(what: string, good_qty: number, hours?: number, bad_qty = 0) {
        const { wos }: DataOf<'GET /so/detail'> = await get(`/so/detail?id=${order_id}`)
        // Takes the first open work order of that name. There has to be one, so `plan` must have
        // been called before.
        const wo = wos.find(({ product_name, status }) => product_name === what && status < 2)!
        await post('/wo/issue', { wo_id: wo.id })
        await post('/wo/finish', { wo_id: wo.id, good_qty, bad_qty, hours })
      },
    }
  }

  /** Buys what the plan proposes, and answers that. What the customer supplies comes by itself. */
  async function buy() {
    const plan: DataOf<'POST /mrp/from-so'> = await post('/mrp/from-so')
    const short = plan.rows.filter((row) => row.suggest_qty)
    const named = Object.fromEntries(short.map((row) => [row.mat_name, row.suggest_qty]))
    // The row for the supplied film counts by its net quantity, as it is not for the company to
    // buy.
    const supplied = plan.rows.find((row) => row.from === '客户')?.net_qty
    if (supplied) {
      const coming = { kind: '入库', sku: film, wh: 'WH-01', qty: supplied, loc: '', rel: '客供', by: '' }
      await post('/wms/doc/book', coming)
    }
    // This comes after the film was booked in, because a plan may lack the film and nothing else.
    // No purchase is made from an empty proposal.
    if (!short.length) return named
    await post('/mrp/to-po', { plan_id: plan.plan_id })
    // While it is on its way, nobody buys it again.
    const again: DataOf<'POST /mrp/from-so'> = await post('/mrp/from-so')
    // The purchases exist now but nothing has arrived, so a second plan must count what is in
    // transit and propose nothing.
    expect(again.rows.filter((row) => row.suggest_qty)).toEqual([])
    for (const { iid, got, qty } of await inside((change) => PURCHASES.all(change)))
      if (!got)
        await post('/pur/receipt/create', {
          iid,
          total: qty,
          good: qty,
          why: REASONS[0],
          wh: 'WH-01',
          loc: '',
        })
    // What had no receipt yet has now arrived in full and good, so production can start right
    // after `buy`.
    return named
  }

  /** What the orders for these products have cost. */
  async function borneBy(...products: string[]) {
    const { rows }: DataOf<'GET /prod/wo/margins'> = await get('/prod/wo/margins')
    // Adds up all orders for a product, material and hours together. A test that uses it for one
    // order must have no second order for the same product.
    return products.map((prod) => sum(rows, (row) => (row.prod === prod ? row.material + row.operations : 0)))
  }
  return { get, post, inside, chip, board, module, order, buy, borneBy }
}

/**
 * A precision of 1 lets the sums differ by less than 0.05 yuan, which leaves room for cents that
 * were rounded on the way.
 */
const near = (yuan: number) => expect.closeTo(yuan, 1)

test('what is proposed, what lies there in the end and what each order has cost agree with a page kept by hand', async () => {
  const { get, board, order, buy } = await openFactory(7391)

  // 20 boards leave as they are. 10 devices take 20 modules, and 30 boards with those in the modules.
  const boards = await order(board, 20, 5)
  const devices = await order('DEV', 10, 50)
  // 20 + 30 boards take 50 chips and 500 resistors, the 20 modules another 40 resistors, and the
  // devices 10 shells.
  expect(await buy()).toEqual({ 芯片: 50, 电阻: 540, 外壳: 10 })
  expect(await boards.plan()).toBe(1)
  await boards.make('主板', 20, 1)
  await boards.deliver()
  // One work order each for the devices, their modules and their boards.
  expect(await devices.plan()).toBe(3)
  // 29 good and 1 spoilt use up the 30 that were planned. The modules then take 20, which leaves 9
  // boards for 10 devices.
  await devices.make('主板', 29, 1, 1)
  await devices.make('模块', 20, 2)
  // One board was spoilt, so another one is made, and its parts are bought.
  expect(await devices.lacks()).toBe(true)
  expect(await buy()).toEqual({ 芯片: 1, 电阻: 10 })
  expect(await devices.plan()).toBe(1)
  expect(await devices.lacks()).toBe(false)
  await devices.make('主板', 1)
  await devices.make('DEV', 10, 5)
  await devices.deliver()

  // 60 boards for the own store serve 40 television sets, and 5 devices with their 10 modules.
  const reserve = await order(board, 60)
  expect(await buy()).toEqual({ 芯片: 60, 电阻: 600 })
  expect(await reserve.plan()).toBe(1)
  const [sets, more] = [await order('TV', 40, 30), await order('DEV', 5, 50)]
  // No chips are proposed, though no board has been made yet: the 60 in production cover the 40 +
  // 15 that these orders take. The shells are 80 + 5, and the resistors are for 10 modules.
  expect(await buy()).toEqual({ 外壳: 85, 电阻: 20 })
  await reserve.make('主板', 60, 2)
  // The 60 boards lie there by now, so the sets need a work order for themselves alone, and the
  // devices one more for their modules.
  expect([await sets.plan(), await more.plan()]).toEqual([1, 2])
  await sets.make('TV', 40, 4)
  await more.make('模块', 10, 1)
  await more.make('DEV', 5, 2.5)
  for (const each of [sets, more]) await each.deliver()
  expect(await buy().catch(() => 'nothing is open')).toBe('nothing is open')

  const { list }: DataOf<'GET /stock/list'> = await get('/stock/list')
  expect(list.flatMap(({ name, qty }) => (qty ? [[name, qty]] : []))).toEqual([['主板', 5]])
  // 60 - 40 - 15 leaves 5 boards, at 2.10 each. Their share of the hours is not part of this
  // worth.
  expect(await get('/fin/stock/gap')).toMatchObject({ worth: 10.5, gap: 0 })
  const { rows }: DataOf<'GET /prod/wo/margins'> = await get('/prod/wo/margins')
  // Dropping rows without revenue leaves out the order for the store. An hour costs 45 yuan. The
  // first devices bear 31 boards, the spoilt one included: 31 × 2.1 = 65.1. The 60 boards took 2
  // hours, so each carries 90 / 60 = 1.5 into the product that uses it.
  const sold = rows.filter(({ revenue }) => revenue).toReversed()
  // Material with the parts that it went through and the work on these, and then the work on the product itself.
  expect(sold.map((row) => [row.prod, row.revenue, row.material, row.operations])).toEqual([
    ['主板', 100, 42, 45],
    ['DEV', 500, 65.1 + 0.4 + 40 + 45 + 90, 225],
    ['TV', 1200, 40 * 2.1 + 80 * 4 + 40 * 1.5, 180],
    ['DEV', 250, 15 * 2.1 + 0.2 + 5 * 4 + 15 * 1.5 + 45, 112.5],
  ])
})

test('boards that come back are made again, and serve other products only once they were found good', async () => {
  const { get, post, board, order, buy, borneBy } = await openFactory(7392)
  const boards = await order(board, 20, 5)
  await buy()
  await boards.plan()
  await boards.make('主板', 20, 1)
  await boards.deliver()
  const [sent] = await get(`/wms/sent?sku=${board}`)
  // The paper names the delivery that the boards went out with, which makes it a return of that
  // order.
  const paper = { kind: '入库', sku: board, wh: 'WH-02', qty: 5, loc: '', rel: '', by: '', order: sent.no }
  await post('/wms/doc/book', paper)
  const { list }: DataOf<'GET /qc/insp/list'> = await get('/qc/insp/list?result=待检')
  const { id } = list.find(({ qty }) => qty === 5)!
  await boards.replace()
  const sets = await order('TV', 5, 30)
  // The five that came back still wait for inspection and don't count, so boards are needed for
  // the replacement and for the sets: 5 + 5.
  expect(await buy()).toEqual({ 芯片: 10, 电阻: 100, 外壳: 10 })
  expect(await boards.plan()).toBe(1)
  await boards.make('主板', 5)
  await boards.deliver()

  await post('/qc/insp/submit', { id, ok_qty: '5', ng_qty: '0', defect_type: '', note: '' })
  // They lie there now, so only the sets themselves are made.
  expect(await sets.plan()).toBe(1)
  await sets.make('TV', 5)
  await sets.deliver()
  // What was bought for the boards of the sets is left.
  const stock: DataOf<'GET /stock/list'> = await get('/stock/list')
  const left = stock.list.flatMap(({ name, qty }) => (qty ? [[name, qty]] : []))
  expect(Object.fromEntries(left)).toEqual({ 芯片: 5, 电阻: 50 })
  // Five of them had come back, and five were new, with no hours. They lay there together, so each has cost their mean.
  const mixed = 5 * 2.1 + (5 * 2.25) / 2
  // That is 56.125 for the sets and 81.375 for the boards. Together they make 137.5, just what 25
  // boards, one hour and 10 shells cost.
  expect(await borneBy('TV', '主板')).toEqual([mixed + 10 * 4, 15 * (2.1 + 2.25) + mixed].map(near))
})

test('boards that other products take from an order cost only these, and it bears those that are made for it anew', async () => {
  const { post, inside, board, order, buy, borneBy } = await openFactory(7393)
  const boards = await order(board, 20, 5)
  await buy()
  await boards.plan()
  await boards.make('主板', 20, 1)
  const sets = await order('TV', 5, 30)
  await buy()
  await sets.plan()
  // The sets use five of the 20 boards that were made for the other order, which is why that one
  // has to plan five more below.
  await sets.make('TV', 5)
  expect(await boards.plan()).toBe(1)
  await boards.make('主板', 5)
  for (const each of [boards, sets]) await each.deliver()
  // The five boards take their 2.25 of work each along to the sets. The five made in their place
  // had no hours, so the first order bears work for 15 boards but material for 20.
  expect(await borneBy('TV', '主板')).toEqual([5 * 2.1 + 10 * 4 + 5 * 2.25, 20 * 2.1 + 15 * 2.25].map(near))
  // The first chips had cost twice as much, which each of them bears for its own boards.
  const { iid } = (await inside((change) => PURCHASES.all(change))).find(({ mat }) => mat === '芯片')!
  await post('/pur/order/price', { iid, was: { price: 2 }, now: { price: 4 } })
  // Only the first 20 boards hold the dearer chips, 4.1 instead of 2.1 each. Five of these are in
  // the sets, and the five made later keep the old price.
  const dearer = [5 * 4.1 + 10 * 4 + 5 * 2.25, 15 * 4.1 + 5 * 2.1 + 15 * 2.25]
  expect(await borneBy('TV', '主板')).toEqual(dearer.map(near))
})

// In these, boards that were made for customers go into devices, too, and what comes back is used again.
const SEEDS = Number(process.env.SEEDS ?? 4)

// The number of the month is its seed, so a month that fails can be run again with the same steps.
// SEEDS in the environment asks for more than four.
test.each(Array.from({ length: SEEDS }, (_, at) => at + 1))(
  'in random month %i, orders, stores and losses add up to what was bought and worked, and no order that has ended changes',
  async (month) => {
    let seed = month * 7919
    // The product stays far below 2^53, so it is exact and the sequence is the same everywhere.
    // With nothing to choose from, `random(0)` is NaN, the lookup finds nothing, and the step ends
    // as a refusal.
    const random = (below: number) => (seed = (seed * 48_271) % 2_147_483_647) % below
    const company = 73_930 + month
    const { get, post, inside, chip, board, module, order, buy } = await openFactory(company)
    const orders: Awaited<ReturnType<typeof order>>[] = []
    const log: string[] = []
    let [worked, price] = [0, 2]
    // The cost rows of each ended order as last seen. Steps that may rightly change them must
    // remove them here, or the check at the end of the loop fails.
    const kept = new Map<string, unknown>()
    const finished: { id: number; hours: number }[] = []
    const steps = {
      async order() {
        const [what, qty, sold] = [['DEV', 'TV', board, module][random(4)]!, 1 + random(20), random(3)]
        orders.push(await order(what, qty, sold && 50))
        return `${qty} ${what}`
      },
      async price() {
        const was = { price }
        price = 1 + random(9)
        await post('/mat/edit', { sku: chip, was, now: { price } })
      },
      async make(own = orders[random(orders.length)]!) {
        // Having nothing to buy or to plan is no reason to stop, since earlier work orders may
        // still be open.
        await buy().catch(() => {})
        await own.plan().catch(() => {})
        const hours = random(6)
        const made = await own.makeNext(1 + random(20), hours)
        // Counted after the work was accepted, as a refusal above leaves this line unreached.
        worked += hours * 45
        finished.push({ id: (await get('/wms/docs')).list[0].id, hours })
        return `${made} in ${hours} h`
      },
      /** The last ones never were. */
      async unmake() {
        const { id, hours } = finished.at(-1)!
        await post('/wms/doc/undo', { id })
        // The entry goes once the server has undone it, so a refused undo leaves hours and list as
        // they were.
        finished.pop()
        worked -= hours * 45
        kept.clear()
        return `in ${hours} h`
      },
      async lose() {
        const sku = ['TV', board, module][random(3)]!
        const paper = { kind: '出库', sku, wh: 'WH-02', qty: 1 + random(3), loc: '', rel: '展会样品', by: '' }
        await post('/wms/doc/book', paper)
        return `${paper.qty} ${sku}`
      },
      async correct() {
        const bought = (await inside((change) => PURCHASES.all(change))).filter(({ got }) => got)
        const { iid, price: was } = bought[random(bought.length)]!
        const now = 1 + random(9)
        await post('/pur/order/price', { iid, was: { price: was }, now: { price: now } })
        kept.clear()
        return `${iid} ${was} → ${now}`
      },
      deliver: (own = orders[random(orders.length)]!) => own.deliver(),
      async back() {
        const sku = ['TV', board, module][random(3)]!
        const sent: DataOf<'GET /wms/sent'> = await get(`/wms/sent?sku=${sku}`)
        const { no, order: from, qty: most, way } = sent.find((each) => each.way === '退货')!
        const qty = 1 + random(most)
        await post('/wms/doc/book', {
          kind: '入库',
          sku,
          wh: 'WH-02',
          qty,
          loc: '',
          rel: '',
          by: '',
          order: no,
        })
        const { list }: DataOf<'GET /qc/insp/list'> = await get('/qc/insp/list?result=待检')
        // Everything that waits is passed as good, so that returned goods can be used again in
        // later steps.
        for (const { id, qty: ok } of list)
          await post('/qc/insp/submit', { id, ok_qty: `${ok}`, ng_qty: '0', defect_type: '', note: '' })
        // A return changes the costs of the order it came from, and of no other ended one, so the
        // rest stay under watch.
        kept.delete(from)
        return `${way} ${qty} of ${from}`
      },
    }
    // The first three steps are orders, so that the others find something to work on. A refused
    // step is logged and the books are still checked after it.
    for (let step = 0; step < 60; step++) {
      const name =
        step < 3
          ? 'order'
          : (
              [
                'order',
                'price',
                'make',
                'make',
                'make',
                'deliver',
                'back',
                'unmake',
                'correct',
                'lose',
              ] as const
            )[random(10)]!
      const done = await steps[name]().catch((refusal: Error) => `(${refusal.message})`)
      log.push(`${name} ${typeof done === 'string' ? done : ''}`)
      const { rows }: DataOf<'GET /prod/wo/margins'> = await get('/prod/wo/margins')
      const borne = sum(rows, ({ material, operations }) => material + operations)
      // What the stores hold for customers is a cost of their orders already.
      const awaited = new Map<string, number>()
      for (const { own, items } of await inside((change) => CHAIN_ORDERS.all(change)))
        for (const line of own ? [] : items)
          awaited.set(line.product_code, (awaited.get(line.product_code) ?? 0) + undeliveredOf(line))
      const stored = await inside(
        ({ sql }) => sql<{ sku: string; qty: number; worth: number }>`
          select sku, qty, (cents + work) / 100.0 as worth from stock_values where company = ${company}`,
      )
      const [lost] = await inside(
        ({ sql }) => sql<{ yuan: number | null }>`
        select sum(cost + work) as yuan from stock_docs where company = ${company} and reason = 'hand' and moved < 0`,
      )
      // What no customer's order bears: losses booked by hand, and the part of each store that
      // nobody awaits. With 10 pieces worth 100 and 4 awaited, 60 are free, and the other 40 are
      // in `borne` already. An empty store divides by 1 instead of 0.
      const free =
        (lost!.yuan ?? 0) +
        sum(stored, ({ sku, qty, worth }) => worth * (1 - (awaited.get(sku) ?? 0) / (qty || 1)))
      const bought = sum(await inside((change) => PURCHASES.all(change)), (line) => line.got * line.price!)
      // Each yuan paid for received goods or for hours must be found again in an order, a loss or
      // a free store, to within half a yuan. The log shows the steps that led to a mismatch.
      expect(borne + free, log.join('\n')).toBeCloseTo(bought + worked, 0)
      const { list }: DataOf<'GET /so/list'> = await get('/so/list')
      for (const { order_no, status } of list) {
        const own = rows
          .filter((row) => row.order === order_no)
          .map((row) => [row.no, row.material, row.operations])
        // An order seen ended for the first time is compared with itself, which passes, and is
        // remembered on the next line. From then on its rows must stay equal.
        if (status === 3) expect(own, log.join('\n')).toEqual(kept.get(order_no) ?? own)
        if (status === 3) kept.set(order_no, own)
      }
    }
  },
)
