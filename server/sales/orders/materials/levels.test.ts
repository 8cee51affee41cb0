/** What a factory makes itself, and uses in other products. */
import { expect, test } from 'vitest'
import { REASONS } from '../../../../api/purchasing/orders/rules'
import { PURCHASES } from '../../../purchasing/orders/orders'
import { shareTestApp } from '../../../testing/app'
import { openCompany } from '../../../testing/company'
import { material } from '../../../testing/materials'
import { stockShelf } from '../../../testing/shelf'
import { bookStock } from '../../../warehouse/stock/stock'
import { PRODUCT_BILLS } from './product-bills'

const app = await shareTestApp()

/**
 * A device holds three boards, one directly and one in each of its two modules. Taken down to what
 * is bought, that is 3 chips, 3 × 10 + 2 × 2 = 34 resistors and 1 shell, the figures that the
 * tests below multiply. Every test passes a company number of its own, since the app is shared.
 */
async function openFactory(company: number) {
  const { inside, post, get } = await openCompany(app, company)
  const make = async (name: string, unit: string, price = 0) =>
    (await post('/mat/save', material({ name, unit, price }))).sku as string
  const [chip, resistor, shell] = [
    await make('芯片', '个', 2),
    await make('电阻', '个', 0.01),
    await make('外壳', '个', 4),
  ]
  const [board, module] = [await make('主板', '片'), await make('模块', '个')]
  const bills = {
    [board]: { [chip]: 1, [resistor]: 10 },
    [module]: { [board]: 1, [resistor]: 2 },
    DEV: { [module]: 2, [board]: 1, [shell]: 1 },
  }
  const bill = (product_code: string, sku: string, qty: number) =>
    post('/cost/bom/save', { product_code, product_name: product_code, sku, mat_name: '', qty, loss_pct: 0 })
  for (const [code, parts] of Object.entries(bills))
    for (const [sku, qty] of Object.entries(parts)) await bill(code, sku, qty)
  const order = async (product_code: string, qty: number, unit: string, customer_name = '海科电气') => {
    const items = [{ product_code, product_name: '', unit, qty, price: 50 }]
    const head = { customer_id: 0, customer_name, order_date: '', deliver_date: '' }
    return post('/so/save', { ...head, items, confirmed: true })
  }
  const put = (sku: string, qty: number) =>
    inside((change) => stockShelf(change, [{ sku, wh: 'WH-01', qty }]))
  /** What is to be bought, by name. */
  async function toBuy() {
    // Each call reckons anew and keeps the result as the plan of the orders, in place of an
    // earlier one without a purchase. It is refused when no sales order awaits materials, so an
    // empty result means that orders are open but nothing has to be bought for them.
    const { rows } = await post('/mrp/from-so')
    const short = (rows as { mat_name: string; suggest_qty: number }[]).filter((row) => row.suggest_qty)
    return Object.fromEntries(short.map((row) => [row.mat_name, row.suggest_qty]))
  }
  return { inside, post, get, bill, order, put, toBuy, chip, resistor, shell, board, module }
}

test('the plan buys the parts of what is made, to any depth, and counts each stock once', async () => {
  const { order, put, toBuy, bill, chip, board, module } = await openFactory(731)
  await order('DEV', 2, '箱(5台)')
  expect(await toBuy()).toEqual({ 芯片: 30, 电阻: 340, 外壳: 10 })
  await put(board, 12)
  await put(chip, 3)
  // Of the 30 boards, 12 are there, so 18 are made: they take 18 − 3 chips, and 18 × 10 resistors
  // plus 40 for the 20 modules. The stock of boards is used once, though boards are needed at two
  // levels.
  expect(await toBuy()).toEqual({ 芯片: 15, 电阻: 220, 外壳: 10 })
  // A customer's boards are made in addition, and the factory's own ones are those that it lacks.
  await order(board, 5, '片')
  expect(await toBuy()).toEqual({ 芯片: 20, 电阻: 270, 外壳: 10 })
  // 18 is just what the devices lack, 30 − 12, so this order under the factory's own name adds
  // nothing.
  await order(board, 18, '片', '第731厂')
  expect(await toBuy()).toEqual({ 芯片: 20, 电阻: 270, 外壳: 10 })

  // A module already contains a board, so with a module in the board's bill, expanding it would
  // never end. The direct case below is refused alike.
  await expect(bill(board, module, 1)).rejects.toThrow('本身要用到该产品')
  await expect(bill(board, board, 1)).rejects.toThrow('本身要用到该产品')
})

