import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { BudgetBook } from '../../../api/finance/expenses/budgets'
import type { LedgerLine, Reimbursement } from '../../../api/finance/expenses/reimbursements'
import { show } from '../../shell/routing'
import { screens } from '../../subsystems'
import { answer, enter, openPage, refusal } from '../../testing/page'

const none = { count: 0, amt: 0 }
const book: BudgetBook = {
  year: 2027,
  month: 2,
  isDemo: false,
  items: [{ name: '差旅招待', overrides: {} }],
  budgets: [{ dept: '市场部', item: '差旅招待', budget: 1000, used: 1004 }],
  spent: [],
  carries: [],
  alert: { enabled: true, threshold: 80 },
}
const hub = {
  'GET /expense/book': book,
  'GET /expense/claims': { list: [], totals: { 待审批: none, 已通过: none, 已驳回: none } },
  'GET /expense/requests': [],
  'GET /expense/budget/log': [],
}
const texts = (selector: string) =>
  [...document.querySelectorAll(selector)].map((each) => each.textContent.replace(/\s/g, ''))

function open(answers: Parameters<typeof answer>[0]) {
  openPage(screens)
  enter()
  return answer(answers)
}

test('the detail of a budget that is gone leads to the hub, where a refused switch goes back', async () => {
  const sent = open({ ...hub, 'POST /expense/alert': refusal('没有权限') })
  await show('vBudgetDetail', '市场部', '已删除的科目')
  await expect.element(page.getByText('预算项不存在')).toBeVisible()
  await page.getByRole('button', { name: '设置 ›' }).click()
  await page.getByRole('switch').click()
  await expect.element(page.getByText('没有权限')).toBeVisible()
  await expect.element(page.getByRole('switch')).toBeChecked()
  expect(sent.filter(([key]) => key.startsWith('POST'))).toEqual([
    ['POST /expense/alert', { enabled: false }],
  ])
})

test('the ledger tells of a repeated invoice, whatever the search shows', async () => {
  const line: LedgerLine = {
    kind: '采购发票',
    no: '12345678',
    amt: 5,
    date: '',
    seller: '甲',
    source: 'PAY-1',
    imgs: [],
  }
  open({ 'GET /expense/invoices': [line, { ...line, kind: '费用发票', no: '1234 5678', source: 'C-1' }] })
  await show('vInvoiceLedger')
  await page.getByRole('searchbox').fill(' pay-')
  expect(texts('.row')).toEqual([expect.stringContaining('PAY-1')])
  expect(texts('.kpi strong')).toEqual(['2', '¥10', '0', '1张重复'])
})

test('the summary groups by department, kind and order', async () => {
  const claim = (amt: number, order: string, st: Reimbursement['st'], kind = ''): Reimbursement => {
    return {
      no: '',
      by: '',
      dept: '市场部',
      kind,
      order,
      spentOn: '',
      payBy: '',
      amt,
      st,
      node: '',
      date: '',
    }
  }
  const claims = [
    claim(100, '', '已通过'),
    claim(200, '（公共费用）', '已撤回'),
    claim(5000, 'SO-1 · 甲', '已驳回', '差旅费'),
  ]
  open({ 'GET /expense/reimbursements': claims })
  await show('vExpenseStat')
  expect(texts('.kpi strong')).toEqual(['0.53万元', '1张', '1张', '1张'])
  expect(texts('.bar')).toEqual(['市场部5,300', '未分类300', '差旅费5,000', 'SO-15,000', '公共费用300'])
})
