/*
 * Follows a meeting through the meeting centre with several signed-in pages and one that only
 * opens the check-in address. The admin's page sets up a room and approves its booking, the
 * manager's page books the room and runs the meeting, and the staff member replies and finds a
 * seat. It is one long test because each part uses what the former has saved: the room gives the
 * booking, the booking the place, and the room's seats the seating.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { dayText } from '../../api/times'
import { openHouse, openTab, OTHER_COMPANY, type PHONES, press, signIn } from '../browser'

const house = await openHouse()

/**
 * The last match is taken because a dialog may repeat a text of the screen beneath it.
 */
const sees = (page: Page, text: string) => page.getByText(text).last().waitFor()
const tick = (page: Page, name: string) => page.locator('dialog .row', { hasText: name }).last().click()

async function attach(page: Page, button: string, files: Parameters<Page['setInputFiles']>[1]) {
  // The wait begins before the press, as the event would be missed if it came first. The promise
  // is awaited only afterwards.
  const chooser = page.waitForEvent('filechooser')
  await press(page, button)
  await (await chooser).setFiles(files)
}

async function centreOf(role: keyof typeof PHONES, size?: 'desktop') {
  const page = await house.open({ size })
  await signIn(page, role, OTHER_COMPANY)
  await page.locator('.tile', { hasText: '会议中心' }).click()
  return page
}

test('a room is booked and approved, a meeting linked, and an attendee replies, finds the seat and checks in', async () => {
  const [keeper, host] = [await centreOf('admin', 'desktop'), await centreOf('manager')]
  await press(keeper, '会议室管理')
  await press(keeper, '新增会议室')
  await keeper.getByLabel('名称').fill('评审室')
  await keeper.getByLabel('位置').fill('办公楼 2F')
  await press(keeper, '生成')
  // One click takes this seat out of use, which leaves 23 of 24. The double click on the next one
  // only opens its label and must not take it out as well.
  await press(keeper, '1排1号')
  await keeper.getByRole('button', { name: '1排2号' }).dblclick()
  await keeper.getByLabel('修改座位标注').fill('主席台')
  await press(keeper, '确定')
  await attach(keeper, '上传照片', 'client/public/icons/icon-192.png')
  await keeper.waitForSelector('dialog .photo img')
  await keeper.getByLabel('预约需要管理员审批').check()
  // The admin is named as approver, so the request turns up among the same page's to-dos.
  await tick(keeper, '岚峪')
  await press(keeper, '保存')
  await sees(keeper, '🪑 座位：23 个可用（共 24 个位）')

  // The editor is opened once before there is a booking: it must not remember that there was none.
  await press(host, '发起会议')
  await press(host, '关闭')
  const reopen = async (page: Page) => {
    await openTab(page, '工作台')
    await page.locator('.tile', { hasText: '会议中心' }).click()
  }
  await reopen(host)
  await press(host, '预约会议室')
  await press(host, '预约这个会议室')
  await host.getByLabel('会议主题').fill('新品 "评审"')
  await host.getByLabel('日期').fill(dayText(2))
  await press(host, '确认预约')
  await sees(host, '已提交，等待管理员审批')
  await press(host, '我的预约')
  await sees(host, `${dayText(2)} 的预约（1）`)

  await openTab(keeper, '待办')
  await press(keeper, '处理')
  await press(keeper, '同意')
  await sees(keeper, '已通过')

  await press(host, '📅 会议')
  await press(host, '发起会议')
  await host.getByLabel('会议主题').fill('新品评审会')
  await host.getByLabel('关联会议室预约').selectOption({ index: 1 })
  // The place is filled in from the linked booking: the room's location and then its name.
  await expect.poll(() => host.getByLabel('参会地点').inputValue()).toBe('办公楼 2F 评审室')
  await tick(host, '李小满')
  await press(host, '添加议程')
  await host.getByLabel('议程标题').fill('样品讲解')
  // The fields are found by the times in their labels, and the hour is typed without its leading
  // zero.
  await host.getByLabel('开始 09:00').fill('8:00')
  await host.getByLabel('结束 09:20').fill('8:50')
  await press(host, '选人')
  await tick(host, '李小满')
  await press(host, '确定')
  await press(host, '排座')
  await press(host, '自动排座')
  await press(host, '完成')
  await press(host, '添加议程')
  await press(host, '接上项')
  await sees(host, '⚠ 第2项结束时间晚于会议结束')
  await attach(host, '上传材料', { name: '样品.txt', mimeType: 'text/plain', buffer: Buffer.alloc(1536) })
  // 1,536 bytes are one and a half kilobytes, shown rounded up.
  await sees(host, '样品.txt · 2KB')

  // Without a network nothing is lost.
  await host.route('**/session/save', (route) => route.abort(), { times: 1 })
  await press(host, '发起会议')
  await sees(host, '网络错误')
  await press(host, '发起会议')
  await sees(host, '会议已发起')

  const attendee = await house.open()
  await signIn(attendee, 'staff', OTHER_COMPANY)
  await press(attendee, '我的会议')
  await press(attendee, '新品评审会')
  // With the first seat out of use, the automatic seating begins at the second, the one that was
  // labelled 主席台.
  await sees(attendee, '📍 你的座位：主席台')
  await press(attendee, '确认参会')
  await sees(attendee, '✅ 已确认参会')
  // Counted only after the reply has shown, when the sheet is surely drawn; on an empty page zero
  // would prove nothing.
  expect(await attendee.getByRole('button', { name: '结束会议' }).count()).toBe(0)

  await press(host, '新品评审会')
  await sees(host, '李小满 · 已确认')
  await press(host, '开启扫码签到')
  await press(host, '显示签到二维码')
  const scanner = await house.open()
  // This page isn't signed in. It takes the address printed with the code and checks in by picking
  // a name.
  await scanner.goto((await host.locator('#meetQr .note').last().textContent())!)
  await press(scanner, '李小满')
  await press(scanner, '签到')
  await scanner.locator('dialog', { hasText: '签到成功' }).getByText('样品讲解：主席台').waitFor()

  // An edit keeps the link to the booking, and the sheet under the editor shows the meeting anew.
  await press(host, '关闭')
  await press(host, '编辑')
  await sees(host, '座位安排')
  await host.getByLabel('会议形式').selectOption('线上线下')
  // An address of this kind can be saved, but pressing it must end in a message and not run it.
  await host.getByLabel('线上会议链接').fill('javascript:alert(1)')
  await press(host, '保存修改')
  await sees(host, '签到（实到 1 / 1）')
  await press(host, 'javascript:alert(1)')
  await sees(host, '无法打开链接')

  // A meeting that can't be read doesn't open as a new one.
  const other = await centreOf('admin')
  // The sheet is opened before the host deletes the meeting, so that its edit button asks for
  // something that is gone.
  await press(other, '新品评审会')
  await press(host, '删除会议')
  await press(host, '确定')
  await sees(host, '还没有进行中的会议')
  await press(other, '编辑')
  await sees(other, '会议不存在或已删除')
  expect(await other.locator('#meetEditor').count()).toBe(0)
})
