/*
 * Runs production stories end to end against one shared app: stock and recipes are set up, orders
 * are saved, material is picked, goods are assembled and batches are scrapped, and the figures
 * that other endpoints report are compared along the way. Each test opens a company under its own
 * number, so exact lists and totals hold only that test's records. `post` and `get` go through the
 * endpoints, while `inside` reaches the company's data directly for setup and for single stock
 * rows. Steps build on one another, so changing one quantity shifts the expectations after it.
 * `toMatchObject` ignores extra properties but still fixes the length of a list.
 */
import { expect, test } from 'vitest'
import { dayText } from '../../../api/times'
import { shareTestApp } from '../../testing/app'
import { openCompany } from '../../testing/company'
import { material, newStore } from '../../testing/materials'
import { MATERIALS } from '../../warehouse/masters/materials'
import { bookStock } from '../../warehouse/stock/stock'
import { stockAt } from '../../warehouse/stock/rows'
import { stockShelf } from '../../testing/shelf'

const app = await shareTestApp()

test("the bills that costing keeps are a company's recipes: for the pick, the assembly and their costs", async () => {
  const { inside, post, get } = await openCompany(app, 700)
  await inside(async (change) => {
    for (const [sku, name, unit, qty] of [
      ['M-1', '钢板', 'kg', 1],
      ['M-2', '螺丝', '个', 900],
    ] as const) {
      await MATERIALS.put(change, material({ sku, name, unit }))
      // The raw store keeps its steel in tons.
      const fresh = { name, unit: unit === 'kg' ? 't' : unit }
      // The master counts steel in kg but the row is kept in tons, so the 1 booked here must be
      // read as 1000 kg wherever the recipe is compared with the stock.
      await stockShelf(change, [{ sku, wh: 'WH-01', qty, fresh }])
    }
  })
  const bill = { product_code: 'G1', product_name: '货架', mat_name: '' }
  // With 5% loss, 4 kg becomes 4.2 kg a shelf, or 420 kg for 100 shelves. The screws have no loss
  // and come to 8 × 100 = 800.
  await post('/cost/bom/save', { ...bill, sku: 'M-1', qty: 4, loss_pct: 5 })
  await post('/cost/bom/save', { ...bill, sku: 'M-2', qty: 8, loss_pct: 0 })

  const untyped = { type: '', contact: '', ph: '', addr: '', term: '', note: '' }
  const { id } = await post('/bizdata/customer/save', { ...untyped, n: '远山', credit: 50_000 })
  const items = [{ product_code: 'G1', product_name: '货架', unit: '个', qty: 100, price: 20 }]
  // The saved customer id has a two-character prefix, which is cut off because the order takes a
  // plain number.
  const order = {
    customer_id: Number(id.slice(2)),
    customer_name: '',
    order_date: '',
    deliver_date: '',
    items,
  }
  const { order_no } = await post('/so/save', order)
  const work = { order: order_no, qty: 100, unit: '个', machine: '', team: '', plan: '', due: '' }
  const { no } = await post('/prod/wo/save', work)

  // Some screws are picked by hand first, so the recipe has to count them: 800 less 300 leaves 500
  // to pick, and the 600 still in the store cover that.
  await post('/prod/wo/pick', { no, sku: 'M-2', wh: 'WH-01', qty: 300, by: '' })
  const { recipe, needs } = await get(`/bom/match?no=${no}`)
  expect(recipe).toMatchObject({ code: 'G1', base: 100 })
  expect(needs).toMatchObject([
    { name: '钢板', unit: 'kg', need: 420, stock: 1000, short: 0 },
    { name: '螺丝', picked: 300, need: 500, short: 0 },
  ])
  expect((await post('/bom/pick', { no })).pick.items).toHaveLength(2)
  // Everything has been taken by now, so a repeated pick must be refused instead of moving the
  // material a second time.
  await expect(post('/bom/pick', { no })).rejects.toThrow('已领齐')
  await inside(async (change) => {
    // The 420 kg leave as 0.42 t, and the row at the line store is kept in tons like the one it
    // came from.
    expect(await stockAt(change, 'M-1', 'WH-01')).toMatchObject({ qty: 0.58, unit: 't' })
    expect(await stockAt(change, 'M-1', 'WH-05')).toMatchObject({ qty: 0.42, unit: 't' })
  })

  // Stock is given in the recipe's unit and without what the order took: 1000 − 420 = 580 kg of
  // steel and 900 − 800 = 100 screws.
  expect(await get('/bom/recipes')).toMatchObject([
    {
      prod: '货架',
      // What the work order has taken to the line is there, but no longer free.
      items: [
        { qty: 4, loss: 5, stock: 580 },
        { qty: 8, stock: 100 },
      ],
    },
  ])
  // Loss counts in the cost too. Both materials keep the helper's price, and 4 × 1.05 + 8 = 12.2
  // units at 10 make 122.
  expect(await get('/mat/cost-cards')).toMatchObject([{ fg: 'G1', total: 122 }])
  expect((await post('/asm/line', { fg: 'G1', qty: 10, wh: '' })).stock).toBe(10)

  // Only the material master has safety lines.
  const lineOf = (sku: string, wh: string) => inside(async (change) => (await stockAt(change, sku, wh))?.min)
  // This also proves that the assembly, which named no warehouse, put its shelves into WH-02:
  // without a row there the result would be undefined, not 0.
  expect(await lineOf('G1', 'WH-02')).toBe(0)
  await post('/mat/edit', { sku: 'M-2', was: { min: 0 }, now: { min: 50 } })
  // The pick made the WH-05 row before the safety line was edited, so 50 in both places shows that
  // old rows follow the master as well.
  const lines = ['WH-01', 'WH-05'].map((wh) => lineOf('M-2', wh))
  expect(await Promise.all(lines)).toEqual([50, 50])
})

