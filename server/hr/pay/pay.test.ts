/** A month's pay in a real company, against figures that were worked out by hand. */
import { expect, test } from 'vitest'
import { type AutoPay, payFigures } from '../../../api/hr/pay-rules'
import type { Payslip } from '../../../api/hr/payroll'
import type { Employee } from '../../../api/org/people'
import { round, sum } from '../../../api/money'
import { dayText, daysOfMonth, instantOf, isWorkDay, monthBefore, thisMonth } from '../../../api/times'
import { bookWork } from '../../production/work-done/book-work'
import { WORKORDERS } from '../../production/orders/records'
import { keepLog } from '../../production/structure/process-logs'
import { ROUTINGS } from '../../production/structure/records'
import { OTHER_COMPANY, shareTestApp } from '../../testing/app'
import { keepSlip } from './kept'
import { firstIdAt } from '../../base/database'
import { addEmployee, employeesOf } from '../../org/employees'
import { workIn } from './work'
import { saveEmployee } from '../../testing/employees'
import { approve } from '../../testing/payroll'
import { person } from '../../testing/people'

const app = await shareTestApp()
// E001 owns the company, E002 is the head of 生产部, E003 a piece worker.
const [boss, head] = [await person(app, 'admin', OTHER_COMPANY), await person(app, 'manager', OTHER_COMPANY)]
await app.signIn('staff', OTHER_COMPANY)
const month = monthBefore(thisMonth())
/**
 * The tests share one month and use different days of it: 0 to 2 and 7 for overtime, 3 for piece
 * work, 4 and 5 for leave. A new test should pick a free one.
 */
const workdays = daysOfMonth(month).filter(isWorkDay)
const slipOf = async (no: string) => boss.must(`GET /hr/pay/slip?month=${month}&no=${no}`)
const auto = () => boss.must('POST /hr/pay/auto', { month, dept: '全部部门' })

async function approveMonth() {
  const { no } = await boss.must('POST /hr/pay/submit', { month, dept: '全部部门', note: '' })
  await approve(boss, no)
}

await boss.must('POST /hr/emp/enrol', {})
const members = await boss.must('GET /hr/emps')
/**
 * Read before the entry dates are saved below, since the first test compares the sheet before and
 * after. Moved further down, it would no longer be empty.
 */
const beforeDates = (await boss.must(`GET /hr/pay/sheet?month=${month}`)).slips
for (const [no, salary, pos] of [
  ['E001', 20_000, '总经理'],
  ['E002', 8700, '计划员'],
  ['E003', 5000, '操作工'],
] as const) {
  const { name, dept: office } = members.find((each: Employee) => each.no === no)!
  // E003 gets a workshop of their own, so that their wages are accrued apart from those of the
  // office departments.
  const dept = no === 'E003' ? '针车组' : office
  await saveEmployee(app, boss.token, {
    no,
    name,
    dept,
    pos,
    salary,
    join: '2020-01-01',
    isHead: no === 'E002',
  })
}

test('who came by an account is paid for earlier months once HR has entered since when they work here', async () => {
  // No slip came for a month before the accounts' employee records had an entry date that reaches
  // back to it.
  expect(beforeDates).toEqual([])
  expect((await boss.must(`GET /hr/pay/sheet?month=${month}`)).slips).toHaveLength(3)
})

