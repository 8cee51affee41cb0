/*
 * Takes a fire alarm and a fan command through a new company from both ends: the pages of an owner
 * and a worker, and a gateway's HTTP calls, which the test makes itself. Key, devices and rule
 * come first, since the reports that follow rely on them. The owner's page runs on a clock the
 * test moves, so its refreshes fall due when wanted. The alarm is then followed through messages,
 * to-dos and the park's card until it is settled.
 */
import { expect, test } from 'vitest'
import { openHouse, openTab } from '../browser'
import { newCompany } from '../company'

const house = await openHouse()
const KEY = '0123456789abcdef01234567'

test('a gateway raises one alarm that reaches people, and a fan runs only after its receipt', async () => {
  const { token, open, hire } = await newCompany(house)
  const worker = await hire('罗小川', '员工')
  const page = await open('', { ownClock: true })
  // Sends a POST when there is a body and otherwise a GET, as spreading undefined adds no options.
  // Gateway key and owner's token go along together, so one helper serves the settings and the
  // gateway's paths. A reply without ok: true stops the test here, not at some later wait.
  async function send(path: string, body?: object) {
    const headers = { 'x-gw-key': KEY, authorization: `Bearer ${token}`, 'content-type': 'application/json' }
    const asked = { headers, ...(body && { method: 'POST', body: JSON.stringify(body) }) }
    const reply = await (await fetch(new URL(`/api/park${path}`, house.address), asked)).json()
    expect(reply).toMatchObject({ ok: true })
    return reply.data
  }
  // The name matches as a substring and may fit several buttons, so the last in the document is
  // taken.
  const tap = (name: string) => page.getByRole('button', { name }).last().click()
  // Waits until the dialog has left the document, or the next step could act on a form that is
  // still closing.
  async function save() {
    await tap('保存')
    await page.locator('dialog').waitFor({ state: 'detached' })
  }
  await send('/access/integration/save', { provider: 'http', was: {}, now: { push_key: KEY } })

  await page.goto(`${house.address}local.html?go=park`)
  await page.getByRole('button', { name: /消防联动.*未接入/ }).waitFor()
  expect(await page.getByText('本月能耗').count()).toBe(0)
  await tap('消防管理')
  for (const [type, code, unit] of [
    ['消防水池', 'WT-1', 'm'],
    ['排烟风机', 'FN-1', ''],
  ] as const) {
    await tap('添加设备')
    await page.getByLabel('设备名称').fill(`1号${type}`)
    await page.getByLabel('设备类型').selectOption({ label: type })
    await page.getByLabel('设备编号').fill(code)
    await page.getByLabel('单位').fill(unit)
    await save()
  }
  await tap('预警规则')
  await tap('新增规则')
  await page.getByLabel('规则名称').fill('水位过低')
  await page.getByLabel('设备类型').selectOption({ label: '水池' })
  await page.getByLabel('条件').selectOption({ label: '小于' })
  await page.getByLabel('阈值').fill('1.8')
  await save()
  await page.getByText('水池 · 当前值 < 1.8').waitFor()

  await tap('设备总览')
  await page.locator('.row', { hasText: /1号消防水池.*离线.*—/s }).waitFor()
  // Both readings are under the rule's 1.8, so its condition is met twice, yet one alarm must come
  // of it: the park's card further down counts 1. The fan is reported without a reading.
  for (const val1 of [1.75, 1.6])
    await send('/fire/report', { items: [{ code: 'WT-1', val1 }, { code: 'FN-1' }] })
  // Makes the page's next refresh due at once; the wait after it leaves time for the real request.
  await page.clock.fastForward(8000)
  await page.locator('.row', { hasText: /1号消防水池.*告警.*1\.6m/s }).waitFor()

  // It stands over whatever a colleague looks at, and leads them to the alarm.
  const phone = await worker.open()
  await phone.getByRole('alert').filter({ hasText: '水位过低' }).getByRole('button', { name: '去看' }).click()
  await phone.locator('.row', { hasText: '水位过低' }).getByRole('button', { name: '确认' }).click()
  await phone.locator('.row', { hasText: /已确认.*罗小川/s }).waitFor()

  await tap('控制中心')
  await tap('启动')
  await page.locator('.row', { hasText: /等待网关回执.*停止/s }).waitFor()
  // Starting the fan just places a command. The gateway fetches it here and acknowledges it by its
  // id, and the row says running at the refresh after that.
  const [{ id }] = await send('/fire/cmd/pull')
  await send('/fire/cmd/ack', { id, ok: true })
  await page.clock.fastForward(8000)
  await page.locator('.row', { hasText: '运行中' }).waitFor()

  let asked = 0
  await openTab(page, '消息')
  await page.getByRole('button', { name: /消防告警 · 1号消防水池：水位过低$/ }).waitFor()
  // The listener is added once the fire screen has been left. Twenty seconds of page time must
  // then bring no request for its list, which shows that its refresh ends with the screen.
  page.on('request', (request) => request.url().endsWith('/fire/list') && asked++)
  await page.clock.fastForward(20_000)
  await openTab(page, '待办')
  const waiting = page.locator('.todos .row', { hasText: '水位过低' })
  await waiting.waitFor()
  expect(asked).toBe(0)
  await waiting.getByText('处理').click()
  await page.getByRole('heading', { name: '消防管理' }).waitFor()
  await tap('返回待办')
  await waiting.waitFor()
  await page.goto(`${house.address}local.html?go=park`)
  await page.getByRole('button', { name: /消防联动.*有告警.*待处置 1 条/ }).waitFor()
  // The card's title opens it too.
  await page.getByText('消防联动', { exact: true }).click()
  await tap('告警处置')
  // exact is needed because the name of the tab 告警处置 contains 处置 as well.
  await page.getByRole('button', { name: '处置', exact: true }).click()
  await page.locator('.row', { hasText: /已处置.*沈海棠/s }).waitFor()
  // Whoever was called learns how it ended.
  await phone
    .getByRole('alert')
    .filter({ hasText: '消防告警已处置' })
    .getByRole('button', { name: '知道了' })
    .click()
  await tap('返回园区')
  await page.getByRole('button', { name: /消防联动.*正常/ }).waitFor()
})
