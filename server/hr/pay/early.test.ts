/** A month is paid before a long holiday, while it still goes on. */
import { afterAll, expect, test, vi } from 'vitest'
import { payFigures } from '../../../api/hr/pay-rules'
import type { PaySheet } from '../../../api/hr/payroll'
import { daysOfMonth, instantOf, isWorkDay } from '../../../api/times'
import { OTHER_COMPANY, shareTestApp } from '../../testing/app'
import { approve, sew } from '../../testing/payroll'
import { person } from '../../testing/people'
import { clockIn } from '../attendance/days'

/**
 * The tests below share one company and build on each other's slips, payments and clock, so they
 * have to run in this order.
 */
const month = '2027-02'
/**
 * Only Date is faked. Real timers go on, so the app's asynchronous work isn't held up.
 */
const setClock = (time: string) => vi.useFakeTimers({ toFake: ['Date'], now: instantOf(time) })
// Set before the app and its people are created, so that they begin within the month under test.
setClock('2027-02-01 08:00')
afterAll(() => vi.useRealTimers())
const app = await shareTestApp()
const within = { session: { company: OTHER_COMPANY } }
let boss = await person(app, 'admin', OTHER_COMPANY)
await boss.must('POST /hr/emp/enrol', {})
// E102 has no salary and lives on what is sewn; the other two have a monthly one.
for (const [no, salary] of Object.entries({ E101: 8700, E102: 0, E103: 8700 }))
  await boss.must('POST /hr/emp/save', {
    no,
    name: no,
    dept: '车缝',
    pos: '车工',
    join: '2020-01-01',
    salary,
  })

const slips = async () => ((await boss.must(`GET /hr/pay/sheet?month=${month}`)) as PaySheet).slips
const slipOf = async (no: string) => (await slips()).find((slip) => slip.no === no)!
/**
 * Sends the old value beside the new one, as the form does.
 */
const edit = (no: string, was: object, now: object) => boss.must('POST /hr/pay/edit', { month, no, was, now })
/**
 * Without nos the whole department is submitted.
 */
const submit = (nos?: string[]) => boss.must('POST /hr/pay/submit', { month, dept: '车缝', nos, note: '' })

test('what is typed before the month’s end stands alone, and is named once the work goes beyond it', async () => {
  await sew(app, 'E102', '2027-02-01', 300)
  await edit('E102', { base: 300 }, { base: 320 })
  await edit('E101', { ot: 0 }, { ot: 500 })
  // Sewn after the edit: 300 and 1,620 make 1,920, while the typed 320 stands still.
  await sew(app, 'E102', '2027-02-02', 1620)
  const raise = { no: 'E101', from: month, was: { salary: 8700 }, now: { salary: 9000 } }
  await boss.must('POST /hr/emp/save', raise)
  expect(await slipOf('E102')).toMatchObject({
    base: 320,
    outdated: '基本工资填的是 ¥320，按本月记录现为 ¥1,920',
  })
  // Only ot was typed, so basic pay follows the raise to 9,000 and perf is reckoned from the month
  // too.
  expect(await slipOf('E101')).toMatchObject({ base: 9000, ot: 500, perf: 900 })
  await boss.must('POST /hr/pay/auto', { month, dept: '车缝' })
  // Taking back the typed figures brings E102 to the reckoned 1,920 and clears the overtime that
  // E101 never worked.
  expect([(await slipOf('E102')).base, (await slipOf('E101')).ot]).toEqual([1920, 0])
})

test('whoever has changed since is submitted in one document, which asks for the difference', async () => {
  setClock('2027-02-03 10:00')
  const first = await submit()
  expect(first.count).toBe(3)
  await approve(boss, first.no)
  // E103 is paid and drops out of all later submissions of this month, which is why the last one
  // counts two.
  await boss.must('POST /hr/pay/pay', { month, no: 'E103' })
  // 80 more brings E102 from the approved 1,920 to 2,000.
  await sew(app, 'E102', '2027-02-03', 80)
  await edit('E101', { deduct: 0 }, { deduct: 1000 })
  // E104 joins another department, for which nothing was calculated, and has no pay yet. So no
  // reason is expected for E104 below.
  await boss.must('POST /hr/emp/save', {
    no: 'E104',
    name: 'E104',
    dept: '后道',
    pos: '车工',
    join: '2027-02-03',
    salary: 0,
  })
  const why = (await slips()).flatMap((slip) => (slip.why ? [[slip.no, slip.why]] : []))
  expect(why).toEqual([
    ['E101', '其他扣款 ¥0 → ¥1,000'],
    ['E102', '基本工资 ¥1,920 → ¥2,000'],
  ])
  const again = await submit(['E101', 'E102'])
  // Nobody is paid twice by two documents.
  expect((await boss.call('POST /hr/pay/submit', { month, dept: '车缝', note: '' })).msg).toContain(again.no)
  // Once the document is withdrawn its people are free again, and the whole department can go out.
  await boss.must('POST /approval/withdraw', { no: again.no })
  const last = await submit()
  expect(last.count).toBe(2)
  // The withdrawn document stays barred, because the later one has the same two people.
  expect((await boss.call('POST /approval/resubmit', { no: again.no })).msg).toContain(last.no)
  const { 本次转账: transfer, 核算说明: told } = await approve(boss, last.no, false)
  // E101 gets 1,000 less. E102 gets 80 more, of which 17.5 % goes to insurance and fund, leaving
  // 66. Together that is -934.
  expect([transfer, told]).toEqual([
    '-¥934',
    '已核算过、只转差额的 2 人：E101（其他扣款 ¥0 → ¥1,000）、E102（基本工资 ¥1,920 → ¥2,000）',
  ])
  expect((await slips()).filter(({ payable, st }) => payable && st === '待发放')).toHaveLength(2)
})

