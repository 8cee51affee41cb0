/*
 * Tests the receivables screen in a browser, with every answer of the server canned. `openBill`
 * opens the page with one bill of 5000 and returns the log of requests, in which the tests then
 * look for what was posted. Between them they cover receiving money, lowering a bill, and the
 * shipments proposed for a new one.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { Unbilled } from '../../../api/sales/orders/desk'
import { dayText } from '../../../api/times'
import { show } from '../../shell/routing/routing'
import { screens } from '../../subsystems'
import { answer, enter, openPage } from '../../testing/page'

/** The page with one bill of that day. */
async function openBill(bill_date: string, unbilled: Unbilled[] = [], returned = '') {
  // Each call opens the page anew with its own answers, so a test may call this twice and must
  // then look in the second log.
  openPage(screens)
  enter()
  const sums = { total: 5000, received: 0, bal: 5000, overdue: 0, overdue_cnt: 0, count: 1 }
  const dates = { bill_date, due_date: '', overdue: false, overdue_days: 0 }
  // `back` is no more than a marker here: the receipt test expects the same 300 to return under
  // `seen`.
  const bill = { id: 7, customer: '北岸', label: '北岸', amount: 5000, received: 0, bal: 5000, back: 300 }
  const texts = { order_no: 'SO-1', invoice_no: '', typed: false, sent: [], returned, ...dates }
  const sent = answer({
    'GET /ar/list': { list: [{ ...bill, ...texts }], sum: sums, advance: 0, refunds: [] },
    'GET /ar/aging': { buckets: [] },
    'GET /fin/unbilled': unbilled,
    'GET /ar/receipts': [],
    'POST /ar/receive': { status: 1 },
    'POST /ar/save': { id: 7 },
  })
  await show('vAR')
  return sent
}

test('a receipt is proposed whole, into the bank and today', async () => {
  // The date of the bill plays no part in taking a payment, so it stays empty.
  const sent = await openBill('')
  await page.getByRole('button', { name: '收款' }).click()
  await expect.element(page.getByLabelText('收款金额', { exact: true })).toHaveValue('5000')
  await page.getByLabelText('收款金额', { exact: true }).fill('2000')
  await page.getByRole('button', { name: '确认' }).click()
  // The click doesn't wait for the request, so the log is polled. The amount travels as text,
  // `'2000'`.
  await expect
    .poll(() => sent.find(([key]) => key === 'POST /ar/receive'))
    .toEqual([
      'POST /ar/receive',
      { id: 7, amount: '2000', way: '银行转账', at: dayText(), seen: { back: 300 } },
    ])
})

test('whoever changes the amount of an earlier month says where the difference belongs', async () => {
  const difference = page.getByRole('radiogroup', { name: '差额记在' })
  const amount = page.getByLabelText('应收金额', { exact: true })
  // A bill of the running month asks no question, even after its amount changes.
  await openBill(dayText())
  await page.getByRole('button', { name: '编辑' }).click()
  await amount.fill('4000')
  await expect.element(difference).not.toBeInTheDocument()

  // This date has to lie in a month before the running one, or the question would never appear.
  const sent = await openBill('2026-01-31')
  await page.getByRole('button', { name: '编辑' }).click()
  // An earlier month alone isn't enough: the question comes only once the amount differs from
  // 5000.
  await expect.element(difference).not.toBeInTheDocument()
  await amount.fill('4000')
  await difference.getByText('今天').click()
  await page.getByRole('button', { name: '保存' }).click()
  // An edit posts just the changed fields, next to the old value of the amount.
  const now = { amount: 4000, difference: 'today' }
  await expect
    .poll(() => sent.find(([key]) => key === 'POST /ar/save'))
    .toEqual(['POST /ar/save', { id: 7, was: { amount: 5000 }, now }])
})

test('what is taken off a bill whose goods came back is proposed to be for them', async () => {
  // The bill is dated today, so the question can only come from the returned goods.
  const sent = await openBill(dayText(), [], 'S-1 2 台')
  await page.getByRole('button', { name: '编辑' }).click()
  await page.getByLabelText('应收金额', { exact: true }).fill('4000')
  // An answer is already chosen before anybody touches it, and so saving works at once.
  await expect.element(page.getByRole('radio', { checked: true })).toBeInTheDocument()
  await expect.element(page.getByText('退货当天（退回 S-1 2 台）')).toBeInTheDocument()
  await page.getByRole('button', { name: '保存' }).click()
  await expect
    .poll(() => sent.find(([key]) => key === 'POST /ar/save')?.[1])
    .toMatchObject({ now: { amount: 4000 } })
})

test('goods that wait for a bill are proposed where they are worth its amount, until somebody chooses otherwise', async () => {
  const goods = { party: 'C-1', cus: '北岸', item: '水泵', qty: '1 台', at: '2026-11-28' }
  // S-3 is worth as much as S-2 but belongs to another customer, so a proposal that ignored the
  // customer would show up.
  const unbilled = [
    { no: 'S-1', amount: 300, ...goods },
    { no: 'S-2', amount: 700, ...goods },
    { no: 'S-3', amount: 700, ...goods, party: 'C-2', cus: '南山' },
  ]
  await openBill('', unbilled)
  // Reads the shipment numbers from the labels of the ticked boxes; each is three characters long.
  const chosen = () =>
    page
      .getByRole('checkbox', { checked: true })
      .elements()
      .map((box) => box.parentElement!.textContent.trim().slice(0, 3))
  const amount = page.getByLabelText('应收金额', { exact: true })
  await page.getByRole('button', { name: '应收单' }).click()
  await amount.fill('700')
  await page.getByLabelText('客户', { exact: true }).fill('北岸')
  // All of this customer's goods make 1000, not 700, so the single shipment of 700 is proposed.
  await expect.poll(chosen).toEqual(['S-2'])
  await amount.fill('1000')
  // Now 300 + 700 fits exactly, and both are taken.
  await expect.poll(chosen).toEqual(['S-1', 'S-2'])
  // Unticking S-2 is a choice of the user's own. The number also stands on the page itself, hence
  // the last match.
  await page.getByText('S-2').last().click()
  await amount.fill('700')
  // For 700 the proposal would be S-2, so S-1 staying alone shows that proposing has stopped.
  await expect.poll(chosen).toEqual(['S-1'])

  // All that a customer has got is billed at once.
  const sent = await openBill('', unbilled)
  // Each customer has such a button, and the first belongs to 北岸.
  await page.getByRole('button', { name: '登记应收' }).first().click()
  await expect.poll(chosen).toEqual(['S-1', 'S-2'])
  await amount.fill('900')
  await page.getByRole('button', { name: '保存' }).click()
  // Lowering the amount to 900 leaves both shipments chosen, though they are worth 1000.
  await expect
    .poll(() => sent.find(([key]) => key === 'POST /ar/save')?.[1])
    .toMatchObject({ customer: '北岸', amount: 900, sent: ['S-1', 'S-2'], bill_date: '2026-11-28' })
})
