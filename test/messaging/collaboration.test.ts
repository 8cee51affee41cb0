/*
 * Drives the messaging screens through real browser pages: voice messages and files, phone calls
 * to people who have not read, friendships across companies, scheduled announcements, community
 * posts and work logs. One house and one local HTTP server start before the tests and serve them
 * all; the server answers both for speech recognition and for phone calls, and tests steer it
 * through the mutable `gateway` object. Every test founds its own companies, so exact counts of
 * readers, notices and logs hold whatever the other tests did. Pages opened through `device` are
 * closed after each test.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { buffer } from 'node:stream/consumers'
import type { Page } from 'playwright-core'
import { afterAll, afterEach, expect, test, vi } from 'vitest'
import { timeText } from '../../api/times'
import { type Looks, openHouse, openTab } from '../browser'
import { newCompany } from '../company'

/** Stands in for the speech service and the voice gateway. */
const gateway = { calls: [] as string[], understands: true, answered: Promise.resolve() }
const outside = createServer(async (request, response) => {
  const body = await buffer(request)
  // While `understands` is true the answer quotes the first four bytes of the upload, so a WAV
  // recording yields "听到了 RIFF" and proves that real audio arrived. When it is false the answer is
  // `{"text":false}`.
  if (request.url === '/speech')
    return response.end(JSON.stringify({ text: gateway.understands && `听到了 ${body.subarray(0, 4)}` }))
  // The name is noted before the wait, so a test can see that a call has begun while its response
  // is still held back.
  gateway.calls.push(JSON.parse(String(body)).params.name)
  await gateway.answered
  response.end()
}).listen(0, '127.0.0.1')
// Port 0 lets the system pick a free port, which `address()` can tell only once the server is
// listening. The house needs that address in its settings, hence the order.
await once(outside, 'listening')
afterAll(() => void outside.close())
const origin = `http://127.0.0.1:${(outside.address() as AddressInfo).port}`

/**
 * The flags give Chromium a synthetic microphone and camera and grant access without a prompt, so
 * recording works on a machine without either.
 */
const house = await openHouse({
  flags: ['--use-fake-device-for-media-stream', '--use-fake-ui-for-media-stream'],
  settings: { SPEECH_GATEWAY: `${origin}/speech`, VOICE_GATEWAY: `${origin}/voice` },
})

const pages: Page[] = []
// `splice(0)` empties the list as it hands the pages over, so the next test doesn't close them
// again.
afterEach(() => Promise.all(pages.splice(0).map((page) => page.context().close())))
async function device(person: { open(link: string, looks?: Looks): Promise<Page> }, looks?: Looks) {
  pages.push(await person.open('', looks))
  // No await stands between the push and this line, so the last entry is this call's page even
  // when several devices open at once.
  return pages.at(-1)!
}

/**
 * The text may be just a part of the button's label. Of several visible matches the last in
 * document order is clicked.
 */
const tap = (page: Page, text: string) => page.locator(`button:has-text("${text}"):visible`).last().click()
/**
 * Also serves as an assertion: the click waits for a dialog with this text and fails if none
 * appears.
 */
async function read(page: Page, text: string) {
  await page.locator('dialog', { hasText: text }).getByText('知道了').click()
}
async function choose(page: Page, button: string, name: string, mimeType: string, content: Buffer) {
  // The wait has to be registered before the tap, or the event could pass unheard.
  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), tap(page, button)])
  await chooser.setFiles({ name, mimeType, buffer: content })
}
async function openChat(page: Page, name: string) {
  await openTab(page, '消息')
  await tap(page, '同事聊天')
  await page.locator('.row', { hasText: name }).last().click()
  await page.waitForSelector('.chat textarea')
}
/**
 * Leaves the mouse button down. The caller ends the recording with `mouse.up()`, and where the
 * pointer is by then decides between sending and cancelling.
 */
async function hold(page: Page) {
  await page.hover('.chat textarea')
  await page.mouse.down()
}

