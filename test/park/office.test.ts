/*
 * Runs office devices against peers on this machine: an MQTT broker, a Modbus server and a cloud
 * API. The first test follows a switch from the page to the message or register a device would
 * see, a refusal included. The second hands a device from manager to worker through a link and
 * gets a repair ticket back. The third connects a cloud account and sets a lamp's brightness.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openBroker, openModbus, standIn } from '../../server/testing/peers'
import { freePort } from '../../server/testing/ports'
import { COMPANY, openHouse, PASSWORD, PHONES, signIn } from '../browser'
import { newCompany } from '../company'
import { input, pressIn, seesIn } from './steps'

/**
 * Chosen before the house starts, whose settings need the address; the last test opens its cloud
 * on this port.
 */
const tuyaPort = await freePort()
const house = await openHouse({
  settings: { DEVICE_NETWORKS: '127.0.0.1', TUYA_API: `http://127.0.0.1:${tuyaPort}` },
})

/**
 * Gives a selector string and not a locator, because the steps join it with the selector of a
 * button or text. Matching on the heading leaves out a card that mentions the name somewhere else.
 */
const cardOf = (name: string) => `.device:has(h2:has-text("${name}"))`

/**
 * Waits for the new card, so a caller can use its switch at once. What the address means depends
 * on the protocol: for MQTT, hall becomes the topic home/hall/set; for Modbus it is the server
 * followed by a register, as in /0.
 */
async function addDevice(page: Page, name: string, protocol: string, address: string) {
  await pressIn(page, '＋ 添加设备')
  await input(page, '设备名称').fill(name)
  await input(page, '设备 ID / 地址').fill(address)
  await input(page, '接入协议').selectOption({ label: protocol })
  await pressIn(page, '保存', 'dialog')
  await page.waitForSelector(cardOf(name))
}

test('in a new company, a switch in the page arrives at an MQTT subscriber and in a Modbus register', async () => {
  // The Modbus server works on this very array, so the test can read from it what was written.
  const registers = [0]
  const [broker, slave] = [await openBroker(), await openModbus(registers)]
  const page = await (await newCompany(house)).open('', { size: 'desktop' })
  await pressIn(page, '智能办公')
  await seesIn(page, '还没有智能办公设备')

  await pressIn(page, '接入设置')
  await input(page, 'Broker 地址').fill(broker.address)
  await input(page, '用户名').fill('plant')
  await input(page, '密码').fill('pw')
  await pressIn(page, '保存', 'dialog')
  await seesIn(page, '设置已保存')
  await pressIn(page, '测 MQTT')
  await seesIn(page, '连接成功', '.callout.green')
  await page.click('dialog [aria-label="关闭"]')

  await addDevice(page, '走廊灯', 'MQTT', 'hall')
  await page.click(`${cardOf('走廊灯')} .switch`)
  // Nothing reports the lamp's state back over MQTT, so the card calls the switch unconfirmed
  // although the broker has heard the message.
  await seesIn(page, '未确认', cardOf('走廊灯'))
  expect(broker.heard).toEqual([['home/hall/set', '{"state":"ON"}']])

  await addDevice(page, '风机', 'Modbus TCP', `${slave}/0`)
  await page.click(`${cardOf('风机')} .switch`)
  await seesIn(page, '● 已开启', cardOf('风机'))
  // Modbus does answer, so the card says on. Register and switch are compared together to show
  // that they agree.
  expect([registers, await page.isChecked(`${cardOf('风机')} .switch`)]).toEqual([[1], true])

  // The module has no such register, so the switch stays where it was.
  await addDevice(page, '水泵', 'Modbus TCP', `${slave}/7`)
  // The array has one register, so number 7 is refused by the server. The message is awaited
  // before isChecked(), which reads the switch just once.
  await page.click(`${cardOf('水泵')} .switch`)
  await seesIn(page, '异常码 2', '.toast.bad')
  expect(await page.isChecked(`${cardOf('水泵')} .switch`)).toBe(false)
  await pressIn(page, '日志')
  await page.waitForSelector('dialog .row:has-text("水泵") .tag.red')
})

