/** A company of fifteen is paid for a year, from its first month here over New Year, against figures worked out by hand. */
import { afterAll, expect, test, vi } from 'vitest'
import type { Trial } from '../../../api/finance/ledger/reports'
import { payFigures } from '../../../api/hr/pay-rules'
import type { Payslip } from '../../../api/hr/payroll'
import type { Employee } from '../../../api/org/people'
import { round, sum } from '../../../api/money'
import { daysOfMonth, instantOf, isWorkDay, monthBefore } from '../../../api/times'
import { keepLog } from '../../production/structure/process-logs'
import { OTHER_COMPANY, shareTestApp } from '../../testing/app'
import { approve } from '../../testing/payroll'
import { person } from '../../testing/people'
import { clockIn, clockOut, markLeave } from '../attendance/days'
import { OVERTIME } from '../applications/request-records'

// What each one gets for June 2026, which is paid in the company's first month, and for the twelve months after it.
const NETS = {
  // The owner doesn't punch.
  E001: '16835 16835 16835 16835 16835 16770 15520 17755 17756 17514 16835 16835 16835',
  E002: '7808 7808 7808 7809 7808 7808 7808 7808 7808 7808 7809 7808 7808',
  // By the piece: December's pay has ¥600, and what was confirmed after it comes with January's.
  E003: '0 3300 3300 3300 3300 3300 495 3465 3300 3300 3300 3300 3300',
  // Begins on 14 September.
  E004: '- - - 4719 7817 7808 7808 7808 7808 7808 7809 7808 7808',
  // An operator, who is paid the salary while there are no reports; those of July come after its pay and bring no more.
  // Leaves on 16 October with 3,000 in pieces. Another 500 are confirmed after October's pay, and come with November's.
  E005: '7808 7808 7808 7809 2475 412 - - - - - - -',
  // Leaves on 20 November, and comes back on 22 February.
  E006: '7808 7808 7808 7809 7808 5620 - - 1974 7895 7812 7808 7808',
  // Sick all December.
  E007: '7808 7808 7808 7809 7808 7808 0 7808 7808 7808 7809 7808 7808',
  // Stays away for three days in March.
  E008: '7808 7808 7808 7809 7808 7808 7808 7808 7808 6644 7809 7808 7808',
  // Works at night.
  E009: '5432 5431 5432 5432 5431 5432 5432 5432 5431 5432 5432 5431 5432',
  // Gets a bonus of 20,000 in August.
  E010: '10713 10347 25151 10301 10301 10301 10301 10713 10714 10713 10713 10713 10714',
  // Works ten hours of overtime in May.
  E011: '7808 7808 7808 7809 7808 7808 7808 7808 7808 7808 7809 8408 7808',
  // Has leave without pay from a Friday to the Monday in October.
  E012: '7808 7808 7808 7809 7032 7808 7808 7808 7808 7808 7809 7808 7808',
  // Earns 12,000 from March on, which is entered before February is paid.
  E013: '7808 7808 7808 7809 7808 7808 7808 7808 7808 10714 10713 10713 10713',
  // Goes to the sales department on 2 March, for 12,000, before February is paid.
  E014: '7808 7808 7808 7809 7808 7808 7808 7808 7808 10714 10713 10713 10713',
  // April's ten hours of overtime are passed after its pay, and come with May's. So is leave for a day on which they came.
  E015: '7808 7808 7808 7809 7808 7808 7808 7808 7808 7808 7809 8408 7808',
}
const SALARIES = { E001: 20_000, E003: 0, E009: 6000, E010: 12_000 } as Record<string, number>
const PEOPLE = Object.keys(NETS)
const LOG = {
  rt: '裁切',
  stepId: 0,
  seq: 1,
  step: '裁切',
  mode: '计件',
  rate: 1,
  qty: 100,
  unit: '件',
  wo: '—',
} as const
const MONTHS = Array.from({ length: 13 }, (_, later) => monthBefore('2026-06', -later))

const setClock = (time: string) => vi.useFakeTimers({ toFake: ['Date'], now: instantOf(time) })
setClock('2026-07-01 08:00')
afterAll(() => vi.useRealTimers())
const app = await shareTestApp()
const within = { session: { company: OTHER_COMPANY } }

