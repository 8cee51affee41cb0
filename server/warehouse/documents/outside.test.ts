/**
 * Random months of a factory whose handles are plated by two firms and whose cloth is sewn by a third, beside a page that is kept by hand:
 * what is where, what it is worth, what was sold and lost, and what is owed.
 */
import { afterAll, expect, test, vi } from 'vitest'
import type { Choice } from '../../../api/finance/ledger/invoices'
import { sum } from '../../../api/money'
import { OUTSIDE } from '../../../api/warehouse/wanted'
import { shareTestApp } from '../../testing/app'
import { on, openBooks } from '../../testing/hand-kept'
import { material, newInvoice } from '../../testing/materials'

const app = await shareTestApp()
afterAll(() => void vi.useRealTimers())

const SEEDS = Number(process.env.SEEDS ?? 3)

type Goods = 'handle' | 'cloth' | 'shirt'
/** What has happened to goods, in its order. A later bill adds its `fee` to what came back, or was sewn. */
interface Line {
  goods: Goods
  in?: number
  yuan?: number
  out?: number
  to?: 'sold' | 'lost' | 'shirt'
  fee?: number
  /** What came back from a firm, and waits for its bill. */
  firm?: string
  back?: number
  billed?: boolean
}

test.each(Array.from({ length: SEEDS }, (_, at) => at + 1))(
  'goods that others work on, by hand: month %i',
  async (month) => {
    let seed = month * 7919
    const random = (below: number) => (seed = (seed * 48_271) % 2_147_483_647) % below
    vi.useRealTimers()
    const company = 21_000 + month
    const books = await openBooks(app, company)
    const { inside, post, postAnew, get } = books
    const foundry = await books.supplier('压铸厂')
    const firms: Record<string, { id: string; owed: number; bill: string }> = {}
    // The record has a short name, and the bill the registered one.
    for (const name of ['宏光电镀', '永发', '巧手缝纫'])
      firms[name] = { id: `${await books.supplier(name)}`, owed: 0, bill: `佛山市${name}有限公司` }
    const skus = {} as Record<Goods, string>
    for (const [goods, name, unit] of [
      ['handle', '拉手', '件'],
      ['cloth', '布', '米'],
      ['shirt', '衬衫', '件'],
    ] as const)
      skus[goods] = (await post('/mat/save', material({ name, unit, price: 0 }))).sku
    const bill = {
      product_code: skus.shirt,
      product_name: '衬衫',
      sku: skus.cloth,
      mat_name: '',
      qty: 2,
      loss_pct: 0,
    }
    await post('/cost/bom/save', bill)
    const stores = { handle: 'WH-02', cloth: 'WH-01', shirt: 'WH-02' }
    const party = await books.customer('远帆')
    const orders = {} as Record<Goods, string>
    for (const [goods, qty] of [
      ['handle', 900],
      ['shirt', 90],
    ] as const) {
      const items = [{ product_code: skus[goods], product_name: '', unit: '件', qty, price: 100 }]
      const head = {
        customer_id: Number(party.slice(2)),
        customer_name: '',
        order_date: '',
        deliver_date: '',
      }
      orders[goods] = (await post('/so/save', { ...head, items })).order_no
    }

    const page: Line[] = []
    const there: Record<Goods, number> = { handle: 0, cloth: 0, shirt: 0 }
    /** By the firm, how many of these it has. */
    const away: Record<string, Record<Goods, number>> = {}
    for (const name in firms) away[name] = { handle: 0, cloth: 0, shirt: 0 }
    for (const [goods, qty, price] of [
      ['handle', 1000, 8],
      ['cloth', 400, 15],
    ] as const) {
      await books.buy(foundry, skus[goods], qty, price, stores[goods])
      page.push({ goods, in: qty, yuan: qty * price })
      there[goods] += qty
    }

    /** The page is gone through from the start: goods leave at the average of what there is. */
    function reckon() {
      const held = { handle: [0, 0], cloth: [0, 0], shirt: [0, 0] }
      const ends = { sold: 0, lost: 0, shirt: 0 }
      for (const { goods, in: came = 0, yuan = 0, out = 0, to = 'sold', fee = 0 } of page) {
        const own = held[goods]
        own[0]! += came
        own[1]! += yuan + fee + (to === 'shirt' && came ? ends.shirt : 0)
        if (!out) continue
        const cost = (own[1]! * out) / own[0]!
        own[0]! -= out
        own[1]! -= cost
        if (to === 'shirt') ends.shirt = cost
        else ends[to] += cost
      }
      return { ...ends, stored: sum(Object.values(held), ([, yuan]) => yuan!) }
    }

    async function expectAlike(step: string) {
      const told = `${step}\n${JSON.stringify({ page, there, away })}`
      const rows = await inside(
        ({ sql }) => sql<{ sku: string; qty: number }>`
      select sku, sum(qty) as qty from stock where company = ${company} group by sku`,
      )
      for (const goods of Object.keys(there) as Goods[]) {
        const held = rows.find(({ sku }) => sku === skus[goods])?.qty ?? 0
        expect(Number(held), `${goods} after ${told}`).toBe(there[goods])
        const out = (await get(`/wms/sent?sku=${skus[goods]}`)).filter(
          (each: { way: string; from?: string }) => each.way === '加工' && !each.from,
        )
        const found = out.map(({ whose, qty }: { whose: string; qty: number }) => [whose, qty])
        const byHand = Object.entries(away).flatMap(([name, own]) => (own[goods] ? [[name, own[goods]]] : []))
        expect(found.sort(), told).toEqual(byHand.sort())
      }
      const lines = await inside(
        ({ sql }) => sql<{ code: string; party: string; yuan: number }>`
      select code, party, sum(debit - credit) / 100.0 as yuan from fin_lines where company = ${company} group by code, party`,
      )
      const endOf = (code: string, of?: string) =>
        sum(lines, (line) =>
          line.code === code && (of === undefined || line.party === of) ? Number(line.yuan) : 0,
        )
      const { stored, sold } = reckon()
      const { worth, gap, lost } = await gapOf()
      const hand = reckon()
      // What has left for an order waits for its bill.
      const soldInBooks = endOf('6401') + endOf('5001')
      expect(
        [
          Math.abs(worth - stored) < 0.3,
          Math.abs(soldInBooks - sold) < 0.3,
          Math.abs(lost - hand.lost) < 0.3,
        ],
        `${JSON.stringify({ worth, stored, sold: soldInBooks, bySold: sold, lost, byLost: hand.lost })} after ${told}`,
      ).toEqual([true, true, true])
      expect(Math.abs(gap + lost), `gap ${gap}, lost ${lost} after ${told}`).toBeLessThan(0.01)
      for (const [name, { id, owed }] of Object.entries(firms))
        expect(-endOf('2202', id), `owed to ${name} after ${told}`).toBeCloseTo(owed)
    }

    /** What was lost is booked at the month's end. */
    async function gapOf() {
      const { worth, gap } = await get('/fin/stock/gap')
      const noted = await inside(
        ({ sql }) => sql<{ cents: number | null }>`
      select sum(cents) as cents from stock_unbooked where company = ${company}`,
      )
      return { worth, gap, lost: -Number(noted[0]!.cents ?? 0) / 100 }
    }

    const paper = (goods: Goods, qty: number) => ({
      sku: skus[goods],
      wh: stores[goods],
      qty,
      loc: '',
      rel: '',
      by: '',
    })
    const book = (kind: '入库' | '出库', goods: Goods, qty: number, more: object, send = post) =>
      send('/wms/doc/book', { ...paper(goods, qty), kind, ...more })
    const outAt = async (name: string, goods: Goods, sku = skus[goods]) =>
      (await get(`/wms/sent?sku=${sku}`)).find((each: { whose: string }) => each.whose === name)
    const newest = async (goods: Goods) =>
      (await get(`/wms/docs?sku=${skus[goods]}`)).list.find(({ undoable }: { undoable?: string }) => undoable)
    const plater = () => ['宏光电镀', '永发'][random(2)]!
    let invoices = 0

    const steps: Record<string, () => Promise<unknown>> = {
      async send() {
        const [name, qty] = [plater(), Math.min(there.handle, 20 + random(200))]
        if (!qty) return false
        await book('出库', 'handle', qty, { order: OUTSIDE, vid: firms[name]!.id })
        there.handle -= qty
        away[name]!.handle += qty
      },
      async back() {
        const name = plater()
        const out = away[name]!.handle
        if (!out) return false
        // One 入库单 may bring what several papers have sent.
        const qty = 1 + random(out)
        const lost = random(3) ? 0 : random(out - qty + 1)
        const { no } = await outAt(name, 'handle')
        await book('入库', 'handle', qty, { order: no, settles: [{ no, qty: qty + lost }] })
        page.push({ goods: 'handle', firm: name, back: qty })
        if (lost) page.push({ goods: 'handle', out: lost, to: 'lost' })
        there.handle += qty
        away[name]!.handle -= qty + lost
      },
      async mistypedBack() {
        const name = plater()
        const out = away[name]!.handle
        if (out < 20 || there.handle < 0) return false
        const { no } = await outAt(name, 'handle')
        const [wrong, right] = [10 + random(5), 1 + random(9)]
        const lost = random(2) * 3
        await book('入库', 'handle', wrong, { order: no, settles: [{ no, qty: wrong + lost }] })
        const line: Line = { goods: 'handle', firm: name, back: wrong }
        page.push(line)
        if (lost) page.push({ goods: 'handle', out: lost, to: 'lost' })
        there.handle += wrong
        away[name]!.handle -= wrong + lost
        // Its bill may have been booked by then.
        const isBilled = random(2) && (await steps[`bill ${name}`]!()) !== false
        await expectAlike('mistyped')
        await post('/wms/doc/undo', { id: (await newest('handle')).id })
        // Without a bill, nobody is asked about it on the same day, but only about the rest of an earlier one.
        await book('入库', 'handle', right, { order: no }, isBilled ? postAnew : post)
        line.back = right
        if (lost) page.pop()
        there.handle += right - wrong
        away[name]!.handle -= right - wrong - lost
      },
      async mistypedSend() {
        const [name, qty] = [plater(), Math.min(there.handle, 1 + random(50))]
        if (!qty) return false
        await book('出库', 'handle', qty, { order: OUTSIDE, vid: firms[name]!.id })
        await post('/wms/doc/undo', { id: (await newest('handle')).id })
      },
      async sendCloth() {
        const qty = Math.min(there.cloth, 20 + random(100))
        if (!qty) return false
        await book('出库', 'cloth', qty, { order: OUTSIDE, vid: firms.巧手缝纫!.id })
        there.cloth -= qty
        away.巧手缝纫!.cloth += qty
      },
      async sew() {
        const cloth = away.巧手缝纫!.cloth
        const shirts = Math.min(Math.floor(cloth / 2), 1 + random(20))
        if (!shirts) return false
        const { no, from, each } = await outAt('巧手缝纫', 'shirt')
        expect([from, each]).toEqual(['布', 2])
        await book('入库', 'shirt', shirts, { order: no, settles: [{ no, qty: shirts * 2 }] })
        page.push({ goods: 'cloth', out: shirts * 2, to: 'shirt' })
        page.push({ goods: 'shirt', in: shirts, to: 'shirt', firm: '巧手缝纫', back: shirts })
        there.shirt += shirts
        away.巧手缝纫!.cloth -= shirts * 2
      },
      async mistypedSew() {
        if ((await steps.sew!()) === false) return false
        const line = page.at(-1)!
        const isBilled = random(2) && (await steps['bill 巧手缝纫']!()) !== false
        await expectAlike('mistyped')
        await post('/wms/doc/undo', { id: (await newest('shirt')).id })
        const [{ no }, used] = [await outAt('巧手缝纫', 'shirt'), page.at(-2)!]
        await book('入库', 'shirt', 1, { order: no, settles: [{ no, qty: 2 }] }, isBilled ? postAnew : post)
        there.shirt += 1 - line.in!
        away.巧手缝纫!.cloth += used.out! - 2
        Object.assign(line, { in: 1, back: 1 })
        used.out = 2
      },
      async clothBack() {
        const cloth = away.巧手缝纫!.cloth
        if (!cloth) return false
        const [qty, lost] = [Math.max(1, cloth - 3), Math.min(cloth - 1, 3)]
        const { no } = await outAt('巧手缝纫', 'cloth')
        await book('入库', 'cloth', qty, { order: no, settles: [{ no, qty: cloth }] })
        page.push({ goods: 'cloth', firm: '巧手缝纫', back: qty })
        if (lost) page.push({ goods: 'cloth', out: lost, to: 'lost' })
        there.cloth += qty
        away.巧手缝纫!.cloth = 0
      },
      async deliver() {
        const goods = random(2) ? 'handle' : 'shirt'
        const qty = Math.min(there[goods], 1 + random(30))
        const left =
          (goods === 'handle' ? 900 : 90) -
          sum(page, (line) => (line.goods === goods && line.to === 'sold' ? (line.out ?? 0) : 0))
        if (!qty || qty >= left) return false
        await book('出库', goods, qty, { order: orders[goods] })
        page.push({ goods, out: qty, to: 'sold' })
        there[goods] -= qty
      },
    }
    for (const name in firms)
      steps[`bill ${name}`] = async () => {
        const sews = page.some(({ firm, to }) => firm === name && to === 'shirt')
        const open = page.filter(
          (line) => line.firm === name && !line.billed && !(sews && line.goods === 'cloth'),
        )
        if (!open.length) return false
        const amount = 10 + random(500)
        const { bill: seller, id: vid } = firms[name]!
        const number = `${30_000_000 + 1000 * month + ++invoices}`
        const category = ['加工费', '电镀费', ''][random(3)]
        const { id } = await post('/fin/invoice/save', newInvoice({ seller, number, amount, category }))
        const { list } = await get('/fin/invoice/to-book')
        const { purposes, chosen } = list.find((each: { id: number }) => each.id === id)
        const { text } = purposes.find(({ key }: Choice) => key === chosen)
        expect(text, JSON.stringify(purposes)).toContain(`的加工（${name}）`)
        if (open.length > 1) expect(text).toContain(`等 ${open.length} 批`)
        await post('/fin/invoice/to-voucher', { ids: [id], paid: { [seller]: 'owed' } })
        const all = sum(open, ({ back }) => back!)
        for (const line of open) Object.assign(line, { billed: true, fee: (amount * line.back!) / all })
        firms[name]!.owed += amount
        expect(vid).toBeTruthy()
      }

    const names = Object.keys(steps)
    const log: string[] = []
    for (let count = 0; count < 45; count++) {
      const name = count < 3 ? ['send', 'back', 'sendCloth'][count]! : names[random(names.length)]!
      if (count === 25) on(`${books.months[1]}-03`)
      if ((await steps[name]!()) === false) continue
      log.push(name)
      await expectAlike(log.join(', '))
    }
  },
)

