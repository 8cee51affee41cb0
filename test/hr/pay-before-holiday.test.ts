/*
 * Pays one month in two payroll sheets. The first covers the staff as they were; after three
 * changes the page offers exactly those people for a second sheet, and one payment then settles
 * both. Submitting and paying go through the page, while staff changes and approvals are sent as
 * requests. A last step moves the clock to March and raises a salary for the month already paid.
 */
import { expect, test } from 'vitest'
import { agree, openHouse, tap } from '../browser'
import { newCompany } from '../company'

const house = await openHouse({ clock: '2027-02-02 10:00' })
const [month, today] = ['2027-02', '2027-02-02']

test('a month is paid before a long holiday, and whoever has changed since is submitted by one tap', async () => {
  const owner = await newCompany(house)
  // Identical but for name and phone, so later differences in pay come from the changes made
  // below.
  const rows = ['何小川', '田一诺', '姚三妹'].map((name, at) => {
    return { name, ph: `1360000000${at}`, dept: '车缝车间', pos: '车工', join: '2020-01-01', salary: 8700 }
  })
  await owner.send('POST /hr/emp/import', { rows })
  const hr = await owner.hire('林人事', '管理层')
  await hr.send('POST /hr/emp/enrol')
  // Takes a sheet through its two approval steps, 0 and then 1, both decided by the owner; the
  // proof of payment goes along with each.
  async function approve(no: string) {
    const proof = { amt: 1, date: today, way: '转账', serial: '', imgs: ['data:image/png;base64,AAAA'] }
    for (let step = 0; step < 2; step++)
      await owner.send('POST /approval/decide', { no, step, ok: true, op: '', proof })
  }

  const desk = await hr.open('fn=vSalary', { size: 'desktop' })
  await tap(desk, '部门工资核算')
  await tap(desk, '提交工资核算')
  await agree(desk, '工资核算单已提交')
  await approve('SAL-202702-01')

  // One gets a rise, one leaves, and one comes.
  const [first, second] = (await hr.send('GET /hr/emps')).filter(({ dept }) => dept === '车缝车间')
  const raise = { was: { salary: 8700 }, now: { salary: 9000 } }
  // `first` has to be 何小川, whose rise the page must announce below, so the test relies on the list
  // keeping the order of the import.
  await hr.send('POST /hr/emp/save', { no: first!.no, from: `${month}-01`, ...raise })
  await hr.send('POST /hr/emp/state', { no: second!.no, st: '离职', day: today, account: false })
  // Copies the first row with its salary of 8,700 and replaces what makes a person: name, phone
  // and joining day.
  const newcomer = { ...rows[0]!, name: '关新来', ph: '13600000009', join: today }
  await hr.send('POST /hr/emp/import', { rows: [newcomer] })

  const phone = await hr.open('fn=vSalary')
  await phone.waitForSelector('#content :text("何小川：基本工资 ¥8,700 → ¥9,000")')
  await phone.waitForSelector('#content :text("关新来：还没有核算")')
  // The three are the one with the rise, the one who left and the newcomer. The third imported
  // worker has not changed and stays on the first sheet.
  await tap(phone, '提交这 3 人的核算')
  await agree(phone, '提交这 3 人的工资核算')
  await agree(phone, '工资核算单已提交')
  await approve('SAL-202702-02')
  // The approval was sent past the page, so it is loaded again before paying.
  await phone.goto(`${house.address}local.html?fn=vSalary`)
  await tap(phone, '一键发放')
  await agree(phone, '合计实发')
  // Three from the second sheet and the unchanged one from the first.
  await agree(phone, '已发放 4 人')
  // Comparing the filtered list with an empty one prints the slips that still carry a reason if
  // this fails.
  expect((await hr.send('GET /hr/pay/sheet')).slips.filter(({ why }) => why)).toEqual([])

  // What changes after payday comes with the next month.
  house.setClock('2027-03-05 10:00')
  // The rise is dated back to February, which has been paid, so that month stays as it was and
  // March shows the ¥330 owed for it.
  const again = { was: { salary: 9000 }, now: { salary: 9300 } }
  await hr.send('POST /hr/emp/save', { no: first!.no, from: `${month}-01`, ...again })
  const next = await hr.open('fn=vSalary')
  await next.waitForSelector('#content :text("何小川：2027-02 基本工资 ¥9,000 → ¥9,300，补发 ¥330")')
})
