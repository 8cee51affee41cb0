/** Wages that somebody has booked by hand are paid once, and an advance is taken off once. */
import { afterAll, expect, test, vi } from 'vitest'
import { payFigures } from '../../../api/hr/pay-rules'
import type { MyPay, Payslip } from '../../../api/hr/payroll'
import type { ServerNotice } from '../../../api/messaging/notices'
import { round, sum } from '../../../api/money'
import type { Employee } from '../../../api/org/people'
import {
  daysOfMonth,
  dayText,
  instantOf,
  isWorkDay,
  lastDayOf,
  monthBefore,
  thisMonth,
} from '../../../api/times'
import { OTHER_COMPANY, shareTestApp } from '../../testing/app'
import { saveEmployee } from '../../testing/employees'
import { person } from '../../testing/people'
import { bookWork } from '../../production/work-done/book-work'

// This month's pay is submitted, too.
vi.useFakeTimers({ toFake: ['Date'], now: instantOf(`${lastDayOf(thisMonth())} 18:00`) })
// Only `Date` is faked, so timeouts go on in real time. The clock stands at 18:00 on this month's
// last day, which is also what `dayText()` gives in these tests.
afterAll(() => vi.useRealTimers())
const app = await shareTestApp()
// User 2 is E002 and acts as the accountant below. As a second admin, they can enter the same
// money that the owner pays out.
await app.database.change(
  ({ sql }) => sql`update members set role = 'admin' where company = ${OTHER_COMPANY} and user_id = 2`,
)
const [boss, accountant] = [
  await person(app, 'admin', OTHER_COMPANY),
  await person(app, 'manager', OTHER_COMPANY),
]
/**
 * This is the month that gets paid. What changes in it afterwards has to show on the slip of
 * `thisMonth()`.
 */
const month = monthBefore(thisMonth())
await boss.must('POST /hr/emp/enrol', {})
// With an entry date long past, everybody has a full slip in each of the months that are used
// below.
for (const { no, name, dept } of (await boss.must('GET /hr/emps')) as Employee[])
  await saveEmployee(app, boss.token, { no, name, dept, pos: '', salary: 8000, join: '2020-01-01' })

/** Pays one month's wages to everybody whose slip was approved. */
async function approve(of: string, dept = '全部部门') {
  // This submits and approves only. The tests call `/hr/pay/pay` themselves, so that they can read
  // the bank in between.
  const { no } = await boss.must('POST /hr/pay/submit', { month: of, dept, note: '' })
  const imgs = ['data:image/png;base64,AAAA']
  const proof = { amt: 1, date: dayText(), way: '银行转账', serial: '', imgs }
  // Each decision answers with the state and the step that come next, so the loop passes however
  // many steps there are and ends as soon as the document no longer waits.
  for (let { st, step } = await boss.must(`GET /approval/doc?no=${no}`); st === '待审批';)
    ({ st, step } = await boss.must('POST /approval/decide', { no, step, ok: true, op: '', proof }))
}
/**
 * The tests compare differences of this balance, because earlier ones have moved it already.
 */
const bank = async () => (await boss.must(`GET /fin/report?period=${thisMonth()}`)).cash_bs as number

test('an advance that a colleague has entered on the slip is asked about when it is taken off for all', async () => {
  const slip = await boss.must(`GET /hr/pay/slip?month=${month}&no=E003`)
  const { deduct } = slip
  await boss.must('POST /hr/pay/edit', { month, no: 'E003', was: { deduct }, now: { deduct: deduct + 500 } })
  const batch = { month, dept: '全部部门', field: 'deduct', amount: 500, note: '' }
  // Empty `twins` means that no question has been answered yet, so a likely double comes back as a
  // question instead of being booked.
  const asked = await accountant.call('POST /hr/pay/batch', { ...batch, twins: {} })
  expect(asked.msg).toMatch(/^岚峪 已登记过 李小满 的其他扣款 ¥?500.*。是同一笔吗？$/)
  // Another amount is no twin of the 500. These 30 stay on the slips, which is why later tests
  // read their sums from the slips or the bank.
  expect((await accountant.call('POST /hr/pay/batch', { ...batch, amount: 30, twins: {} })).ok).toBe(true)
})

