/** A workshop's first month is closed in the second one, by somebody who has entered nothing of it. */
import { expect, test } from 'vitest'
import { fill, openHouse, press, sees } from '../browser'
import { newCompany } from '../company'
import { newSupplier } from '../../server/testing/materials'

/**
 * The clock is fixed in November 2031, so everything entered before it is moved on belongs to that
 * month.
 */
const house = await openHouse({ clock: '2031-11-05 10:00' })
const boss = await newCompany(house)
const accountant = await boss.hire('方立', '中层')
await boss.send('POST /stock/perm/set', { user_id: accountant.id, see_price: 1 })

test('the data check leads from last month’s open cost to books that agree', async () => {
  // Books one amount from a debit account to a credit account, so the voucher balances by
  // construction.
  const voucher = (debit: string, credit: string, amount: number, summary: string) =>
    boss.send('POST /fin/voucher', {
      id: 0,
      period: '2031-11',
      vdate: '2031-11-05',
      attach: 0,
      summary,
      items: [
        { code: debit, debit: amount, credit: 0 },
        { code: credit, debit: 0, credit: amount },
      ],
    })
  await voucher('1002', '4001', 100_000, '股东投入')
  // 113 is the price with tax: the invoice below splits 40 × 113 = 4,520 into 4,000 and 520, or
  // 100 and 13 a bar.
  const bar = { name: '型材', cat: '其他', unit: '根', spec: '', vendor: '', price: 113, min: 0, shelf: 0 }
  const { sku } = await boss.send('POST /mat/save', { ...bar, std: '', use: '', loc: '' })
  const { id: supplier_id } = await boss.send('POST /pur/vendor/save', newSupplier({ name: '金桥钢材' }))
  const seen = { newest: 0 }
  const order = {
    seen,
    supplier_id,
    expect_date: '2031-11-05',
    wh: 'WH-01',
    items: [{ sku, qty: 40, price: 113 }],
  }
  await boss.send('POST /pur/order/save', order)
  // The cast gives the address with its query the type of the plain route, so that the answer is
  // typed.
  const [line] = await boss.send(`GET /pur/awaited?sku=${sku}` as 'GET /pur/awaited')
  await boss.send('POST /pur/receipt/create', {
    seen: { got: 0 },
    iid: line!.iid!,
    total: 40,
    good: 40,
    why: '其他',
    wh: 'WH-01',
    loc: '',
  })

  // 20 go into ten frames, of which all are delivered; 4 leave the store by a paper.
  const blank = { type: '', contact: '', ph: '', addr: '', term: '', note: '', credit: 0 }
  const customer = (await boss.send('POST /bizdata/customer/save', { ...blank, n: '北岸机械' })) as {
    id: string
  }
  // Two bars a frame without loss: ten frames take 20 of the 40 bars.
  const need = { product_code: 'JJ-1', product_name: '机架', sku, mat_name: '型材', qty: 2, loss_pct: 0 }
  await boss.send('POST /cost/bom/save', need)
  const items = [{ product_code: 'JJ-1', product_name: '机架', unit: '台', qty: 10, price: 565 }]
  const head = {
    seen,
    customer_id: Number(customer.id.slice(2)),
    customer_name: '',
    order_date: '',
    deliver_date: '',
  }
  const { id: order_id } = (await boss.send('POST /so/save', { ...head, items })) as { id: number }
  await boss.send('POST /so/to-wo', { order_id })
  const { wos } = await boss.send(`GET /so/detail?id=${order_id}` as 'GET /so/detail')
  // The order matters: material is issued to the work order, the work order is finished, and then
  // there are ten frames to deliver.
  await boss.send('POST /wo/issue', { wo_id: wos[0]!.id })
  await boss.send('POST /wo/finish', { seen: { done_qty: 0 }, wo_id: wos[0]!.id, good_qty: 10, bad_qty: 0 })
  await boss.send('POST /so/deliver', { seen: { delivered: 0 }, order_id })
  const paper = { seen, kind: '出库', sku, wh: 'WH-01', qty: 4, loc: '', rel: '车间自用', by: '' } as const
  await boss.send('POST /wms/doc/book', paper)

  // From here on it is December, and the accountant acts on what the boss has booked.
  house.setClock('2031-12-02 10:00')
  const page = await accountant.open('', { size: 'desktop' })
  await press(page, '费控中心')
  await press(page, /数据体检/)
  await press(page, '补凭证')
  // The rest is what no sale explains: the 4 bars for own use, 4 × 113 = 452.
  await page.getByLabel('其余部分记入').selectOption({ label: '6602 管理费用（损耗、自用）' })
  await press(page, '生成凭证')
  // The voucher number carries 203111: it belongs to November although it is made in December.
  await sees(page, /已生成凭证 记-203111-/)

  await press(page, '返回费控中心')
  await press(page, /发票管理/)
  await press(page, '+ 录入发票')
  await page.getByLabel('发票类型').selectOption({ label: '增值税专用发票' })
  // 4,000 and 520 make 4,520, the amount owed for the 40 bars since their receipt.
  await fill(page, {
    发票号码: '26332000000012840001',
    '金额（不含税）': '4000',
    税额: '520',
    销售方名称: '金桥钢材',
  })
  await press(page, '保存')
  await press(page, /^入账$/)
  await sees(page, '把 1 张发票入账生成凭证？')
  await press(page, '确定')
  await sees(page, '已入账 1 张')

  // Turns the trial balance into a map from account code to closing balance. `toEqual` compares
  // the whole map, so an account listed beyond the expected ones fails too.
  const endsOf = async (month: string) => {
    const { list } = await accountant.send(`GET /fin/trial?period=${month}` as 'GET /fin/trial')
    return Object.fromEntries(list.map(({ code, end }) => [code, end]))
  }
  // 5,650 is ten frames at 565, and 4,520 is 40 bars at 113. Of the bars, 16 remain (1,808), 20
  // were sold in frames (2,260) and 4 were used (452).
  const closed = { 1002: 100_000, 4001: 100_000, 1122: 5650, 6001: 5650, 2202: 4520 }
  expect(await endsOf('2031-11')).toEqual({ ...closed, 1403: 1808, 5001: 0, 6401: 2260, 6602: 452 })
  // December bears the tax of the bars that November has used, each part where their cost is: the sales at once, the rest at its end.
  const open = { ...closed, 1002: 95_480, 2202: 0, 2221: -520 }
  // The tax is 13 a bar. The 20 sold bars take 260 off 6401 (2,260 to 2,000), and the other 260
  // comes off the stock (1,808 to 1,548). That is 52 too much for the 16 bars left, and this is
  // the tax of the 4 used ones. Paying the invoice takes 4,520 from the bank, which leaves 95,480.
  expect(await endsOf('2031-12')).toEqual({ ...open, 1403: 1548, 6401: 2000, 6602: 452 })
  const { gap } = await accountant.send('GET /fin/stock/gap')
  await accountant.send('POST /fin/stock/settle', { seen: { gap }, rest: '6602' })
  // The settlement moves those 52 from 6602 (452 to 400) to the stock, which is now 16 × 100 =
  // 1,600.
  expect(await endsOf('2031-12')).toEqual({ ...open, 1403: 1600, 6401: 2000, 6602: 400 })
})