test('each month’s slips and the books say what was worked', { timeout: 240_000 }, async () => {
  await app.database.change(
    ({ sql }) => sql`update companies set created_at = ${Date.now()} where id = ${OTHER_COMPANY}`,
  )
  let boss = await person(app, 'admin', OTHER_COMPANY)
  for (const role of ['manager', 'staff'] as const) await person(app, role, OTHER_COMPANY)
  await boss.must('POST /hr/emp/enrol', {})
  const hire = (no: string, join: string) =>
    boss.must('POST /hr/emp/save', { no, name: no, dept: '生产部', pos: '职员', join, salary: 8700 })
  for (const no of PEOPLE.slice(3).filter((no) => no !== 'E004')) await hire(no, '2020-01-01')
  async function change(no: string, now: Partial<Employee>, from?: string) {
    const people: Employee[] = await boss.must('GET /hr/emps')
    const before = people.find((each) => each.no === no)!
    const was = Object.fromEntries(Object.keys(now).map((key) => [key, before[key as keyof Employee]]))
    await boss.must('POST /hr/emp/save', { no, from, was, now })
  }
  for (const no of PEOPLE.slice(0, 3)) await change(no, { join: '2020-01-01', salary: 8700 })
  for (const [no, salary] of Object.entries(SALARIES)) await change(no, { salary }, '2020-01-01')
  for (const no of ['E003', 'E005']) await change(no, { pos: '操作工' }, '2020-01-01')

  const { id: sales } = (await boss.must('POST /dept/save', { name: '销售部' })).at(-1)!

  const events: Record<string, () => Promise<unknown>> = {
    '2026-09-14': () => hire('E004', '2026-09-14'),
    '2026-10-16': () => change('E005', { st: '离职' }),
    '2026-11-20': () => change('E006', { st: '离职' }),
    '2027-02-22': () => change('E006', { st: '在职' }),
    '2027-03-02': () => change('E014', { deptId: sales, salary: 12_000 }, '2027-03'),
  }
  const onLeave = (no: string, day: string) =>
    (no === 'E007' && day.startsWith('2026-12') && '病假') ||
    (no === 'E012' && day >= '2026-10-23' && day <= '2026-10-26' && '事假') ||
    ''
  const isAway = (no: string, day: string) =>
    no === 'E001' || (no === 'E008' && day >= '2027-03-03' && day <= '2027-03-05')

  const report = (worker: string, date: string, wage: number) =>
    app.database.change(({ sql }) =>
      keepLog(
        { sql, ...within },
        { ...LOG, worker, date, wage, bad: 0, finished: 0, by: worker, filedBy: 3 },
      ),
    )

  const paid: Payslip[] = []
  for (const [at, month] of MONTHS.entries()) {
    if (at) await live(month)
    await payFor(month)
  }

  async function live(month: string) {
    setClock(`${month}-01 08:00`)
    boss = await person(app, 'admin', OTHER_COMPANY)
    for (const day of daysOfMonth(month)) {
      setClock(`${day} 18:00`)
      await events[day]?.()
      const people: Employee[] = await boss.must('GET /hr/emps')
      const working = people.filter(({ st, left }) => st !== '离职' || left === day)
      await app.database.change(async ({ sql }) => {
        const company = { sql, ...within }
        for (const { no } of working) {
          const leave = onLeave(no, day)
          if (leave) await markLeave(company, no, [day], leave)
          else if (isWorkDay(day) && !isAway(no, day)) {
            await clockIn(company, no, day, no === 'E009' ? '20:00' : '08:00', '正常')
            await clockOut(company, no, day, no === 'E009' ? '05:00' : '17:30', '正常')
          }
        }
      })
    }
    await report('u3', `${month}-20`, month === '2026-12' ? 600 : 4000)
    if (month === '2027-01') await report('u3', '2026-12-28', 200)
    if (month === '2026-08') await report('eE005', '2026-07-10', 4000)
    if (month === '2026-10') await report('eE005', '2026-10-10', 3000)
    if (month === '2026-11') await report('eE005', '2026-10-12', 500)
    if (month === '2027-05')
      await app.database.change(async ({ sql }) => {
        const company = { sql, ...within }
        const passed = { hours: 10, st: '已通过' }
        await OVERTIME.put(company, { no: 'O-1', emp: 'E011', date: '2027-05-08', ...passed } as never)
        await OVERTIME.put(company, { no: 'O-2', emp: 'E015', date: '2027-04-10', ...passed } as never)
        await markLeave(company, 'E015', ['2027-04-13'], '事假')
      })
  }

  async function payFor(month: string) {
    setClock(`${monthBefore(month, -1)}-05 10:00`)
    boss = await person(app, 'admin', OTHER_COMPANY)
    const dept = '全部部门'
    if (month === '2026-08')
      await boss.must('POST /hr/pay/edit', { month, no: 'E010', was: { bonus: 0 }, now: { bonus: 20_000 } })
    if (month === '2027-02') await change('E013', { salary: 12_000 }, '2027-03')
    await boss.must('POST /hr/pay/auto', { month, dept })
    const { no } = await boss.must('POST /hr/pay/submit', { month, dept, note: '' })
    await approve(boss, no)
    const { slips }: { slips: Payslip[] } = await boss.must(`GET /hr/pay/sheet?month=${month}`)
    const nets = Object.fromEntries(slips.map((slip) => [slip.no, payFigures(slip).net]))
    const at = MONTHS.indexOf(month)
    const expected = Object.entries(NETS).flatMap(([emp, each]) => {
      const net = each.split(' ')[at]!
      return net === '-' ? [] : [[emp, Number(net)]]
    })
    expect(nets, month).toEqual(Object.fromEntries(expected))
    await boss.must('POST /hr/pay/pay', { month, seen: { net: sum(Object.values(nets)) } })
    paid.push(...slips)
  }

  setClock('2027-12-20 10:00')
  boss = await person(app, 'admin', OTHER_COMPANY)
  const again = await Promise.all(MONTHS.map((month) => boss.must(`GET /hr/pay/sheet?month=${month}`)))
  const netOf = ({ no, month, ...slip }: Payslip) => [month, no, payFigures(slip).net]
  expect(again.flatMap(({ slips }) => slips).map(netOf)).toEqual(paid.map(netOf))

  // Wages belong to the department of their own month.
  const deptsOf = paid.filter(({ no }) => no === 'E014').map(({ dept }) => dept)
  expect(deptsOf).toEqual(MONTHS.map((month) => (month < '2027-03' ? '生产部' : '销售部')))

  // June was owed when the books began: it is paid, and no expense of theirs.
  const period = monthBefore(MONTHS.at(-1)!, -1)
  const trial: Trial['list'] = (await boss.must(`GET /fin/trial?period=${period}`)).list
  const ends = new Map(trial.map(({ code, end }) => [code, end]))
  const june = sum(
    paid.filter(({ month }) => month === MONTHS[0]),
    (slip) => round(payFigures(slip).gross - slip.deduct),
  )
  expect(ends.get('1002')).toBe(-sum(paid, (slip) => payFigures(slip).net))
  expect(ends.get('2211')).toBe(-june)
  expect((await boss.must('GET /fin/periods')).list.at(-1)).toEqual({ period: '2026-07' })
})