test('what went out by an older paper comes back in the same way, and isn’t bought again meanwhile', async () => {
  vi.useRealTimers()
  const books = await openBooks(app, 21_900)
  const { post, get } = books
  const foundry = await books.supplier('压铸厂')
  await books.supplier('宏光电镀')
  const { sku } = await post('/mat/save', material({ name: '拉手', unit: '件', price: 0 }))
  await books.buy(foundry, sku, 400, 8)
  const bill = { product_code: 'DOOR', product_name: '柜门', sku, mat_name: '', qty: 1, loss_pct: 0 }
  await post('/cost/bom/save', bill)
  const customer_id = Number((await books.customer('远帆')).slice(2))
  const items = [{ product_code: 'DOOR', product_name: '柜门', unit: '扇', qty: 400, price: 100 }]
  await post('/so/save', { customer_id, customer_name: '', order_date: '', deliver_date: '', items })
  const paper = { sku, wh: 'WH-02', loc: '', by: '' }
  const toBuy = async () =>
    (await post('/mrp/from-so')).rows.map((row: { suggest_qty: number }) => row.suggest_qty)
  await post('/wms/doc/book', { ...paper, kind: '出库', qty: 400, rel: '送宏光电镀' })
  expect(await toBuy()).toEqual([400])
  const outside = async () => (await get(`/wms/sent?sku=${sku}`))[0]
  const { no: order, whose } = await outside()
  expect(whose).toBe('宏光电镀')
  await post('/wms/doc/book', {
    ...paper,
    kind: '入库',
    qty: 150,
    rel: '',
    order,
    settles: [{ no: order, qty: 160 }],
  })
  expect([await outside(), await toBuy()]).toMatchObject([{ whose: '宏光电镀', qty: 240 }, [10]])
  expect(await get('/fin/stock/gap')).toMatchObject({ worth: 3120, gap: -80 })
})

