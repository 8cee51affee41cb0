/** Wages that somebody has booked by hand are paid once, and an advance is taken off once. */
import { afterAll, expect, test, vi } from 'vitest'
import { payFigures } from '../../../api/hr/pay-rules'
import type { MyPay, Payslip } from '../../../api/hr/payroll'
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
import { approve } from '../../testing/payroll'
import { person } from '../../testing/people'
import { bookWork } from '../../production/work-done/book-work'

// This month's pay is submitted, too.
vi.useFakeTimers({ toFake: ['Date'], now: instantOf(`${lastDayOf(thisMonth())} 18:00`) })
// Only Date is faked, so awaited work with real timers still runs, while the date stands still
// until it is restored here.
afterAll(() => vi.useRealTimers())
const app = await shareTestApp()
await app.database.change(
  ({ sql }) => sql`update members set role = 'admin' where company = ${OTHER_COMPANY} and user_id = 2`,
)
const [boss, accountant] = [
  await person(app, 'admin', OTHER_COMPANY),
  await person(app, 'manager', OTHER_COMPANY),
]
/**
 * The tests share one company and run in order, so each needs months that the earlier ones left
 * open. If the clock says June, this is May, the test of the single transfer takes April, and the
 * one of the pieces taken back starts in March.
 */
const month = monthBefore(thisMonth())
await boss.must('POST /hr/emp/enrol', {})
// Everybody starts with the same salary, no post, and an entry long before the months used here,
// so that nobody's month is cut short by a late start.
for (const { no, name, dept } of (await boss.must('GET /hr/emps')) as Employee[])
  await saveEmployee(app, boss.token, { no, name, dept, pos: '', salary: 8000, join: '2020-01-01' })

/** Submits a month's pay, and approves it. Answers how many people that was for. */
async function submit(of: string, nos?: string[]) {
  const { no, count } = await boss.must('POST /hr/pay/submit', { month: of, dept: '全部部门', nos, note: '' })
  await approve(boss, no)
  return count
}
/**
 * The tests compare this balance before and after a step, never with a fixed sum, because payments
 * of earlier tests stay in the same books.
 */
const bank = async () => (await boss.must(`GET /fin/report?period=${thisMonth()}`)).cash_bs as number

test('an advance that a colleague has entered on the slip is asked about when it is taken off for all', async () => {
  const slip = await boss.must(`GET /hr/pay/slip?month=${month}&no=E003`)
  const { deduct } = slip
  // The extra 500 equals the amount of the batch below, which is what makes the accountant's entry
  // look like a repetition. The batch of 30 has no such counterpart and goes through.
  await boss.must('POST /hr/pay/edit', { month, no: 'E003', was: { deduct }, now: { deduct: deduct + 500 } })
  const batch = { month, dept: '全部部门', field: 'deduct', amount: 500, note: '' }
  const asked = await accountant.call('POST /hr/pay/batch', { ...batch, twins: {} })
  expect(asked.msg).toMatch(/^岚峪 已登记过 李小满 的其他扣款 ¥?500.*。是同一笔吗？$/)
  expect((await accountant.call('POST /hr/pay/batch', { ...batch, amount: 30, twins: {} })).ok).toBe(true)
})

test('wages that were booked by hand give way to the slips, and aren’t booked by hand again', async () => {
  await submit(month)
  const before = await bank()
  const { slips } = await boss.must(`GET /hr/pay/sheet?month=${month}`)
  expect(slips).toHaveLength(3)
  await boss.must('POST /hr/pay/pay', { month })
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
  // This comes out negative: with 100,000 before, a net of 18,000 and 88,000 after a slip of 6,000
  // is revoked, it is 100,000 - 18,000 - 88,000 = -6,000. Hence the minus signs below, while a
  // side that is 0 stays 0.
  const paid = before - net - open
  const one = items.map(({ code, debit, credit }) => ({
    code,
    debit: debit && -paid,
    credit: credit && -paid,
  }))
  await accountant.must('POST /fin/voucher', { ...voucher, items: one })
  const again = await boss.call('POST /hr/pay/pay', { month, no: 'E003', twins: {} })
  expect(again.msg).toContain('已登记过')
  const twins = { [(again as { twin?: { id: string } }).twin!.id]: 'same' }
  await boss.must('POST /hr/pay/pay', { month, no: 'E003', twins })
  // Answering 'same' lets the slip replace the voucher booked by hand. If both counted, the
  // revoked slip's pay would have left the bank twice, and the difference would exceed the net of
  // all slips.
  expect(before - (await bank())).toBe(net)
})

test('wages that were transferred in one sum are paid once, though each slip is paid by itself', async () => {
  const older = monthBefore(month)
  await submit(older)
  const { slips } = await boss.must(`GET /hr/pay/sheet?month=${older}`)
  const net = sum(slips as Payslip[], (slip) => payFigures(slip).net)
  const items = [
    { code: '6602', debit: net, credit: 0 },
    { code: '1002', debit: 0, credit: net },
  ]
  const voucher = { period: thisMonth(), vdate: dayText(), attach: 0, summary: '发工资', items }
  await accountant.must('POST /fin/voucher', voucher)
  // Read after the voucher has taken out the whole sum, so paying each slip must leave the balance
  // where it is: what a slip pays no longer counts in the voucher.
  const before = await bank()
  for (const { no } of slips) {
    const asked = await boss.call('POST /hr/pay/pay', { month: older, no, twins: {} })
    expect(asked.msg).toMatch(/^陈国梁 已登记过/)
    const twins = { [(asked as { twin?: { id: string } }).twin!.id]: 'same' }
    await boss.must('POST /hr/pay/pay', { month: older, no, twins })
    expect(await bank()).toBe(before)
  }
  const again = await accountant.call('POST /fin/voucher', { ...voucher, twins: {} })
  expect(again.msg).toContain(`（发放 ${older} 工资，3 张凭证）。是同一笔吗？`)
})

