/*
 * Opens the invoice screen in a browser with prepared answers and tries the booking sheet in two
 * cases: the list empties while the sheet is open, and a delivery is missing from an invoice's
 * purposes. `openSheet` sets the answers before it shows the screen, then taps the booking button
 * and returns the dialog. The answer to `to-book` is a function, so a test can change it between
 * two requests.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { DataOf } from '../../../api/contract'
import { show } from '../../shell/routing/routing'
import { screens } from '../../subsystems'
import { answer, enter, openPage } from '../../testing/page'

/**
 * Neither key names a delivery, so a delivery added to this invoice can be reached only through
 * the tick list.
 */
const uses = [
  { key: 'ask', text: '请选择用途' },
  { key: 'expense', text: '费用 办公费' },
]
const invoice = {
  id: 7,
  number: '20000001',
  seller: '清源电信',
  total: 113,
  deliveries: [] as { key: string; text: string }[],
  purposes: uses,
}
const sellers = [{ seller: '清源电信', invoices: [7], payments: [], paid: 'paid', pays: 0 }]
const figures = { sellers, newest: 0, pays: 0, tax: 0, waiting: 1 }

async function openSheet(toBook: () => DataOf<'GET /fin/invoice/to-book'>) {
  openPage(screens)
  enter()
  // The booking answers with a `msg`, which `refusedIfIdle` turns into a refusal. That makes the
  // sheet ask for the list again.
  answer({
    'GET /fin/invoice/list': {
      list: [],
      sum: { count: 1, total: 113, tax: 13, wait: 0, verified: 1, bad: 0 },
      waiting: [],
    },
    'GET /fin/invoice/types': { types: {} },
    'GET /fin/invoice/to-book': toBook,
    'POST /fin/invoice/to-voucher': { created: 0, vno: '', total: 0, pays: 0, msg: '无可入账发票' },
  })
  await show('vFinInvoices')
  await page.getByRole('button', { name: '入账' }).click()
  return page.getByRole('dialog')
}

test('a sheet closes when somebody else has booked its invoices', async () => {
  // The only invoice waits, so nothing can be booked now and the sheet opens without the short
  // question before it.
  const open = [{ ...invoice, chosen: 'ask', isSure: false, waits: true }]
  let isBooked = false
  const sheet = await openSheet(() => ({ ...figures, list: isBooked ? [] : open }))
  await expect.element(sheet).toHaveTextContent('入账 1 张发票')
  // From now on the list is empty, as if a colleague had been faster.
  isBooked = true
  await sheet.getByRole('button', { name: '入账' }).click()
  await expect.element(sheet).not.toBeInTheDocument()
})

test('the only delivery can be chosen for what looks like an expense', async () => {
  const deliveries = [{ key: '5', text: '12-08 木箱 的货款（远山包装）' }]
  const sheet = await openSheet(() => ({
    ...figures,
    list: [{ ...invoice, deliveries, chosen: 'expense', isSure: false, waits: false }],
  }))
  // The tick list starts unfolded only for the choice `ask`. Here it is `expense`, so it has to be
  // opened before the checkbox is visible.
  await sheet.getByText('选择到货').click()
  await expect.element(sheet.getByRole('checkbox', { name: '木箱' })).toBeVisible()
})
