/*
 * Follows an application to join a company from the invitation to its refusal. The invitation and
 * the application go straight to the API, with the token that signing in left in the browser,
 * while the administrator's page shows the count and settles the item.
 */
import { expect, test } from 'vitest'
import { openHouse, openTab, OTHER_COMPANY, signIn } from '../browser'

const house = await openHouse()

test('someone applies; the count of who decides rises, leads there, and is gone afterwards', async () => {
  const page = await house.open()
  await signIn(page, 'admin', OTHER_COMPANY)
  const token = await page.evaluate(() => localStorage.getItem('ly_token'))
  const post = async (path: string, body: object) => {
    const response = await fetch(new URL(`/api${path}`, house.address), {
      method: 'POST',
      headers: { 'content-type': 'application/json', authorization: `Bearer ${token}` },
      body: JSON.stringify(body),
    })
    const reply = (await response.json()) as { ok: boolean; data: { code: string } }
    // A refused request stops the test here, before its missing data is used.
    expect(reply).toMatchObject({ ok: true })
    return reply.data
  }
  const { code } = await post('/company/invite/create', { deptName: '印刷车间', expireDays: 1 })
  // Quotes and a tag in the name: the row below is found only if they appear as plain text.
  const newcomer = { name: '钱 "小" <b>', phone: '13900000088', password: 'secret-8' }
  expect(await page.isVisible('#tododot')).toBe(false)
  await post('/company/invite/join', { code, ...newcomer })

  await openTab(page, '通讯录')
  await page.locator('#tododot', { hasText: '1' }).waitFor()
  await openTab(page, '待办')
  await page.locator('.todos .row', { hasText: newcomer.name }).getByText('处理').click()
  await page.getByRole('button', { name: '✕ 拒绝' }).click()
  await page.getByRole('button', { name: '知道了' }).click()
  await openTab(page, '待办')
  await page.getByText('暂无待办').waitFor()
  await page.locator('#tododot').waitFor({ state: 'hidden' })
})
