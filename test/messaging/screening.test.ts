/*
 * Tests chats where a listed word needs release, where a deleted message must not return, and an
 * invitation page opened directly. The house starts with 底价 as its sensitive word, and one company
 * with its owner and worker is shared by all tests, so people hired in one remain for the next.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openHouse, openTab } from '../browser'
import { newCompany } from '../company'

const house = await openHouse({ settings: { SENSITIVE_WORDS: '底价' } })
const owner = await newCompany(house)
const worker = await owner.hire('何小川', '员工')

async function chatWith(page: Page, name: string) {
  await openTab(page, '消息')
  await page.click('.tile:has-text("同事聊天")')
  await page.click(`.row:has-text("${name}")`)
}

async function write(page: Page, text: string) {
  await page.fill('.chat textarea', text)
  await page.press('.chat textarea', 'Enter')
}

const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()
const bubble = (page: Page, text: string) => page.locator('.bubble', { hasText: text })

test('a listed word waits for an administrator, also when the device couldn’t ask for the words', async () => {
  const phone = await worker.open()
  await phone.route('**/api/sens/words', (route) => route.abort())
  await chatWith(phone, '沈海棠')
  await write(phone, '底价 3 元')
  await phone.getByText('内容含敏感词：底价').waitFor()
  await phone.unroute('**/api/sens/words')
  // Each round presses 重新发送 and gives the question three seconds. A timeout becomes false instead
  // of an error, so the poll goes on until the device has the words and asks.
  await expect
    .poll(
      async () => (
        await press(phone, '重新发送'),
        phone
          .getByText('是否提交强制发送申请')
          .waitFor({ timeout: 3000 })
          .then(
            () => true,
            () => false,
          )
      ),
      { timeout: 60_000 },
    )
    .toBe(true)
  await press(phone, '提交申请')
  await press(phone, '知道了')
  // Handing in the request takes the message out of the chat. It comes back on both sides only
  // after the release below.
  await bubble(phone, '底价').waitFor({ state: 'detached' })

  const desk = await owner.open('fn=vReleases', { size: 'desktop' })
  await press(desk, '放行')
  await desk.getByText('沈海棠 处理').waitFor()
  await chatWith(desk, '何小川')
  await bubble(desk, '底价 3 元').waitFor()
  await bubble(phone, '底价 3 元').waitFor()
})

test('a deleted oldest message stays deleted, also on a device that gets the chat from a cloud backup', async () => {
  const colleague = await owner.hire('顾明', '员工')
  const phone = await colleague.open()
  await chatWith(phone, '何小川')
  // Sent one after the other, so that 第一句 is surely the oldest.
  for (const text of ['第一句', '第二句']) await write(phone, text)
  await phone.getByText('给对方发了消息').waitFor()
  // Both messages carry a receipt before the first is deleted.
  await expect.poll(() => phone.getByText('✓ 已读 0/1').count()).toBe(2)
  await bubble(phone, '第一句').click()
  await press(phone, '删除')
  await bubble(phone, '第一句').waitFor({ state: 'detached' })

  async function openBackups(page: Page) {
    await openTab(page, '我的')
    await page.click('.row:has-text("云端备份")')
  }
  await phone.click('.chat .back')
  await openBackups(phone)
  await phone.click('button:has-text("立即备份到云端")')
  await phone.waitForSelector('.row:has-text("手动备份")')

  const next = await colleague.open()
  await openBackups(next)
  await press(next, '恢复')
  await Promise.all([next.waitForEvent('load'), press(next, '确定')])
  // Registered before the chat opens, since the request for older messages may go out at once or
  // only with the scroll event below.
  const older = next.waitForResponse(/before=1&/)
  await chatWith(next, '何小川')
  await bubble(next, '第二句').waitFor()
  await next.locator('.log').dispatchEvent('scroll')
  await older
  // Checked only after the older messages were answered; earlier, a returning 第一句 could go
  // unnoticed.
  expect(await next.locator('.bubble').allTextContents()).toEqual(['第二句'])
})

test('an invitation opened cold offers the company’s own departments', async () => {
  const desk = await owner.open('fn=vInvitePage&embed=1', { size: 'desktop' })
  await desk.getByLabel('加入后归属部门').waitFor()
  expect((await desk.getByLabel('加入后归属部门').innerText()).trim()).toBe('总经办')
})