test('an order makes the parts that it lacks, and bears what they have cost', async () => {
  const { inside, post, get, order, put, toBuy, bill, chip, resistor, shell, board } = await openFactory(732)
  await bill('TV', board, 1)
  await put(board, 10)
  // Together they need 50 + 30 = 80 boards. With 10 there, 70 are made, which take 70 chips and
  // 700 + 40 resistors.
  const [sets, devices] = [await order('TV', 50, '台'), await order('DEV', 10, '台')]
  // Of 50 boards, 10 are there.
  expect(await post('/so/to-wo', { order_id: sets.id })).toEqual({ created: 2 })
  expect(await toBuy()).toEqual({ 芯片: 70, 电阻: 740, 外壳: 10 })
  expect(await post('/so/to-wo', { order_id: devices.id })).toEqual({ created: 3 })
  expect(await toBuy()).toEqual({ 芯片: 70, 电阻: 740, 外壳: 10 })
  await expect(post('/so/to-wo', { order_id: devices.id })).rejects.toThrow('已生成过工单')

  const buy = (sku: string, qty: number, price: number) =>
    inside((change) =>
      bookStock(change, [{ sku, wh: 'WH-01', qty, paid: qty * price }], { as: 'purchase', rel: '到货' }),
    )
  await buy(chip, 70, 3)
  await buy(resistor, 740, 0.01)
  await buy(shell, 10, 4)
  expect(await toBuy()).toEqual({})
  const { list } = await get('/wo/list')
  // Parts come before whatever they are used in, and the last have been made for the products before them.
  for (const { id, qty } of list) {
    await post('/wo/issue', { wo_id: id })
    await post('/wo/finish', { wo_id: id, good_qty: qty, bad_qty: 0 })
  }
  for (const { id } of [sets, devices]) await post('/so/deliver', { order_id: id })
  const { rows } = await get('/prod/wo/margins')
  const costs = (rows as { prod: string; material: number }[]).map(({ prod, material }) => [prod, material])
  // The 10 boards from the start carry no cost. The 30 made first, at 3.1 each, bring the average
  // to 93 / 40 = 2.325, so the devices bear 30 × 2.325, 0.4 for the modules' resistors and 40 for
  // shells: 110.15. The sets take the last 10 at 2.325 and 40 new ones at 3.1: 147.25. Together
  // that is the 257.4 paid. The filter drops the rows whose cost has passed on to these two.
  expect(costs.filter(([, cost]) => cost)).toEqual([
    ['DEV', 110.15],
    ['TV', 147.25],
  ])
})

// A board costs 2 + 10 × 0.01 = 2.1 here, so 100 are worth 210. Both ways of working, through
// `/so/to-wo` and `/wo` or through `/prod/wo`, have to end in the same figures.
test.each(['chain', 'production'])(
  'boards for the own stores come in at their cost, by the %s',
  async (way) => {
    const { inside, post, get, order, bill, chip, resistor, board } = await openFactory(
      way === 'chain' ? 733 : 734,
    )
    await bill('TV', board, 1)
    const own = { customer_id: 0, customer_name: '', own: true, order_date: '', deliver_date: '' }
    const items = [{ product_code: board, product_name: '', unit: '片', qty: 100, price: 0 }]
    const boards = await post('/so/save', { ...own, items })
    const sets = await order('TV', 60, '台')
    await inside(async (change) => {
      const lines = [
        { sku: chip, wh: 'WH-01', qty: 100, paid: 200 },
        { sku: resistor, wh: 'WH-01', qty: 1000, paid: 10 },
      ]
      await bookStock(change, lines, { as: 'purchase', rel: '到货' })
    })
    const state = async () => {
      const { items: lines, order: head } = await get(`/so/detail?id=${boards.id}`)
      return [head.status, lines[0].produced_qty, (await get('/fin/stock/gap')).worth]
    }
    if (way === 'chain') {
      expect(await post('/so/to-wo', { order_id: boards.id })).toEqual({ created: 1 })
      // What is being made needn't be made again.
      expect(await post('/so/to-wo', { order_id: sets.id })).toEqual({ created: 1 })
      const { list } = await get('/wo/list')
      const make = async (wo_id: number, good_qty: number) =>
        post('/wo/finish', { wo_id, good_qty, bad_qty: 0 })
      // `list[1]` is the older work order, the one for the boards. It has to be finished before
      // `list[0]` is issued, as the sets are made of its boards.
      await post('/wo/issue', { wo_id: list[1].id })
      await make(list[1].id, 40)
      // All the material has been issued, but the 40 boards that came in are worth just their
      // share, 40 × 2.1 = 84.
      expect(await state()).toEqual([1, 40, 84])
      await make(list[1].id, 60)
      await post('/wo/issue', { wo_id: list[0].id })
      await make(list[0].id, 60)
    } else {
      // The steps follow the work: material is picked, the pieces are reported, then received into
      // WH-02. The boards go through it first, so that the sets find them at their pick.
      const make = async (order_no: string, qty: number, unit: string) => {
        const work = { order: order_no, qty, unit, machine: '', team: '', plan: '', due: '' }
        const { no } = await post('/prod/wo/save', work)
        await post('/bom/pick', { no })
        await post('/prod/wo/report', { no, qty })
        return post('/prod/wo/receive', { no, qty, wh: 'WH-02', loc: '', quality: '合格' })
      }
      expect(await make(boards.order_no, 100, '片')).toMatchObject({ sku: board })
      await make(sets.order_no, 60, '台')
    }
    // 60 boards have left for the sets, which lie there, too.
    expect(await state()).toEqual([3, 100, 84 + 126])
    expect((await get('/fin/stock/gap')).gap).toBe(0)
    // The boards' 210 has gone on: 126 with the 60 used in the sets, 84 with the 40 still in
    // stock. Nothing is left to charge to the boards' own row.
    const { rows } = await get('/prod/wo/margins')
    expect(rows).toMatchObject([
      { prod: 'TV', material: 126 },
      { prod: '主板', material: 0, revenue: 0 },
    ])
  },
)