test('an entry date that an account once made up is doubted where it has set the pay', async () => {
  const today = dayText()
  // `join` and `enrolled` are the same day here, which is the mark of a date that came from the
  // account. The second row overrides `join` and so loses the mark.
  const row = { name: '', ph: '', dept: '生产部', pos: '', join: today, enrolled: today }
  const rows = [
    { ...row, no: 'E802', salary: 5000 },
    { ...row, no: 'E803', salary: 5000, join: '2020-01-01' },
  ]
  const sees = await app.database.change(async (change) => {
    const within = { ...change, session: { company: OTHER_COMPANY } }
    for (const each of rows) await addEmployee(change.sql, OTHER_COMPANY, each)
    // Relies on the two new rows coming last in the list.
    const people = (await employeesOf(change.sql, OTHER_COMPANY)).slice(-2)
    // In the company's own first month, no entry date counts.
    const founded = (at: number) =>
      change.sql`update companies set created_at = ${at} where id = ${OTHER_COMPANY}`
    // Founded long ago, so that this month isn't the company's first, in which the entry date
    // would be left out of account.
    await founded(instantOf('2020-01-01'))
    const workOf = await workIn(within, thisMonth(), people)
    await founded(Date.now())
    // The two must be gone again before the later tests, which count on three slips.
    await change.sql`delete from employees where company = ${OTHER_COMPANY} and no > 'E800'`
    return people.map((each) => [each.join, workOf(each).isDatedByAccount])
  })
  expect(sees).toEqual([
    [today, true],
    ['2020-01-01', false],
  ])
})

test('approved overtime is paid or exchanged, and only leave without pay costs a day', async () => {
  const overtime = async (date: string, hours: number) =>
    approve(boss, (await head.must('POST /hr/ot/submit', { date, hours, reason: '' })).no)
  // Overtime is approved for 8 and 6 hours, 14 in all. Exchanging one day takes 8 of them and
  // leaves 6 to be paid.
  await overtime(workdays[0]!, 8)
  await overtime(workdays[1]!, 6)
  expect(await head.must('POST /hr/ot/exchange', { days: 1 })).toMatchObject({ credit: 6 })
  // One day is leave without pay and one is annual leave, so only one of the two may show in
  // `deduct`.
  for (const [type, day] of [
    ['事假', workdays[4]!],
    ['年假', workdays[5]!],
  ])
    await approve(
      boss,
      (await head.must('POST /hr/leave/submit', { type, from: day, to: day, reason: '' })).no,
    )
  await auto()
  // 8,700 are 400 a day and 50 an hour: 6 × 50 × 1.5 for overtime, and one day's pay less.
  expect(await slipOf('E002')).toMatchObject({ base: 8700, perf: 870, ot: 450, deduct: 400 })
  const basis: AutoPay[] = await boss.must(`GET /hr/pay/basis?month=${month}`)
  // Both leaves are told, in words and in hours.
  expect(basis.find(({ detail }) => detail.includes('请假 2 天'))).toMatchObject({ leaveH: 16 })
  // Reckoning again must not add the overtime or the deduction a second time.
  await auto()
  expect(await slipOf('E002')).toMatchObject({ ot: 450, deduct: 400 })

  // What isn't paid can still be exchanged.
  await overtime(workdays[2]!, 8)
  // The 6 hours are on the slip already, but that is still open, so they count along with the 8
  // new ones.
  expect((await head.must('GET /hr/balance')).credit).toBe(14)
})

