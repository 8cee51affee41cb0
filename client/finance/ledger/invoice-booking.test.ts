import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { show } from '../../shell/routing/routing'
import { screens } from '../../subsystems'
import { answer, enter, openPage } from '../../testing/page'

test('a sheet closes when somebody else has booked its invoices', async () => {
  openPage(screens)
  enter()
  const uses = [
    { key: 'ask', text: '请选择用途' },
    { key: 'expense', text: '费用 办公费' },
  ]
  const invoice = {
    id: 7,
    number: '20000001',
    seller: '清源电信',
    total: 113,
    deliveries: [],
    purposes: uses,
  }
  const open = [{ ...invoice, chosen: 'ask', isSure: false, waits: true }]
  const figures = { sellers: [], newest: 0, pays: 0, tax: 0, waiting: 1 }
  let isBooked = false
  answer({
    'GET /fin/invoice/list': {
      list: [],
      sum: { count: 1, total: 113, tax: 13, wait: 0, verified: 1, bad: 0 },
      waiting: [],
    },
    'GET /fin/invoice/types': { types: {} },
    'GET /fin/invoice/to-book': () => ({ ...figures, list: isBooked ? [] : open }),
    'POST /fin/invoice/to-voucher': { created: 0, vno: '', total: 0, pays: 0, msg: '无可入账发票' },
  })
  await show('vFinInvoices')
  await page.getByRole('button', { name: '入账' }).click()
  const sheet = page.getByRole('dialog')
  await expect.element(sheet).toHaveTextContent('入账 1 张发票')
  isBooked = true
  await sheet.getByRole('button', { name: '入账' }).click()
  await expect.element(sheet).not.toBeInTheDocument()
})
