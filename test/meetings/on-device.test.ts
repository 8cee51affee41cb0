/*
 * Checks that calls, meetings and live streams give back the camera, the microphone, the timers
 * and whatever else they took, however they are left. Most tests prepare a page with `atMessages`,
 * attach `watchDevice` and then run lists of steps through `go`. The watch has to come before the
 * first step, since it only knows what is taken after it. The last two tests follow what a meeting
 * leaves behind on the device instead: its minutes and a to-do.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { COMPANY, openHouse, openTab, OTHER_COMPANY, signIn } from '../browser'
import { watchDevice } from './on-device-watch'

/**
 * The browser supplies a made-up camera and microphone and consents by itself, so a capture waits
 * only where a test asks `watchDevice` for it.
 */
const house = await openHouse({
  flags: ['--use-fake-device-for-media-stream', '--use-fake-ui-for-media-stream'],
})

const tap = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).last().click()
const tile = (page: Page, name: string) => page.click(`.tile:has-text("${name}")`)
/**
 * The width stays 0 until the video knows its picture, so this waits for a running camera and not
 * just for the element.
 */
const seesOwnPicture = (page: Page) =>
  page.waitForFunction(() => document.querySelector<HTMLVideoElement>('.on-device video')?.videoWidth)

async function atMessages(company = COMPANY) {
  const page = await house.open({ size: 'desktop' })
  await signIn(page, 'admin', company)
  await openTab(page, '消息')
  await page.waitForSelector('.tile:has-text("通话")')
  return page
}

async function share(page: Page, control: string) {
  // Both start together so that the chooser is already awaited when the tap opens it.
  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), tap(page, control)])
  await chooser.setFiles([
    { name: '清单.csv', mimeType: 'text/csv', buffer: Buffer.from('品名,数量\n<b>画册</b>,500') },
    { name: '图纸.pdf', mimeType: 'application/pdf', buffer: Buffer.from('%PDF-1.4') },
  ])
  // Two files were chosen and the first is on show.
  await page.getByText('1/2').waitFor()
}

async function dial(page: Page) {
  await page.click('.chat-row:has-text("印刷车间群")')
  await tap(page, '更多功能')
  await tile(page, '视频通话')
}

async function talk(page: Page) {
  await dial(page)
  await tap(page, '接听')
  await seesOwnPicture(page)
}

async function meet(page: Page) {
  await tile(page, '视频会议')
  await tap(page, '＋ 预约会议')
  await page.getByLabel('会议主题').fill('排产 <b>"会"</b>')
  await tap(page, '👥 从通讯录选择')
  await tap(page, '陈国梁')
  await tap(page, '确定')
  await tap(page, '创建会议')
  await tap(page, '立即发起')
}

async function meetWithEverything(page: Page) {
  await meet(page)
  await seesOwnPicture(page)
  await tap(page, '会议管理')
  await tap(page, '语音识别 · 实时转文字')
  await tap(page, '共享屏幕')
  await share(page, '从手机选择文件')
  // Waits until the clock has left 00:00, so that the meeting is really running before a test
  // leaves it.
  await page.getByRole('timer').filter({ hasNotText: '00:00' }).waitFor()
}

async function stream(page: Page) {
  await tile(page, '发起直播')
  await tap(page, '开启摄像头')
  await seesOwnPicture(page)
  // Pressed again while the picture runs. Any track opened by this counts in the watch too, so one
  // that was replaced but not stopped would show up at the end.
  await tap(page, '开启摄像头')
  await tap(page, '开始直播')
}

/**
 * A string is the exact name of a button to tap; anything else is a function that works on the
 * page.
 */
type Step = string | ((page: Page) => Promise<unknown>)
async function go(page: Page, steps: Step[]) {
  for (const step of steps) await (typeof step === 'string' ? tap(page, step) : step(page))
}
/**
 * Goes back from within the page, as the device's own Back button does, without waiting for a page
 * load.
 */
const back: Step = (page) => page.evaluate(() => history.back())
/** As a tap on a notification does, which needs no bar in sight. */
const elsewhere: Step = (page) => page.locator('#mineBtn').dispatchEvent('click')
const shares: Step = (page) => share(page, '投屏')
const rings: Step = (page) => page.waitForSelector('.callee')
/** The page then stands under its message until somebody comes. */
const idles: Step = async (page) => {
  const message = page.getByText('已自动退出登录')
  await expect
    .poll(
      async () => {
        // Makes the last sign of life look very old. It is written again at each look, in case the
        // page has stored a newer time meanwhile.
        await page.evaluate(() => localStorage.setItem('ly_sess_at', '1'))
        return message.count()
      },
      { timeout: 60_000 },
    )
    .toBe(1)
}
/**
 * Starts a stream while a call is only minimised; the call has to make way without being hung up.
 */
const studioInstead: Step = async (page) => {
  await openTab(page, '消息')
  await tile(page, '发起直播')
  await page.waitForSelector('.studio')
}