test('a table is put together from legs that were made at the line, whatever they are called', async () => {
  const { post, get } = await openCompany(app, 704)
  const glue = await post('/mat/save', material({ name: '木胶', unit: '瓶', price: 5 }))
  await post('/cost/bom/save', {
    ...glue,
    product_code: 'T1',
    product_name: '餐桌',
    mat_name: '',
    qty: 1,
    loss_pct: 0,
  })
  // Neither the output nor the routing below gives a sku, so the name 桌腿 is all that links the
  // legs made to the legs used.
  const legs = { sku: '', name: '桌腿', unit: '条', qty: 40, wo: '', note: '', by: '' }
  const { output } = await post('/lineside/output', legs)
  const step = {
    name: '组装',
    crew: 1,
    workMode: '人工',
    energy: '',
    rate: 0,
    price: 0,
    kw: 0,
    motors: 0,
    flow: 0,
    desc: '',
  }
  const mats = [{ sku: '', name: '桌腿', per: 4, unit: '条' }]
  await post('/asm/routing/save', { prod: 'T1', speed: 5, base: 100, steps: [{ ...step, mats }] })
  // Nine tables at four legs each take 36 of the 40. The recipe's glue is not in the routing, and
  // `pickAux` stays empty, so here the routing decides what is taken.
  const { assembly } = await post('/asm/line', { fg: 'T1', qty: 9, wh: '' })
  expect(assembly).toMatchObject({ pickSemi: [{ name: '桌腿', qty: 36 }], pickAux: [] })
  // Two more tables would need 8 legs, and only 4 are left.
  await expect(post('/asm/line', { fg: 'T1', qty: 2, wh: '' })).rejects.toThrow('线边仓半成品不足：桌腿')
  expect(await get('/lineside/ledger')).toMatchObject({
    in: [{ qty: 40 }],
    out: [{ qty: 36 }],
    newest: [{ qty: 40 }, { qty: -36 }],
  })
  expect(await get('/mat/cost-cards')).toMatchObject([{ semi: [{ name: '桌腿' }], aux: [] }])

  // Both were mistyped. The legs stay while a table stands on them.
  const undoOutput = (role?: 'staff') => post('/lineside/output/undo', { no: output.no }, role)
  await expect(undoOutput('staff')).rejects.toThrow('需要')
  // Taking back the output would remove 40 legs while only 4 lie at the line. The assembly must
  // therefore be undone first, which returns the other 36.
  await expect(undoOutput()).rejects.toThrow('桌腿 只剩 4 条')
  await post('/asm/undo', { id: assembly.id })
  await undoOutput()
  // Undoing removes the entries themselves: the ledger is empty again and shows no
  // counter-entries.
  expect(await get('/lineside/ledger')).toMatchObject({ in: [], out: [], count: 0, newest: [] })
})