test('no order of the buttons changes a slip', async () => {
  // Answers a function, so that the lists below hold presses that haven't happened yet.
  const bonus = (amount: number) => () =>
    boss.must('POST /hr/pay/batch', { month, dept: '全部部门', field: 'bonus', amount, note: '' })
  const tax = () => boss.must('POST /hr/pay/tax', { month })
  // The bonuses of each order come to 100. The last order reckons nothing at all, and the slip
  // must be the same even so.
  const orders = [
    [auto, tax, bonus(100)],
    [tax, bonus(100), auto],
    [bonus(100), auto, tax],
    [bonus(100), tax, tax],
    [bonus(60), bonus(40)],
  ]
  const slips = []
  for (const order of orders) {
    for (const press of order) await press()
    slips.push(await slipOf('E002'))
    // Takes the 100 back, so that every order starts from the same slip.
    await bonus(-100)()
  }
  for (const slip of slips) expect(slip).toEqual(slips[0])

  // Typing a figure holds it until it is reckoned again. What is typed as it was reckoned isn't held.
  const { base, net } = { base: slips[0].base, net: payFigures(await slipOf('E002')).net }
  const type = (was: number, now: number) =>
    boss.must('POST /hr/pay/edit', { month, no: 'E002', was: { base: was }, now: { base: now } })
  await type(base, 9000)
  expect(await slipOf('E002')).toMatchObject({ base: 9000, perf: 870, typed: { base: 9000 } })
  // 8,700 is what the system reckons anyway, so typing it lifts the hold instead of fixing the
  // figure, and the net pay is the old one.
  expect(await type(9000, base)).toEqual({ net })
  expect((await slipOf('E002')).typed).not.toHaveProperty('base')

  // Nobody can be made to owe their wages.
  const { deduct } = await slipOf('E002')
  // An edit that would bring the net pay below zero is refused as a whole, unlike the batch below.
  const tooMuch = { month, no: 'E002', was: { deduct }, now: { deduct: 50_000 } }
  expect((await boss.call('POST /hr/pay/edit', tooMuch)).msg).toContain('实发不能为负数')
  const deductAll = (amount: number) =>
    boss.must('POST /hr/pay/batch', { month, dept: '全部部门', field: 'deduct', amount, note: '' })
  // For all at once, the deduction stops where the net pay reaches 0, and `less` tells for whom it
  // was cut and what was really taken.
  const { less } = await deductAll(50_000)
  const emptied = await slipOf('E002')
  expect(payFigures(emptied).net).toBe(0)
  expect(less).toContainEqual({ name: emptied.name, amount: round(emptied.deduct - deduct) })
  const { entries } = await boss.must('GET /hr/pay/log?no=E002')
  // The log has the amount that was applied, not the 50,000 that were asked for.
  expect(entries[0].changes).toEqual([{ k: 'deduct', from: deduct, to: emptied.deduct }])
  // Taking the batch back must end at the earlier deduction, although less than 50,000 had been
  // added to it.
  await deductAll(-50_000)
  expect((await slipOf('E002')).deduct).toBe(deduct)
})

test('a bonus for all, pressed by two, is paid once', async () => {
  const { slips }: { slips: Payslip[] } = await boss.must(`GET /hr/pay/sheet?month=${month}`)
  const net = sum(slips, (slip) => payFigures(slip).net)
  const bonus = { month, dept: '全部部门', field: 'bonus', amount: 500, note: '' }
  // `seen.net` is the total that the person had on the screen. The first press changes the total,
  // so the second comes with an outdated one and is refused.
  await boss.must('POST /hr/pay/batch', { ...bonus, seen: { net } })
  expect((await boss.call('POST /hr/pay/batch', { ...bonus, seen: { net } })).msg).toContain('请核对')
  expect((await slipOf('E002')).bonus).toBe(500)
  await boss.must('POST /hr/pay/batch', { ...bonus, amount: -500 })
})

test('a stored slip keeps what was typed, and what was submitted', async () => {
  const slip = await slipOf('E002')
  const typed = { base: 9000, bonus: 300, deduct: 70 }
  // Writes the slip past the routes, to show what a later reading makes of the typed figures
  // alone.
  await app.database.change(({ sql }) =>
    keepSlip({ sql, session: { company: OTHER_COMPANY } }, { ...slip, typed }),
  )
  // A typed deduction comes on top of the reckoned one: 400 for the day of leave and 70 typed make
  // 470.
  expect(await slipOf('E002')).toMatchObject({
    typed,
    perf: 870,
    deduct: 470,
  })
  // 400 are for the day that was missed.
  const now = await boss.must(`GET /hr/pay/reckoned?month=${month}&no=E002&deduct=400`)
  const { note: _, ...was } = await slipOf('E002')
  // All that is sent equals what is reckoned, so nothing stays typed: the base of 9,000, the bonus
  // of 300 and the 70 are gone.
  await boss.must('POST /hr/pay/edit', { month, no: 'E002', was, now })
  expect(await slipOf('E002')).toMatchObject({ base: 8700, deduct: 400, typed: {} })
})

