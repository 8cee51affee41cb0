/*
 * Chats between colleagues on real pages whose network, server or connections fail on the way. The
 * tests share one back end, so later ones may find messages of earlier ones in the same chat. Each
 * writes something that can't be sent at once, restores the way to the server and then checks that
 * it arrives, in the right order and under the right person. The last test puts a relay between
 * browser and server, to let connections go silent without closing.
 */
import { connect, createServer, type AddressInfo, type Socket } from 'node:net'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openHouse, openTab, PASSWORD, PHONES, signIn, signOut } from '../browser'

const house = await openHouse()

const write = async (page: Page, text: string) => {
  await page.fill('.chat textarea', text)
  await page.press('.chat textarea', 'Enter')
}
const bubbles = (page: Page) => page.locator('.bubble').allTextContents()

test('the next shift on the same phone has its own chats; what was unsent goes out once its writer is back', async () => {
  const phone = await house.open()
  await signIn(phone, 'staff')
  await openTab(phone, '消息')
  await phone.click('.tile:has-text("同事聊天")')
  await phone.click('.row:has-text("陈国梁")')
  // Only the requests under this path fail, so the page stays open and the message waits on the
  // device.
  await phone.route('**/api/corp/**', (route) => route.abort())
  await write(phone, '3 号机的钥匙在门卫')
  await phone.getByText('发送中，联网后自动送达').waitFor()
  await phone.click('.chat .back')
  await openTab(phone, '我的')
  await phone.getByText('退出登录').click()
  await phone.getByText('还有 1 条消息未送达').waitFor()
  await phone.click('button:has-text("确定")')
  await phone.waitForSelector('#u')
  // The way is free again before the admin signs in. If the waiting message could go out or be
  // shown under another account, it would happen now.
  await phone.unroute('**/api/corp/**')

  await signIn(phone, 'admin')
  await openTab(phone, '消息')
  await phone.locator('.chat-row', { hasText: '全员群' }).waitFor()
  // Looked for only once the list of chats is there, since an empty screen would hold no match
  // either.
  expect(await phone.getByText('钥匙').count()).toBe(0)
  await signOut(phone)

  await signIn(phone, 'staff')
  await openTab(phone, '消息')
  await phone.locator('.chat-row', { hasText: '陈国梁' }).click()
  // Sent without a further tap after the writer's return; 0/1 means that the one other member
  // hasn't read it yet.
  await phone.getByText('✓ 已读 0/1').waitFor()
})

test('two colleagues chat, also over a moment without a network', async () => {
  const boss = await house.open()
  await signIn(boss, 'admin')
  await openTab(boss, '消息')
  await boss.click('.tile:has-text("同事聊天")')
  await boss.click('.row:has-text("陈国梁")')
  await write(boss, '3 号机 <b>"换版"</b> 了吗？')

  const foreman = await house.open({ size: 'desktop', theme: 'dark' })
  await signIn(foreman, 'manager')
  await openTab(foreman, '消息')
  const row = foreman.locator('.chat-row', { hasText: '岚峪' })
  await row.locator('.unread', { hasText: '1' }).waitFor()
  await row.click()
  await foreman.getByText('3 号机 <b>"换版"</b> 了吗？').waitFor()
  await boss.getByText('全部已读').waitFor()

  await boss.context().setOffline(true)
  await write(boss, '客户 11 点到')
  await write(boss, '样书放会议室')
  await boss.getByText('发送中，联网后自动送达').last().waitFor()
  // This reaches the server while the boss is offline, so it stands before the boss's two messages
  // on both sides, although those were written first.
  await write(foreman, '换好了')
  // The page may even be left meanwhile.
  await boss.fill('.chat textarea', '写到一半')
  await boss.click('.chat .back')
  await boss.context().setOffline(false)
  await foreman.getByText('样书放会议室').waitFor()
  expect(await bubbles(foreman)).toEqual([
    '3 号机 <b>"换版"</b> 了吗？',
    '换好了',
    '客户 11 点到',
    '样书放会议室',
  ])

  await boss.locator('.card', { hasText: '进行中的会话' }).getByText('陈国梁').click()
  await boss.getByText('换好了').waitFor()
  // The writer's own page has to take over the server's order and not keep the order in which it
  // showed them.
  expect(await bubbles(boss)).toEqual(await bubbles(foreman))
  // The half-written text was never sent. It must survive leaving the chat and the delivery of the
  // other two.
  expect(await boss.inputValue('.chat textarea')).toBe('写到一半')

  await boss.getByText('客户 11 点到').click()
  await boss.click('.menu-item:has-text("撤回")')
  await foreman.getByText('「岚峪」 撤回了一条消息').waitFor()
  expect(await bubbles(foreman)).not.toContain('客户 11 点到')
})

