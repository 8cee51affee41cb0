/*
 * Follows the ways by which somebody gets into the app: founding a company, scanning a code with a
 * phone that is signed in, accepting an invitation and replacing a forgotten password. Codes that
 * would go out by text message are read from what the house prints, by fillCode or, for the
 * forgotten password, by the test itself. Fields and buttons are mostly found by their labels, as
 * a user would find them. The tests share one house, so those that create an account use a phone
 * number of their own.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { COMPANY, openHouse, PASSWORD, PHONES } from '../browser'

const house = await openHouse()

/**
 * Expects the dialog with the form to be open. The code is what follows the number in the printed
 * text, six digits long; printing may lag behind the click, hence the poll. The first match is
 * taken, so a number that was sent two codes could yield the older one. The notice has to be
 * closed before the field can be filled.
 */
async function fillCode(page: Page, phone: string, field: string) {
  await page.getByRole('dialog').getByRole('button', { name: '获取验证码' }).click()
  const sent = new RegExp(`${phone}.*验证码 (\\d{6})`)
  await expect.poll(house.printed).toMatch(sent)
  const code = sent.exec(house.printed())![1]!
  await page.getByRole('button', { name: '知道了' }).click()
  await page.getByLabel(field, { exact: true }).fill(code)
}

test('a new device leads to the form for a company, which tells what an industry sets up', async () => {
  // Only a device marked as new is led through the welcome, the consent and the choice of an
  // industry.
  const page = await house.open({ isNew: true })
  await page.getByRole('button', { name: '开始使用' }).click()
  await page.getByRole('button', { name: '同意并继续' }).click()
  await page.getByRole('button', { name: '食品加工' }).click()
  await page.getByRole('button', { name: '没有账号' }).click()
  await page.getByRole('button', { name: '开通自己的企业' }).click()
  await page.getByLabel('行业').selectOption('食品加工')
  await page.getByText('选「食品加工」会自动配好').waitFor()
})

test('a newcomer opens a company on the phone, and signs a desktop in with it', async () => {
  const phone = await house.open()
  await phone.getByRole('button', { name: '企业注册' }).click()
  // The quotation marks and the lone angle bracket must come through as plain text; the same name
  // is looked for again on the phone before the desktop is let in.
  await phone.getByLabel('企业名称').fill('海棠“服饰”<有限公司')
  await phone.getByLabel('行业').selectOption('纺织服装')
  await phone.getByText('标准工序 6 道：裁剪 → 车缝').waitFor()
  await phone.getByLabel('管理员姓名').fill('沈海棠')
  // Typed with hyphens on purpose. The code is expected for the bare eleven digits, so the form
  // has to take the hyphens out.
  await phone.getByLabel('管理员手机号').fill('139-0000-0050')
  await fillCode(phone, '13900000050', '验证码')
  await phone.getByLabel('登录密码').fill('petal6')
  // What was typed stays while the form is closed, and a refusal loses nothing.
  await phone.keyboard.press('Escape')
  await phone.getByRole('button', { name: '企业注册' }).click()
  // The province is still missing, so this is refused. Afterwards only the province is filled in,
  // and success shows that everything else was kept.
  await phone.getByRole('button', { name: '立即注册企业' }).click()
  await phone.getByText('请选择所在省份').waitFor()
  await phone.getByRole('button', { name: '知道了' }).click()
  await phone.getByLabel('所在省份').selectOption('浙江')
  await phone.getByRole('button', { name: '立即注册企业' }).click()
  await phone.getByText('企业注册成功').waitFor()
  await phone.getByRole('button', { name: '知道了' }).click()
  await phone.locator('#content').getByText('沈海棠').first().waitFor()

  const desktop = await house.open({ size: 'desktop' })
  await desktop.getByRole('button', { name: 'App 扫码登录' }).click()
  // naturalWidth is 0 until an image has loaded, so this waits for a QR code that is really drawn
  // and not just for its element.
  await expect
    .poll(() =>
      desktop.getByAltText('扫码登录').evaluate((image) => (image as HTMLImageElement).naturalWidth),
    )
    .toBeGreaterThan(100)

  await phone.click('#scanBtn')
  // The wait has to start before the click, since the event fires only once.
  const chooser = phone.waitForEvent('filechooser')
  await phone.getByRole('button', { name: '从相册选择二维码' }).click()
  // The phone gets a picture of the whole desktop screen and has to find the QR code in it.
  await (
    await chooser
  ).setFiles({ name: 'screen.png', mimeType: 'image/png', buffer: await desktop.screenshot() })
  await phone.getByText('海棠“服饰”<有限公司').last().waitFor()
  await phone.getByRole('button', { name: '确认登录' }).click()
  await phone.getByText('电脑端已进入管理后台').waitFor()
  await desktop.locator('#app').waitFor()
  await desktop.locator('#content').getByText('沈海棠').first().waitFor()
  // The desktop gets a session of its own and not a copy of the phone's token.
  expect(await desktop.evaluate(() => localStorage.ly_token)).not.toBe(
    await phone.evaluate(() => localStorage.ly_token),
  )
})

