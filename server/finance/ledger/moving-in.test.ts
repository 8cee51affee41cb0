/*
 * Plays through how a company moves in: opening balances are pasted as tab-separated text, bills,
 * stock and orders are entered beside them, and the health check, the ledger and the vouchers must
 * then agree. Each test opens a company under its own number, since they all share one app. Within
 * a test the steps build on each other, so their order matters, and the health check is read again
 * after steps that change what it should say. In each opening text the debits equal the credits.
 */
import { expect, test } from 'vitest'
import { dayText, thisMonth } from '../../../api/times'
import { shareTestApp } from '../../testing/app'
import { openCompany } from '../../testing/company'
import { material } from '../../testing/materials'

const app = await shareTestApp()

/**
 * The debits 1,000 + 86,400.50 + 500 + 480 make up the 88,380.50 of capital. Currency signs,
 * commas, padding, dashes for nothing and the row of totals are all left in, so the import has to
 * read through them.
 */
const OPENINGS = `科目代码\t科目名称\t期初借方\t期初贷方
1122\t南街五金店\t ¥1,000.00 \t ¥-   
1122\t恒达（集团）工具\t ¥86,400.50 \t ¥-   
1403\t原材料\t ¥500.00 \t ¥-   
1405\t库存商品\t ¥480.00 \t ¥-   
4001\t实收资本\t ¥-   \t ¥88,380.50 
合计\t\t ¥88,380.50 \t ¥88,380.50 `

test('debts, stock and books agree once the old lists are in, and goods from before are sold out of their account', async () => {
  const { post, get } = await openCompany(app, 53)
  const bill = { order_no: '', invoice_no: '', bill_date: '2026-10-12', due_date: '', received: 0 }
  // Typed with narrow brackets and a space, while the customer's record and the old books have
  // wide brackets and none. All three must count as one firm, or the balance of 86,400.50 would
  // miss the record.
  await post('/ar/save', { ...bill, customer: '恒达(集团) 工具', amount: 86_400.5 })
  await post('/archive/add', {
    kind: 'customer',
    name: '恒达（集团）工具',
    contact: '',
    tel: '',
    addr: '',
    tag: '',
  })
  async function move(sku: string, wh: string, kind: string, qty: number) {
    await post('/wms/doc/book', { sku, wh, kind, qty, loc: '', rel: '', by: '' })
  }
  const steel = await post('/mat/save', material({ name: '圆钢', unit: '公斤', price: 5 }))
  const locks = await post('/mat/save', material({ name: '门锁', unit: '套', price: 48 }))
  // Together with the locks below this repeats what the old books hold: 100 × 5 = 500 for 原材料 and
  // 10 × 48 = 480 for 库存商品. Any other quantity would leave 库存成本 short of 'ok'.
  await move(steel.sku, 'WH-01', '入库', 100)
  await move(locks.sku, 'WH-02', '入库', 10)
  const smith = { no: 'E900', name: '老许', dept: '车间', pos: '锁匠', join: '2020-03-01', salary: 6000 }
  await post('/hr/emp/save', smith)
  await post('/fin/opening/import', { text: OPENINGS, replace: true })

  const [customer] = (await get('/crm/customer/list')).list
  expect(customer).toMatchObject({ name: '恒达（集团）工具', ar_balance: 86_400.5 })
  // Nobody has entered the other debtor among the receivables.
  const debts = async () => (await get('/fin/health')).items.find((each: any) => each.name === '应收账款')
  expect(await debts()).toMatchObject({
    action: 'openingBills',
    hint: '期初欠款 南街五金店 1000.00 还没有登记应收',
  })
  // Just 南街五金店 lacks a bill, as the other debtor's was entered by hand. The new one lifts the open
  // sum from 86,400.50 to 87,400.50.
  expect(await post('/fin/opening/bill')).toEqual({ billed: 1 })
  expect((await get('/ar/list')).sum).toMatchObject({ count: 2, bal: 87_400.5 })
  // A second run has nothing left to bill and is refused, so repeating it can't double a debt.
  await expect(post('/fin/opening/bill')).rejects.toThrow('期初欠款都已登记应收')
  const { items } = await get('/fin/health')
  const states = Object.fromEntries(items.map(({ name, state }: any) => [name, state]))
  // The wages of the months before are in the opening balances.
  expect(states).toMatchObject({ 期初余额: 'ok', 应收账款: 'ok', 库存成本: 'ok', 工资: 'na' })

  const { parts } = await get(`/fin/ledger?period=${thisMonth()}&code=1122`)
  expect(parts).toMatchObject([
    { name: '南街五金店', end: 1000 },
    { name: '恒达（集团）工具', end: 86_400.5 },
  ])

  await move(locks.sku, 'WH-02', '出库', 4)
  await post('/fin/stock/settle', { rest: '6401' })
  const [{ items: lines }] = (await get(`/fin/voucher/list?period=${thisMonth()}`)).list
  // Four of the ten locks at 48 each are 192. They leave 库存商品, the account that the opening
  // balances put them in.
  expect(lines.map(({ subject_name, debit, credit }: any) => [subject_name, debit, credit])).toEqual([
    ['主营业务成本', 192, 0],
    ['库存商品', 0, 192],
  ])
})

