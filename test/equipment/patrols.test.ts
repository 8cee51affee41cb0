/*
 * Takes one patrol through three stages: a manager plans it on a desktop page, a worker carries it
 * out on a phone page, and the manager closes the order that results. The worker marks one item
 * abnormal and one normal, and the abnormal one must come back as the order's problem. The desktop
 * page stays open while the phone works, and moves on by its own buttons without a reload.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { jpeg } from '../../server/testing/peers'
import { agree, openHouse, tap } from '../browser'
import { newCompany } from '../company'

const house = await openHouse()

/**
 * Looks inside `#content` alone, so the same words elsewhere on the page do not satisfy a wait.
 */
const sees = (page: Page, text: string) => page.waitForSelector(`#content :text("${text}")`)

test('a plan becomes today’s patrol, and its abnormal item a rectification order', async () => {
  const owner = await newCompany(house)
  const worker = await owner.hire('何小川', '员工')
  const head = await owner.hire('林主管', '中层')

  const desk = await head.open('go=inspect', { size: 'desktop' })
  await tap(desk, '巡检计划')
  await tap(desk, '新增巡检点')
  await desk.getByLabel('巡检点名称').fill('配电房')
  await desk.click('label.chip:has-text("消防巡检")')
  await desk.getByLabel('负责人').selectOption({ label: '林主管' })
  await desk.click('label.chip:has-text("何小川")')
  await tap(desk, '保存配置')
  await agree(desk, '类型：消防巡检')

  const phone = await worker.open()
  // Permission and position are set before the button asks for them; the browser would otherwise
  // have no position to give.
  await phone.context().grantPermissions(['geolocation'])
  await phone.context().setGeolocation({ longitude: 120.5, latitude: 36 })
  await tap(phone, '待我巡检')
  await tap(phone, '配电房')
  await phone.click('[aria-label="灭火器压力正常"] .chip:has-text("异常")')
  await phone.click('[aria-label="消火栓完好"] .chip:has-text("正常")')
  await tap(phone, '获取定位')
  // Latitude comes first and both have five decimals, so longitude 120.5 and latitude 36 read
  // 36.00000, 120.50000.
  await sees(phone, '已定位：经纬度 36.00000, 120.50000')

  // A photo taken without a network goes with the submission.
  await phone.route('**/patrol/task/photo', (route) => route.abort())
  const [chooser] = await Promise.all([
    phone.waitForEvent('filechooser'),
    phone.getByLabel('添加照片').click(),
  ])
  await chooser.setFiles({ name: 'a.jpg', mimeType: 'image/jpeg', buffer: await jpeg() })
  // The upload was cut off, so the photo is counted as waiting instead of being lost.
  await sees(phone, '1 张还没有上传')
  // The block has to go before the submission, which sends the waiting photo along.
  await phone.unroute('**/patrol/task/photo')
  await tap(phone, '提交巡检结果')
  await agree(phone, '正常 1 项 / 异常 1 项')
  await sees(phone, '已完成 2 项')

  await tap(desk, '返回巡检')
  await tap(desk, '配电房')
  await desk.getByLabel('查看照片 1').click()
  // An image has a natural width above 0 once it has loaded, so this proves that the photo reached
  // the server and can be read back.
  await expect
    .poll(() => desk.locator('#imgView img').evaluate((img: HTMLImageElement) => img.naturalWidth))
    .toBeGreaterThan(0)
  await desk.click('#imgView button')
  await tap(desk, '返回巡检')
  await tap(desk, '整改单')
  await sees(desk, '问题：灭火器压力正常')
  await tap(desk, '开始整改')
  await agree(desk, 'R-1000 已开始整改')
  await tap(desk, '完成整改')
  await agree(desk, '已闭环')
  await sees(desk, '全部完成')
})