test('whoever leaves after payday owes what was paid too much, unless the slip is withdrawn for it', async () => {
  const since = async () => (await slips()).flatMap((slip) => (slip.since ? [[slip.no, slip.since]] : []))
  // Nothing has changed on a paid slip yet, which is the state to compare with.
  expect(await since()).toEqual([])
  const state = { no: 'E103', day: '2027-02-03', account: false }
  await boss.must('POST /hr/emp/state', { ...state, st: '离职' })
  // Basic pay falls by 7,395. The other 739 fit performance pay at a tenth of it, as with the 900
  // on 9,000 above.
  expect(await since()).toEqual([['E103', '2027-02 基本工资 ¥8,700 → ¥1,305，扣回 ¥8,134']])
  setClock('2027-03-01 10:00')
  boss = await person(app, 'admin', OTHER_COMPANY)
  const next = async () =>
    ((await boss.must('GET /hr/pay/sheet?month=2027-03')) as PaySheet).slips.find(({ no }) => no === 'E103')
  // Insurance and fund are 17.5 %.
  expect((await next())?.why).toBe('已离职，多发的 ¥6,711 请本人退回，退回后提交核算')
  await boss.must('POST /hr/pay/revoke', { month, no: 'E103' })
  // With February withdrawn, its own slip carries the change and March has nothing left to claim.
  expect(await next()).toBeUndefined()
  expect((await slipOf('E103')).why).toBe('已离职，基本工资 ¥8,700 → ¥1,305')
  // Back at work and paid again, because the next two tests need E103 as an employee with a paid
  // February.
  await boss.must('POST /hr/emp/state', { ...state, st: '在职' })
  await boss.must('POST /hr/pay/pay', { month, no: 'E103' })
})

test('who stays away after payday is paid less with the next month', async () => {
  const days = daysOfMonth(month).filter(isWorkDay)
  await app.database.change(async ({ sql }) => {
    for (const day of days) {
      // E103 is missing from the 24th on, which leaves three working days of absence: the 24th,
      // 25th and 26th.
      const here = day < '2027-02-24' ? ['E101', 'E103'] : ['E101']
      for (const no of here) await clockIn({ sql, ...within }, no, day, '08:00', '正常')
    }
  })
  const { late } = await boss.must('GET /hr/pay/slip?month=2027-03&no=E103')
  const why = '其他扣款 ¥0 → ¥1,200，缺勤 3 天'
  // Three days at 400 each. February is paid already, so the sum turns up on March's slip with a
  // minus.
  expect(late).toEqual([{ month, amount: -1200, otH: 0, why }])
})

test('a slip that is withdrawn after the next one has settled its changes doesn’t settle them again', async () => {
  // March goes out with the 1,200 taken off, which settles February's absence.
  const { no } = await boss.must('POST /hr/pay/submit', {
    month: '2027-03',
    dept: '车缝',
    nos: ['E103'],
    note: '',
  })
  await approve(boss, no)
  await boss.must('POST /hr/pay/pay', { month: '2027-03', no: 'E103' })
  const before = await slipOf('E103')
  await boss.must('POST /hr/pay/revoke', { month, no: 'E103' })
  const { unpaid, late, ...slip } = await slipOf('E103')
  // February now shows the absence as a deduction of 1,200. As March has already taken it, the
  // same sum is given back, and the two cancel out.
  expect([unpaid, late]).toEqual([1200, [{ month, amount: 1200, otH: 0, why: '已随之后的工资结算' }]])
  expect(payFigures(slip).gross - slip.deduct).toBe(payFigures(before).gross)
})

test('what somebody who has left is still due goes out with one of the open months', async () => {
  await boss.must('POST /hr/pay/pay', { month })
  await boss.must('POST /hr/emp/state', { no: 'E102', st: '离职', day: '2027-02-26', account: false })
  // Work dated in February but reported after it was paid, so 500 is still due to somebody who has
  // no later pay to add it to.
  await sew(app, 'E102', '2027-02-04', 500)
  setClock('2027-04-02 10:00')
  boss = await person(app, 'admin', OTHER_COMPANY)
  const dueIn = async () => {
    const sheets = ['2027-03', '2027-04'].map((each) => boss.must(`GET /hr/pay/sheet?month=${each}`))
    return ((await Promise.all(sheets)) as PaySheet[]).map(
      ({ slips }) => slips.find(({ no }) => no === 'E102')?.bonus,
    )
  }
  // Both open months offer the same 500 until one of them claims it.
  expect(await dueIn()).toEqual([500, 500])
  const body = { month: '2027-04', dept: '车缝', nos: ['E102'], note: '' }
  const { no } = await boss.must('POST /hr/pay/submit', body)
  // The submitted April has claimed the sum, and March stops offering it, so it can't go out
  // twice.
  expect(await dueIn()).toEqual([undefined, 500])
  const { vals } = await boss.must(`GET /approval/doc?no=${no}`)
  expect(vals.核算说明).toBe('含此前月份差额的 1 人：E102（2027-02 基本工资 ¥2,000 → ¥2,500，补发 ¥500）')
  await boss.must('POST /approval/withdraw', { no })
  // Withdrawing gives up the claim, and either month may pay it again.
  expect(await dueIn()).toEqual([500, 500])
})
