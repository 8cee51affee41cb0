/*
 * Plays both sides of an application: a company's page asks, and the operator's page, opened by
 * `openDecisions`, approves. The first test takes a partner from application to working a lead,
 * adds a staff account, and then lets another user sign in on the same page. The second gets a
 * real name approved and takes a photo with the browser's camera. Both tests share one house, and
 * each starts with a new company of its own.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openHouse, openTab, signIn, signOut } from '../browser'
import { newCompany } from '../company'

/**
 * The flags give Chromium a synthetic camera and grant access to it without a prompt; the face
 * photo in the second test depends on both.
 */
const house = await openHouse({
  settings: { PLATFORM_COMPANY: '8' },
  flags: ['--use-fake-device-for-media-stream', '--use-fake-ui-for-media-stream'],
})

const confirm = (page: Page) => page.click('dialog[open] .btn.main')

/** The operator's list on the administration page. */
async function openDecisions() {
  // A separate page keeps the administrator's session apart from the applicant's, whose page stays
  // open meanwhile.
  const office = await house.open({ size: 'desktop' })
  await signIn(office, 'admin')
  await office.goto(`${house.address}admin.html`)
  await office.click('nav :text("平台审核")')
  return office.frameLocator('iframe')
}

test('a company applies, is approved and works a lead; the device’s next user finds nothing of it', async () => {
  const page = await (await newCompany(house)).open('go=agent')
  await page.getByLabel('公司名称').fill('海棠渠道')
  await page.getByLabel('省份').selectOption({ label: '重庆' })
  await page.getByLabel('营业执照号').fill('91500')
  await page.getByLabel('负责人姓名').fill('沈海棠')
  await page.click('text=提交申请')
  // The first submission lacks the licence photo and is refused; the notice has to be closed
  // before the form can be used again.
  await page.waitForSelector('dialog :text("请上传营业执照照片")')
  await confirm(page)
  const [chooser] = await Promise.all([
    page.waitForEvent('filechooser'),
    page.click('text=📷 上传营业执照照片'),
  ])
  // The path is relative to the directory the tests are run from.
  await chooser.setFiles('client/public/icons/icon-192.png')
  await page.waitForSelector('.paper-field img')
  await page.click('text=提交申请')
  await confirm(page)
  await page.click('text=申请成为合作伙伴')
  await page.waitForSelector('text=大客户BD')

  const list = await openDecisions()
  // Each approval brings up the next step, and its name is awaited before the next click. Without
  // that wait a second click could hit the button of the step just passed. After four approvals
  // the contract step offers 开通 instead.
  for (const next of ['城市经理', '大区经理', 'CEO/总经理', '签署合同']) {
    await list.getByRole('button', { name: '通过' }).click()
    await list.getByText(next).waitFor()
  }
  await list.getByRole('button', { name: '开通' }).click()
  await list.getByRole('button', { name: '确定' }).click()
  await list.getByText('登录密码').waitFor()

  await page.goto(`${house.address}local.html`)
  await page.click('.tile:has-text("服务商中心")')
  await page.click('text=新增客户')
  await page.getByLabel('企业名称').fill('晨光印务')
  await page.click('text=保存并报备')
  await confirm(page)
  await page.waitForSelector('text=保护剩180天')
  // Releasing the customer empties the private list and puts it in the public one, from which the
  // same company then claims it back.
  await page.click('button:text-is("释放")')
  await confirm(page)
  await page.waitForSelector('text=服务商私库暂无客户')
  // The backslashes are doubled because the pattern is inside a string: the selector engine
  // receives `\s` and `\(`.
  await page.click('text=/^\\s*公海\\(/')
  await page.click('.row:has-text("晨光印务") :text("领取并报备")')
  await page.waitForSelector('text=本月额度已用 1/10')
  await confirm(page)

  // Staff belong to no company, and sign in to the centre alone.
  await page.click('text=我的员工')
  await page.click('text=＋ 添加员工')
  await page.getByLabel('员工姓名').fill('小周')
  await page.getByLabel('也是登录账号').fill('13600000011')
  await page.getByLabel('登录密码').fill('zhou-123')
  await page.click('text=确认添加')
  await confirm(page)
  // A page without the company's session, so what it reaches comes from the staff account alone.
  const own = await house.open()
  await own.goto(`${house.address}local.html?go=agent`)
  await own.click('text=已有服务商账号')
  await own.getByPlaceholder('服务商账号').fill('13600000011')
  await own.getByPlaceholder('登录密码').fill('zhou-123')
  await own.click('button:text-is("登 录")')
  await own.waitForSelector('text=还没有客户')
  // The exit button is still there after a reload, so the staff sign-in has to outlive the page.
  await own.reload()
  await own.click('text=退出')
  await own.click('#content .back')
  await own.waitForSelector('#u')

  // The same page changes users here. The new one must be offered the application form, not the
  // centre that the previous user had open.
  await signOut(page)
  await signIn(page, 'staff')
  await page.goto(`${house.address}local.html?go=agent`)
  await page.waitForSelector('text=申请成为服务商')
})

test('a real name waits for the operator, and then takes a face', async () => {
  const idno = '11010519491231002X'
  const page = await (await newCompany(house)).open('fn=vRealname')
  await page.getByLabel('真实姓名').fill('沈海棠')
  await page.getByLabel('身份证号').fill(idno)
  await page.click('text=提交认证')
  await page.waitForSelector('#rnPending')

  const list = await openDecisions()
  await list.getByRole('button', { name: '通过' }).click()
  // The operator types the number in again, and it is the same one that the applicant entered.
  await list.locator('dialog input').fill(idno)
  await list.getByRole('button', { name: '确定' }).click()

  // The applicant's page is not reloaded after the approval; the click waits until the button
  // appears by itself.
  await page.click('text=开始录脸')
  // A width of 0 is falsy, so this polls until the camera delivers a picture. The returned handle
  // keeps hold of the stream even when the video element is gone.
  const camera = await page.waitForFunction(() => {
    const live = document.querySelector('video')
    return live?.videoWidth && (live.srcObject as MediaStream)
  })
  await page.click('text=📷 拍照')
  await page.click('text=确认上传')
  await page.waitForSelector('text=✓ 已完成实人认证')
  // A stream is inactive once its tracks have ended, so the camera must have been let go after the
  // upload.
  expect(await camera.evaluate((stream) => (stream as MediaStream).active)).toBe(false)
  await openTab(page, '我的')
  await page.waitForSelector('#meHead :text("已实名")')
})
