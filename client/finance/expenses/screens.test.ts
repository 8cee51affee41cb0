/*
 * Opens real screens in a browser against canned answers, and checks both what is shown and what
 * was sent. Each test calls `open` first, which starts the page, signs in and returns the growing
 * list of requests, then goes to a view by name. The tests wait by polling, because loading and
 * the delay of the search finish later.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { BudgetBook } from '../../../api/finance/expenses/budgets'
import { show } from '../../shell/routing/routing'
import { screens } from '../../subsystems'
import { answer, enter, openPage, refusal } from '../../testing/page'

const none = { count: 0, amt: 0 }
/**
 * Spending of 1004 against 1000 is 100.4%, above the warning threshold of 80.
 */
const book: BudgetBook = {
  year: 2027,
  month: 2,
  firstYear: 2027,
  isDemo: false,
  items: [{ name: '差旅招待', overrides: {} }],
  budgets: [{ id: 1, dept: '市场部', item: '差旅招待', budget: 1000, used: 1004 }],
  spent: [],
  carries: [],
  alert: { enabled: true, threshold: 80 },
}
/**
 * What the hub asks for on loading. A test spreads this and adds the answer to its own POST.
 */
const hub = {
  'GET /expense/book': book,
  'GET /expense/claims': { list: [], totals: { 待审批: none, 已通过: none, 已驳回: none } },
  'GET /expense/requests': [],
  'GET /expense/budget/log': [],
}
/**
 * White space is taken out so that line breaks in the templates do not matter: 1 张重复 is compared
 * as 1张重复.
 */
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
  // Only the changed setting may be sent, with its old value beside the new; the threshold stays
  // out.
  expect(sent.filter(([key]) => key.startsWith('POST'))).toEqual([
    ['POST /expense/alert', { was: { enabled: true }, now: { enabled: false } }],
  ])
})

test('the switch of the warnings is stored at once, and the threshold can be set after it', async () => {
  const sent = open({ ...hub, 'POST /expense/alert': { enabled: false, threshold: 80 } })
  await show('vCost')
  await page.getByRole('button', { name: '设置 ›' }).click()
  await page.getByRole('switch').click()
  // The second load of the book shows that the switch was stored and the hub redrawn. Pressing 保存
  // before that could meet the page in mid-change.
  await expect.poll(() => sent.filter(([key]) => key === 'GET /expense/book').length).toBe(2)
  await page.getByRole('button', { name: '保存' }).click()
  await expect.element(page.getByText('预警阈值已设为 80%')).toBeVisible()
})

test('the ledger asks for what is searched, and tells of a repeated invoice', async () => {
  const totals = { 采购发票: { count: 1, amt: 0.1 }, 费用发票: { count: 1, amt: 0.2 }, 无票报销: none }
  const sent = open({ 'GET /expense/invoices': { list: [], more: true, totals, repeats: 1 } })
  await show('vInvoiceLedger')
  // 0.1 + 0.2 is 0.30000000000000004 in floating point, so this also checks that the sum is shown
  // as ¥0.30.
  expect(texts('.kpi strong')).toEqual(['2', '¥0.30', '0', '1张重复'])
  await page.getByRole('searchbox').fill('pay-')
  // The first request came from opening the view, and the second follows the pause in typing. The
  // field must keep its focus through that redraw, or typing would break off.
  await expect.poll(() => sent.length).toBe(2)
  await expect.element(page.getByRole('searchbox')).toHaveFocus()
})
