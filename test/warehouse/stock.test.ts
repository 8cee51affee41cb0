/*
 * Takes the warehouse screens through two stories in the browser. In the first, a new company's
 * manager creates a material, books it in and counts it, while the network fails and the stock
 * changes in between; the owner rejects one count and approves the next, and then the right to see
 * prices is given and withdrawn. Its steps build on each other, so the quantities and document
 * numbers hold only in this order. In the second, two signed-in devices act on the same transfer,
 * and the goods may arrive only once.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { agree, openHouse, press, sees, signIn, tap } from '../browser'
import { newCompany } from '../company'

const house = await openHouse()

test('a new company gets from nothing to a material, an inbound and an approved count', async () => {
  const owner = await newCompany(house)
  const manager = await owner.hire('顾明', '中层')
  const worker = await owner.hire('何小川', '员工')

  const keeper = await manager.open('go=wms')
  await tap(keeper, '＋ 新增原料')
  // The angle brackets must appear as typed wherever the name is shown, and not be taken for
  // markup.
  await keeper.getByLabel('物料名称').fill('牛皮纸 <120g>')
  await keeper.getByLabel('参考单价').fill('200')
  // Without a default place, the inbound form further down has to offer 待分配.
  await keeper.getByLabel('默认库位').fill('')
  await tap(keeper, '保存原料档案')
  await agree(keeper, '原料档案已建立')
  await keeper.getByRole('cell', { name: '🔒' }).waitFor()
  await tap(keeper, '返回仓储')
  await tap(keeper, '出入库管理')
  await keeper.getByText('⚠ 低库存预警 1 项：牛皮纸 <120g>（剩 0卷）').waitFor()
  await tap(keeper, '📥 入库单')
  await keeper.getByLabel('物料').selectOption({ index: 1 })
  expect(await keeper.getByLabel('目标库位').locator('option:checked').innerText()).toBe('待分配')
  await keeper.getByLabel('数量').fill('50')

  // Without a network nobody knows whether an order awaits the goods, so the form stays as it was typed.
  await keeper.context().setOffline(true)
  await tap(keeper, '提交单据')
  await sees(keeper, '网络错误')
  await keeper.context().setOffline(false)
  // Nothing is filled in again before this second tap, so it succeeds only if the form has kept
  // its values.
  await tap(keeper, '提交单据')
  await agree(keeper, '当前库存 50 卷')
  await keeper.getByRole('row', { name: /W-1000.*\+50 卷.*顾明/ }).waitFor()

  await tap(keeper, '返回仓储管理')
  await tap(keeper, '多仓库管理')
  await tap(keeper, '库存盘点')
  // What is typed outlasts the page, and a submission that gets no answer. Goods that leave meanwhile are noticed.
  await keeper.getByLabel('实盘数量').fill('48')
  await keeper.reload()
  const { list } = await manager.send('GET /stock/list')
  // Booked past the open page, so that the stock falls from 50 to 49 after the count was typed.
  const taken = { kind: '出库', sku: list[0]!.sku, qty: 1, wh: 'WH-01', loc: '', rel: '', by: '' } as const
  await manager.send('POST /wms/doc/book', taken)
  await tap(keeper, 'WMS 仓储')
  await tap(keeper, '多仓库管理')
  await tap(keeper, '库存盘点')
  await keeper.getByText('已录入 1 项').waitFor()
  await keeper.context().setOffline(true)
  await tap(keeper, '提交盘点单')
  // 48 is still compared with the 50 that were there when it was typed. Against the present 49 the
  // difference would be −1.
  await agree(keeper, '牛皮纸 <120g> -2')
  await agree(keeper, '网络错误')
  await keeper.context().setOffline(false)
  await agree(keeper, '50 → 49 卷')
  await keeper.getByRole('cell', { name: '49 卷' }).waitFor()
  // Now 49 is the base, and 47 − 49 gives −2 once more.
  await keeper.getByLabel('实盘数量').fill('47')
  await tap(keeper, '提交盘点单')
  await agree(keeper, '牛皮纸 <120g> -2')
  await press(keeper, '当时没错')
  await agree(keeper, '已通知沈海棠审批')
  // What was rejected needn't be typed once more.
  await owner.send('POST /wms/count/reject', { no: 'PD-1100', reason: '请重盘' })
  await tap(keeper, '返回多仓库')
  await tap(keeper, '库存盘点')
  await tap(keeper, '修改重报')
  await tap(keeper, '提交盘点单')
  await agree(keeper, '牛皮纸 <120g> -2')
  await press(keeper, '当时没错')
  await agree(keeper, '已通知沈海棠审批')

  const [desk, floor] = [await owner.open('go=wms', { size: 'desktop' }), await worker.open('go=wms')]
  for (const page of [desk, floor]) {
    await tap(page, '多仓库管理')
    await tap(page, '库存盘点')
    // `count()` below doesn't wait. Without this wait it could find no button merely because the
    // list wasn't drawn yet.
    await page.getByText('待审批').waitFor()
  }
  expect(await floor.getByRole('button', { name: '通过' }).count()).toBe(0)
  await tap(desk, '通过')
  await agree(desk, '通过盘点单 PD-1101？')
  await agree(desk, '已通过，库存已调整')
  await desk.getByRole('cell', { name: '47 卷' }).waitFor()

  const ledger = await worker.open('go=stock')
  await ledger.getByText('🔒 隐藏').waitFor()
  await owner.send('POST /stock/perm/set', { user_id: worker.id, see_price: 1 })
  await tap(ledger, '搜索')
  // 47 rolls at 200 each are ¥9,400, which shows the approved count and the new right at once.
  await ledger.getByRole('row', { name: /牛皮纸.*¥9,400/ }).waitFor()

  // The first screen after a change of the right is already drawn by it, however late the profile comes.
  await keeper.route('**/api/me', (route) => setTimeout(() => route.continue(), 300))
  await owner.send('POST /stock/perm/set', { user_id: manager.id, see_price: 1 })
  await tap(keeper, '返回多仓库')
  await tap(keeper, '返回仓储管理')
  await tap(keeper, '原料档案')
  await keeper.getByText('¥9,400').first().waitFor()
  await owner.send('POST /stock/perm/set', { user_id: manager.id, see_price: 0 })
  await tap(keeper, '类别管理')
  await keeper.getByRole('row', { name: '纸张 1 种 🔒' }).waitFor()
})