test('a worker follows a label, signs in, owns the device and reports its fault; a manager settles it', async () => {
  const manager = await house.open({ size: 'desktop' })
  await signIn(manager, 'manager')
  await pressIn(manager, '智能办公')
  await pressIn(manager, '绑定码', cardOf('饮水机插座'))
  const link = (await manager.textContent('.coded small'))!
  await manager.click('dialog [aria-label="关闭"]')
  await seesIn(manager, '待认领', cardOf('饮水机插座'))

  const worker = await house.open()
  // The link is opened before signing in. Password and choice of company come in between, and the
  // page must still know which device was meant.
  await worker.goto(link)
  await worker.fill('#u', PHONES.staff)
  await worker.fill('#p', PASSWORD)
  await worker.click('#loginBtn')
  await worker.click(`#pickOv .row:has-text("${COMPANY}")`)
  await pressIn(worker, '查看我的设备')
  await worker.click(`${cardOf('饮水机插座')} .switch`)
  await seesIn(worker, '○ 已断电')
  // The manager sees more devices than this; the worker's screen shows the claimed one alone.
  expect(await worker.locator('.device').count()).toBe(1)
  // Scanning again, now with a session, leads to the same place.
  await worker.goto(link)
  await pressIn(worker, '查看我的设备')

  // Without the label, the workbench leads there.
  await pressIn(worker, '返回工作台')
  await worker.click('.row:has-text("我的设备"):has-text("饮水机插座")')
  await worker.waitForSelector(cardOf('饮水机插座'))

  await pressIn(worker, '工单')
  await pressIn(worker, '我要报修')
  await input(worker, '故障设备').selectOption({ label: '饮水机插座（办公室）' })
  await input(worker, '故障描述').fill('插头发烫')
  await pressIn(worker, '提交报修')
  await seesIn(worker, '饮水机插座 · 办公室 · 李小满')

  await pressIn(manager, '看板')
  await pressIn(manager, '待处理工单')
  await pressIn(manager, '标记已解决', '.row:has-text("插头发烫")')
  await manager.fill('#answer', '换了插座')
  await pressIn(manager, '确定', 'dialog')
  await seesIn(manager, '处理：换了插座 — 陈国梁')

  await pressIn(manager, '台账')
  await pressIn(manager, '编辑', 'tr:has-text("会议室灯")')
  // One month after 31 January would be 31 February, so the date is held to the last day of the
  // month, the 29th in 2020, a leap year. That day is past, so the device counts as out of
  // warranty.
  await input(manager, '购买日期').fill('2020-01-31')
  await input(manager, '保修月数').fill('1')
  await pressIn(manager, '保存', 'dialog')
  await seesIn(manager, '至 2020-02-29', 'tr')
  await seesIn(manager, '2 台已过保')
})

test('a shop owner follows the guide, and switches the cloud’s light from the store page', async () => {
  const light = { id: 'l1', name: '招牌灯', category: 'dj', online: true }
  // A POST gets true as its result. Anything else gets one object with both the token and the
  // device list, so the same answer serves either request.
  const { asked } = await standIn(
    ({ method }) => ({ success: true, result: method === 'POST' || { access_token: 't', devices: [light] } }),
    tuyaPort,
  )
  const page = await house.open()
  await signIn(page, 'admin')
  await page.goto(`${house.address}?fn=vStoreDev`)
  await pressIn(page, '对接真实设备')
  await page.getByLabel('Access ID').fill('id')
  await page.getByLabel('Access Secret').fill('secret')
  await pressIn(page, '保存并测试连接')
  // The imported lamp belongs to no area yet, so it is found under the group for unassigned
  // devices.
  await pressIn(page, '未分区 1')
  await page.click(`${cardOf('招牌灯')} .switch`)
  await page.getByLabel('亮度').fill('30')
  // 30 percent on the page is sent as 300, ten steps to a percent. The last request is polled
  // because the switch has already sent one of its own and the new command leaves after fill
  // returns.
  await expect.poll(() => asked.at(-1)!.body).toBe('{"commands":[{"code":"bright_value_v2","value":300}]}')
  await seesIn(page, '30%', 'output')
})
