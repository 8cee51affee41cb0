/*
 * Checks what the user is told when a request is carried out but its answer is lost or comes late.
 * Playwright routes stand between the page and the back end: one drops a finished answer, one
 * holds a request until the test lets it go, and one slows down each call. Every test opens a page
 * of its own in the one house that is set up at the top, and signs in before it installs its
 * route.
 */
import type { Page, Route } from 'playwright-core'
import { expect, test } from 'vitest'
import { agree, openHouse, openTab, press, sees, signIn, tap } from '../browser'

const house = await openHouse()

/** The back end does what it is asked, and its answer never arrives. */
const loseAnswer = (page: Page, path: string) =>
  page.route(path, (route) => route.fetch().then(() => route.abort()), { times: 1 })

/**
 * Needs a signed-in page. It starts from a fresh load each time, so a second call doesn't depend
 * on where the first one ended.
 */
async function receive(page: Page, qty: string) {
  await page.goto(`${house.address}local.html?go=wms`)
  await tap(page, '出入库管理')
  await tap(page, '📥 入库单')
  // No purchase awaits these, so the form has no question about them.
  const goods = page.getByLabel('物料').locator('option', { hasText: '窗花' }).first()
  // A label given to selectOption must match the whole option, so the option is found by a part of
  // its text and then chosen by its value.
  await page.getByLabel('物料').selectOption(await goods.getAttribute('value'))
  await page.getByLabel('数量').fill(qty)
  await tap(page, '提交单据')
}

test('goods whose answer was lost before a reload are booked once, and the user is told', async () => {
  const page = await house.open()
  await signIn(page, 'manager')
  // The route is used up by one request, so the second booking further down gets its answer as
  // usual.
  await loseAnswer(page, '**/wms/doc/book')
  await receive(page, '7')
  await agree(page, '可能已经提交')
  await page.reload()
  await agree(page, /「.*入库单 · 提交单据 · 更新库存」已经成功/)

  // The same again is another delivery.
  await receive(page, '7')
  await sees(page, '是重复提交吗')
  await press(page, '是另外的')
  await agree(page, '已入库')
  // The space after the 7 keeps quantities such as +70 out. Two rows are expected, one for each
  // delivery; had the lost one been sent again as new, there would be three.
  const booked = page.getByRole('row', { name: /\+7 / })
  await booked.first().waitFor()
  expect(await booked.count()).toBe(2)
})

test('who goes back while a payment is on its way is asked and told on the next screen', async () => {
  const page = await house.open()
  await signIn(page, 'admin')
  await page.goto(`${house.address}local.html?go=erp`)
  await tap(page, '客户档案')
  await tap(page, '回款登记')
  await page.getByLabel('回款金额').fill('9000000')
  // The promise resolves with the route itself, so the payment stays on its way until continue()
  // is called, after the user has moved to another screen.
  const reached = new Promise<Route>((resolve) => {
    void page.route('**/sales/payment/save', resolve, { times: 1 })
  })
  await tap(page, '确认登记')
  const slow = await reached
  await openTab(page, '消息')
  await slow.continue()
  await agree(page, '是否继续登记')
  await agree(page, '已登记回款')
  // The question and the message appeared over the list of chats, and the user wasn't taken back
  // to the customer.
  expect(await page.getAttribute('#content', 'data-opened')).toBe('vChatList')
})

test('a reload on a slow line returns to the session', async () => {
  const page = await house.open()
  await signIn(page, 'staff')
  await page.route('**/api/**', async (route) => {
    await new Promise((go) => setTimeout(go, 8500))
    await route.continue().catch(() => {})
  })
  await page.reload()
  await sees(page, '正在恢复上次的登录')
  await page.waitForSelector('.tiles')
  // Handlers may still be waiting out their 8.5 seconds here. Without this, their late errors
  // could fail the test.
  await page.unrouteAll({ behavior: 'ignoreErrors' })
})
