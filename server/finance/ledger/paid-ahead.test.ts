/** Money that is entered with its true, earlier day was paid ahead of what it settles. */
import { afterAll, expect, test, vi } from 'vitest'
import { dayText } from '../../../api/times'
import { shareTestApp } from '../../testing/app'
import { on, openBooks } from '../../testing/hand-kept'
import { material } from '../../testing/materials'

const app = await shareTestApp()
// The tests move the day about, so the real clock has to come back once they are done.
afterAll(() => void vi.useRealTimers())

const IMAGE = 'data:image/png;base64,AAAA'
const books = await openBooks(app, 8900)
const {
  post,
  get,
  months: [first, second],
} = books

/**
 * Gives one row for each month, the older first, and in it the closing balance of each code in the
 * order asked. An account that the trial balance doesn't list counts as 0.
 */
async function ends(...codes: string[]) {
  const months = []
  for (const period of [first, second]) {
    const { list } = await get(`/fin/trial?period=${period}`)
    months.push(codes.map((code) => list.find((each: { code: string }) => each.code === code)?.end ?? 0))
  }
  return months
}

test('a customer’s payment is an advance until the day of the bill, also when it is taken back', async () => {
  const { sku } = await post('/mat/save', material({ name: '钢板', unit: '张', price: 100 }))
  await books.buy(await books.supplier('金桥'), sku, 10, 100)
  const party = await books.customer('远山')
  on(`${second}-03`)
  await books.sell(party, sku, 2, 150)
  on(`${second}-05`)
  // It is entered after the bill of the new month but dated in the old one. Its 300 are exactly
  // the two sheets at 150.
  const paid = { party, amount: 300, way: '银行转账', at: `${first}-28`, note: '', confirmed: true }
  const { no } = await post('/sales/payment/save', paid)
  // At the end of the old month there was no bill yet, so all 300 are an advance. In the new month
  // the bill uses them up.
  expect(await ends('1122', '2203')).toEqual([
    [0, 300],
    [0, 0],
  ])
  await post('/sales/payment/undo', { no })
  // Taking the payment back must clear the advance from the old month, too, and leave the bill of
  // 300 open.
  expect(await ends('1122', '2203')).toEqual([
    [0, 0],
    [300, 0],
  ])
  // A bill of the old month turns out to be lower after both months were paid.
  on(`${first}-10`)
  await books.sell(party, sku, 1, 100)
  await post('/sales/payment/save', { ...paid, amount: 100, at: `${first}-10` })
  on(`${second}-06`)
  await post('/sales/payment/save', { ...paid, at: dayText() })
  const bill = (await get('/ar/list')).list.find(({ amount }: { amount: number }) => amount === 100)
  await post('/ar/save', { id: bill.id, was: { amount: 100 }, now: { amount: 40 } })
  // 100 were paid on a bill that is now 40, so 60 are left over. The bill of 300 is paid in full
  // and takes none of them, so they stand at the end of both months.
  expect(await ends('1122', '2203')).toEqual([
    [0, 60],
    [0, 60],
  ])
})

// The number goes into the name and onto the invoice, which keeps the records of the two runs
// apart. The customer of the same name owes 1500, enough to set 1130 off against.
test.each([
  ['银行转账', '20000001'],
  ['抵应收', '20000002'],
])('what a supplier got by %s before the goods came is a prepayment until then', async (way, number) => {
  const name = `远山包装 ${number}`
  await books.customer(name)
  const bill = { amount: 1500, received: 0, order_no: '', invoice_no: '', due_date: '' }
  await post('/ar/save', { ...bill, customer: name, bill_date: `${first}-10` })
  // The books are shared with the test above and with the other run, so only what this purchase
  // changes can be compared.
  const before = await ends('2202', '1123')
  const blank = { contact: '', tel: '', addr: '', tag: '' }
  const { id: supId } = await post('/archive/add', { kind: 'supplier', name, ...blank })
  const terms = { unit: '个', contractNo: '', payTerm: '', terms: '', expectDate: dayText() }
  const { no: po } = await post('/pur/po/save', { supId, name: '木箱', qty: 10, price: 113, ...terms })
  const signed = { name: '王', img: IMAGE }
  const proof = {
    signs: { delivery: signed, receiver: signed, reviewer: signed },
    photos: { delivery: [IMAGE], receipt: [IMAGE] },
  }
  // Four came in the old month, and six in the new one.
  for (const [date, ok] of [
    [`${first}-20`, 4],
    [`${second}-04`, 6],
  ] as const)
    await post('/pur/po/receive', { po, date, whId: 'WH-01', bin: 'A', counts: [{ ok, bad: 0 }], ...proof })
  const invoice = {
    type: '增值税普通发票',
    code: '',
    no: number,
    date: dayText(),
    amt: 1130,
    img: [IMAGE],
  }
  const request = { po, planDate: '', budgetItem: '', memo: '', amt: 1130, invoice }
  const { no } = await post('/pur/pay/request', request)
  // The day lies between the two deliveries: four boxes had come by then, six had not.
  const transfer = { date: `${first}-28`, way, serial: '1', proof: [IMAGE] }
  await post('/pur/pay/confirm', { ...transfer, no, cash: 1130, isFinal: true })
  const [[owed, prepaid], [owedNow]] = before as [[number, number], [number]]
  // Of the 1130 paid, 4 × 113 = 452 settle what had come, and 678 are prepaid. Once the other six
  // are there, nothing is prepaid, and the debt is what it was before.
  expect(await ends('2202', '1123')).toEqual([
    [owed, prepaid + 678],
    [owedNow, 0],
  ])
})
