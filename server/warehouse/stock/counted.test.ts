/** Whoever enters goods only after they were counted is asked once, and then all is as if they had been entered in time. */
import { expect, test } from 'vitest'
import { shareTestApp } from '../../testing/app'
import { openCompany } from '../../testing/company'
import { material, newStore } from '../../testing/materials'
import { rowsOf, stockAt } from './rows'

const app = await shareTestApp()

/** It has 1,000 kg of steel in its store, and as many shelves, of which each takes 1 kg. */
async function openFactory(company: number) {
  const { post, get, inside } = await openCompany(app, company)
  const goods = async (name: string, unit: string, wh: string) => {
    const { sku } = await post('/mat/save', material({ name, unit, price: 9 }))
    await post('/wms/doc/book', { kind: '入库', sku, wh, qty: 1000, loc: '', rel: '', by: '' })
    return sku as string
  }
  const [steel, shelf] = [await goods('圆钢', 'kg', 'WH-01'), await goods('货架', '件', 'WH-02')]
  // Assembling 100 shelves takes exactly 100 kg of steel by this bill, as each needs 1 kg and no
  // loss is added.
  await post('/cost/bom/save', { product_code: shelf, product_name: '货架', sku: steel, mat_name: '', qty: 1, loss_pct: 0 }) // prettier-ignore
  const { id: toWh } = await post('/wms/warehouse/save', newStore('成品二仓', '成品'))
  const { id: party } = await post('/bizdata/customer/save', { n: '远山', type: '', contact: '', ph: '', addr: '', term: '', note: '', credit: 0 }) // prettier-ignore
  const items = [{ product_code: shelf, product_name: '货架', unit: '件', qty: 300, price: 20 }]
  // A customer's id has two characters before its number, and the order wants only the number.
  const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
  const { order_no: order } = await post('/so/save', { ...head, items, confirmed: true })
  const plan = { order, rt: '', qty: 300, unit: '件', machine: '', team: '', plan: '', due: '' }
  const { no: wo } = await post('/prod/wo/save', plan)

  const paper = { loc: '', rel: '', by: '', wh: 'WH-01', sku: steel }
  const pick = { no: wo, sku: steel, wh: 'WH-01', by: '' }
  const ship = { party, order, sku: shelf, whId: 'WH-02', loc: '', amount: 0, carrier: '', st: '已发货', confirmed: true } // prettier-ignore
  const move = { sku: shelf, fromWh: 'WH-02', toWh, toLoc: '', note: '' }
  // Quantities, values, account balances other than 0 and the causes of the gap, read when it is
  // called. The rows are sorted and don't name their company, so that those of two factories can
  // be compared as they are.
  const figures = () =>
    inside(async ({ sql }) => [
      await sql`select sku, wh, qty from stock where company = ${company} order by sku, wh`,
      await sql`select sku, qty, cents from stock_values where company = ${company} order by sku`,
      await sql`select code, sum(debit - credit) as cents from fin_lines where company = ${company}
        group by code having sum(debit - credit) <> 0 order by code`,
      (await get('/fin/stock/gap')).causes,
    ])
  return { post, inside, steel, shelf, toWh, paper, pick, ship, move, figures }
}
type Factory = Awaited<ReturnType<typeof openFactory>>

/** Some need others to have happened before. Then 100 come into that store, or leave it where `out`. */
interface Road {
  of: (factory: Factory) => { sku: string; wh: string; out?: true }
  /**
   * Answers the number of the paper that the movement refers to, which `enter` then gets as `no`.
   * Roads without it get an empty one.
   */
  before?: (factory: Factory) => Promise<string>
  /**
   * Only describes the request and doesn't send it, since the test sends the same body either in
   * time or late, and then with `twins` added.
   */
  enter: (factory: Factory, no: string) => readonly [path: string, body: object]
}
const steelIn = ({ steel: sku }: Factory) => ({ sku, wh: 'WH-01' })
const steelOut = (factory: Factory) => ({ ...steelIn(factory), out: true }) as const
const shelvesIn = ({ shelf: sku }: Factory) => ({ sku, wh: 'WH-02' })
const shelvesOut = (factory: Factory) => ({ ...shelvesIn(factory), out: true }) as const
const roads: Record<string, Road> = {
  入库单: { of: steelIn, enter: ({ paper }) => ['/wms/doc/book', { ...paper, kind: '入库', qty: 100 }] },
  余料退回: {
    of: steelIn,
    // 300 kg are picked first, so that the 100 kg that come back belong to an order that has had
    // them. The comma expression waits for the pick and then answers the number of the work order.
    before: async ({ post, pick }) => (await post('/prod/wo/pick', { ...pick, qty: 300 }), pick.no),
    enter: ({ paper }, order) => ['/wms/doc/book', { ...paper, kind: '入库', qty: 100, order }],
  },
  组装: { of: shelvesIn, enter: ({ shelf: fg }) => ['/asm/line', { fg, qty: 100, wh: 'WH-02' }] },
  客户退货: {
    of: shelvesIn,
    before: async ({ post, ship }) =>
      (await post('/sales/shipment/save', { ...ship, qtyN: 100, qty: '100 件' })).no,
    enter: ({ paper, shelf: sku }, order) => [
      '/wms/doc/book',
      { ...paper, kind: '入库', sku, wh: 'WH-02', qty: 100, order },
    ],
  },
  调拨入库: {
    of: ({ shelf: sku, toWh: wh }) => ({ sku, wh }),
    // A first transfer of 9 is sent and received, so that the new store already holds some shelves
    // when the test looks up its stock. Only the second one, of 100, is left on its way, and its
    // number is answered.
    async before({ post, move }) {
      await post('/wms/move/receive', { no: (await post('/wms/move/send', { ...move, qty: 9 })).no })
      return (await post('/wms/move/send', { ...move, qty: 100 })).no
    },
    enter: (_, no) => ['/wms/move/receive', { no }],
  },
  出库单: { of: steelOut, enter: ({ paper }) => ['/wms/doc/book', { ...paper, kind: '出库', qty: 100 }] },
  领料: { of: steelOut, enter: ({ pick }) => ['/prod/wo/pick', { ...pick, qty: 100 }] },
  发货: {
    of: shelvesOut,
    enter: ({ ship }) => ['/sales/shipment/save', { ...ship, qtyN: 100, qty: '100 件' }],
  },
  调拨发出: { of: shelvesOut, enter: ({ move }) => ['/wms/move/send', { ...move, qty: 100 }] },
}

