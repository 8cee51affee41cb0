import { expect, test } from 'vitest'
import { sum } from '../../../api/money'
import { dayText } from '../../../api/times'
import { shareTestApp } from '../../testing/app'
import { openCompany } from '../../testing/company'
import { material } from '../../testing/materials'
import { freeAtLine, giveBack, useUp } from './line-store'
import { MATERIALS } from '../masters/materials'
import { goodsFollow } from './batches-follow'
import { type Booker, bookStock, type Movement, type StockLine } from './stock'
import { stockNamed } from './rows'

const app = await shareTestApp()
const [R, LINE, OTHER] = ['WH-01', 'WH-05', 'WH-02']
let company = 900

/** A company with one material, which a test moves to and fro. */
async function shelf(price = 10) {
  const { inside, post } = await openCompany(app, company++)
  const sku = 'M'
  const fresh = { name: '钢板', unit: '公斤' }
  await inside((change) => MATERIALS.put(change, material({ ...fresh, sku, price })))
  const move = (as: Movement['as'], lines: Omit<StockLine, 'sku'>[], more: Partial<Movement> = {}) =>
    inside((change) =>
      bookStock(
        change,
        lines.map((line) => ({ sku, fresh, ...line })),
        { as, rel: '', ...more },
      ),
    )
  const buy = (qty: number, paid: number) => move('purchase', [{ wh: R, qty, paid }])
  const use = (qty: number) => move('issue', [{ wh: R, qty: -qty }], { order: 'SO-1' })
  const lay = (qty: number, wo: string) =>
    move('issue', [{ wh: R, qty: -qty }, { wh: LINE, qty, wo }], { order: wo }) // prettier-ignore
  const stands = () =>
    inside(async (change) => {
      const { sql, session } = change
      const one = async (rows: Promise<{ total: number | null }[]>) => (await rows)[0]!.total ?? 0
      const books = (code: string) =>
        one(
          sql`select sum(debit - credit) as total from fin_lines where company = ${session.company} and code = ${code}`,
        )
      const batches = await sql<{ wh: string; qty: number }>`
        select wh, sum(qty) as qty from batches where company = ${session.company} group by wh`
      const rows = await stockNamed(change, { name: '', sku })
      return {
        books: (await books('1403')) / 100,
        cost: (await books('5001')) / 100,
        worth:
          (await one(sql`select sum(cents) as total from stock_values where company = ${session.company}`)) /
          100,
        laid: await one(sql`select sum(qty) as total from stock_shares where company = ${session.company}`),
        batches: Object.fromEntries(batches.map(({ wh, qty }) => [wh, qty])),
        at: Object.fromEntries(rows.map(({ wh, qty }) => [wh, qty])),
      }
    })
  return { inside, post, move, buy, use, lay, stands }
}

test('what is used costs what was paid, also after the price has changed', async () => {
  const dearer = await shelf()
  await dearer.buy(100, 1300)
  await dearer.use(100)
  expect(await dearer.stands()).toMatchObject({ books: 0, cost: 1300, worth: 0 })

  const mixed = await shelf()
  await mixed.buy(100, 1000)
  await mixed.buy(100, 1300)
  await mixed.use(150)
  expect(await mixed.stands()).toMatchObject({ books: 575, cost: 1725, worth: 575 })

  // The opening stock of 1,000 is in the books by a voucher of its own.
  const opened = await shelf()
  await opened.move('other', [{ wh: R, qty: 100 }])
  await opened.buy(100, 1300)
  await opened.use(200)
  expect(await opened.stands()).toMatchObject({ books: -1000, cost: 2300, worth: 0 })

  const thirds = await shelf()
  await thirds.buy(3, 10)
  const costs = []
  for (const _ of [1, 2, 3]) {
    const { cost } = await thirds.stands()
    await thirds.use(1)
    costs.push(Math.round(((await thirds.stands()).cost - cost) * 100))
  }
  expect(costs).toEqual([333, 334, 333])
})

test('an emptied shelf remembers what its goods have cost', async () => {
  const { buy, move, stands } = await shelf()
  await buy(100, 1300)
  await move('other', [{ wh: R, qty: -100 }])
  await move('other', [{ wh: R, qty: 100 }])
  expect(await stands()).toMatchObject({ worth: 1300 })
})

test('what came in before anybody knew a price takes the first one', async () => {
  const { move, buy, use, stands } = await shelf(0)
  await move('other', [{ wh: R, qty: 100 }])
  await buy(100, 1300)
  expect(await stands()).toMatchObject({ worth: 2600 })
  await use(200)
  expect(await stands()).toMatchObject({ cost: 2600, worth: 0 })
})

test('a scrapped batch takes what is left of it, and no other’s goods', async () => {
  const { inside, move, stands } = await shelf()
  const [first] = (await move('other', [{ wh: R, qty: 100, batch: { batch_no: 'L1' } }])).lines
  expect(first!.batch).toBe('L1')
  await move('other', [{ wh: R, qty: -60 }])
  await move('other', [{ wh: R, qty: 50, batch: {} }])
  const id = await inside(async ({ sql, session }) => {
    const [row] = await sql<{ id: number }>`
      select id from batches where company = ${session.company} and batch_no = 'L1'`
    return row!.id
  })
  const { lines } = await move('other', [{ wh: R, qty: -100, batch: id, short: 'takeAll' }])
  expect(lines[0]!.moved).toBe(-40)
  expect(await stands()).toMatchObject({ at: { [R]: 50 }, batches: { [R]: 50 } })
})

