import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { dayText } from '../../../api/times'
import { show } from '../../shell/routing'
import { screens } from '../../subsystems'
import { answer, enter, openPage } from '../../testing/page'

test('a receipt is proposed whole, into the bank and today', async () => {
  openPage(screens)
  enter()
  const sums = { total: 5000, received: 0, bal: 5000, overdue: 0, overdue_cnt: 0, count: 1 }
  const dates = { bill_date: '', due_date: '', overdue: false, overdue_days: 0 }
  const bill = { id: 7, customer: '北岸', label: '北岸', amount: 5000, received: 0, bal: 5000, back: 300 }
  const texts = { order_no: 'SO-1', invoice_no: '', ...dates }
  const sent = answer({
    'GET /ar/list': { list: [{ ...bill, ...texts }], sum: sums, advance: 0 },
    'GET /ar/aging': { buckets: [] },
    'POST /ar/receive': { status: 1 },
  })
  await show('vAR')
  await page.getByRole('button', { name: '收款' }).click()
  await expect.element(page.getByLabelText('收款金额', { exact: true })).toHaveValue('5000')
  await page.getByLabelText('收款金额', { exact: true }).fill('2000')
  await page.getByRole('button', { name: '确认' }).click()
  await expect
    .poll(() => sent.find(([key]) => key === 'POST /ar/receive'))
    .toEqual([
      'POST /ar/receive',
      { id: 7, amount: '2000', way: '银行转账', at: dayText(), seen: { back: 300 } },
    ])
})