test("a recorded message plays on the colleague's device, and a file opens there and is sent on", async () => {
  const owner = await newCompany(house)
  const colleague = await owner.hire('何青', '员工')
  const [boss, phone] = [await device(owner, { size: 'desktop' }), await device(colleague, { theme: 'dark' })]
  await openChat(boss, '何青')
  // The browser's own recognition needs its maker's servers, so this one stands in.
  await boss.evaluate(() => {
    class SpeechRecognition extends EventTarget {
      start() {
        // Two results with one alternative each: "「八点开机」" shows up below only if the page joins
        // them.
        const results = [[{ transcript: '八点' }], [{ transcript: '开机' }]]
        // Dispatched in a later task, so the event comes after `start()` has returned, and a
        // listener added right after it still hears it.
        setTimeout(() => this.dispatchEvent(Object.assign(new Event('result'), { results })))
      }
      stop() {}
    }
    Object.assign(window, { SpeechRecognition })
  })

  await hold(boss)
  await boss.waitForSelector('.recording')
  // Moving away with the button held turns the release into a cancellation. The next `hold` hovers
  // over the text field again and starts afresh.
  await boss.mouse.move(600, 300)
  await boss.getByText('松开手指，取消发送').waitFor()
  await boss.mouse.up()
  await hold(boss)
  // Waits for at least two seconds of sound, because the playback check further down wants a
  // position beyond one second.
  await boss.locator('.recording b', { hasText: /0:0[2-9]/ }).waitFor()
  await boss.getByText('「八点开机」').waitFor()
  await boss.mouse.up()
  await boss.waitForSelector('.voice')

  await boss.click('[aria-label=更多功能]')
  const chooser = boss.waitForEvent('filechooser')
  await boss.click('.tile:has-text("📎")')
  await (
    await chooser
  ).setFiles({ name: '排产.csv', mimeType: 'text/csv', buffer: Buffer.from('part,qty\nshaft,120') })

  await openChat(phone, '沈海棠')
  await phone.waitForSelector('.file')
  // One and not two: the cancelled recording was never delivered.
  expect(await phone.locator('.voice').count()).toBe(1)
  await phone.evaluate(() => {
    const { play } = HTMLMediaElement.prototype
    // Wraps the real `play`, so it must be in place before the tap on the message. A recording
    // that ends within the first second sets "false", and the wait for `data-played=true` then
    // runs out.
    HTMLMediaElement.prototype.play = function () {
      this.addEventListener('ended', () => (document.body.dataset.played = String(this.currentTime > 1)))
      return play.call(this)
    }
  })
  await phone.click('.voice')
  await phone.waitForSelector('body[data-played=true]')
  await phone.getByText('八点开机').waitFor()
  await phone.click('.voice', { button: 'right' })
  await tap(phone, '转文字')
  await phone.getByText('听到了 RIFF').waitFor()
  gateway.understands = false
  await phone.click('.voice', { button: 'right' })
  await tap(phone, '转文字')
  await read(phone, '识别失败')
  // A failed second recognition leaves the text of the first one standing.
  await phone.getByText('听到了 RIFF').waitFor()

  await tap(phone, '👁 预览')
  await phone.getByText('shaft').waitFor()
  await tap(phone, '✕ 关闭')
  await tap(phone, '多选')
  await phone.click('.file')
  await tap(phone, '转发')
  await tap(phone, '全员群')
  await phone.getByText('✅ 已转发 1 条到「全员群」').waitFor()

  await phone.evaluate(
    () => void (navigator.mediaDevices.getUserMedia = () => Promise.reject(new Error('refused'))),
  )
  await hold(phone)
  await phone.getByText('无法使用麦克风').waitFor()
  await phone.mouse.up()
  // The colleague has sent no voice message so far, so one of their own here could only come from
  // the refused recording.
  expect(await phone.locator('.own .voice').count()).toBe(0)

  await openChat(boss, '全员群')
  await boss.click('[aria-label=更多功能]')
  await tap(boss, '群文件')
  await boss.getByText('📂 群文件 · 全员群（1）').waitFor()
  await boss.keyboard.press('Escape')
  await tap(boss, '2 人 ›')
  await boss.locator('.row', { hasText: '沈海棠' }).getByText('群主').waitFor()
})

test('calls go to those who have not read, and hanging up ends them', async () => {
  const owner = await newCompany(house)
  const reader = await owner.hire('何青', '员工')
  await owner.hire('吕明', '员工')
  const leaver = await owner.hire('施云', '员工')
  const boss = await device(owner)
  await openChat(boss, '全员群')
  await boss.fill('.chat textarea', '八点早会')
  await tap(boss, '发送')
  // The sender counts as a reader: of the owner, 何青, 吕明 and 施云, one has read.
  await boss.getByText('✓ 已读 1/4').waitFor()
  // Fetching the messages is what marks them as read, which takes the receipt to 2/4. The cast is
  // there because the typed route has no query string.
  await reader.send('GET /corp/msgs?ckey=all' as 'GET /corp/msgs')
  await boss.getByText('⏰ 提醒未读 2').waitFor()
  await tap(boss, '✓ 已读 2/4')
  await boss.getByText('吕明、施云').waitFor()
  await tap(boss, '🔔 提醒未读 2 人')
  let answer!: () => void
  // Has to be replaced before the calling starts, since the server reads it on each request. It
  // keeps the first call open, so that hanging up falls in the middle of it.
  gateway.answered = new Promise((go) => (answer = go))
  await tap(boss, '📞 电话提醒')
  await vi.waitUntil(() => gateway.calls.length, 180_000)
  await tap(boss, '挂断')
  // Let go only after hanging up. The other way round, the calling could already have gone on to
  // 施云.
  answer()
  // The calling logs how many it reached when it has ended.
  const logged = async () =>
    (await owner.send('GET /audit/list')).find(({ action }) => action === '群消息电话催读')
  expect((await vi.waitUntil(logged, { timeout: 180_000, interval: 500 })).detail).toBe('全员群 提醒1人')
  // `calls` is never emptied, so this exact list holds only as long as no other test here makes
  // calls.
  expect(gateway.calls).toEqual(['吕明'])

  // The receipt waits neither for who has left nor for who came later, also on a device that is new to the chat.
  await owner.send(`PUT /member/${leaver.id}` as 'PUT /member/:id', {
    was: { status: 1 },
    now: { status: 0 },
  })
  await boss.getByText('✓ 已读 2/3').waitFor()
  await owner.hire('张岚', '员工')
  const second = await device(owner)
  await openChat(second, '全员群')
  await second.getByText('✓ 已读 2/3').waitFor()
})