test('what is there is picked first, another material closes a gap, and only what is chosen is bought', async () => {
  const { post, get, order, put, toBuy, chip, resistor, shell, board } = await openFactory(736)
  const { order_no } = await order(board, 10, '片')
  const plan = await post('/mrp/from-so')
  // `skus` narrows the purchase to the chips, 10 × 2 = 20, which needs no approval. They count as
  // on order from here on, so the next plan has just the resistors.
  expect(await post('/mrp/to-po', { plan_id: plan.plan_id, skus: [chip] })).toMatchObject({ waits: false })
  expect(await toBuy()).toEqual({ 电阻: 100 })
  await put(resistor, 60)
  await put(chip, 10)
  await put(shell, 40)
  const work = { order: order_no, qty: 10, unit: '片', machine: '', team: '', plan: '', due: '' }
  const { no } = await post('/prod/wo/save', work)
  // Of 100 resistors 60 are there. The pick is refused as a whole, unless `part` asks for what
  // there is; the 40 shells then stand in for the rest, and 60 + 40 make up the 100 picked.
  await expect(post('/bom/pick', { no })).rejects.toThrow('电阻 缺 40个')
  const { pick } = await post('/bom/pick', { no, part: true })
  expect(pick.items).toMatchObject([{ qty: 10 }, { qty: 60 }])
  await post('/prod/wo/pick', { no, sku: shell, wh: 'WH-01', qty: 40, by: '', instead: resistor })
  const { needs } = await get(`/bom/match?no=${no}`)
  expect(needs).toMatchObject([{ need: 0 }, { need: 0, picked: 100 }])
  // With everything picked, the order no longer awaits materials, so the proof here is a refusal
  // and not an empty list.
  await expect(toBuy()).rejects.toThrow('没有待备料的销售订单')
})

test('a price that is corrected later reaches the boards that are stored, and whoever has used some', async () => {
  const { inside, post, get, order, bill, chip, resistor, board } = await openFactory(740)
  await bill('TV', board, 1)
  const buy = { supplier_id: '', expect_date: '', wh: 'WH-01' }
  await post('/pur/order/save', { ...buy, items: [{ sku: chip, qty: 100, price: 2, unit: '个' }] })
  const { iid } = (await inside((change) => PURCHASES.all(change)))[0]!
  const arrival = { iid, total: 100, good: 100, why: REASONS[0], wh: 'WH-01', loc: '' }
  await post('/pur/receipt/create', arrival)
  await inside((change) => stockShelf(change, [{ sku: resistor, wh: 'WH-01', qty: 1000 }]))
  const own = { customer_id: 0, customer_name: '', own: true, order_date: '', deliver_date: '' }
  const items = [{ product_code: board, product_name: '', unit: '片', qty: 100, price: 0 }]
  const boards = await post('/so/save', { ...own, items })
  const sets = await order('TV', 60, '台')
  // Boards go first: once the 100 are in stock, the sets need no work order for parts, and the
  // first entry of the list is the one just created.
  for (const { id } of [boards, sets]) {
    await post('/so/to-wo', { order_id: id })
    const [{ id: wo_id, qty }] = (await get('/wo/list')).list
    await post('/wo/issue', { wo_id })
    await post('/wo/finish', { wo_id, good_qty: qty, bad_qty: 0 })
  }
  const state = async () => {
    const { worth, gap } = await get('/fin/stock/gap')
    const { rows } = await get('/prod/wo/margins')
    return [worth, gap, rows.find(({ prod }: { prod: string }) => prod === 'TV').material]
  }
  const before = await state()
  // A chip has cost ¥5, not ¥2: 40 boards are still there, and 60 are in the sets beside them.
  await post('/pur/order/price', { iid, was: { price: 2 }, now: { price: 5 } })
  // Each of the 100 chips costs 3 more. The worth rises by all 300, as the 60 sets haven't been
  // delivered yet, and the sets' own material by 60 × 3 = 180.
  expect(await state()).toEqual([before[0] + 300, before[1], before[2] + 180])
})