test('wages that were booked by hand give way to the slips, and aren’t booked by hand again', async () => {
  await approve(month)
  const before = await bank()
  const { slips } = await boss.must(`GET /hr/pay/sheet?month=${month}`)
  expect(slips).toHaveLength(3)
  await boss.must('POST /hr/pay/pay', { month })
  // Everything that the payment took out of the bank, for all three slips together.
  const net = before - (await bank())
  const items = [
    { code: '2211', debit: net, credit: 0 },
    { code: '1002', debit: 0, credit: net },
  ]
  const voucher = { period: thisMonth(), vdate: dayText(), attach: 0, summary: '发工资', items }
  const asked = await accountant.call('POST /fin/voucher', { ...voucher, twins: {} })
  expect(asked.msg).toContain(`岚峪 已登记过 ¥${net.toLocaleString('en')}（发放 ${month} 工资`)

  await boss.must('POST /hr/pay/revoke', { month, no: 'E003' })
  const open = await bank()
  // This comes out negative: with 100,000 before, 20,000 paid and 6,000 given back for E003,
  // `open` is 86,000 and `paid` is 80,000 − 86,000 = −6,000. That is why the items below take
  // `-paid`; the `&&` keeps the zero sides at zero.
  const paid = before - net - open
  const one = items.map(({ code, debit, credit }) => ({
    code,
    debit: debit && -paid,
    credit: credit && -paid,
  }))
  await accountant.must('POST /fin/voucher', { ...voucher, items: one })
  const again = await boss.call('POST /hr/pay/pay', { month, no: 'E003', twins: {} })
  expect(again.msg).toContain('已登记过')
  // The answer `same` says that the voucher entered by hand and this slip are one payment.
  const twins = { [(again as { twin?: { id: string } }).twin!.id]: 'same' }
  await boss.must('POST /hr/pay/pay', { month, no: 'E003', twins })
  // Had both been kept, E003's wages would have left the bank twice, and the difference would be
  // more than `net`.
  expect(before - (await bank())).toBe(net)
})

test('wages that were transferred in one sum are paid once, though each slip is paid by itself', async () => {
  const older = monthBefore(month)
  await approve(older)
  const { slips } = await boss.must(`GET /hr/pay/sheet?month=${older}`)
  const net = sum(slips as Payslip[], (slip) => payFigures(slip).net)
  // The debit goes to 6602 here, not to 2211 as in the test above, and the payment is recognised
  // all the same.
  const items = [
    { code: '6602', debit: net, credit: 0 },
    { code: '1002', debit: 0, credit: net },
  ]
  const voucher = { period: thisMonth(), vdate: dayText(), attach: 0, summary: '发工资', items }
  await accountant.must('POST /fin/voucher', voucher)
  const before = await bank()
  // No single slip comes to the sum of the voucher, so each has to be matched with a part of it.
  // The bank has to stand still after every one, not just after the last.
  for (const { no } of slips) {
    const asked = await boss.call('POST /hr/pay/pay', { month: older, no, twins: {} })
    expect(asked.msg).toMatch(/^陈国梁 已登记过/)
    const twins = { [(asked as { twin?: { id: string } }).twin!.id]: 'same' }
    await boss.must('POST /hr/pay/pay', { month: older, no, twins })
    expect(await bank()).toBe(before)
  }
  // The other way round, one sum by hand is matched with the three slips' vouchers taken together.
  const again = await accountant.call('POST /fin/voucher', { ...voucher, twins: {} })
  expect(again.msg).toContain(`（发放 ${older} 工资，3 张凭证）。是同一笔吗？`)
})

test('who leaves at a paid month’s end owes nothing for a day off that was settled after payday', async () => {
  const staff = await person(app, 'staff', OTHER_COMPANY)
  // Any working day of the month will do, as E003's slip for it was paid in an earlier test. The
  // leave can therefore only come as a late change.
  const day = daysOfMonth(month).find((each) => isWorkDay(each))!
  const { no } = await staff.must('POST /hr/leave/submit', { type: '事假', from: day, to: day, reason: '' })
  await boss.must('POST /hr/leave/decide', { no, ok: true })
  const state = { no: 'E003', account: false }
  // With the month's last day as their last, they have no day in this month, and so no slip that
  // could take the leave off.
  await boss.must('POST /hr/emp/state', { ...state, st: '离职', day: lastDayOf(month) })
  const { slips } = await boss.must(`GET /hr/pay/sheet?month=${thisMonth()}`)
  expect(slips.map((slip: Payslip) => slip.no)).not.toContain('E003')
  // Back from the first of this month, so that the next test finds E003 employed without a gap.
  await boss.must('POST /hr/emp/state', { ...state, st: '在职', day: `${thisMonth()}-01` })
})

