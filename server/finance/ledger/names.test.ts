/** A firm is the same one by each name that its papers bear. */
import { afterAll, expect, test, vi } from 'vitest'
import { thisMonth } from '../../../api/times'
import { shareTestApp } from '../../testing/app'
import { on, openBooks } from '../../testing/hand-kept'
import { material } from '../../testing/materials'
import { sellersOfInvoices } from '../../warehouse/upgrades'

const app = await shareTestApp()
// The tests set the day they play on, so the real clock is given back once they are through.
afterAll(() => void vi.useRealTimers())

const BLANK = {
  code: '',
  idate: '',
  seller_taxno: '',
  check_code: '',
  category: '',
  applicant: '',
  total: '',
}
/**
 * What the tests don't care about on an invoice. They spread it and add seller, number, amount and
 * tax.
 */
const PAPER = { ...BLANK, id: 0, itype: 'special' }

/**
 * Counted up before each use, so every call of `opened` gets a company of its own. The SQL in the
 * tests reads it afterwards and means the latest one, which holds only while tests run one after
 * another and open one company each.
 */
let company = 8950
/** The old books name the firm as `who`, who owes ¥500, or is owed as much. */
async function opened(code: '1122' | '2202', who: string) {
  const books = await openBooks(app, ++company)
  // The firm's side comes first and the bank's second, mirrored so that the opening balances are
  // even for both accounts.
  const sides = code === '1122' ? ['500\t0', '0\t500'] : ['0\t500', '500\t0']
  const text = `${code}\t${who}\t${sides[0]}\n1002\t银行存款\t${sides[1]}`
  await books.post('/fin/opening/import', { text, replace: true })
  // `owed` asks for the ledger of `thisMonth()`, so the day has to be set before it is called.
  on(`${books.months[1]}-05`)
  const owed = async () => {
    const { parts } = await books.get(`/fin/ledger?period=${thisMonth()}&code=${code}`)
    // Parts that end at zero are dropped, so `{}` means that nobody owes or is owed anything. What
    // was booked without finding a firm stands under the empty name.
    return Object.fromEntries(parts.flatMap(({ name, end }: any) => (end ? [[name, end]] : [])))
  }
  return { ...books, owed }
}

test.each(['老王五金', '永康市老王五金制品厂', '永康市鸿达经营部'])(
  'the supplier 老王五金 is paid once, where old books, invoices and vouchers say %s',
  async (who) => {
    const { supplier, post, get, buy, voucher, invoice, owed, inside } = await opened('2202', who)
    const { sku } = await post('/mat/save', material({ name: '铰链', price: 9 }))
    const vid = await supplier('老王五金')
    await buy(vid, sku, 100, 9)
    // Nobody has told yet who that is. The first invoice does, also for what was paid before it.
    await voucher('2202', '1002', 1400, `付${who}货款`)
    // The receipt ties the invoice to the supplier. 永康市鸿达经营部 shares nothing with 老王五金, so no
    // comparing of names could tell that they are one.
    const doc = (await get('/wms/docs')).list[0].id
    expect(await invoice('20000001', who, 796.46, 103.54, () => `goods ${doc}`)).toMatchObject({ pays: 0 })
    // The 500 from the old books and the 900 for the goods are met by the 1,400 paid earlier,
    // although that voucher was booked before anyone knew the name.
    expect(await owed()).toEqual({})
    // Older versions have kept that name in the register alone.
    await inside(({ sql }) => sql`update stock_invoiced set seller = '' where company = ${company}`)
    // Must bring back the seller's name that was just emptied, or the payment of 1,800 below would
    // find no supplier under the third name.
    await app.database.change((change) => sellersOfInvoices({ ...change, session: { company } }))

    await buy(vid, sku, 200, 9)
    expect(await owed()).toEqual({ 老王五金: 1800 })
    await voucher('2202', '1002', 1800, `付${who}上月货款`)
    // The invoice comes to 1,592.92 + 207.08 = 1,800, which the voucher before it has paid
    // already, so it is booked with nothing left to pay.
    expect(await invoice('20000002', who, 1592.92, 207.08)).toMatchObject({ created: 1, pays: 0 })
    expect([await owed(), await get('/pur/receipt/owed')]).toEqual([{}, 0])
  },
)