test('people of two companies become friends by scanning, and a third reads nothing of theirs', async () => {
  const [first, second, third] = [
    await newCompany(house),
    await newCompany(house, '韩松'),
    await newCompany(house, '杨柳'),
  ]
  const [shown, scanning] = [await device(first), await device(second, { theme: 'dark' })]
  await openTab(shown, '我的')
  await tap(shown, '我的二维码')
  // The picture of the code as drawn on one screen is what the other device picks from its album,
  // so drawing and reading are tested against each other.
  const photo = await shown.locator('.friend-card svg').screenshot()
  await openTab(scanning, '通讯录')
  await tap(scanning, '我的好友')
  await tap(scanning, '扫码加好友')
  await choose(scanning, '从相册选择二维码', 'code.png', 'image/png', photo)
  await tap(scanning, '加为好友')
  await read(scanning, '申请已发送，等待对方同意')

  await tap(shown, '‹ 返回')
  await tap(shown, '同意')
  await shown.getByText('我的好友（1）').waitFor()
  await tap(shown, '韩松')
  await shown.getByText('还没有消息，打个招呼吧').waitFor()
  // Only the first request is cut off. The second tap on 发送 follows without typing again, so the
  // text must have survived the failure.
  await shown.route('**/api/friend/msg', (route) => route.abort(), { times: 1 })
  await shown.fill('.chat textarea', '报价 <b>3.2</b> 元')
  await tap(shown, '发送')
  await read(shown, '网络错误')
  await tap(shown, '发送')
  // Matches the visible text, so the tags have to appear as typed; rendered as markup, they would
  // be missing from it.
  await shown.locator('.bubble', { hasText: '报价 <b>3.2</b> 元' }).waitFor()
  await second.send('POST /friend/msg', { fid: first.id, content: '成交' })
  await shown.getByText('成交').waitFor()

  for (const { id } of [first, second])
    await expect(third.send(`GET /friend/msgs?fid=${id}` as 'GET /friend/msgs')).rejects.toThrow(
      '你们还不是好友',
    )
  expect(await third.send('GET /friend/list')).toEqual({ requests: [], friends: [] })
})