test('what was paid for days after the last one is proposed on the next slip, until they turn out to have worked', async () => {
  // Counts the notices that somebody was paid too much. The title is searched for a part of its
  // text only.
  const heard = async () =>
    (await accountant.must('GET /notice/list')).list.filter(({ title }: { title: string }) =>
      title.includes('多发了'),
    ).length
  const slipOf = (of: string) => boss.must(`GET /hr/pay/slip?month=${of}&no=E003`)
  const { net: _, ...before } = await slipOf(month)
  const state = { no: 'E003', account: false }
  // The month was paid in full, so the wages from the 11th on are now too much.
  await boss.must('POST /hr/emp/state', { ...state, st: '离职', day: `${month}-10` })
  expect(await heard()).toBe(1)
  const next = await slipOf(thisMonth())
  // With no basic pay there is nothing to take from, so the slip's own `deduct` is 0, while the
  // whole proposal waits in `typed.deduct`.
  expect(next).toMatchObject({ base: 0, deduct: 0 })
  expect(next.note).toMatch(/^离职前多发 ¥[\d,.]+，待扣回$/)
  // After the 10th, more than half of the month is left but not all of it, which gives the two
  // bounds.
  expect(next.typed.deduct).toBeGreaterThan(before.base / 2)
  expect(next.typed.deduct).toBeLessThan(before.base)

  const reward = { month: thisMonth(), dept: '全部部门', field: 'bonus', amount: 100, note: '' }
  // A bonus gives the slip something typed that has nothing to do with the proposal.
  await boss.must('POST /hr/pay/batch', reward)
  await boss.must('POST /hr/emp/state', { ...state, st: '在职', day: `${month}-11` })
  const { typed, note } = await slipOf(thisMonth())
  // Coming back on the 11th closes the gap. The proposal and its note go, and the bonus that
  // somebody else typed has to stay.
  expect([typed, note]).toEqual([{ bonus: 100 }, ''])
})

test('pieces that are taken back after their month was paid lower the next pay', async () => {
  const no = 'E002'
  const { name } = ((await boss.must('GET /hr/emps')) as Employee[]).find((each) => each.no === no)!
  const older = monthBefore(month, 2)
  const was = { salary: 8000, pos: '' }
  // From the month before the older one of the other tests, E002 earns by piece alone, so that the
  // reports make up the basic pay.
  await boss.must('POST /hr/emp/save', { no, from: older, was, now: { salary: 0, pos: '计件工' } })
  // Books pieces straight through `bookWork` at 2 apiece, without the steps that a report from the
  // shop floor would take.
  const book = (qty: number, day: string) =>
    app.database.change(({ sql }) => {
      const change = { sql, session: { company: OTHER_COMPANY, user: 1, name: '' } }
      const pay = { mode: '计件', rate: 2, wage: qty * 2 } as const
      return bookWork(change, { at: '裁切', wo: '', by: { id: 'u2', name }, qty, day, pay })
    })
  const { log } = await book(400, `${older}-10`)
  await approve(older)
  await boss.must('POST /hr/pay/pay', { month: older, no })
  await book(1000, dayText())
  const slipNow = async () => (await boss.must(`GET /hr/pay/slip?month=${thisMonth()}&no=${no}`)) as Payslip
  const before = await slipNow()
  // Quantity 0 takes back the whole report of 400 pieces, whose 800 were paid with the older
  // month.
  await boss.must('POST /proc/undo', { no: log.no, qty: 0 })
  await book(40, dayText())
  const after = await slipNow()
  // The 40 new pieces bring 80, and the 800 paid for nothing go off.
  expect(after.base).toBe(before.base + 80 - 800)

  // The worker sees how each slip has come about.
  const own = async (of: string) => {
    const { pieces, slip } = (await accountant.must(`GET /hr/pay/mine?month=${of}`)) as Required<MyPay>
    const { made, wages, others, paid } = pieces
    // What the worker is shown must add up: the wages of the pieces and all other amounts together
    // are what the slip says.
    if (slip) expect(round(wages + sum(others, ({ amount }) => amount))).toBe(slip.base + (slip.late ?? 0))
    return [made.map((each) => [each.qty, each.rate, each.wage]), others.map(({ amount }) => amount), paid]
  }
  // No pieces are left in that month, yet 800 were paid, so the whole sum stands among the other
  // amounts.
  expect(await own(older)).toEqual([[], [800], 800])
  const made = [[1040, 2, 2080]]
  expect(await own(thisMonth())).toEqual([made, [], undefined])
  const { base } = after
  const correction = { month: thisMonth(), no, was: { base }, now: { base: base + 25 } }
  await boss.must('POST /hr/pay/edit', correction)
  await approve(thisMonth())
  await boss.must('POST /hr/pay/pay', { month: thisMonth(), no })
  // 1,040 pieces at 2 are 2,080. Less the 800 and with the 25 that were typed, 1,305 were paid.
  expect(await own(thisMonth())).toEqual([made, [-800, 25], 1305])
})

