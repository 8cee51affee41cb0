/*
 * Runs toll orders through the app's own requests, from entry to receivable, and checks what
 * reaches the list of receivables, the health check and the ledger. Each test opens books under a
 * number of its own, though all share one app. The first notes the expected postings month by
 * month with keep and has them compared by expectAlike. The steps within a test build on each
 * other, so a changed quantity or price shifts the figures that follow.
 */
import { afterAll, expect, test, vi } from 'vitest'
import { dayText } from '../../api/times'
import { shareTestApp } from '../testing/app'
import { on, openBooks } from '../testing/hand-kept'

const app = await shareTestApp()
// The tests set the day with on, so the real clock is restored after the last of them.
afterAll(() => void vi.useRealTimers())

test('the fee of toll work is billed once, in the month of the work, whoever typed it before and however it changes', async () => {
  const books = await openBooks(app, 777)
  const { post, get, keep, voucher } = books
  const [month, next] = books.months
  await voucher('1002', '4001', 50_000, '股东投入')
  keep(month, { 1002: 50_000, 4001: -50_000 })
  const party = await books.customer('远帆机械')
  const toll = {
    customer: '远帆机械',
    party,
    material: '毛坯',
    in_qty: 100,
    price: 5,
    in_date: null,
    due_date: null,
  }
  type Toll = { id: number; out_qty: number; status: string }
  const orders = (): Promise<Toll[]> => get('/oem/orders')
  // Reads the order again before each edit, so that "was" holds its present figures however often
  // it was changed.
  async function make(id: number, out_qty: number, status = '已完成') {
    const order = (await orders()).find((each) => each.id === id)!
    const was = { out_qty: order.out_qty, status: order.status }
    await post('/oem/orders/update', { id, was, now: { out_qty, status } })
  }
  const check = async () =>
    (await get('/fin/health')).items.find(({ name }: { name: string }) => name === '来料加工费')
  const owed = async () => (await get('/ar/list')).sum.bal

  for (let count = 0; count < 2; count++) await post('/oem/orders', toll)
  // The list has the newest order first, so the second one entered comes out first.
  const [second, first] = (await orders()).map(({ id }) => id) as [number, number]
  await expect(make(first, 100, '完成')).rejects.toThrow('状态')
  await make(first, 100)
  await make(second, 40)
  // The accountant has typed one of the two receivables, without the order's number.
  const typed = {
    customer: '远帆机械',
    amount: 200,
    received: 0,
    order_no: '',
    invoice_no: '',
    bill_date: '',
    due_date: '',
  }
  // Its 200 equals the fee of the second order, 40 × 5, which makes it a possible twin of that
  // bill.
  const { id: byHand } = await post('/ar/save', typed)
  // Billing happens in the month after the work, so a posting under the wrong month would show.
  on(`${next}-03`)
  expect(await check()).toMatchObject({
    state: 'part',
    hint: '2 张加工单已完成，加工费 700.00 还没有登记应收',
  })
  // The answer "same" tells that the typed receivable is the one for the order, so it isn't raised
  // again.
  const bill = () => post('/oem/bill', { twins: { [`bill ${byHand}`]: 'same' } })
  await bill()
  keep(month, { 1122: 700, 6001: -700 })
  expect([await owed(), (await check()).state]).toEqual([700, 'na'])
  // The material was the customer's own. Goods of the company's would have cost something.
  expect(await books.faults()).not.toContain('销售成本')
  await expect(bill()).rejects.toThrow('加工费都已登记应收')

  // Ten pieces were counted twice, and the other order was never the company's.
  await make(first, 90)
  // 90 × 5 is 450 against 500 billed, which leaves -50. The caller claims to have seen 10, so the
  // request is refused and the next one does the correction.
  await expect(post('/oem/bill', { seen: { fee: 10 } })).rejects.toThrow('-50')
  await bill()
  // Six more turn up later, and whoever enters them leaves the order as settled as it is.
  await make(first, 96, '已结算')
  // 96 × 5 is 480, and 450 is billed by now.
  expect(await get('/oem/unbilled')).toMatchObject({ fee: 30, orders: [{ fee: 30 }] })
  await bill()
  expect((await orders())[1]).toMatchObject({ status: '已结算' })
  await post('/oem/orders/del', { id: second })
  // Each is put right in the month of the work.
  keep(month, { 1122: -220, 6001: 220 })
  // Since the 700: 50 less, 30 more, and 200 less through the deletion, which lowers the
  // receivable without another billing. That makes -220 in all.
  expect(await owed()).toBe(480)
  await books.expectAlike()

  // Another batch of the order is done since.
  await make(first, 100)
  await bill()
  // More was made than before and the order went from settled back to done, so it gets a new day
  // of completion. The further 4 × 5 belong to the later month.
  keep(next, { 1122: 20, 6001: -20 })
  await books.expectAlike()

  // The price was mistyped.
  await post('/oem/orders/update', { id: first, was: { price: 5 }, now: { price: 4 } })
  await bill()
  keep(next, { 1122: -20, 6001: 20 })
  // The fee falls from 500 to 400. Of these 100, the later month's bill gives up its whole 20 and
  // the earlier month bears the other 80.
  keep(month, { 1122: -80, 6001: 80 })
  expect(await owed()).toBe(400)
  await books.expectAlike()
})

