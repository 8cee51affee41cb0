import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { closedPort, openBroker, openModbus, standIn } from '../../server/testing/peers'
import { COMPANY, openHouse, PASSWORD, PHONES, signIn } from '../browser'
import { newCompany } from '../company'

const tuyaPort = await closedPort()
const house = await openHouse({
  settings: { DEVICE_NETWORKS: '127.0.0.1', TUYA_API: `http://127.0.0.1:${tuyaPort}` },
})

const press = (page: Page, text: string, within = '') =>
  page.click(`${within} button:has-text("${text}"):visible`)
const sees = (page: Page, text: string, within = 'body') =>
  page.waitForSelector(`${within}:has-text("${text}")`)
const cardOf = (name: string) => `.device:has(b:text-is("${name}"))`
const input = (page: Page, label: string) => page.locator('dialog').getByLabel(label, { exact: true })

async function addDevice(page: Page, name: string, protocol: string, address: string) {
  await press(page, '＋ 添加设备')
  await input(page, '设备名称').fill(name)
  await input(page, '设备 ID / 地址').fill(address)
  await input(page, '接入协议').selectOption({ label: protocol })
  await press(page, '保存', 'dialog')
  await page.waitForSelector(cardOf(name))
}

test('in a new company, a switch in the page arrives at an MQTT subscriber and in a Modbus register', async () => {
  const registers = [0]
  const [broker, slave] = [await openBroker(), await openModbus(registers)]
  const page = await (await newCompany(house)).open('', { size: 'desktop' })
  await press(page, '智能办公')
  await sees(page, '还没有智能办公设备')

  await press(page, '接入设置')
  await input(page, 'Broker 地址').fill(broker.address)
  await input(page, '用户名').fill('plant')
  await input(page, '密码').fill('pw')
  await press(page, '保存', 'dialog')
  await sees(page, '设置已保存')
  await press(page, '测 MQTT')
  await sees(page, '连接成功', '.callout.green')
  await page.click('dialog [aria-label="关闭"]')

  await addDevice(page, '走廊灯', 'MQTT', 'hall')
  await page.click(`${cardOf('走廊灯')} .switch`)
  await sees(page, '未确认', cardOf('走廊灯'))
  expect(broker.heard).toEqual([['home/hall/set', '{"state":"ON"}']])

  await addDevice(page, '风机', 'Modbus TCP', `${slave}/0`)
  await page.click(`${cardOf('风机')} .switch`)
  await sees(page, '● 已开启', cardOf('风机'))
  expect([registers, await page.isChecked(`${cardOf('风机')} .switch`)]).toEqual([[1], true])

  // The module has no such register, so the switch stays where it was.
  await addDevice(page, '水泵', 'Modbus TCP', `${slave}/7`)
  await page.click(`${cardOf('水泵')} .switch`)
  await sees(page, '异常码 2', '.toast.bad')
  expect(await page.isChecked(`${cardOf('水泵')} .switch`)).toBe(false)
  await press(page, '日志')
  await page.waitForSelector('dialog .row:has-text("水泵") .tag.red')
})

test('a worker follows a label, signs in, owns the device and reports its fault; a manager settles it', async () => {
  const manager = await house.open({ size: 'desktop' })
  await signIn(manager, 'manager')
  await press(manager, '智能办公')
  await press(manager, '绑定码', cardOf('饮水机插座'))
  const link = (await manager.textContent('.device-code small'))!
  await manager.click('dialog [aria-label="关闭"]')
  await sees(manager, '待认领', cardOf('饮水机插座'))

  const worker = await house.open()
  await worker.goto(link)
  await worker.fill('#u', PHONES.staff)
  await worker.fill('#p', PASSWORD)
  await worker.click('#loginBtn')
  await worker.click(`#pickOv .row:has-text("${COMPANY}")`)
  await press(worker, '查看我的设备')
  await worker.click(`${cardOf('饮水机插座')} .switch`)
  await sees(worker, '○ 已断电')
  expect(await worker.locator('.device').count()).toBe(1)
  // Scanning again, now with a session, leads to the same place.
  await worker.goto(link)
  await press(worker, '查看我的设备')

  // Without the label, the workbench leads there.
  await press(worker, '返回工作台')
  await worker.click('.row:has-text("我的设备"):has-text("饮水机插座")')
  await worker.waitForSelector(cardOf('饮水机插座'))

  await press(worker, '工单')
  await press(worker, '我要报修')
  await input(worker, '故障设备').selectOption({ label: '饮水机插座（办公室）' })
  await input(worker, '故障描述').fill('插头发烫')
  await press(worker, '提交报修')
  await sees(worker, '饮水机插座 · 办公室 · 李小满')

  await press(manager, '看板')
  await press(manager, '待处理工单')
  await press(manager, '标记已解决', '.row:has-text("插头发烫")')
  await manager.fill('#answer', '换了插座')
  await press(manager, '确定', 'dialog')
  await sees(manager, '处理：换了插座 — 陈国梁')

  await press(manager, '台账')
  await press(manager, '编辑', 'tr:has-text("会议室灯")')
  await input(manager, '购买日期').fill('2020-01-31')
  await input(manager, '保修月数').fill('1')
  await press(manager, '保存', 'dialog')
  await sees(manager, '至 2020-02-29', 'tr')
  await sees(manager, '2 台已过保')
})

test('a shop owner follows the guide, and switches the cloud’s light from the store page', async () => {
  const light = { id: 'l1', name: '招牌灯', category: 'dj', online: true }
  const { asked } = await standIn(
    ({ method }) => ({ success: true, result: method === 'POST' || { access_token: 't', devices: [light] } }),
    tuyaPort,
  )
  const page = await house.open()
  await signIn(page, 'admin')
  await page.goto(`${house.address}?fn=vStoreDev`)
  await press(page, '对接真实设备')
  await page.getByLabel('Access ID').fill('id')
  await page.getByLabel('Access Secret').fill('secret')
  await press(page, '保存并测试连接')
  await press(page, '未分区 1')
  await page.click(`${cardOf('招牌灯')} .switch`)
  await page.getByLabel('亮度').fill('30')
  await expect
    .poll(() => asked.at(-1)!.body, { timeout: 10_000 })
    .toBe('{"commands":[{"code":"bright_value_v2","value":300}]}')
  await sees(page, '30%', 'output')
})