test('days that turn out to have been worked after their month was paid are told of', async () => {
  const state = { no: 'E003', account: false }
  // The slip has to be open again before it can be reckoned and paid up to the 10th only.
  await boss.must('POST /hr/pay/revoke', { month, no: 'E003' })
  await boss.must('POST /hr/emp/state', { ...state, st: '离职', day: `${month}-10` })
  await boss.must('POST /hr/pay/auto', { month, dept: '全部部门' })
  // What was typed for another reason wasn't paid too much.
  const { perf } = await boss.must(`GET /hr/pay/slip?month=${month}&no=E003`)
  await boss.must('POST /hr/pay/edit', { month, no: 'E003', was: { perf }, now: { perf: perf + 9000 } })
  await approve(month)
  await boss.must('POST /hr/pay/pay', { month, no: 'E003' })
  await boss.must('POST /hr/emp/state', { ...state, st: '在职', day: `${month}-11` })
  await boss.must('POST /hr/emp/state', { ...state, st: '离职', day: `${month}-20` })
  // The 9,000 were typed for another reason, so they must not come up as overpaid now.
  expect((await boss.must(`GET /hr/pay/slip?month=${thisMonth()}&no=E003`)).note).toBe('')
  const { list } = await accountant.must('GET /notice/list')
  const told = list.filter(({ content }: { content: string }) => content.includes('在职日期'))
  // Also while they were back for good; the newest news settles that.
  const one = `💰 李小满 ${month} 的工资已发放`
  // Both changes of state gave a notice. The newer comes first and is unread, and it has marked
  // the older one as read.
  expect(told.map(({ title, is_read }: Pick<ServerNotice, 'title' | 'is_read'>) => [title, is_read])).toEqual(
    [
      [one, false],
      [one, true],
    ],
  )
})

test('a salary that is corrected for several settled months is told of once', async () => {
  const older = monthBefore(month)
  // The raise reaches back over two months that are both paid, which could have given a notice for
  // each.
  const raise = { no: 'E003', from: older, was: { salary: 8000 }, now: { salary: 8100 } }
  await boss.must('POST /hr/emp/save', raise)
  const { list } = await accountant.must('GET /notice/list')
  const titles = list.map(({ title }: { title: string }) => title)
  // Looking for `older` leaves out the notices of the test before, which name only `month`.
  expect(titles.filter((title: string) => title.includes('李小满') && title.includes(older))).toEqual([
    `💰 李小满 ${older}、${month} 的工资已发放`,
  ])
})

test('what takes back wages for days after the last one pays back no loan', async () => {
  const [no, name, dept] = ['E004', '周新', '包装组']
  // A new employee in a department of their own keeps the submissions below apart from everybody
  // else's slips.
  await saveEmployee(app, boss.token, { no, name, dept, pos: '', salary: 8000, join: `${month}-01` })
  await approve(month, dept)
  await boss.must('POST /hr/pay/pay', { month, no })
  // This is the loan: 300 out of the bank, with the employee's name in the summary.
  const items = [
    { code: '1221', debit: 300, credit: 0 },
    { code: '1002', debit: 0, credit: 300 },
  ]
  const lent = { period: thisMonth(), vdate: dayText(), attach: 0, summary: `${name} 借支`, items }
  await accountant.must('POST /fin/voucher', lent)
  await boss.must('POST /hr/emp/state', { no, account: false, st: '离职', day: `${month}-10` })
  // Without the bonus, this month's slip would have nothing from which the wages could be taken
  // back.
  await boss.must('POST /hr/pay/batch', { month: thisMonth(), dept, field: 'bonus', amount: 1000, note: '' })
  await approve(thisMonth(), dept)
  await boss.must('POST /hr/pay/pay', { month: thisMonth(), no })
  const slip = await boss.must(`GET /hr/pay/slip?month=${thisMonth()}&no=${no}`)
  // More than the 300 is taken off, so a deduction taken for a repayment would have shown in
  // `repaid`.
  expect([slip.st, slip.deduct > 300, slip.repaid]).toEqual(['已发放', true, undefined])
})