test('an order that was marked as settled without a bill is offered, and billed unless its fee is in the books', async () => {
  const { post, get } = await openBooks(app, 778)
  const toll = { customer: '街坊', material: '灯杆', in_qty: 9, price: 10, in_date: null, due_date: null }
  async function settle(out_qty: number) {
    await post('/oem/orders', toll)
    const [{ id }] = await get('/oem/orders')
    const was = { out_qty: 0, status: '待加工' }
    await post('/oem/orders/update', { id, was, now: { out_qty, status: '已结算' } })
    // The key under which the billing asks about settled orders; it carries the id of the last
    // one.
    return `settled toll ${id}`
  }
  const first = await settle(5)
  expect((await get('/oem/unbilled')).fee).toBe(50)
  await expect(post('/oem/bill', { twins: {} })).rejects.toThrow('加工费 ¥50 已经另外入账了吗')
  await post('/oem/bill', { twins: { [first]: 'same' } })
  const left = async () => [(await get('/oem/unbilled')).fee, (await get('/ar/list')).sum.bal]
  // "Same" marks the fee as billed without raising a receivable, so nothing is left to bill and
  // nothing is owed.
  expect(await left()).toEqual([0, 0])
  const second = await settle(7)
  await post('/oem/bill', { twins: { [second]: 'other' } })
  // "Other" raises the receivable: 7 × 10.
  expect(await left()).toEqual([0, 70])
})

test('a toll order that was mistyped keeps its month, and one whose material is used up is named at the close', async () => {
  const { post, postAnew, get } = await openBooks(app, 779)
  const today = dayText()
  const enter = async (in_qty: number) => {
    const order = { customer: '远帆', material: '毛坯', in_qty, price: 5, in_date: null, due_date: null }
    await post('/oem/orders', order)
    return (await get('/oem/orders'))[0].id as number
  }
  const was = { used_qty: 0, out_qty: 0, status: '待加工' }
  const done = { used_qty: 100, out_qty: 100, status: '已完成' }
  const mistyped = await enter(100)
  // Some note only what they took, and some only what they made.
  let before: object = was
  // The first figures are caught by the material taken, 100 of 100. The second note none taken,
  // and are caught because 100 pieces made use up the 100 that came in.
  for (const figures of [
    { used_qty: 100, out_qty: 90 },
    { used_qty: 0, out_qty: 100 },
  ]) {
    const now = { ...figures, status: '加工中' }
    await post('/oem/orders/update', { id: mistyped, was: before, now })
    before = now
    const check = (await get('/fin/health')).items.find(({ name }: { name: string }) => name === '来料加工费')
    expect(check.hint).toMatch(/^远帆 OEM-.* 的来料已用完/)
  }
  await post('/oem/orders/update', { id: mistyped, was: before, now: done })
  // Forty days ahead is in a later month whatever today is.
  on(`${dayText(40).slice(0, 7)}-03`)
  await post('/oem/orders/del', { id: mistyped })
  await postAnew('/oem/orders/update', { id: await enter(100), was, now: done })
  await post('/oem/bill')
  const [bill] = (await get('/ar/list')).list
  // The order entered anew was marked as done in the later month, yet its bill falls in the month
  // in which the deleted one was done.
  expect(bill.bill_date.slice(0, 7)).toBe(today.slice(0, 7))
})