test('boards that a customer has ordered lie beside the own ones without making these cheaper', async () => {
  const { inside, post, get, order, bill, chip, resistor, board } = await openFactory(741)
  await bill('TV', board, 1)
  const buy = { supplier_id: '', expect_date: '', wh: 'WH-01' }
  await post('/pur/order/save', { ...buy, items: [{ sku: chip, qty: 60, price: 2, unit: '个' }] })
  const { iid } = (await inside((change) => PURCHASES.all(change)))[0]!
  await post('/pur/receipt/create', { iid, total: 60, good: 60, why: REASONS[0], wh: 'WH-01', loc: '' })
  await inside((change) => stockShelf(change, [{ sku: resistor, wh: 'WH-01', qty: 600 }]))
  const orders = [await order(board, 20, '片'), await order('TV', 40, '台')]
  for (const { id } of orders) await post('/so/to-wo', { order_id: id })
  // The later order's work leads this list, boards before sets, and the first order's 20 boards
  // are at its end. Bringing these forward puts both lots of boards into the stock together before
  // the sets take theirs.
  const { list } = await get('/wo/list')
  // The customer's 20 boards are there before the other 40 are made and used.
  for (const { id, qty } of [list.at(-1), ...list.slice(0, -1)]) {
    await post('/wo/issue', { wo_id: id })
    await post('/wo/finish', { wo_id: id, good_qty: qty, bad_qty: 0 })
  }
  const costs = async () => {
    const { rows } = await get('/prod/wo/margins')
    const sold = rows.filter(({ revenue }: { revenue: number }) => revenue)
    return [
      ...sold.map(({ material }: { material: number }) => material),
      (await get('/fin/stock/gap')).worth,
    ]
  }
  // At 2.1 a board, the 40 sets cost 84 and the customer's 20 boards 42. If those 20 lay there at
  // no value and were averaged in, the sets would get 40 × 84 / 60 = 56.
  expect(await costs()).toEqual([84, 42, 126])
  for (const { id } of orders) await post('/so/deliver', { order_id: id })
  expect(await costs()).toEqual([84, 42, 0])
  await post('/pur/order/price', { iid, was: { price: 2 }, now: { price: 5 } })
  // The 3 more per chip reach what was delivered: 40 × 3 on top of 84, and 20 × 3 on top of 42.
  // The stock is empty and stays at 0.
  expect(await costs()).toEqual([204, 102, 0])
})

test('a new material is never taken for a product whose code somebody has typed', async () => {
  const { post, order, bill, chip } = await openFactory(742)
  // `openFactory` has saved five materials, the chip first, so the chip's number + 5 is the next
  // one. If the chip were P-0101, the two orders and the bill would take up P-0106 to P-0108, and
  // the paint would get P-0109.
  const next = (skip: number) => `P-0${Number(chip.slice(2)) + 5 + skip}`
  // One is made and sent, one is only ordered, and one has only a bill.
  const made = await order(next(0), 1, '台')
  await post('/so/to-wo', { order_id: made.id })
  await post('/wo/finish', { wo_id: 1, good_qty: 1, bad_qty: 0 })
  await post('/so/deliver', { order_id: made.id })
  await order(next(1), 1, '台')
  await bill(next(2), chip, 1)
  const paint = await post('/mat/save', material({ name: '油漆', unit: '公斤' }))
  expect(paint).toEqual({ sku: next(3) })
})

