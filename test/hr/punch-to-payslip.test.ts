/*
 * Takes an employee's month of pay through a company made for this test: imported and linked to an
 * account, the worker punches in, takes leave and at the end signs for the pay, while others draw
 * up, approve and pay it. Setup and pay approvals go as direct requests, the steps a user would
 * see go through browser pages. The order matters, since each stage feeds the next: punch and
 * leave make the first pay sheet, and the overtime makes the second.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { daysOfMonth, dayText, instantOf, isWorkDay, thisMonth } from '../../api/times'
import { agree, openHouse, tap } from '../browser'
import { newCompany } from '../company'

const house = await openHouse()

const sees = (page: Page, text: string) => page.waitForSelector(`#content :text("${text}")`)

/** Two in a row, and today is neither of them. */
function twoWorkdays(month: string) {
  // Today is kept out because the punch of this test falls on it. If the 1st to the 4th are
  // workdays and today is the 2nd, the 1st fails by its next day and the 2nd by itself, so the
  // pair is the 3rd and the 4th.
  const isFree = (day: string) => isWorkDay(day) && day !== dayText()
  const from = daysOfMonth(month).find((day) => isFree(day) && isFree(dayText(1, instantOf(day))))!
  return [from, dayText(1, instantOf(from))] as const
}

test('from the punch to the payslip, in a new company', async () => {
  const month = thisMonth()
  const owner = await newCompany(house)
  const rows = [
    { name: '何小川', ph: '13600000001', dept: '仓储部', pos: '仓管', join: '2020-01-01', salary: 8700 },
  ]
  await owner.send('POST /hr/emp/import', { rows })
  const worker = await owner.hire('何小川', '员工', '仓储部')
  const head = await owner.hire('林主管', '中层', '仓储部')
  await owner.send('POST /hr/emp/save', { no: 'E002', was: {}, now: { userId: worker.id } })
  await owner.send('POST /hr/emp/enrol')
  // The head's number isn't fixed in this test as E002 is, so it is looked up by account once the
  // enrolment is done.
  const { no: chief } = (await owner.send('GET /hr/emps')).find(({ userId }) => userId === head.id)!
  await owner.send('POST /hr/emp/save', { no: chief, was: {}, now: { isHead: true } })
  // A shift that begins at the day's end is never punched late.
  const hours = {
    in: '23:59',
    out: '23:59',
    rest: '',
    flex: 0,
    late: 5,
    latePen: '',
    absent: 60,
    absentPen: '',
  }
  await owner.send('POST /att/group/save', {
    id: 0,
    name: '仓库班',
    ...hours,
    place: '仓库',
    range: 200,
    coord: '120,36',
    users: ['E002'],
  })

  const phone = await worker.open('go=att')
  await phone.context().grantPermissions(['geolocation'])
  // At 36° north, a hundredth of a degree of longitude is about 900 metres, outside the range of
  // 200. The thousandth set further down is about 90 metres.
  await phone.context().setGeolocation({ longitude: 120.01, latitude: 36 })
  await tap(phone, '上班打卡')
  await agree(phone, '不在打卡范围内')
  await phone.context().setGeolocation({ longitude: 120.001, latitude: 36 })
  await phone.goto(`${house.address}local.html?go=att`)
  await tap(phone, '上班打卡')
  await agree(phone, '距打卡点 90 米')
  await sees(phone, '已上班')

  await phone.goto(`${house.address}local.html?go=leave`)
  const [from, to] = twoWorkdays(month)
  await phone.getByLabel('开始日期').fill(from)
  await phone.getByLabel('结束日期').fill(to)
  await tap(phone, '提交申请')
  await agree(phone, '请假申请已提交')

  const desk = await head.open('go=hr', { size: 'desktop' })
  await tap(desk, '请假审批')
  await tap(desk, '通过')
  await agree(desk, '何小川 的请假单 已通过')
  await desk.goto(`${house.address}local.html?fn=vSalary`)
  await tap(desk, '部门工资核算')
  // Two days of leave cost 800, so 400 each, which is 8,700 / 21.75.
  await sees(desk, '月薪 ¥8,700，出勤 1 天，请假 2 天，缺勤扣 ¥800')
  await tap(desk, '提交工资核算')
  await agree(desk, '工资核算单已提交')

  async function approve(number: string) {
    const no = `SAL-${month.replace('-', '')}-${number}`
    const proof = { amt: 1, date: dayText(), way: '转账', serial: '', imgs: ['data:image/png;base64,AAAA'] }
    // The steps are decided one after the other, 0 and then 1, each with the same proof of
    // payment.
    for (let step = 0; step < 2; step++)
      await owner.send('POST /approval/decide', { no, step, ok: true, op: '', proof })
  }
  await approve('01')

  // Overtime is decided on the approval centre's own screen.
  await worker.send('POST /hr/ot/submit', { date: dayText(), hours: 3, reason: '盘点' })
  const office = await owner.open('fn=vApprovalCenter')
  await office.click('#content .row:has-text("O-1001") .opens')
  await sees(office, '3 小时')
  await office.click('#content button:text-is("通过")')
  await agree(office, '单据已通过\nO-1001')
  expect((await worker.send('GET /hr/balance')).credit).toBe(3)

  // Nobody has approved the pay for it yet.
  await office.goto(`${house.address}local.html?fn=vSalary`)
  // Three hours for 225 are 75 an hour: one and a half times 50, which is an eighth of the 400 for
  // a day.
  await sees(office, '何小川：加班费 ¥0 → ¥225')
  await tap(office, '提交这 1 人的核算')
  await agree(office, '提交 何小川 的工资核算')
  await agree(office, '工资核算单已提交')
  await approve('02')
  await office.goto(`${house.address}local.html?fn=vSalary`)
  await tap(office, '一键发放')
  await agree(office, '合计实发')
  await agree(office, '已发放 2 人')

  await phone.goto(`${house.address}local.html?fn=vSalary`)
  await sees(phone, '¥8,700')
  await tap(phone, '确认签收')
  await agree(phone, `确认签收 ${month}`)
  await agree(phone, '已确认签收')
  await sees(phone, '已于')
  await expect(worker.send('GET /hr/pay/sheet')).rejects.toThrow('没有权限')
})