test('pieces that are taken back after their month was paid lower the next pay', async () => {
  const no = 'E002'
  const { name } = ((await boss.must('GET /hr/emps')) as Employee[]).find((each) => each.no === no)!
  const older = monthBefore(month, 2)
  const was = { salary: 8000, pos: '' }
  // The change applies from the older month on, so it also reaches the month already paid with a
  // salary. That is why more than the pieces is taken back later.
  await boss.must('POST /hr/emp/save', { no, from: older, was, now: { salary: 0, pos: '计件工' } })
  const book = (qty: number, day: string) =>
    app.database.change(({ sql }) => {
      const change = { sql, session: { company: OTHER_COMPANY, user: 1, name: '' } }
      const pay = { mode: '计件', rate: 2, wage: qty * 2 } as const
      return bookWork(change, { at: '裁切', wo: '', by: { id: 'u2', name }, qty, day, pay })
    })
  const { log } = await book(400, `${older}-10`)
  await submit(older)
  await boss.must('POST /hr/pay/pay', { month: older, no })
  await book(1000, dayText())
  const slipNow = async () => (await boss.must(`GET /hr/pay/slip?month=${thisMonth()}&no=${no}`)) as Payslip
  const before = await slipNow()
  // A quantity of 0 takes back all 400 pieces, worth 800, after their slip was paid.
  await boss.must('POST /proc/undo', { no: log.no, qty: 0 })
  await book(40, dayText())
  const after = await slipNow()
  // Only this month's 40 new pieces change the basic pay: 2,000 + 80 = 2,080. What is taken back
  // stands under late and stops at that sum: 800 for the pieces, then 1,280 of the salary, then 0.
  expect(after.base).toBe(before.base + 80)
  // So are the salaries since then, as far as the pay goes.
  expect(after.late!.map(({ amount }) => amount)).toEqual([-800, -1280, 0])

  // The worker sees how each slip has come about.
  const own = async (of: string) => {
    const { pieces, slip } = (await accountant.must(`GET /hr/pay/mine?month=${of}`)) as Required<MyPay>
    const { made, wages, others, paid } = pieces
    // Whatever has changed since, the pieces still on record and the other lines must add up to
    // the slip's basic pay.
    if (slip) expect(round(wages + sum(others, ({ amount }) => amount))).toBe(slip.base)
    return [made.map((each) => [each.qty, each.rate, each.wage]), others.map(({ amount }) => amount), paid]
  }
  // No pieces are left, so the whole 800 that the slip paid appears as a later change, and the
  // paid sum stays 800.
  expect(await own(older)).toEqual([[], [800], 800])
  const made = [[1040, 2, 2080]]
  expect(await own(thisMonth())).toEqual([made, [], undefined])
  const { base } = after
  const correction = { month: thisMonth(), no, was: { base }, now: { base: base + 25 } }
  await boss.must('POST /hr/pay/edit', correction)
  await submit(thisMonth())
  await boss.must('POST /hr/pay/pay', { month: thisMonth(), no })
  // The typed correction is shown apart from the pieces: 2,080 + 25 = 2,105.
  expect(await own(thisMonth())).toEqual([made, [25], 2105])
})

test('whoever has left gives back what was paid too much, and by itself', async () => {
  const staff = await person(app, 'staff', OTHER_COMPANY)
  // A working day in a month that is already paid, so the leave can only lower a later slip.
  const day = daysOfMonth(month).find((each) => isWorkDay(each))!
  const { no } = await staff.must('POST /hr/leave/submit', { type: '事假', from: day, to: day, reason: '' })
  await boss.must('POST /hr/leave/decide', { no, ok: true })
  await boss.must('POST /hr/emp/state', { no: 'E003', account: false, st: '离职', day: lastDayOf(month) })
  const slip = await boss.must(`GET /hr/pay/slip?month=${thisMonth()}&no=E003`)
  // A day's pay, without its insurance and fund.
  expect([slip.base, slip.bonus, payFigures(slip).net]).toEqual([0, -368, -303])
  // Submitting the department passes over a slip that is owed back. It has to be named by its
  // number, as the next submission does.
  const again = await boss.call('POST /hr/pay/submit', { month: thisMonth(), dept: slip.dept, note: '' })
  expect(again.msg).toBe('没有待发放的工资条')
  const before = await bank()
  expect(await submit(thisMonth(), ['E003'])).toBe(1)
  await boss.must('POST /hr/pay/pay', { month: thisMonth(), no: 'E003' })
  // Subtracted the other way round than in the tests above, since paying a net of -303 brings
  // money in.
  expect((await bank()) - before).toBe(303)
})