test.each(['永兴家具', '浙江永兴家具有限公司', '金华顺达商行'])(
  'the customer 永兴家具 owes what is left, where old books, invoices and vouchers say %s',
  async (who) => {
    const { customer, post, get, voucher, owed } = await opened('1122', who)
    const party = await customer('永兴家具')
    // The title teaches what else the customer is called. The invoice itself adds nothing to the
    // debt: the balance stays at 500, and 200 received leaves 300.
    await post('/sales/invoice/save', { party, order: '', amt: 100, taxRate: 13, title: who })
    expect(await post('/fin/opening/bill')).toEqual({ billed: 1 })
    expect((await get('/crm/customer/list')).list).toMatchObject([{ name: '永兴家具', ar_balance: 500 }])
    await voucher('1002', '1122', 200, `收${who}货款`)
    expect(await owed()).toEqual({ 永兴家具: 300 })
  },
)

test('a firm whose name goes on otherwise is another one', async () => {
  const { customer, voucher, owed } = await opened('1122', '永兴家具城')
  await customer('永兴家具')
  for (const summary of [
    '收永兴家具城货款',
    '收永兴家具配件厂货款',
    '收浙江永兴家具（集团）有限公司银行承兑汇票',
    '收永兴家具出厂价差',
  ])
    await voucher('1002', '1122', 100, summary)
  // 城 and 配件厂 go on with another firm's name, so the first payment goes to 永兴家具城 (500 − 100) and
  // the second to nobody. （集团）有限公司 is a mere ending, and 出 in 出厂价差 can't be part of a name, so the
  // last two count for 永兴家具.
  expect(await owed()).toEqual({ 永兴家具城: 400, 永兴家具: -200, '': -100 })
})

test('vouchers leave out the place and the kind of a firm, where only one is called so', async () => {
  const { supplier, post, buy, voucher, owed } = await opened('2202', '远山包装')
  const { sku } = await post('/mat/save', material({ name: '铰链', price: 9 }))
  await buy(await supplier('永康市鸿达五金经营部'), sku, 100, 9)
  await supplier('浙江省远山包装有限公司')
  for (const summary of ['付鸿达五金4月货款', '付杭州鸿达五金货款'])
    await voucher('2202', '1002', 700, summary)
  // 鸿达五金 right after 付 means the one firm called so in short: 900 − 700 = 200. With 杭州 before it,
  // it may be a stranger, and those 700 stay without a name.
  expect(await owed()).toEqual({ 永康市鸿达五金经营部: 200, 浙江省远山包装有限公司: 500, '': -700 })
  await supplier('义乌市鸿达五金厂')
  await voucher('2202', '1002', 100, '付鸿达五金货款')
  // Two firms now share the short name, so a new payment names neither. What was booked before
  // keeps its firm, hence still 200.
  expect(await owed()).toMatchObject({ 永康市鸿达五金经营部: 200, '': -800 })
})

test('an invoice that somebody may have paid isn’t paid by one tap, whoever the payment names', async () => {
  const { supplier, post, get, buy, voucher } = await opened('2202', '老王五金')
  const { sku } = await post('/mat/save', material({ name: '铰链', price: 9 }))
  const vid = await supplier('老王五金')
  await buy(vid, sku, 100, 9)
  await voucher('2202', '1002', 900, '付王师傅货款')
  const paper = { ...PAPER, seller: '老王五金', number: '20000001', amount: 796.46, tax: 103.54 }
  await post('/fin/invoice/save', paper)
  const { list, pays } = await get('/fin/invoice/to-book')
  // 796.46 + 103.54 is the 900 that went to 王师傅. The summary names no known supplier, but the
  // equal amount is enough to doubt that the invoice is still open.
  expect([pays, list[0].isSure]).toEqual([0, false])
  // The next invoice comes to as much, and that payment was for this one.
  await post('/fin/invoice/to-voucher', { ids: [list[0].id] })
  await buy(vid, sku, 100, 9)
  await post('/fin/invoice/save', { ...paper, number: '20000002' })
  expect(await get('/fin/invoice/to-book')).toMatchObject({
    list: [{ isSure: true }],
    sellers: [{ paid: 'owed' }],
  })
})

test('what was written off comes back, also where the customer has another name by then', async () => {
  const { customer, post, voucher } = await opened('1122', '永兴家具')
  await post('/fin/opening/bill')
  await voucher('6701', '1122', 500, '永兴家具 坏账')
  // The record is made only after the debt was written off, and under a longer name than the
  // voucher's summary has.
  const party = await customer('浙江永兴家具有限公司')
  const paid = { party, amount: 500, way: '银行转账', at: '', note: '', confirmed: true, twins: {} }
  await expect(post('/sales/payment/save', paid)).rejects.toThrow('已核销的坏账 ¥500')
})