test('a slip is paid as its form showed it, until it is reckoned anew', async () => {
  const edit = (was: Partial<Payslip>, now: Partial<Payslip>) =>
    boss.must('POST /hr/pay/edit', { month, no: 'E002', was, now })
  const before = await slipOf('E002')
  const { base, ot, perf, ins, fund, tax, deduct } = before
  // The net pay rises by just the 100: tax and insurance stay as the form showed them, though the
  // overtime is higher.
  expect(await edit({ ot }, { ot: ot + 100 })).toEqual({ net: payFigures(before).net + 100 })
  await boss.must('POST /hr/pay/batch', { month, dept: '全部部门', field: 'bonus', amount: 50, note: '' })
  // A bonus for all that comes later must leave the held figures alone, too.
  expect(await slipOf('E002')).toMatchObject({ base, ot: ot + 100, perf, bonus: 50, ins, fund, tax, deduct })
  await boss.must('POST /hr/pay/batch', { month, dept: '全部部门', field: 'bonus', amount: -50, note: '' })

  const anew = await boss.must(`GET /hr/pay/reckoned?month=${month}&no=E002&deduct=${deduct}`)
  // Sending the figures reckoned anew releases what the first edit held, so the slip is back where
  // it began.
  await edit({ ot: ot + 100 }, anew)
  expect(await slipOf('E002')).toMatchObject({ ...anew, typed: {} })
  expect(payFigures(anew)).toEqual(payFigures(before))
})

test('a piece worker gets what the reports promised, and is named where there are none', async () => {
  const idle = (await auto()).idle
  // Without any reports, the piece worker falls back on the salary of 5,000 and is the one who is
  // named as idle.
  expect([idle.length, (await slipOf('E003')).base]).toEqual([1, 5000])
  await app.database.change(async ({ sql }) => {
    const within = { sql, session: { company: OTHER_COMPANY } }
    const log = {
      rt: '裁切',
      stepId: 0,
      seq: 1,
      step: '裁切',
      mode: '计件',
      by: '',
      worker: 'u3',
      date: workdays[3]!,
      qty: 10,
      unit: '件',
    }
    await keepLog(within, { ...log, rate: 1.5, wage: 15 } as never)
    await keepLog(within, { ...log, rate: 0, wage: 0 } as never)
    // 0.01 万件 are 100 pieces, so the quantity has to be turned into single pieces before it is
    // priced.
    await keepLog(within, { ...log, rate: 0, wage: 0, qty: 0.01, unit: '万件' } as never)
  })
  expect((await auto()).idle).toEqual([])
  // The first report brings its 15. The other two have no rate and come to 13.2 for 10 + 100
  // pieces, or 0.12 apiece.
  expect(await slipOf('E003')).toMatchObject({ base: 28.2, ot: 0, perf: 0 })

  // A report on a work order earns what the product's routing pays for the operation.
  await app.database.change(async ({ sql }) => {
    const within = { sql, session: { company: OTHER_COMPANY, user: 3, name: '' } }
    // The order has no operations of its own, so the rate has to come from the routing, whose
    // product name is only the beginning of the order's.
    const order = { no: 'WO-1', prod: '收纳盒 40L', unit: '件', qty: 1000, done: 0, ops: [], st: '生产中' }
    await WORKORDERS.put(within, order as never)
    const step = { id: 1, name: '注塑', mode: '计件', rate: 0.1, outUnit: '件', ins: [] }
    await ROUTINGS.put(within, { code: 'RT-01', prod: '收纳盒', unit: '件', steps: [step] } as never)
    const report = { wo: 'WO-1', by: { id: 'u3', name: '' }, qty: 100, day: workdays[3]! }
    for (const at of ['注塑', '打样']) await bookWork(within, { at, ...report })
  })
  await auto()
  // 注塑 pays 100 × 0.1 = 10 by the routing. 打样 isn't in it, and its 100 pieces bring 12, again 0.12
  // apiece.
  expect(await slipOf('E003')).toMatchObject({ base: 28.2 + 10 + 12 })
})