test('what lies at the line for an order is its own, and comes back with its cost', async () => {
  const { inside, post, move, lay, stands } = await shelf(5)
  await move('other', [{ wh: R, qty: 1000 }])
  await move('other', [{ wh: R, qty: -80 }, { wh: LINE, qty: 80 }]) // prettier-ignore
  await lay(420, 'WO-1')
  expect(await stands()).toMatchObject({ at: { [LINE]: 500 }, laid: 420, cost: 2100, books: -2100 })
  await expect(move('line', [{ wh: LINE, qty: -81 }])).rejects.toMatchObject({
    msg: '库存不足：钢板 仅 80 公斤',
  })

  const booking = { sku: 'M', loc: '', by: '', qty: 20, rel: 'WO-1 退料' }
  await post('/wms/doc/book', { ...booking, kind: '出库', wh: LINE })
  await post('/wms/doc/book', { ...booking, kind: '入库', wh: R })
  await inside((change) => useUp(change, 'WO-1'))
  expect(await stands()).toMatchObject({ at: { [R]: 520, [LINE]: 80 }, laid: 0, cost: 2000 })

  // An order that is closed before it used anything bears nothing, and whoever uses the goods does, once.
  await lay(420, 'WO-2')
  await inside((change) => giveBack(change, 'WO-2'))
  expect(await stands()).toMatchObject({ laid: 0, cost: 2000 })
  await move('line', [{ wh: LINE, qty: -420 }], { order: 'WO-3' })
  expect(await stands()).toMatchObject({ at: { [R]: 100, [LINE]: 80 }, cost: 4100 })
})

test('after any road, documents explain each store, batches fit into it, and the books hold its value', async () => {
  const { inside, move, lay, stands } = await shelf(7)
  // A transfer is its own record, beside the documents.
  const carried = { [R]: 0, [OTHER]: 0 }
  const carry = (qty: number, from: string, to: string) =>
    inside(async (change) => {
      const lines = [{ wh: from, qty: -qty }, { wh: to, qty }] // prettier-ignore
      await bookStock(change, lines.map((line) => ({ sku: 'M', ...line })), { as: 'transit', rel: '' }) // prettier-ignore
      await goodsFollow(change, 'M', to)
      carried[from]! -= qty
      carried[to]! += qty
    })
  let seed = 7
  const random = (below: number) => (seed = (seed * 48_271) % 2_147_483_647) % below
  let byHand = 0
  // Some goods come without a batch, others in one that has expired or soon will.
  const lots = [undefined, {}, { exp_date: dayText(-1) }, { exp_date: dayText(9) }]
  for (let step = 0; step < 250; step++) {
    const [wh, qty, wo] = [[R, OTHER][random(2)]!, 1 + random(60), `WO-${random(3)}`]
    const before = await stands()
    const atLine = (work: (change: Booker) => Promise<unknown>) => () => inside(work)
    const roads: [string, () => Promise<unknown>][] = [
      ['', () => move('purchase', [{ wh, qty, paid: qty * (5 + random(15)) }])],
      ['hand', () => move('other', [{ wh, qty, batch: lots[random(lots.length)] }])],
      ['hand', () => move('other', [{ wh, qty: -qty, short: random(2) ? 'takeAll' : undefined }])],
      ['', () => move('issue', [{ wh, qty: -qty }])],
      ['hand', () => move('other', [{ wh, qty: -qty }, { wh: LINE, qty }])], // prettier-ignore
      ['', () => carry(qty, wh, wh === R ? OTHER : R)],
      ['', () => lay(qty, wo)],
      ['', () => move('line', [{ wh: LINE, qty: -qty, short: 'takeAll' }])],
      ['', () => move('line', [{ wh: LINE, qty: -qty, wo, short: 'takeAll' }])],
      ['', atLine((change) => useUp(change, wo))],
      ['', atLine((change) => giveBack(change, wo))],
      ['', atLine((change) => freeAtLine(change, 'M', qty, wo))],
    ]
    const [way, go] = roads[random(roads.length)]!
    const refused = await go().then(
      () => '',
      ({ msg }) => msg,
    )
    if (refused) expect(refused).toMatch('库存不足')
    const { books, worth, batches, laid, at } = await stands()
    if (way) byHand += worth - before.worth
    expect(books + byHand, `${step}`).toBeCloseTo(worth, 2)
    for (const store of [R, OTHER]) expect(batches[store] ?? 0).toBeLessThanOrEqual(at[store] ?? 0)
    expect(laid).toBeLessThanOrEqual(at[LINE] ?? 0)
    expect(Math.min(...Object.values(at), worth)).toBeGreaterThanOrEqual(0)
  }
  const documents = await inside(
    ({ sql, session }) => sql<{ kind: string; wh: string; qty: number }>`
    select kind, wh, qty from stock_docs where company = ${session.company} and kind in ('入库', '出库')`,
  )
  const { at } = await stands()
  for (const wh of [R, OTHER]) {
    const own = documents.filter((document) => document.wh === wh)
    expect(sum(own, ({ kind, qty }) => (kind === '入库' ? qty : -qty)) + carried[wh]!).toBe(at[wh])
  }
})