test('goods are sent on one device, and of two who receive them one is told that they are there', async () => {
  const [sender, receiver] = [await house.open(), await house.open()]
  for (const [page, role] of [
    [sender, 'manager'],
    [receiver, 'admin'],
  ] as const) {
    await signIn(page, role)
    await tap(page, 'WMS 仓储')
    await tap(page, '多仓库管理')
  }
  await tap(sender, '跨仓调拨')
  await sender.getByLabel('物料').selectOption({ label: '窗花 20cm（成品）（成品二仓 · 900 张）' })
  await sender.getByLabel('调拨数量').fill('200')
  await tap(sender, '提交调拨')
  await agree(sender, '状态：运输中（在途 200 张）')

  await tap(receiver, '跨仓调拨')
  const receive = (page: Page) =>
    page.locator('.row', { hasText: '窗花' }).getByRole('button', { name: '确认收货入库' }).click()
  await receive(receiver)
  await receiver.getByText('已收货入库：窗花 20cm（成品） 200 张 → 成品仓/待分配').waitFor()
  // The sender's page was drawn before the goods were received and still has the button, so this
  // second receipt reaches a transfer that is already done.
  await receive(sender)
  await sender.getByText('该调拨单已入库').waitFor()
  // The options are read until they have caught up. 900 − 200 = 700 and a single 200 in 成品仓 prove
  // that the second tap moved nothing; `[^]*` also spans line breaks.
  await expect
    .poll(() => sender.getByLabel('物料').innerText())
    .toMatch(/成品二仓 · 700 张[^]*成品仓 · 200 张/)
})