test('only what was approved is paid, and nobody but the owner touches their own slip', async () => {
  const raise = (who: typeof head, no: string, bonus: number, was = 0) =>
    who.call('POST /hr/pay/edit', { month, no, was: { bonus: was }, now: { bonus } })
  // The head may edit pay, but not their own. The owner does it for them below.
  expect((await raise(head, 'E002', 50_000)).msg).toContain('自己的工资条')
  await approveMonth()
  // The books have begun by then.
  const items = [
    { code: '1002', debit: 1, credit: 0 },
    { code: '4001', debit: 0, credit: 1 },
  ]
  await boss.must('POST /fin/voucher', { id: 0, period: month, vdate: '', attach: 0, summary: '', items })
  const net = payFigures(await slipOf('E002')).net
  const own = { month, no: 'E002', seen: { net } }
  expect((await head.call('POST /hr/pay/pay', own)).msg).toContain('自己的工资条')

  // The bonus is raised after the approval. Paying is refused even though `seen` has the new
  // total, as the slip is no longer what was approved.
  await raise(boss, 'E002', 50_000)
  expect((await boss.call('POST /hr/pay/pay', { ...own, seen: { net: net + 50_000 } })).msg).toContain(
    '重新提交核算',
  )
  // With the old amount back, the slip is as it was approved and can be paid without another
  // submission.
  await raise(boss, 'E002', 0, 50_000)
  // Two payments start at the same time. Just one may succeed, and it counts one slip.
  const both = await Promise.all([1, 2].map(() => boss.call('POST /hr/pay/pay', own)))
  expect(both.filter(({ ok }) => ok)).toMatchObject([{ data: { count: 1 } }])
  // Once the slip is paid, its overtime is used up, so the hours can't become a day off as well.
  expect((await head.call('POST /hr/ot/exchange', { days: 1 })).msg).toContain('已计入工资条的加班不能再兑换')
  expect((await raise(boss, 'E002', 1)).msg).toContain('请先撤回')
  // Reads the first voucher in the list, so each check has to come right after the step that
  // booked it.
  const accrued = async () => (await boss.must(`GET /fin/voucher/list?period=${month}`)).list[0]!.items
  // 8,700 of salary, 870 of performance pay and 1,050 for 14 hours of overtime, less the 400, are
  // 10,220.
  expect(await accrued()).toMatchObject([{ subject_code: '5101', debit: 10_220 }, { subject_code: '2211' }])

  // Whose people report work is a workshop, though its name doesn't tell.
  const rest = [await slipOf('E001'), await slipOf('E003')]
  await boss.must('POST /hr/pay/pay', { month, seen: { net: sum(rest, (slip) => payFigures(slip).net) } })
  // The owner's 20,000 with a tenth as performance pay are 22,000, and E003's pieces are the 50.2.
  // Departments with different accounts get lines of their own.
  expect(await accrued()).toMatchObject([
    { subject_code: '6602', debit: 22_000 },
    { subject_code: '5101', debit: 50.2 },
    { subject_code: '2211' },
  ])
  await boss.must('POST /hr/pay/revoke', { month, no: 'E003' })
  // Revoking books the same amount with a minus instead of removing the earlier voucher.
  expect(await accrued()).toMatchObject([{ subject_code: '5101', debit: -50.2 }, { subject_code: '2211' }])

  // A chosen account stays with the department, whatever that is called later.
  const { id } = (await boss.must('POST /dept/save', { name: '针车组' })).at(-1)!
  await boss.must('POST /dept/save', { id, was: { wages: '' }, now: { wages: '6604' } })
  await boss.must('POST /dept/save', { id, was: { name: '针车组' }, now: { name: '销售样品组' } })
  await boss.must('POST /hr/pay/pay', { month, no: 'E003', seen: { net: payFigures(rest[1]!).net } })
  // The account chosen for the department holds after the renaming, though the new name speaks of
  // sales.
  expect(await accrued()).toMatchObject([{ subject_code: '6604', debit: 50.2 }, { subject_code: '2211' }])
  await boss.must('POST /hr/pay/revoke', { month, no: 'E003' })
})