test('a scheduled announcement reaches a department once; two confirm together, and the rest is urged', async () => {
  const owner = await newCompany(house)
  const dept = '装配车间'
  await owner.send('POST /dept/save', { id: 0, name: dept })
  const crew = [
    await owner.hire('何青', '员工', dept),
    await owner.hire('吕明', '员工', dept),
    await owner.hire('施云', '员工', dept),
  ]
  // This order gives the counts from `told` their places: three of the department, then 张岚 outside
  // it, then the owner.
  const everybody = [...crew, await owner.hire('张岚', '员工'), owner]
  const told = (words: string) =>
    Promise.all(
      everybody.map(
        async ({ send }) =>
          (await send('GET /notice/list')).list.filter(({ title }) => title.includes(words)).length,
      ),
    )
  const boss = await device(owner, { size: 'desktop' })
  await tap(boss, '通知公告')
  await tap(boss, '+ 发布公告')
  await tap(boss, '安全提醒')
  await boss.getByText('已套用模板：安全提醒').waitFor()
  await boss.getByLabel('公告标题').fill('周六检修')
  await boss.getByLabel('正文内容').fill('近期检修较多，请大家务必注意安全。')
  await boss.getByLabel('通知范围').selectOption({ label: dept })
  await choose(boss, '+ 选择文件', '安排.txt', 'text/plain', Buffer.from('八点停机'))
  await boss.getByLabel('⏰ 定时发布').check()
  // One hour ahead, cut to the minute and joined by a T, such as "2026-12-29T11:00", the form a
  // date-and-time field takes.
  await boss.getByLabel('发布时间').fill(
    timeText(Date.now() + 3_600_000)
      .slice(0, 16)
      .replace(' ', 'T'),
  )
  await boss.click('.bar-below button')
  await read(boss, `通知范围：${dept}（3 人）`)
  await boss.getByText('⏰ 待发布').waitFor()
  expect(await told('新公告')).toEqual([0, 0, 0, 0, 0])

  // Its time comes, and the back end is restarted.
  const { id } = (await owner.send('GET /ann/list')).list[0]!
  // The current minute makes the announcement due at once.
  await owner.send('POST /ann/reschedule', { id, when: timeText().slice(0, 16) })
  await house.stop()
  await house.start()
  // The poll stops at the first match and would miss a second delivery later on, so the same
  // counts are checked again at the end.
  await expect.poll(() => told('新公告'), { timeout: 60_000, interval: 1000 }).toEqual([1, 1, 1, 0, 0])

  const phones = [await device(crew[0]!), await device(crew[1]!, { theme: 'dark' })]
  for (const phone of phones) {
    await tap(phone, '1 条公告待确认已读')
    await phone.getByText('📢 通知公告').waitFor()
    await tap(phone, '周六检修')
  }
  const [download] = await Promise.all([phones[0]!.waitForEvent('download'), tap(phones[0]!, '下载')])
  expect(String(await buffer(await download.createReadStream()))).toBe('八点停机')
  // Both confirm at the same moment, and neither may overwrite the other: the statistics below
  // need two readers.
  await Promise.all(phones.map((phone) => tap(phone, '✅ 确认已读')))
  for (const phone of phones) await phone.getByText('✅ 已读', { exact: true }).waitFor()

  await tap(boss, '阅读统计')
  // Two of three have confirmed, 66.7 rounded to 67%. 施云 got no device here and stays the one
  // unread.
  await boss.getByText('67%').waitFor()
  const [report] = await Promise.all([boss.waitForEvent('download'), tap(boss, '📤 导出')])
  expect(String(await buffer(await report.createReadStream()))).toContain(
    `"${dept}","3","2","1","67%","施云(${dept})"`,
  )
  await read(boss, '共 1 条公告')
  await tap(boss, '⏰ 催读未读 1 人')
  await read(boss, '已催读 1 人：施云')
  expect([await told('催读公告'), await told('新公告')]).toEqual([
    [0, 0, 1, 0, 0],
    [1, 1, 1, 0, 0],
  ])
})

test('a worker posts a picture and writes a log; a colleague likes, comments and reads', async () => {
  const owner = await newCompany(house)
  const [phone, boss] = [
    await device(await owner.hire('何青', '员工')),
    await device(owner, { theme: 'dark' }),
  ]
  await tap(phone, '员工社区')
  await tap(phone, '说点什么')
  await phone.fill('#content textarea', '护罩修好了 ')
  await tap(phone, '@沈海棠')
  // A screenshot of the heading serves as a genuine PNG, so no image file is needed.
  await choose(phone, '发图片', '现场.png', 'image/png', await phone.locator('#content h1').screenshot())
  await phone.click('.bar-below button')
  await read(phone, '动态已发布')

  await tap(boss, '员工社区')
  await boss.locator('mark', { hasText: '@沈海棠' }).waitFor()
  // `naturalWidth` stays 0 until the image has loaded, so this proves the picture itself arrived
  // and not merely its element.
  await boss.waitForFunction(() => document.querySelector<HTMLImageElement>('.carried')?.naturalWidth)
  await tap(boss, '🤍 0')
  await boss.getByText('❤️ 1').waitFor()
  await tap(boss, '💬 0')
  await boss.fill('[aria-label=写评论]', '辛苦了')
  await tap(boss, '发送')
  await boss.getByText('💬 1').waitFor()

  await tap(phone, '返回工作台')
  await tap(phone, '工作日志')
  await tap(phone, '写今日日志')
  await phone.getByLabel('今日完成工作').fill('修护罩')
  // Refused for want of tomorrow's plan. Today's entry isn't typed again, so the second submission
  // also shows that the form kept it.
  await tap(phone, '提交日志')
  await read(phone, '请填写：明日工作计划')
  await phone.getByLabel('明日工作计划').fill('换轴承')
  await phone.getByLabel('问题与困难').fill('缺备件')
  await tap(phone, '提交日志')
  await read(phone, '日志已提交')
  await tap(boss, '返回工作台')
  await tap(boss, '工作日志')
  await tap(boss, '本部门日志 (1)')
  await boss.getByText('⚠️ 有困难').waitFor()
  await tap(boss, '何青')
  await tap(boss, '上报困难给上级')
  await read(boss, '已提醒 何青 的上级关注该问题')
})