test.each([[true], [false]])(
  'cloth of older papers comes back as shirts that their order knows by name, and isn’t sewn twice (with a bill: %s)',
  async (hasBill) => {
    vi.useRealTimers()
    const { post, get, supplier } = await openBooks(app, hasBill ? 21_901 : 21_902)
    const vid = `${await supplier('巧手缝纫')}`
    const { sku: cloth } = await post('/mat/save', material({ name: '布', unit: '米' }))
    const items = [{ product_code: '', product_name: '衬衫', unit: '件', qty: 20, price: 100 }]
    const head = { customer_id: 0, customer_name: '远帆', order_date: '', deliver_date: '' }
    const { id, order_no } = await post('/so/save', { ...head, items })
    const { sku } = await post('/mat/save', material({ name: '衬衫', unit: '件' }))
    const bill = { product_code: sku, product_name: '衬衫', sku: cloth, mat_name: '', qty: 2, loss_pct: 0 }
    if (hasBill) await post('/cost/bom/save', bill)
    const paper = { sku: cloth, wh: 'WH-01', loc: '', rel: '', by: '' }
    await post('/wms/doc/book', { ...paper, kind: '入库', qty: 100 })
    // The older papers say nothing but the firm's name.
    const known = hasBill ? {} : { order: OUTSIDE, vid }
    for (const qty of [30, 40])
      await post('/wms/doc/book', { ...paper, kind: '出库', qty, rel: '送巧手缝纫', ...known })
    const out = await get(`/wms/sent?sku=${sku}`)
    expect(sum(out, ({ qty }: { qty: number }) => qty)).toBe(70)
    const shirts = { ...paper, sku, wh: 'WH-02', kind: '入库', qty: 15 }
    const settles = [{ no: out[0].no, qty: 30 }]
    await post('/wms/doc/book', { ...shirts, order: out[0].no, settles })
    expect(await get(`/wms/sent?sku=${sku}`)).toMatchObject([{ whose: '巧手缝纫', from: '布', qty: 40 }])
    expect((await get(`/so/detail?id=${id}`)).goods).toMatchObject([
      { name: '衬衫', qty: 15 },
      { name: '布', store: '巧手缝纫', qty: 40, heldBack: '外加工' },
    ])
    expect((await get(`/prod/wo/draft?order=${order_no}`)).heldBack).toContain(
      '巧手缝纫有 布 40 米，正在加工',
    )
  },
)