/** What is begun, and how it is left. */
const WAYS: [what: string, begin: Step[], leave: Step[]][] = [
  ['a call is hung up', [talk, '切换摄像头'], ['挂断']],
  ['a call is declined', [dial, rings], ['拒绝']],
  ['the far end hangs up', [talk], ['模拟对方挂断']],
  ['a ringing call is left for another screen', [dial, rings], [elsewhere]],
  ['a call is left by Back', [talk], [back]],
  ['a minimised call is hung up on another screen', [talk, '最小化', elsewhere], ['挂断']],
  ['a minimised call gives way to the studio', [talk, '最小化'], [studioInstead]],
  [
    'a restored call is left',
    [talk, '最小化', (page) => page.getByTitle('恢复通话').click(), seesOwnPicture],
    [elsewhere],
  ],
  ['a meeting is hung up', [meetWithEverything], ['挂断']],
  ['a meeting is left by Back', [meetWithEverything], [back]],
  ['a meeting is left under its menu', [meetWithEverything, '会议管理'], [elsewhere]],
  ['a stream is ended', [stream, shares, '主播 · 点击切镜头'], ['结束直播']],
  ['the studio is closed', [stream], ['关闭直播间']],
  ['the studio is left by Back', [stream, shares], [back]],
  ['the studio is left under the viewer', [stream, '👁 观众视角'], [elsewhere]],
]

test.each(WAYS)('nothing stays live when %s', async (_, begin, leave) => {
  const page = await atMessages()
  const device = await watchDevice(page)
  await go(page, begin)
  // Sound, picture and a timer must be live first, or the empty list after leaving would prove
  // nothing.
  await expect
    .poll(device.live)
    .toEqual(expect.arrayContaining(['audio track', 'video track', expect.stringMatching(/^timer/)]))
  await go(page, leave)
  await expect.poll(device.live).toEqual([])
  // Besides the device, the screen has to be clear: no tiles, ringing, floating call, viewer or
  // sheet.
  const shown = page.locator('.party, .callee, .call-float, #liveViewer, dialog.sheet')
  await expect.poll(() => shown.count()).toBe(0)
  await page.context().close()
})

test('nothing stays live behind the message of an idle sign-out', async () => {
  const leftAlone = async (begin: Step[]) => {
    const page = await atMessages()
    const device = await watchDevice(page)
    await go(page, begin)
    await go(page, [idles])
    await expect.poll(device.live).toEqual([])
    await page.context().close()
  }
  // The three run side by side, each on its own page, because waiting for the idle sign-out can
  // take up to a minute.
  await Promise.all([[talk, '最小化'], [meetWithEverything], [stream]].map(leftAlone))
})

test('a camera that is allowed only after the call has ended is stopped at once', async () => {
  const page = await atMessages()
  const device = await watchDevice(page, { asking: true })
  await dial(page)
  await tap(page, '拒绝')
  await page.waitForSelector('.chat')
  await device.allow()
  // Waits for the late microphone and camera to arrive. Before that nothing is live in any case,
  // and the next check would pass too early.
  await expect.poll(device.opened).toBe(2)
  await expect.poll(device.live).toEqual([])
})

test('a real company meets on the device alone: its words become minutes and a to-do, and stay', async () => {
  const page = await atMessages(OTHER_COMPANY)
  await meet(page)
  await seesOwnPicture(page)
  await page.getByText('会议仅在本机运行').waitFor()
  // Only the user's own tile: here no other participants are played.
  expect(await page.locator('.party-tile').count()).toBe(1)
  // The clock draws the screen each second, and the picture must run on through that.
  await page.waitForFunction(() => document.querySelector('video')!.currentTime > 2.5)
  await tap(page, '会议管理')
  await tap(page, '会议内聊天')
  // The sentence names a person, a day and a task, from which the to-do further down gets its 负责
  // 陈国梁 and 明天.
  await page.getByLabel('说点什么').fill('陈国梁明天盘点')
  await page.keyboard.press('Enter')
  await page.keyboard.press('Escape')
  await tap(page, '挂断')
  await tap(page, '🖼 生成图片')
  const [download] = await Promise.all([page.waitForEvent('download'), tap(page, '保存图片')])
  expect(download.suggestedFilename()).toMatch(/\.png$/)
  await tap(page, '关闭')
  await tap(page, '加入待办')
  // The subject's markup and quotes have to appear as plain text here too.
  await page.getByText('负责 陈国梁 ｜ 明天 ｜ 来自「排产 <b>"会"</b>」').waitFor()

  // After a reload only what was stored on the device can still be shown.
  await page.reload()
  await openTab(page, '消息')
  await tile(page, '视频会议')
  await tap(page, '📝 纪要')
  expect(await page.getByLabel('会议纪要').inputValue()).toContain('四、待办事项（1 条）')
  await tap(page, '关闭')
  await tap(page, '‹ 返回消息')
  await tile(page, '通话')
  await page.getByTitle('再次呼叫').click()
  await page.getByText('会话不存在').waitFor()
})

test('a meeting whose page is closed keeps its minutes', async () => {
  const page = await atMessages(OTHER_COMPANY)
  await go(page, [meet, '会议管理', '会议内聊天'])
  await page.getByLabel('说点什么').fill('陈国梁明天盘点')
  await page.keyboard.press('Enter')
  // Nobody hangs up here, so the minutes must have been kept while the meeting was running.
  await page.reload()
  await openTab(page, '消息')
  await tile(page, '视频会议')
  await tap(page, '📝 纪要')
  expect(await page.getByLabel('会议纪要').inputValue()).toContain('陈国梁明天盘点')
})