// Either way 1,000 less the advance of 300 leaves 700 open. Entered first, the advance is already
// settled in the books when the check looks; entered after the bill, it leaves the check at 'part'
// until a voucher is posted.
test.each([
  ['before', 'ok', 700],
  ['after', 'part', 700],
])(
  'an advance from before the books, entered %s the bills, asks for no further bill',
  async (order, state, bal) => {
    const { post, get } = await openCompany(app, order === 'before' ? 54 : 55)
    const name = '河东制锁厂'
    const { id: party } = await post('/archive/add', {
      kind: 'customer',
      name,
      contact: '',
      tel: '',
      addr: '',
      tag: '',
    })
    const text = `1122\t${name}\t1000\t0\n2203\t${name}\t0\t300\n4001\t实收资本\t0\t700`
    await post('/fin/opening/import', { text, replace: true })
    const at = dayText(-40)
    // Functions, not promises: nothing is sent until the loop below calls each in the order under
    // test, and the second waits for the first.
    const enter = [
      () => post('/sales/payment/save', { party, amount: 300, at, way: '银行转账', note: '' }),
      () =>
        post('/ar/save', {
          customer: name,
          amount: 1000,
          received: 0,
          order_no: '',
          invoice_no: '',
          bill_date: at,
          due_date: '',
        }),
    ]
    for (const each of order === 'before' ? enter : enter.toReversed()) await each()
    expect((await get('/ar/list')).sum).toMatchObject({ count: 1, bal })
    const found = async () => (await get('/fin/health')).items.find((each: any) => each.name === '应收账款')
    const debts = await found()
    expect([debts.state, debts.action]).not.toContain('openingBills')
    expect(debts.state).toBe(state)
    if (state === 'ok') return
    // What is proposed settles the bill with the advance.
    await post('/fin/voucher', { period: debts.voucher.vdate.slice(0, 7), attach: 0, ...debts.voucher })
    expect((await found()).state).toBe('ok')
    // The advance in 2203 is set against the debt in 1122, with no bank account involved, for the
    // money came in before the books began.
    expect(debts.voucher.items.map(({ code }: any) => code)).toEqual(['2203', '1122'])
  },
)

test('of what was owed before the books, a bill that was paid in part leaves the rest to be billed', async () => {
  const { post, get } = await openCompany(app, 57)
  await post('/fin/opening/import', {
    text: `1122\t河东制锁厂\t1000\t0\n4001\t实收资本\t0\t1000`,
    replace: true,
  })
  const texts = { order_no: '', invoice_no: '', bill_date: dayText(-40), due_date: '' }
  await post('/ar/save', { customer: '河东制锁厂', amount: 1000, received: 400, ...texts })
  await post('/fin/opening/bill', { twins: {} })
  // The bill of 1,000 has 600 open after the 400 received. The books still say 1,000, so a further
  // bill covers the missing 400, and both together come to the opening balance again.
  expect((await get('/ar/list')).list.map(({ bal }: any) => bal)).toEqual([400, 600])
  const { state } = (await get('/fin/health')).items.find(({ name }: any) => name === '应收账款')
  expect(state).toBe('ok')
})

test('what half-built machines have cost reaches their order, and 数据体检 names it until then', async () => {
  const { post, get } = await openCompany(app, 56)
  await post('/fin/opening/import', {
    text: '5001\t生产成本\t96000\t0\n4001\t实收资本\t0\t96000',
    replace: true,
  })
  const found = async (which: string) =>
    (await get('/fin/health')).items.find(({ name }: any) => name === which)
  const { state, hint, voucher } = await found('生产成本')
  expect([state, hint]).toEqual(['part', expect.stringContaining('96000.00')])
  await post('/fin/voucher', { period: thisMonth(), attach: 0, ...voucher })

  const half = material({ name: '半成品 专机', unit: '台', price: 96_000 })
  const { sku } = await post('/mat/save', half)
  // One machine at 96,000 puts into stock just what the voucher took off 生产成本. That is why the one
  // check has nothing more to say and the other finds stock and books equal.
  await post('/wms/doc/book', { sku, wh: 'WH-01', kind: '入库', qty: 1, loc: '', rel: '', by: '' })
  expect(await found('生产成本')).toMatchObject({ state: 'na' })
  expect(await found('库存成本')).toMatchObject({ state: 'ok' })

  const items = [{ product_code: 'ZJ-1', product_name: '专机', unit: '台', qty: 1, price: 200_000 }]
  const head = { customer_id: 0, customer_name: '河东厂', order_date: '', deliver_date: '' }
  const { id: order_id, order_no } = await post('/so/save', { ...head, items })
  const { no } = await post('/prod/wo/save', {
    order: order_no,
    qty: 1,
    unit: '台',
    machine: '',
    team: '',
    plan: '',
    due: '',
  })
  // The half-built machine is picked for the work order before anything is reported, received or
  // delivered, so its 96,000 are in the order's cost by the time the delivery takes that cost
  // along.
  await post('/prod/wo/pick', { no, sku, wh: 'WH-01', qty: 1, by: '' })
  await post('/prod/wo/report', { no, qty: 1 })
  await post('/prod/wo/receive', { no, qty: 1, wh: 'WH-02', loc: '', quality: '合格' })
  await post('/so/deliver', { order_id })
  expect((await get('/prod/wo/margins')).rows).toMatchObject([{ no, revenue: 200_000, material: 96_000 }])
  const { list } = await get(`/fin/voucher/list?period=${thisMonth()}`)
  const sold = list
    .flatMap((voucher: any) => voucher.items)
    .find(({ subject_name }: any) => subject_name === '主营业务成本')
  // The whole 96,000 arrives as cost of sales, since the order's only machine has been delivered,
  // and so nothing stays behind in 生产成本.
  expect(sold).toMatchObject({ debit: 96_000 })
  expect(await found('生产成本')).toMatchObject({ state: 'na' })
})