test('a paper that is entered anew in two parts shares the plater’s bill by quantity', async () => {
  vi.useRealTimers()
  const { post, postAnew, get, supplier, buy, inside } = await openBooks(app, 21_903)
  const vid = `${await supplier('宏光电镀')}`
  const { sku } = await post('/mat/save', material({ name: '拉手', unit: '件', price: 0 }))
  await buy(await supplier('压铸厂'), sku, 100, 8, 'WH-02')
  const paper = { sku, wh: 'WH-02', loc: '', rel: '', by: '' }
  await post('/wms/doc/book', { ...paper, kind: '出库', qty: 100, order: OUTSIDE, vid })
  const [{ no: order }] = await get(`/wms/sent?sku=${sku}`)
  const back = { ...paper, kind: '入库', order }
  await post('/wms/doc/book', { ...back, qty: 100 })
  const bill = newInvoice({ seller: '宏光电镀', number: '30999001', amount: 500, category: '电镀费' })
  const { id } = await post('/fin/invoice/save', bill)
  await post('/fin/invoice/to-voucher', { ids: [id], paid: { 宏光电镀: 'owed' } })
  const [wrong] = (await get(`/wms/docs?sku=${sku}`)).list
  await post('/wms/doc/undo', { id: wrong.id })
  const shares = async () => {
    const rows = await inside(
      ({ sql }) => sql<{ qty: number; cents: number }>`select qty, cents from stock_invoiced as own
        join stock_docs as paper on paper.company = own.company and paper.id = doc
        where own.company = 21903 and own.bought = 0 order by doc`,
    )
    return rows.map(({ qty, cents }) => [Number(qty), Number(cents)])
  }
  await postAnew('/wms/doc/book', { ...back, qty: 60 })
  expect(await shares()).toEqual([[60, 50_000]])
  await postAnew('/wms/doc/book', { ...back, qty: 40 })
  expect(await shares()).toEqual([
    [60, 30_000],
    [40, 20_000],
  ])
  expect(await get('/fin/stock/gap')).toMatchObject({ worth: 1300, gap: 0 })
})

