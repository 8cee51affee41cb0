/** The warehouse with 5,000 materials and 100,000 stock documents from the last twelve months. */
import { BUSY, fillWarehouse, skuOf } from './fillers/warehouse'
import { median } from './figures.mjs'
import { bench, row, SEEN_ALL } from './harness'

/** A walk through every screen: the button that leads to it, and what it shows when it is drawn. */
const WALK = [
  ['WMS 仓储', '.wms-cells'],
  ['库存台账', 'table'],
  ['出入库管理', 'table'],
  ['入库单', 'form'],
  ['返回', 'table'],
  ['返回', '.wms-cells'],
  ['原料档案', 'table'],
  ['类别管理', 'table'],
  ['返回', 'table'],
  ['详情', 'table'],
  ['返回', 'table'],
  ['返回', '.wms-cells'],
  ['多仓库管理', '.row'],
  ...['跨仓调拨', '库存盘点', '周转分析', '补货建议'].flatMap((text) => [
    [text, 'table'],
    ['返回', '.row'],
  ]),
  ['原料仓', 'table'],
  ['堆位图', '.wms-cells'],
] as [text: string, selector: string][]

await bench(fillWarehouse, async ({ page, visit, tap, ask, rate }) => {
  await visit('')
  const times: [string, number][] = []
  // The order of the walk matters: each button must be on the screen that the tap before it has
  // left.
  for (const [text, selector] of WALK) {
    times.push([text, await tap(text, selector)])
    // The ledger has no link that leads back.
    if (text === '库存台账') await page.goBack()
  }
  // The first tap is kept apart, as it also waits for the lists to load; the slowest is sought
  // among the others only.
  const [first, ...later] = times
  const [slowest, time] = later.toSorted((a, b) => b[1] - a[1])[0]!
  row('Warehouse home, with its lists’ first load', first![1], 'at most 300 ms')
  row('The slowest other warehouse screen', time, `at most 300 ms: ${slowest}`)

  // An empty cursor asks for the list from the start. The reply brings the cursor that the next
  // request sends back, to learn what has changed since.
  const { cursor } = JSON.parse((await ask('GET /lists?stock=')).text).data.stock
  row(
    'An unchanged list of 5,000 rows',
    `${(await ask(`GET /lists?stock=${cursor}`)).text.length} B`,
    'under 1 kB, beside the headers',
  )

  const lines = Array.from({ length: 1000 }, (_, i) => ({ sku: skuOf(i), sys: 900, real: 890 }))
  // The order counts: the count must be submitted before the two papers it leads to can be
  // approved.
  const heavy: [string, unknown?][] = [
    ['GET /lists?stock=&materials='],
    ['GET /lists/window?list=materials'],
    ['GET /wms/docs?touching=WH-01&rel=入库'],
    ['GET /wms/docs/month'],
    ['GET /stock/summary'],
    ['POST /wms/count/submit', { wh: 'WH-01', by: '', lines }],
    // So many differences are two papers.
    ['POST /wms/count/approve', { no: 'PD-1100' }],
    ['POST /wms/count/approve', { no: 'PD-1101' }],
  ]
  let longest = 0
  for (const [key, body] of heavy) {
    // While the heavy request runs, the other company sends small ones, each after the reply to
    // the last. The flag can only turn after a reply, so at least one is timed, and `finally`
    // turns it on failure too, so the loop ends either way.
    const running = { isDone: false }
    const done = ask(key, { body }).finally(() => (running.isDone = true))
    while (!running.isDone)
      longest = Math.max(longest, (await ask('POST /notice/read', { token: 'other', body: { all: 1 } })).time)
    await done
  }
  row('Another company’s longest wait meanwhile', longest, 'under 200 ms')

  // Its goods have come, and twenty have been used since.
  const post = async (path: string, body: object) =>
    JSON.parse((await ask(`POST ${path}`, { body })).text).data
  // The price of 20 is also the first `was` of the corrections below; the two must agree.
  const items = [{ sku: BUSY, qty: 100, price: 20 }]
  const order = { supplier_id: '', expect_date: '', wh: 'WH-01', items, ...SEEN_ALL }
  const { id } = await post('/pur/order/save', order)
  // The receipt and the corrections name the order's line, not the order, so the line's `iid` is
  // looked up by the order's id.
  const [{ iid }] = JSON.parse((await ask(`GET /lists/window?list=purchases&of=${id}`)).text).data.rows
  const arrival = { iid, total: 100, good: 100, why: '其他', wh: 'WH-01', loc: '', seen: { got: 0 } }
  await post('/pur/receipt/create', arrival)
  const used = { kind: '出库', sku: BUSY, qty: 1, wh: 'WH-01', loc: '', rel: '', by: '', ...SEEN_ALL }
  // Each booking gets a `rel` of its own, from 0 to 19, so no two of the twenty are alike.
  for (let i = 0; i < 20; i++) await post('/wms/doc/book', { ...used, rel: `${i}` })
  const corrections = []
  // Each correction starts from the price that the one before has set: 20 to 200, then 200 to 20,
  // and so on. After six of them the price is 20 again.
  for (const [was, now] of [20, 200, 20, 200, 20, 200].map((price, at) => [price, at % 2 ? 20 : 200]))
    corrections.push(
      (await ask('POST /pur/order/price', { body: { iid, was: { price: was }, now: { price: now } } })).time,
    )
  row('A corrected price, with 20,000 documents', median(corrections), 'under 50 ms')

  // `*` spreads the bookings over 5,000 materials while `#` never repeats: turn 5001 books M-1
  // again, but under 采购单 5001.
  const booking = {
    kind: '入库',
    sku: 'M-*',
    qty: 1,
    wh: 'WH-01',
    loc: 'A-01',
    rel: '采购单 #',
    by: '',
    ...SEEN_ALL,
  }
  row('Stock bookings a second', await rate('POST /wms/doc/book', booking), 'at least 3,000')
})