test('another material closes a gap of a chain order, too', async () => {
  const { post, get, order, put, chip, resistor, shell, board } = await openFactory(738)
  const { id } = await order(board, 10, '片')
  await post('/so/to-wo', { order_id: id })
  await put(chip, 10)
  await put(shell, 100)
  const [{ id: wo_id, wo_no: no }] = (await get('/wo/list')).list
  await expect(post('/wo/issue', { wo_id })).rejects.toThrow('库存不足')
  const pick = { no, sku: shell, wh: 'WH-01', qty: 100, by: '', instead: resistor }
  expect(await post('/prod/wo/pick', pick)).toEqual({ left: 0, st: '生产中' })
  // The resistors' line is covered by the shells, so this issue takes the chips alone. The line
  // then shows 100 issued although no resistor went out.
  expect(await post('/wo/issue', { wo_id })).toEqual({ issued: 1 })
  expect((await get(`/wo/detail?id=${wo_id}`)).mats).toMatchObject([{ issued_qty: 10 }, { issued_qty: 100 }])
})

test('what a customer supplies is awaited and used, and neither bought nor paid for', async () => {
  const { post, order, put, toBuy, bill, board } = await openFactory(737)
  const { sku: film } = await post(
    '/mat/save',
    material({ name: '贴膜', unit: '张', price: 0, supplied: true }),
  )
  await bill('TV', board, 1)
  await bill('TV', film, 2)
  const { order_no } = await order('TV', 10, '台')
  const { rows } = await post('/mrp/from-so')
  expect(rows).toContainEqual(
    expect.objectContaining({ sku: film, net_qty: 20, suggest_qty: 0, from: '客户' }),
  )
  // The 20 films are needed, yet they stay out of the purchase, while the boards' parts are bought
  // as usual.
  expect(await toBuy()).toEqual({ 芯片: 10, 电阻: 100 })
  await put(film, 20)
  await put(board, 10)
  await expect(toBuy()).resolves.toEqual({})
  const { no } = await post('/prod/wo/save', {
    order: order_no,
    qty: 10,
    unit: '台',
    machine: '',
    team: '',
    plan: '',
    due: '',
  })
  // Without `part`, a pick is refused when stock lacks, so its success shows that the customer's
  // film is used like other stock.
  await post('/bom/pick', { no })
})

// Checks the plan against a plain simulation, on random bills and stocks. The codes carry the
// number of the run, so the 20 runs don't meet each other's bills and stocks in the one company.
test('a plan buys what somebody buys who makes one piece after the other', async () => {
  const { inside, post } = await openCompany(app, 735)
  const random = (most: number) => Math.floor(Math.random() * most)
  for (let run = 0; run < 20; run++) {
    const codes = Array.from({ length: 9 }, (_, at) => `${run}-${at}`)
    // Each is made of some that come after it; the last four are bought.
    const parts = codes.map((_, at) =>
      at < 5
        ? codes.flatMap((sku, other) => (other > at && !random(3) ? { sku, qty: 1 + random(3) } : []))
        : [],
    )
    const held = new Map(codes.map((sku) => [sku, random(2) * random(40)]))
    await inside(async (change) => {
      for (const [at, own] of parts.entries())
        for (const part of own) {
          const id = await PRODUCT_BILLS.newKey(change, Number)
          const product = { product_code: codes[at]!, product_name: '' }
          await PRODUCT_BILLS.put(change, { id, ...product, ...part, mat_name: '', loss_pct: 0 })
        }
      for (const [sku, qty] of held)
        await stockShelf(change, [{ sku, wh: 'WH-01', qty, fresh: { name: sku, unit: '个' } }])
    })
    const items = codes
      .slice(0, 2)
      .map((product_code) => ({ product_code, qty: 1 + random(9), due_date: null }))
    const bought = new Map<string, number>()
    // One piece comes from the stock while there is some, else it is made from its parts, else
    // bought. This uses up `held`, which therefore has to be on the shelves before.
    function take(sku: string) {
      const left = held.get(sku)!
      const own = parts[codes.indexOf(sku)]!
      if (left) held.set(sku, left - 1)
      else if (own.length) makeOne(own)
      else bought.set(sku, (bought.get(sku) ?? 0) + 1)
    }
    function makeOne(own: readonly { sku: string; qty: number }[]) {
      for (const { sku, qty } of own) for (let count = 0; count < qty; count++) take(sku)
    }
    // `makeOne` and not `take`: what is ordered here is made in full, whatever stock there is of
    // the product itself. The second product is drawn from stock only where the first uses it as a
    // part.
    for (const { product_code, qty } of items)
      for (let count = 0; count < qty; count++) makeOne(parts[codes.indexOf(product_code)]!)
    const { rows } = await post('/mrp/calc', { items, include_safe: false })
    const short = (rows as { sku: string; suggest_qty: number }[]).filter((row) => row.suggest_qty)
    expect(new Map(short.map((row) => [row.sku, row.suggest_qty]))).toEqual(bought)
  }
})