test('material that left without a word may come back as other goods, unless somebody has said that it stays away', async () => {
  vi.useRealTimers()
  const { post, get } = await openBooks(app, 21_904)
  const { sku: cloth } = await post('/mat/save', material({ name: '布', unit: '米', price: 10 }))
  const { sku } = await post('/mat/save', material({ name: '衬衫', unit: '件' }))
  const bill = { product_code: sku, product_name: '衬衫', sku: cloth, mat_name: '', qty: 2, loss_pct: 0 }
  await post('/cost/bom/save', bill)
  const paper = { sku: cloth, wh: 'WH-01', loc: '', by: '' }
  await post('/wms/doc/book', { ...paper, kind: '入库', qty: 100, rel: '' })
  for (const rel of ['', '领料出库', '领料出库，不再回来'])
    await post('/wms/doc/book', { ...paper, kind: '出库', qty: 30, rel })
  const out = await get(`/wms/sent?sku=${sku}`)
  expect(out).toMatchObject([{ from: '布', qty: 60 }])
  expect(await get(`/wms/sent?sku=${cloth}`)).toEqual([])
  const settles = [{ no: out[0].no, qty: 40 }]
  const shirts = { ...paper, sku, kind: '入库', qty: 20, rel: '', order: out[0].no, settles }
  await post('/wms/doc/book', shirts)
  expect(await get(`/wms/sent?sku=${sku}`)).toMatchObject([{ from: '布', qty: 20 }])
  expect(await get('/fin/stock/gap')).toMatchObject({ worth: 700 })
})