test('a batch near its expiry is warned of, and leaves the stock when it is scrapped', async () => {
  const { inside, post, get } = await openCompany(app, 701)
  const glue = { unit: '桶', min: 5, shelf: 12 }
  const { sku } = await post('/mat/save', material({ ...glue, name: '胶水' }))
  // This second material has the same safety line but no booking and no batch, so it must turn up
  // neither among the lots nor in the low stock warnings.
  await post('/mat/save', material({ ...glue, name: '从不分批的螺丝' }))
  const booking = { kind: '入库', sku, wh: 'WH-01', qty: 9, loc: '', rel: '', by: '' }
  await post('/wms/doc/book', booking)
  await post('/inv/batch/in', { sku, qty: 4, batch_no: 'L1', exp_date: dayText(10) })
  // Of the 9 received, 4 are in L1, 3 in L2 and 2 in no batch. L2 has no expiry date, so the lot
  // list leaves it out.
  await post('/inv/batch/in', { sku, qty: 3, batch_no: 'L2' })

  const [lot, ...others] = await get('/lot/list')
  expect([lot, others]).toMatchObject([
    { no: 'L1', name: '胶水', qty: 4, unit: '桶', left: 10, st: '临期' },
    [],
  ])
  // Scrapping takes the whole batch out of the stock as well, from 9 down to 5.
  expect((await post('/lot/dispose', { id: lot.id, way: '报废' })).taken).toBe(4)
  await inside(async (change) => expect(await stockAt(change, sku, 'WH-01')).toMatchObject({ qty: 5 }))
  expect((await get('/inv/batch')).list).toMatchObject([{ batch_no: 'L2', qty: 3 }])
  // Only a part of it lies in batches, and all of it is compared with the safety line.
  expect((await get('/inv/alerts')).low_stock).toEqual([])
  // Exactly 5 was not yet low, so the warning needs a stock below the line. One more out makes it
  // 4.
  await post('/wms/doc/book', { ...booking, kind: '出库', qty: 1 })
  expect((await get('/inv/alerts')).low_stock).toMatchObject([{ name: '胶水', qty: 4, safe_qty: 5 }])
  // A scrapped lot stays on the list with nothing left in it, as a record of what was done.
  expect(await get('/lot/list')).toMatchObject([{ no: 'L1', qty: 0, st: '已处置' }])
})

test('a scrapped batch leaves every warehouse to which it was moved', async () => {
  const { post, get } = await openCompany(app, 703)
  const { sku } = await post('/mat/save', material({ name: '果酱', unit: '瓶' }))
  const { id: toWh } = await post('/wms/warehouse/save', newStore('成品二仓', '成品'))
  // They are entered before their goods, so nobody knows where they lie.
  await post('/inv/batch/in', { sku, qty: 60, exp_date: dayText(5) })
  await post('/inv/batch/in', { sku, qty: 40 })
  await post('/wms/doc/book', { sku, wh: 'WH-02', kind: '入库', qty: 100, loc: '', rel: '', by: '' })
  // After this move 30 jars lie in WH-02 and 70 in the new store, so no single warehouse is sure
  // to hold the dated 60.
  const { no } = await post('/wms/move/send', { sku, fromWh: 'WH-02', toWh, qty: 70, toLoc: '', note: '' })
  await post('/wms/move/receive', { no })

  const [lot] = await get('/lot/list')
  expect(lot.wh).toBe('WH-02')
  expect((await post('/lot/dispose', { id: lot.id, way: '报废' })).taken).toBe(60)
  // WH-02 had only 30, so the 40 that remain must be in the new store: the scrapping took 30 from
  // each.
  expect((await get('/stock/list')).list.map(({ qty }: { qty: number }) => qty)).toEqual([0, 0, 40])
  expect((await get('/inv/batch')).list).toMatchObject([{ qty: 40 }])
})

test.each(['by hand', 'with its delivery'])(
  'a batch that came in %s is scrapped while a part is on its way: that part follows after its arrival',
  async (way) => {
    const { inside, post, get } = await openCompany(app, way === 'by hand' ? 711 : 712)
    const { sku } = await post('/mat/save', material({ name: '果酱', unit: '瓶' }))
    const { id: toWh } = await post('/wms/warehouse/save', newStore('成品二仓', '成品'))
    const dated = { exp_date: dayText(5) }
    const batch = way === 'by hand' ? undefined : dated
    const line = { sku, wh: 'WH-02', qty: 60, batch }
    // By hand, the goods are booked without a batch and the batch is entered afterwards; with the
    // delivery, the date comes in the same booking. Both ways must end alike.
    await inside((change) => bookStock(change, [line], { as: 'other', rel: '' }))
    if (!batch) await post('/inv/batch/in', { sku, qty: 60, ...dated })
    const { no } = await post('/wms/move/send', { sku, fromWh: 'WH-02', toWh, qty: 20, toLoc: '', note: '' })

    const near = async () => (await get('/lot/list')).filter(({ st }: { st: string }) => st === '临期')
    // The lot is looked up anew at each call, so the test does not rely on the remaining part
    // keeping its id.
    const scrap = async () => (await post('/lot/dispose', { id: (await near())[0].id, way: '报废' })).taken
    // Of the 60, 20 have been sent and not received, so only the 40 still in WH-02 can be taken.
    // The other 20 stay on the list as near expiry.
    expect(await scrap()).toBe(40)
    expect(await near()).toMatchObject([{ qty: 20 }])
    if (batch) await expect(scrap()).rejects.toThrow('请确认入库后再处置')
    await post('/wms/move/receive', { no })
    // The order matters: the array is evaluated from left to right, so the list is read only after
    // the second scrapping.
    expect([await scrap(), await near()]).toEqual([20, []])
    expect((await get('/stock/list')).list.map(({ qty }: { qty: number }) => qty)).toEqual([0, 0, 0])
  },
)