/**
 * Counted up for each factory, also by the tests below, so that no two of them share stock or
 * books.
 */
let company = 7400
test.each(Object.keys(roads))('%s', async (name) => {
  const { of, before, enter } = roads[name]!
  // The count is approved either before the late entry or after it. Both must lead to the same
  // figures, though in the second case the count still waits when the goods are entered.
  for (const isDecided of [true, false]) {
    const ends = []
    for (const isLate of [false, true]) {
      const factory = await openFactory(++company)
      const { post, inside, figures } = factory
      const { sku, wh, out } = of(factory)
      // What has to come before is done here, ahead of reading the stock, so that `sys` already
      // contains it. For returned steel it is 700, not 1,000.
      const [path, body] = enter(factory, (await before?.(factory)) ?? '')
      const { qty: sys } = (await inside((change) => stockAt(change, sku, wh)))!
      // Steel that comes in on time makes the count expect 1,100 and find 1,097, which is 3 too
      // few. Entered late, the count expects 1,000 and finds the same 1,097, which is 97 too many.
      // For goods that leave, it is 897 against 900 or 1,000.
      const moved = out ? -100 : 100
      if (!isLate) await post(path, body)
      // Three are missing besides.
      const lines = [{ sku, sys: isLate ? sys : sys + moved, real: sys + moved - 3 }]
      const { no } = (await post('/wms/count/submit', { wh, by: '', lines })).count
      const approve = () => post('/wms/count/approve', { no })
      if (isDecided) await approve()
      if (isLate) {
        // With no answer in `twins` the entry is refused with the question, which names the count.
        // The answer is then given under a key made of the count's number and the goods.
        await expect(post(path, { ...body, twins: {} })).rejects.toThrow(`盘点单 ${no}`)
        await post(path, { ...body, twins: { [`counted ${no} ${sku}`]: 'same' } })
      }
      if (!isDecided) await approve()
      ends.push(await figures())
    }
    expect(ends[1]).toEqual(ends[0])
  }
})

test('goods that moved together are asked about once, also where two stores were counted', async () => {
  const { post, inside, steel, shelf } = await openFactory(++company)
  const line = { wh: 'WH-01', sku: steel, sys: 1000, real: 900 }
  const counts = []
  // A count covers one store, so there are two, and neither is approved yet. They differ by 100 kg
  // too few and 100 shelves too many, which is just what the assembly below explains.
  for (const { wh, ...own } of [line, { wh: 'WH-02', sku: shelf, sys: 1000, real: 1100 }])
    counts.push((await post('/wms/count/submit', { wh, by: '', lines: [own] })).count.no)
  const made = { fg: shelf, qty: 100, wh: 'WH-02' }
  await expect(post('/asm/line', { ...made, twins: {} })).rejects.toThrow(
    /少了「圆钢」100 kg、多盘出「货架」100 件/,
  )
  // One key holds both finds, in the order in which the question names them: first the steel, then
  // the shelves. One answer therefore settles both.
  const twins = { [`counted ${counts[0]} ${steel} ${counts[1]} ${shelf}`]: 'same' }
  await post('/asm/line', { ...made, twins })
  // If the counts still booked their differences now, the stores would end with 800 and 1,200
  // instead of 900 and 1,100.
  for (const no of counts) await post('/wms/count/approve', { no })
  const held = await inside(async (change) => [
    await stockAt(change, steel, 'WH-01'),
    await stockAt(change, shelf, 'WH-02'),
  ])
  expect(held.map((row) => row!.qty)).toEqual([900, 1100])
})

test('goods that a count has missed can still be entered as sent to another store', async () => {
  const { post, inside, shelf, move } = await openFactory(++company)
  const lines = [{ sku: shelf, sys: 1000, real: 100 }]
  const { no } = (await post('/wms/count/submit', { wh: 'WH-02', by: '', lines })).count
  await post('/wms/count/approve', { no })
  // The store holds only 100 after the approved count, so 900 could not leave it now. They can
  // because the count found too few: placed before it, they leave 100 of the 1,000, and nothing is
  // missing any more.
  const sent = { ...move, qty: 900 }
  await expect(post('/wms/move/send', { ...sent, twins: {} })).rejects.toThrow(`盘点单 ${no}`)
  const twins = { [`counted ${no} ${shelf}`]: 'same' }
  await post('/wms/move/receive', { no: (await post('/wms/move/send', { ...sent, twins })).no })
  const held = await inside((change) => rowsOf(change, shelf))
  expect(held.map(({ qty }) => qty)).toEqual([0, 100, 900])
})
