/*
 * Follows notices from the owner's list to what they speak of: a leave request, a deleted meeting,
 * an existing meeting and a chat message. The worker first causes all of them through the API,
 * then one page opens them in turn and goes back after each.
 */
import { expect, test } from 'vitest'
import { dayText } from '../../api/times'
import { openHouse, openTab, press, sees } from '../browser'
import { newCompany } from '../company'

const house = await openHouse()

test('a tap on a notice opens the very record that it speaks of, or says that it is gone', async () => {
  const owner = await newCompany(house)
  const worker = await owner.hire('何青', '员工')
  const meeting = (title: string) =>
    worker.send('POST /meet/session/save', {
      title,
      mtype: '例会',
      mform: 'offline',
      location: '一楼',
      online_url: '',
      booking_id: 0,
      start_at: `${dayText(1)} 09:00`,
      end_at: '',
      attendees: [owner.id],
      agenda: '',
      agenda_items: [],
      seat_mode: 'free',
      materials: [],
      note: '',
    })
  await meeting('质量例会')
  const gone = await meeting('取消的会')
  await worker.send('POST /meet/session/del', gone)
  // Filing alone isn't all: the request is also urged. The number is returned because the notice
  // is looked up by it.
  const file = async (reason: string, day = dayText()) => {
    const vals = {
      请假类型: '事假',
      开始日期: day,
      结束日期: day,
      请假天数: '1',
      请假事由: reason,
    }
    const { no } = await worker.send('POST /approval/docs', { template: 'leave', vals })
    await worker.send('POST /approval/urge', { no })
    return no
  }
  const first = await file('看病')
  // A second request makes sure that the notice leads to its own record and not simply to the
  // latest.
  await file('搬家', dayText(1))

  // The key of a direct chat holds both ids in ascending order, so ids 12 and 7 give "dm:7-12"
  // whoever writes. The comparator matters, as the default sort would put 12 first.
  const ckey = `dm:${[owner.id, worker.id].toSorted((a, b) => a - b).join('-')}`
  const { id } = await worker.send('POST /corp/msg', { ckey, content: '样品到了' })
  await worker.send('POST /corp/remind', { ckey, id, way: 'quick', skip: 0 })

  const phone = await owner.open()
  await openTab(phone, '消息')
  await press(phone, '查看全部')
  const open = (notice: string) => phone.locator('.notice', { hasText: notice }).first().click()
  await open(`《请假申请》${first}`)
  // Whoever is asked decides right there.
  await sees(phone, '看病')
  await phone.getByRole('button', { name: /通过$/ }).waitFor()
  await phone.goBack()

  await open('取消的会')
  await sees(phone, '会议不存在或已删除')
  await phone.goBack()
  await open('质量例会')
  await phone.locator('dialog', { hasText: '质量例会' }).getByText('发起人：何青').waitFor()
  // Exactly one dialog is open, so the one about the deleted meeting hasn't stayed behind.
  expect(await phone.locator('dialog[open]').count()).toBe(1)
  await phone.goBack()
  // Whatever a notice has opened, its page leads back to the next one.
  await press(phone, '‹ 返回通知')
  await open('您有一条未读消息')
  await phone.locator('.said', { hasText: '样品到了' }).waitFor()
})