test('a batch that was to be used first is gone once it has been used up', async () => {
  const { inside, post, get } = await openCompany(app, 713)
  const { sku } = await post('/mat/save', material({ name: '胶水', unit: '桶' }))
  // A positive quantity comes in and a negative one goes out. The outgoing booking names no batch,
  // yet it must use up the one that is there.
  const move = (qty: number, batch?: object) =>
    inside((change) => bookStock(change, [{ sku, wh: 'WH-01', qty, batch }], { as: 'other', rel: '' }))
  await move(9, { exp_date: dayText(5) })
  const [{ id }] = await get('/lot/list')
  await post('/lot/dispose', { id, way: '优先投产' })
  // Unlike scrapping, this way of disposal only marks the lot, and all 9 stay in stock.
  expect(await get('/lot/list')).toMatchObject([{ qty: 9, st: '已处置' }])
  await move(-9)
  expect(await get('/lot/list')).toEqual([])
})

test('material that was picked for an order which is then closed is free again, and charged once to whoever uses it', async () => {
  const { inside, post, get } = await openCompany(app, 702)
  await inside(async (change) => {
    await MATERIALS.put(change, material({ sku: 'M-1', name: '钢板', unit: 'kg', price: 5 }))
    await stockShelf(change, [{ sku: 'M-1', wh: 'WH-01', qty: 1000, fresh: { name: '钢板', unit: 'kg' } }])
  })
  const bill = { product_code: 'G1', product_name: '货架', mat_name: '', sku: 'M-1', qty: 4.2, loss_pct: 0 }
  await post('/cost/bom/save', bill)
  const untyped = { type: '', contact: '', ph: '', addr: '', term: '', note: '' }
  const { id } = await post('/bizdata/customer/save', { ...untyped, n: '远山', credit: 50_000 })
  // Saves a sales order, its work order and the full pick. It runs twice with the same data, so
  // both rounds would cost the same.
  const take = async () => {
    const items = [{ product_code: 'G1', product_name: '货架', unit: '个', qty: 100, price: 20 }]
    const dates = { order_date: '', deliver_date: '' }
    const sold = { customer_id: Number(id.slice(2)), customer_name: '', ...dates, items }
    const { order_no } = await post('/so/save', { ...sold, seen: { newest: Number.MAX_SAFE_INTEGER } })
    const work = { order: order_no, qty: 100, unit: '个', machine: '', team: '', plan: '', due: '' }
    const { no } = await post('/prod/wo/save', { ...work, seen: { newest: Number.MAX_SAFE_INTEGER } })
    await post('/bom/pick', { no })
    return { order_no, no }
  }
  // Nets debit against credit on subject 5001 over this month's vouchers, so a charge that has
  // been reversed counts as zero.
  const cost = async () => {
    const { list } = await get(`/fin/voucher/list?period=${dayText().slice(0, 7)}`)
    const lines = list.flatMap(({ items }: any) => items).filter((line: any) => line.subject_code === '5001')
    return lines.reduce((all: number, { debit, credit }: any) => all + debit - credit, 0)
  }
  const { order_no } = await take()
  // 100 shelves at 4.2 kg take 420 kg, which at 5 each is 2100.
  expect(await cost()).toBe(2100)
  const order = (await get('/so/list')).list.find((each: any) => each.order_no === order_no)
  await post('/so/deliver', { order_id: order.id, close: true })
  expect(await cost()).toBe(0)
  // Closing the order takes back the charge but not the goods: the 420 kg still lie at the line
  // store.
  await inside(async (change) => expect((await stockAt(change, 'M-1', 'WH-05'))!.qty).toBe(420))
  const given = await take()
  // The closed order's charge is gone and the new one is counted once, so the total is 2100 and
  // not 4200.
  expect(await cost()).toBe(2100)

  // What was made of it before the order was given up is in the stock, and no delivery will bear its cost.
  await post('/prod/wo/report', { no: given.no, qty: 40, seen: { done: 0, bad: 0 } })
  await post('/prod/wo/receive', { no: given.no, qty: 40, wh: 'WH-02', loc: '', quality: '合格' })
  const { id: order_id } = (await get('/so/list')).list.find((each: any) => each.order_no === given.order_no)
  await post('/so/deliver', { order_id, close: true })
  // Although 40 of the 100 were made, nothing may remain on the subject once the order is closed.
  expect(await cost()).toBe(0)
  // All of that was received, so nobody is asked for it.
  expect((await get('/todo/board')).groups.map(({ type }: any) => type)).not.toContain('receive')
})