test('what someone writes while the device works alone arrives after their next sign-in', async () => {
  const boss = await house.open()
  await signIn(boss, 'admin')
  // Waits until the page has stored this entry, before the token is removed and the server
  // stopped; the sign-in that follows has only the device to rely on.
  await boss.waitForFunction(() => localStorage.getItem('ly_acc_v1'))
  await openTab(boss, '消息')
  await boss.click('.tile:has-text("同事聊天")')
  await boss.click('.row:has-text("陈国梁")')
  await write(boss, '明天盘点')
  await boss
    .getByText(/已送达|未读|已读/)
    .first()
    .waitFor()
  // Without the token the reload leads to the sign-in form, while the other stored data stay.
  await boss.evaluate(() => localStorage.removeItem('ly_token'))
  await boss.reload()
  await boss.waitForSelector('#u:visible')
  await house.stop()
  await boss.fill('#u', PHONES.admin)
  await boss.fill('#p', PASSWORD)
  await boss.click('#loginBtn')
  await boss.waitForSelector('.tiles')
  await openTab(boss, '消息')
  await boss.locator('.chat-row', { hasText: '陈国梁' }).click()
  // With the server stopped, this text can only come from what the device has kept.
  await boss.getByText('明天盘点').waitFor()
  await write(boss, '改到后天')
  await boss.getByText('发送中，联网后自动送达').waitFor()

  await house.start()
  await boss.reload()
  // The sign-in without a server doesn't count for the server, so the boss signs in again before
  // the message can go out.
  await signIn(boss, 'admin')
  const foreman = await house.open()
  await signIn(foreman, 'manager')
  await openTab(foreman, '消息')
  await foreman.locator('.chat-row', { hasText: '岚峪' }).click()
  await foreman.getByText('改到后天').waitFor()
})

async function openDirectChat(page: Page, name: string) {
  await openTab(page, '消息')
  await page.click('.tile:has-text("同事聊天")')
  await page.click(`.row:has-text("${name}")`)
  await page.waitForSelector('.chat textarea')
}

test('what was written offline in a window that was then closed goes out from another one', async () => {
  const page = await house.open()
  await signIn(page, 'staff')
  await openDirectChat(page, '陈国梁')
  // The mark appears once the server has the message, also as 0/1, so nobody needs to have read
  // it.
  const arrived = (text: string) => page.locator('.said', { hasText: text }).getByText('✓ 已读').waitFor()
  await write(page, '甲')
  await arrived('甲')
  // A second page in the same context shares its storage and is cut off from the network together
  // with the first.
  const other = await page.context().newPage()
  await other.goto(`${house.address}local.html`)
  await openDirectChat(other, '陈国梁')
  await other.getByText('甲', { exact: true }).waitFor()
  await page.context().setOffline(true)
  await write(other, '乙')
  await other.getByText('发送中，联网后自动送达').waitFor()
  await other.close()
  // The first window must know of the message before the network returns, as it is now the only
  // one left to send it.
  await page.getByText('乙', { exact: true }).waitFor()
  await write(page, '丙')
  await page.context().setOffline(false)
  await arrived('乙')
  await arrived('丙')
  await page.reload()
  await openDirectChat(page, '陈国梁')
  await page.getByText('丙', { exact: true }).waitFor()
  // Only the last three are compared, because the first test has already written in this chat.
  expect((await bubbles(page)).slice(-3)).toEqual(['甲', '乙', '丙'])
})

test('after all of the browser’s connections have died, a new screen opens, and a message arrives soon', async () => {
  const open: (readonly [Socket, Socket])[] = []
  // A plain relay: each connection from the browser gets its own one to the server, and bytes are
  // copied both ways. Errors are swallowed, as an unhandled one would end the test run.
  const way = createServer((near) => {
    const far = connect(Number(new URL(house.address).port), 'localhost')
    for (const [from, to] of [
      [near, far],
      [far, near],
    ] as const)
      from.on('error', () => {}).pipe(to)
    open.push([near, far])
  }).listen(0)
  // Port 0 lets the system pick a free port, which is read back for the address.
  const page = await house.open()
  await page.goto(`http://localhost:${(way.address() as AddressInfo).port}/factory/local.html`)
  // What gets over dead connections loads behind the first view.
  const isReady = page.waitForEvent('requestfinished', (request) => request.url().includes('/renewal-'))
  await signIn(page, 'manager')
  await openDirectChat(page, '岚峪')
  await isReady
  // The sockets stay open and go on reading, but what they read is dropped. The browser therefore
  // sees neither an end nor an error, only silence. Connections opened afterwards are piped as
  // usual.
  const die = () => {
    for (const [near, far] of open) {
      near.unpipe().resume()
      far.unpipe().resume()
    }
  }
  die()
  // What loads behind the screen can hold all connections that a browser opens.
  await page.evaluate(() => {
    // Browsers open at most six connections to one host over HTTP/1.1, so six requests can occupy
    // them all. The differing queries keep them from being answered as one.
    for (let at = 0; at < 6; at++) fetch(`/factory/version.json?part${at}`).catch(() => {})
  })
  await page.click('.chat .back')
  await page.click('#content .back')
  await page.click('.tile:has-text("会议中心")')
  await page.getByText('＋ 发起会议').waitFor()

  await page.click('#content .back')
  await openDirectChat(page, '岚峪')
  // This kills the connections opened since the first time, and the message has to find yet
  // another one.
  die()
  await write(page, '换了接入点')
  await page.locator('.said', { hasText: '换了接入点' }).getByText('✓ 已读').waitFor()
  await page.close()
  // Closing the server only ends the listening. The sockets are still open and have to be
  // destroyed one by one.
  for (const sockets of open) for (const socket of sockets) socket.destroy()
  way.close()
})