test('what is settled after payday comes with the next slip, and the paid one stays', async () => {
  const before = await slipOf('E002')
  const next = async () => (await boss.must(`GET /hr/pay/slip?month=${thisMonth()}&no=E002`)) as Payslip
  const raise = { no: 'E002', from: month, was: { salary: 8700 }, now: { salary: 9000 } }
  // E002's slip is paid by now, so a raise dated back to that month can reach only the next one.
  await boss.must('POST /hr/emp/save', raise)
  expect((await next()).late).toMatchObject([
    { month, why: expect.stringContaining('基本工资 ¥8,700 → ¥9,000') },
  ])
  await boss.must('POST /hr/emp/save', { ...raise, was: raise.now, now: raise.was })
  // With the old salary again, the month is worth just what was paid, and nothing is left to
  // settle.
  expect((await next()).late).toEqual([])
  expect(await slipOf('E002')).toEqual(before)
})

test('overtime that was approved after payday comes with the next slip, or is exchanged for a day off, but not both', async () => {
  const { credit } = await head.must('GET /hr/balance')
  const late = async (date: string) =>
    approve(boss, (await head.must('POST /hr/ot/submit', { date, hours: 8, reason: '' })).no)
  const next = async () => (await boss.must(`GET /hr/pay/slip?month=${thisMonth()}&no=E002`)) as Payslip
  await late(workdays[7]!)
  const why = '加班费 ¥1,050 → ¥1,650'
  // 8 hours at 50 × 1.5 are 600. They are added to the 1,050 that the paid slip has for its 14
  // hours.
  expect((await next()).late).toEqual([{ month, amount: 600, otH: 8, why }])
  expect((await head.must('GET /hr/balance')).credit).toBe(credit + 8)
  await head.must('POST /hr/ot/exchange', { days: 1 })
  const { late: left, ot } = await next()
  // The exchange has used up the 8 hours, so the 600 must vanish from the next slip.
  expect(left).toEqual([])
  const again = { month: thisMonth(), no: 'E002', was: { ot }, now: { ot: ot + 600 }, twins: {} }
  // Typing the same 600 by hand would pay for hours that were already given as time off.
  expect((await boss.call('POST /hr/pay/edit', again)).msg).toContain('兑换为调休')
})

test('a newcomer is taxed from the month of entry, and who has left is still paid', async () => {
  // The salary of 35,000 and a tenth of it as performance pay give the 38,500 below.
  const row = { name: '新人', ph: '13700000001', dept: '销售部', pos: '经理', salary: 35_000 }
  await boss.must('POST /hr/emp/import', { rows: [{ ...row, join: `${month}-01` }] })
  await boss.must('POST /hr/pay/tax', { month })
  // 38,500 less 6,738 of insurance and fund and 5,000 without tax leave 26,762, at 3 %.
  expect((await slipOf('E004')).tax).toBe(803)
  await saveEmployee(app, boss.token, { no: 'E004', name: '新人', dept: '销售部', pos: '经理', st: '离职' })
  expect((await boss.must('GET /hr/emps')).at(-1)).toMatchObject({ left: dayText() })
  const has = async (of: string) =>
    (await boss.must(`GET /hr/pay/sheet?month=${of}`)).slips.some(({ no }: Payslip) => no === 'E004')
  // Leaving today keeps the slip of the last month and also this month's, in which they were still
  // employed.
  expect([await has(month), await has(thisMonth())]).toEqual([true, true])
})