test('material that lies at a second works is issued, picked, used and assembled from there', async () => {
  const { inside, post, get } = await openCompany(app, 705)
  const { id: second } = await post('/wms/warehouse/save', newStore('二厂原料仓', '原料'))
  await inside(async (change) => {
    await MATERIALS.put(change, material({ sku: 'M-1', name: '钢板', unit: 'kg', price: 5 }))
    const fresh = { name: '钢板', unit: 'kg' }
    // The first store has 5 kg, too little for any step below, so a change in the first figure of
    // `held` would mean that the wrong store was used.
    await stockShelf(change, [
      { sku: 'M-1', wh: 'WH-01', qty: 5, fresh },
      { sku: 'M-1', wh: second, qty: 1000, fresh },
    ])
  })
  const held = () =>
    inside(async (change) => [
      (await stockAt(change, 'M-1', 'WH-01'))!.qty,
      (await stockAt(change, 'M-1', second))!.qty,
    ])
  const bill = { product_code: 'G1', product_name: '货架', mat_name: '', sku: 'M-1', qty: 1, loss_pct: 0 }
  await post('/cost/bom/save', bill)
  const items = [{ product_code: 'G1', product_name: '', unit: '个', qty: 100, price: 20 }]
  const head = { customer_id: 0, customer_name: '', order_date: '', deliver_date: '' }
  const { order_no: order } = await post('/so/save', { ...head, items })
  const work = { order, qty: 100, unit: '个', machine: '', team: '', plan: '', due: '' }
  const { no } = await post('/prod/wo/save', work)
  await post('/bom/pick', { no })
  // The 100 kg come whole from the second store; the 5 kg in the first are not used up beforehand.
  expect(await held()).toEqual([5, 900])

  const input = { sku: 'M-1', kind: '原料', name: '钢板', qty: 1, unit: 'kg', basis: 'batch' }
  const output = { outKind: 'semi', outName: '半成品', outSku: '', outQty: 1, outUnit: '个', yield: 100 }
  const pay = { mode: '计件', rate: 0.5, stdH: 0, speed: 0, speedUnit: '件/小时', workMode: '人工' }
  const step = { name: '裁切', ...output, ...pay, maxWorkers: 9, ins: [input] }
  const { code } = await post('/route/save', { prod: '台架', base: 1, unit: '个', steps: [step] })
  const station = { code: `RTS-${code}-1`, worker: 'u3' }
  const taking = [{ sku: 'M-1', name: '钢板', unit: 'kg', qty: 50 }]
  const asked = await post('/floor/pick/request', { ...station, inputs: taking }, 'staff')
  // No warehouse is named here, so the issue has to find the store that can cover the 50 kg.
  await post('/floor/pick/issue', { no: asked.no })
  expect(await held()).toEqual([5, 850])
  // The storekeeper has chosen the first works, which lacks it.
  const again = await post('/floor/pick/request', { ...station, inputs: taking }, 'staff')
  // A named warehouse is binding: the issue fails on the 5 kg there and does not turn to the other
  // store.
  await expect(post('/floor/pick/issue', { no: again.no, wh: 'WH-01' })).rejects.toThrow('库存不足')
  // The refused issue leaves its request waiting, so it can still be issued from elsewhere.
  expect((await get('/floor/picks/store')).waiting).toHaveLength(1)

  await post('/asm/line', { fg: 'G1', qty: 60, wh: '' })
  // Only the 60 kg for the assembly are gone from 850, so the refused issue took nothing.
  expect(await held()).toEqual([5, 790])
})
