/*
 * Follows the park's gate through two stories in one new company. In the first, visitor, host and
 * gate have separate pages, and a pass code travels from the visitor's page to the gate's after
 * the host agrees. In the second, one page sets up a door, a person and a gateway key; the test
 * then plays the gateway by posting the sample request from the settings screen, and follows that
 * passage into the exported report.
 */
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { openHouse, openTab, press } from '../browser'
import { newCompany } from '../company'

const house = await openHouse()
const owner = await newCompany(house)

async function openAccess(tab: string) {
  const page = await owner.open('go=park', { size: 'desktop' })
  await press(page, '🚪 门禁通行')
  await press(page, tab)
  return page
}

test('a visitor registers on the public page, the host confirms on another device, and the gate lets the visitor in', async () => {
  const worker = await owner.hire('李小满', '员工')
  const gate = await openAccess('访客管理')
  await press(gate, '微信邀请')
  await gate.getByLabel('接待人').selectOption({ label: '李小满 · 总经办' })
  await press(gate, '生成邀请链接')
  const link = await gate.locator('dialog code').innerText()
  await press(gate, '关闭')

  const visitor = await house.open()
  // Listening starts on a blank page, before the link is opened, so the list holds what the link
  // itself causes. A single entry means that the public page had asked for nothing beyond its own
  // document when it finished loading.
  const loaded: string[] = []
  await visitor.goto('about:blank')
  visitor.on('request', (request) => loaded.push(request.url()))
  await visitor.goto(link)
  expect(loaded).toEqual([link])
  await visitor.getByLabel('姓名').fill('王 <b>强')
  await visitor.getByLabel('来访单位').fill('晨光纸业')
  await press(visitor, '提交登记')
  await visitor.getByText('等待 李小满 确认接待').waitFor()

  const host = await worker.open()
  await openTab(host, '消息')
  // The notice leads a host without the park's right to the visit, not to the park.
  await press(host, '有访客等待你确认接待')
  await host.getByText('全部标为已读').waitFor()
  // The same words are pressed twice: first to reach the list of notices, known by its offer to
  // mark all as read, and then in that list to reach the visit.
  await press(host, '有访客等待你确认接待')
  await host.getByText('待确认 1 条').waitFor()
  await press(host, '返回通知')
  await openTab(host, '消息')
  await host.locator('.card', { hasText: '🚪 待我确认接待' }).getByText('王 <b>强').waitFor()
  await press(host, '✓ 同意接待')
  await press(host, '确定')
  await host.locator('.row', { hasText: '已同意' }).waitFor()

  const code = await visitor.getByLabel('通行码').innerText()
  await press(gate, '核验通行码')
  await gate.getByLabel('通行码').fill('NOSUCH99')
  await press(gate, '核验放行')
  await gate.getByText('❌ 通行码无效').waitFor()
  // The code goes in as lower case with spaces around it and must still be recognised. fill
  // replaces the wrong code that was in the field.
  await gate.getByLabel('通行码').fill(` ${code.toLowerCase()} `)
  await press(gate, '核验放行')
  await gate.getByText('姓名：王 <b>强').waitFor()
  await press(gate, '关闭')
  await press(gate, '登记离场')
  await gate.locator('.row', { hasText: '已离开' }).waitFor()
})

test('a door, a person and a key are set up, and a passage ends in the exported month report', async () => {
  const page = await openAccess('门禁设备')
  await press(page, '添加门禁点')
  await page.getByLabel('门禁点名称').fill('厂区正门')
  await page.getByLabel('设备编号').fill('D1')
  await press(page, '保存')
  await page.locator('.row', { hasText: '厂区正门' }).waitFor()
  // The new row is awaited first, since a count of 0 would also be true of a list that has not
  // been drawn.
  expect(await page.getByRole('button', { name: '远程开门' }).count()).toBe(0)

  await press(page, '人员授权')
  await press(page, '添加人员授权')
  await page.getByLabel('姓名').fill('赵"永"福')
  await page.getByLabel('卡号').fill('C1001')
  await press(page, '保存')
  await page.getByRole('cell', { name: 'C1001' }).waitFor()

  await press(page, '对接设置')
  await press(page, '重新生成')
  const keyField = page.getByLabel('网关推送密钥')
  // The key appears some time after the press and inputValue() reads at once, so the field is
  // polled until it holds 24 hexadecimal digits.
  await expect.poll(() => keyField.inputValue()).toMatch(/^[0-9a-f]{24}$/)
  const key = await keyField.inputValue()
  await press(page, '保存配置')
  await page.getByText(`x-gw-key: ${key}`).waitFor()
  // The settings screen shows address, header and body in this order. The header is skipped
  // because the key is already at hand; address and body are sent just as shown, so the printed
  // example itself is put to the test.
  const [address, , body] = await page.locator('code').allInnerTexts()
  await fetch(address!, {
    method: 'POST',
    headers: { 'x-gw-key': key, 'content-type': 'application/json' },
    body,
  })

  await press(page, '通行记录')
  // The passage came from the test's own request and not from this page, so the list is refreshed
  // before the row is looked for.
  await press(page, '刷新')
  await page.getByRole('row', { name: /赵"永"福.*厂区正门.*进.*通过/ }).waitFor()
  await press(page, '考勤打卡')
  await press(page, '考勤月报')
  await page.locator('dialog').getByRole('cell', { name: '赵"永"福' }).waitFor()
  // The download is listened for before the press, or an early event could be missed.
  const [file] = await Promise.all([page.waitForEvent('download'), press(page, '导出 Excel')])
  expect(file.suggestedFilename()).toMatch(/^考勤月报_\d{4}-\d\d\.csv$/)
  // The file starts with a byte order mark, ends its lines with CRLF and doubles quotes inside a
  // field, so a"b"c is written "a""b""c". The one passage counts as 1 in the person's row and
  // again in the total.
  expect(readFileSync(await file.path(), 'utf8')).toMatch(
    /^\uFEFF"姓名".*\r\n"赵""永""福","","1","0".*\r\n"合计","","1",.*""$/,
  )
})