test('a calculation belongs to its department also after that has taken another one’s place', async () => {
  const submit = () => boss.call('POST /hr/pay/submit', { month, dept: '销售一组', note: '' })
  await boss.must('POST /dept/save', { name: '销售一组' })
  await saveEmployee(app, boss.token, { no: 'E003', name: '李小满', dept: '销售一组', pos: '' }, month)
  // Nobody decides on this calculation, so it still waits when the same department is submitted
  // again.
  const { no } = (await submit()).data!
  const { id: gone } = (await boss.must('GET /dept/list')).at(-1)!
  await boss.must('POST /dept/del', { id: gone })
  await boss.must('POST /dept/save', { name: '销售二组' })
  const { id } = (await boss.must('GET /dept/list')).at(-1)!
  // A new department takes the name of the deleted one. Its name alone would not tell which of the
  // two the calculation was made for.
  await boss.must('POST /dept/save', { id, was: { name: '销售二组' }, now: { name: '销售一组' } })
  expect((await submit()).msg).toBe(`该部门本月核算单正在审批中：${no}`)
})

test('beginning late costs pay, except on a day of the company’s first month on which the record was made', async () => {
  const row = { name: '晚到', ph: '13700000002', dept: '销售部', pos: '经理', salary: 8700 }
  await boss.must('POST /hr/emp/import', { rows: [{ ...row, join: `${month}-16` }] })
  const { no } = (await boss.must('GET /hr/emps')).at(-1)!
  // Entering on the 16th leaves well under 6,000 of the 8,700.
  expect((await slipOf(no)).base).toBeLessThan(6000)
  // The company now begins on the 10th of that month. That alone doesn't bring the full salary,
  // because the record was made later than the entry date.
  const begin = instantOf(`${month}-10`)
  await app.database.change(
    ({ sql }) => sql`update companies set created_at = ${begin} where id = ${OTHER_COMPANY}`,
  )
  expect((await slipOf(no)).base).toBeLessThan(6000)
  // An id tells when its row was made. One from the 16th makes the record as old as the entry
  // date, and then the whole month is paid.
  const made = firstIdAt(instantOf(`${month}-16`))
  await app.database.change(
    ({ sql }) => sql`update employees set id = ${made} where company = ${OTHER_COMPANY} and no = ${no}`,
  )
  expect((await slipOf(no)).base).toBe(8700)

  // In a month's first days, the new month's sheet names the one that is still to be paid.
  const late = async () => (await boss.must(`GET /hr/pay/sheet?month=${thisMonth()}`)).late
  // Some slips of the month are paid, so it isn't named as late. After the paid ones are revoked
  // below, it is.
  expect(await late()).toBeUndefined()
  const { slips } = await boss.must(`GET /hr/pay/sheet?month=${month}`)
  for (const { no, st } of slips) if (st === '已发放') await boss.must('POST /hr/pay/revoke', { month, no })
  expect(await late()).toBe(month)

  // The money may be with the employee already, also when the slip is reckoned anew.
  await auto()
  const submission = { month, dept: '全部部门', nos: ['E002'], note: '' }
  // E002 was paid and revoked before. Reckoned anew, the slip is the same as it was approved, so
  // there is nothing to submit.
  expect((await boss.call('POST /hr/pay/submit', submission)).msg).toContain('没有变动')
  await boss.must('POST /hr/pay/edit', { month, no: 'E002', was: { bonus: 0 }, now: { bonus: 100 } })
  const again = await boss.must('POST /hr/pay/submit', submission)
  const { vals } = await boss.must(`GET /approval/doc?no=${again.no}`)
  // After the bonus, the approval's text has to say that only the difference is to be transferred,
  // or the wages would be sent twice.
  expect(vals['核算说明']).toMatch(/^已核算过、只转差额的 1 人：/)
})
