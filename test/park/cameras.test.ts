/*
 * Runs the camera screens against peers that the test starts itself: a web server for stills and
 * control, an RTSP server and a cloud API. The first test adds a camera by address, tries stills,
 * panning, analysis and video, then checks that another tab asks for no pictures. The second
 * settles an alarm, enters cloud credentials, imports a device and opens its tile.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { jpeg, openRtsp, standIn } from '../../server/testing/peers'
import { freePort } from '../../server/testing/ports'
import { openHouse, OTHER_COMPANY, signIn } from '../browser'
import { input, pressIn, seesIn } from './steps'

/**
 * The port is chosen before the house starts because the settings need the address. Nothing of
 * this file answers there until the second test starts its cloud.
 */
const cloudPort = await freePort()
const house = await openHouse({
  settings: { DEVICE_NETWORKS: '127.0.0.1', IMOU_API: `http://127.0.0.1:${cloudPort}` },
})

/**
 * A video element alone proves little, so this waits until half a second has been played. While
 * there is no element, Number(undefined) gives NaN, the comparison is false and the wait goes on.
 */
const plays = (page: Page) =>
  page.waitForFunction(() => Number(document.querySelector('video')?.currentTime) > 0.5)

test('a new camera shows stills and plays its RTSP stream, with the browser’s player and with ours', async () => {
  const picture = jpeg()
  const [web, rtsp] = [await standIn(() => picture), await openRtsp('secret')]
  const page = await house.open()
  await signIn(page, 'admin', OTHER_COMPANY)
  const token = await page.evaluate(() => localStorage.ly_token as string)
  const addresses: string[] = []
  page.on('request', (request) => addresses.push(request.url()))
  await page.goto(`${house.address}?go=parkcam`)

  await pressIn(page, '添加第一台设备')
  await input(page, '设备名称').fill('东门')
  await input(page, '设备 IP').fill('127.0.0.1')
  await input(page, '端口').fill(String(web.port))
  await input(page, '密码').fill('secret')
  await page.getByLabel('RTSP 地址').fill(`rtsp://127.0.0.1:${rtsp.port}/live`)
  await pressIn(page, '保存', 'dialog')
  await seesIn(page, '在线', '.cam-tile')
  // The first still's address is kept so that a different one shows the tile has been refreshed.
  const first = await page.getAttribute('.cam-tile img', 'src')
  await page.waitForSelector(`.cam-tile img:not([src="${first}"])`)

  await page.click('.cam-tile')
  // naturalWidth is 0 until a picture has been decoded, so 320 shows that the image arrived and
  // not just its element.
  await page.waitForFunction(
    () => document.querySelector<HTMLImageElement>('#camBigBox img')!.naturalWidth === 320,
  )
  await page.click('[aria-label="向左"]')
  // The click returns before the command has reached the camera, so the requests it heard are
  // polled. Left is a negative pan.
  await expect.poll(() => web.asked.some(({ body }) => body.includes('<pan>-50'))).toBe(true)
  await pressIn(page, 'AI 分析')
  await seesIn(page, '移动侦测：正常（0%） · 云端AI未开通')
  // While stills alone are shown no stream is asked for, and no address carries the session token.
  // The check has to stand before the video mode is started.
  expect(addresses.filter((address) => /hls/.test(address) || address.includes(token))).toEqual([])
  await pressIn(page, '流畅模式')
  await plays(page)
  await pressIn(page, '关闭')

  // An empty answer from canPlayType means that the browser cannot play the format, so the page
  // has to use its own player. The blob: address below shows that it does.
  await page.evaluate(() => void (HTMLMediaElement.prototype.canPlayType = () => ''))
  await page.click('.cam-tile')
  await pressIn(page, '流畅模式')
  await plays(page)
  expect(await page.getAttribute('video', 'src')).toMatch(/^blob:/)
  await pressIn(page, '关闭')

  // On another tab no picture is asked for, however much time passes.
  await page.clock.install()
  await pressIn(page, '设备管理')
  await pressIn(page, '编辑')
  // The form does not get the stored password back, just a placeholder saying there is one. Saving
  // with the field untouched must not lose it, as the device test further down still has to
  // succeed.
  expect(await input(page, '密码').getAttribute('placeholder')).toBe('已配置，如需修改请重新填写')
  await pressIn(page, '保存', 'dialog')
  await seesIn(page, '已保存', '.toast')
  // Empties the same array that the request listener fills, so the check below sees what is asked
  // for from here on.
  addresses.length = 0
  await page.clock.runFor(10_000)
  await pressIn(page, '测试')
  await page.waitForSelector('.toast:has-text("✅ 抓图正常 ✅ 视频流正常")')
  expect(addresses.filter((address) => /snapshot|hls/.test(address))).toEqual([])
})

test('an administrator handles an alarm and imports a cloud camera, whose tile opens the live view', async () => {
  const data = {
    accessToken: 't',
    deviceList: [{ deviceId: 'D1', deviceName: '后门', deviceStatus: 'online' }],
  }
  // Addresses with Live or Snap get an error. All others get one answer holding both the token and
  // the device list, from which the caller takes its part.
  await standIn(
    ({ url }) => ({
      result: /Live|Snap/.test(url) ? { code: 'DV1007', msg: '设备离线' } : { code: '0', data },
    }),
    cloudPort,
  )
  const page = await house.open({ size: 'desktop' })
  await signIn(page, 'admin')
  await pressIn(page, '智慧园区')
  await page.click('text=共 4 台 · 2 台 AI · 1 条告警')
  await pressIn(page, '告警记录')
  await pressIn(page, '处理', '.row')
  await seesIn(page, '已处理', '.row')

  await pressIn(page, '设备管理')
  await pressIn(page, '云平台设置')
  await input(page, 'AppKey').fill('id')
  await input(page, '云平台').selectOption({ label: '乐橙云（大华）' })
  await pressIn(page, '从云端导入设备')
  await seesIn(page, '乐橙云未配置')
  // Choosing another platform turns the label AppKey into AppId but keeps what was typed. The
  // refused import, pressed before anything was saved, leaves it in place too.
  expect(await input(page, 'AppId').inputValue()).toBe('id')
  await input(page, 'AppSecret').fill('secret')
  await pressIn(page, '保存配置')
  await seesIn(page, '已保存', '.toast')
  await pressIn(page, '从云端导入设备')
  await pressIn(page, '导入', 'dialog .row')
  await seesIn(page, 'cloud:0 · 通道1')

  await pressIn(page, '实时画面')
  // Snap requests fail in this cloud, so the tile is looked for by its faded picture. A click must
  // still open the live view, which passes on the cloud's own message.
  await page.click('.cam-tile:has(img.faded):has-text("后门")')
  await seesIn(page, '乐橙云：设备离线', '#camBigBox')
})