test('someone invited learns by whom once the phone is proven, and joins with a password of their own', async () => {
  // Calls the back end without a browser and returns just the data of the answer. The path starts
  // with a slash, so it replaces any path in the house's address.
  const post = async (path: string, body: object, token = '') => {
    const headers = { 'content-type': 'application/json', authorization: `Bearer ${token}` }
    const address = new URL(`/api${path}`, house.address)
    const response = await fetch(address, { method: 'POST', headers, body: JSON.stringify(body) })
    return (await response.json()).data
  }
  const device = { device_type: 'pc', device_id: '', device_name: '' }
  const login = { loginType: 'password', account: PHONES.admin, password: PASSWORD, ...device }
  // Signing in takes two steps: the password yields a ticket, and the ticket together with a
  // company yields the token that the invitation needs.
  const { ticket } = await post('/auth/login', login)
  const { token } = await post('/auth/pick', { ticket, companyId: 8, ...device })
  const person = { name: '周新禾', phone: '13900000051', deptName: '生产部', pos: '学徒', role: 'staff' }
  await post('/company/invite/direct', person, token)

  const page = await house.open()
  await page.fill('#u', person.phone)
  // This phone has no password yet, so any will do to learn that an invitation is waiting.
  await page.fill('#p', 'anything')
  await page.click('#loginBtn')
  await page.getByText('有企业邀请你加入').waitFor()
  // The company's name is held back until the code has proven that the phone belongs to the user.
  expect(await page.getByText(COMPANY).count()).toBe(0)
  await page.getByRole('button', { name: '确定' }).click()
  expect(await page.getByLabel('手机号', { exact: true }).inputValue()).toBe(person.phone)
  await fillCode(page, person.phone, '验证码')
  await page.getByRole('button', { name: '登录', exact: true }).click()
  await page.getByText(`${COMPANY}（生产部）`).waitFor()
  await page.getByRole('button', { name: '同意' }).click()
  await page.fill('#answer', 'petal-6')
  await page.getByRole('button', { name: '确定' }).click()
  await page.getByText(`已加入 ${COMPANY}`).waitFor()
  await page.getByRole('button', { name: '知道了' }).click()
  await page.locator('#app').waitFor()
})

test('a forgotten password is replaced, and the new one signs in', async () => {
  const page = await house.open()
  await page.getByRole('button', { name: '忘记密码' }).click()
  await page.getByLabel('注册手机号').fill('13800000003')
  await page.click('#fpBtn')
  // Kept for two uses: the poll waits for the message, and exec later takes the code out of it.
  const sent = /13800000003：.*验证码 (\d{6})/
  await expect.poll(house.printed).toMatch(sent)
  // A wrong code comes first. Its refusal must leave the new password in the form and the real
  // code valid, since only the code is typed again below.
  await page.getByLabel('短信验证码').fill('000000')
  await page.getByLabel('新密码（至少').fill('paper-2026')
  await page.getByLabel('再次输入新密码').fill('paper-2026')
  await page.getByRole('button', { name: '重置密码' }).click()
  await page.getByText('短信验证码错误或已过期').waitFor()
  await page.getByLabel('短信验证码').fill(sent.exec(house.printed())![1]!)
  await page.getByRole('button', { name: '重置密码' }).click()
  await page.getByText('密码已重置，请用新密码登录').waitFor()
  // The number is carried over to the card, so only the new password has to be typed.
  expect(await page.inputValue('#u')).toBe('13800000003')
  await page.fill('#p', 'paper-2026')
  await page.getByRole('button', { name: '账号密码登录' }).click()
  // Being asked for a company shows that the new password was accepted.
  await page.getByText('选择进入的企业').waitFor()
})