test('forms find a customer by the name on their invoices, and a new one by what was typed before', async () => {
  const { customer, post, get } = await opened('1122', '金华顺达商行')
  const bill = { invoice_no: '', order_no: '', received: '', bill_date: '', due_date: '' }
  await post('/ar/save', { id: 0, ...bill, customer: '浙江永兴家具有限公司', amount: '70' })
  const party = await customer('永兴家具')
  await post('/sales/invoice/save', { party, order: '', amt: 100, taxRate: 13, title: '金华顺达商行' })
  await post('/ar/save', { id: 0, ...bill, customer: '金华顺达商行', amount: '30' })
  const items = [{ product_code: '', product_name: '椅子', unit: '把', qty: 1, price: 90 }]
  const order = { order_date: '', deliver_date: '', items }
  await post('/so/save', { ...order, customer_id: 0, customer_name: '永兴家具有限公司' })
  await post('/so/save', { ...order, customer_id: 0, customer_name: '永兴家具之家' })
  const names = async (path: string, key: string) =>
    (await get(path)).list.map((row: Record<string, string>) => row[key])
  // The first bill was typed before the customer had a record, the second under the title of their
  // invoice. Both are listed by the record's name.
  expect(await names('/ar/list', 'customer')).toEqual(['永兴家具', '永兴家具'])
  // The latest order comes first. 有限公司 is an ending that a firm's name may take, while 之家 makes it
  // another name, which is kept as typed.
  expect(await names('/so/list', 'customer_name')).toEqual(['永兴家具之家', '永兴家具'])
})

test('a payment that was booked under the name of the invoices is found by that of the record', async () => {
  const who = '永康市鸿达经营部'
  const { supplier, post, get, buy, voucher, invoice, inside, months } = await opened('2202', who)
  const { sku } = await post('/mat/save', material({ name: '铰链', price: 9 }))
  await buy(await supplier('老王五金'), sku, 100, 9)
  await voucher('2202', '1002', 900, `付${who}货款`)
  const doc = (await get('/wms/docs')).list[0].id
  await invoice('20000001', who, 796.46, 103.54, () => `goods ${doc}`)
  await inside(({ sql }) => sql`update members set role = 'admin' where company = ${company} and user_id = 2`)
  const items = [
    { code: '2202', debit: 900, credit: 0 },
    { code: '1002', debit: 0, credit: 900 },
  ]
  // The same accounts and the same 900 as the payment above, but the summary has the record's name
  // where that one had the invoices'. The question whether both are one payment has to come up all
  // the same.
  const again = {
    id: 0,
    period: months[1],
    vdate: '',
    attach: 0,
    summary: '付老王五金货款',
    items,
    twins: {},
  }
  await expect(post('/fin/voucher', again, 'manager')).rejects.toThrow('是同一笔吗')
})

test('invoices of one firm under two names are paid together', async () => {
  const { supplier, post, get, buy, voucher, invoice } = await opened('2202', '老王五金')
  const { sku } = await post('/mat/save', material({ name: '铰链', price: 9 }))
  const vid = await supplier('老王五金')
  await voucher('2202', '1002', 500, '付老王五金上年货款')
  await buy(vid, sku, 100, 11.3)
  const doc = (await get('/wms/docs')).list[0].id
  // From here on 永康市鸿达经营部 is known as 老王五金, by the receipt for 100 × 11.3 = 1,130 that this
  // invoice is tied to.
  await invoice('20000001', '永康市鸿达经营部', 1000, 130, () => `goods ${doc}`, 'owed')
  await voucher('2202', '1002', 1130, '付老王五金货款')
  for (const price of [22.6, 33.9]) await buy(vid, sku, 100, price)
  await voucher('2202', '1002', 2260, '付永康市鸿达经营部货款')
  const first = { ...PAPER, seller: '永康市鸿达经营部', number: '20000002', amount: 2000, tax: 260 }
  await post('/fin/invoice/save', first)
  await post('/fin/invoice/save', {
    ...first,
    seller: '老王五金',
    number: '20000003',
    amount: 3000,
    tax: 390,
  })
  // One seller for both names: of 2,260 + 3,390 the voucher has paid 2,260, which leaves 3,390.
  // The seller's figure is in cents, the total beside it in yuan.
  expect(await get('/fin/invoice/to-book')).toMatchObject({ sellers: [{ pays: 339_000 }], pays: 3390 })
})
