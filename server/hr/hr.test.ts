/*
 * Drives the personnel, attendance, leave, overtime, pay and assessment endpoints of one shared
 * app as an owner, a department head and a worker, and checks what each of them may do and see.
 * The tests share one company and its data, so they must run in the order written: later ones
 * count on the records, quotas, groups and renamed departments that earlier ones leave behind.
 * Past and future moments are played by faking the clock. Where no endpoint can bring about a
 * state, a test writes to the database directly.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { ProcessLog } from '../../api/production/structure/process-logs'
import { editOf } from '../../api/edits'
import type { StatementLine } from '../../api/finance/ledger/reports'
import type { PunchLine } from '../../api/hr/attendance'
import { payFigures } from '../../api/hr/pay-rules'
import type { Shift } from '../../api/hr/roster'
import type { Anomaly } from '../../api/hr/statistics'
import type { Employee } from '../../api/org/people'
import { dayText, daysFrom, instantOf, lastDayOf, thisMonth } from '../../api/times'
import { FLOWS, TEMPLATES } from '../approval/forms/lists'
import { keepLog } from '../production/structure/process-logs'
import { OTHER_COMPANY, shareTestApp } from '../testing/app'
import { FIELD_PUNCH, saveEmployee } from '../testing/employees'
import { person } from '../testing/people'
import { bookedFor } from '../testing/books'
import { OFFICE_HOURS } from '../../api/hr/office-hours'
import { daysOf } from './attendance/days'
import { LEAVES } from './applications/request-records'

const app = await shareTestApp()
// Without this, a test that fails under a faked clock would hand its date on to the next one,
// whose dayText() would then be wrong.
afterEach(() => vi.useRealTimers())

// Once enrolled, they are E001 of 总经办, E002 of 生产部 and E003, a piece worker of 后道车间.
const [boss, head, worker] = [
  await person(app, 'admin', OTHER_COMPANY),
  await person(app, 'manager', OTHER_COMPANY),
  await person(app, 'staff', OTHER_COMPANY),
]
const month = thisMonth()
/**
 * The seven days from the 8th hold exactly one Monday, so these three days fall between the 8th
 * and the 16th. That keeps them inside the month and clear of the leave taken from the 1st to the
 * 4th. A bare date is parsed as UTC, hence getUTCDay.
 */
const [monday, tuesday, wednesday] = daysFrom(
  daysFrom(`${month}-08`, 7).find((day) => new Date(day).getUTCDay() === 1)!,
  3,
) as [string, string, string]
const PICTURE = 'data:image/png;base64,AAAA'

test('every member gets one record, of which others see only what is theirs to see', async () => {
  await worker.must('POST /hr/emp/enrol', {})
  // The second enrolment must not add anybody again: the person imported next still becomes E004.
  await head.must('POST /hr/emp/enrol', {})
  const row = {
    name: '新人',
    ph: '13700000001',
    dept: '生产部',
    pos: '计划员',
    join: '2020-01-01',
    salary: 8700,
  }
  expect(await boss.must('POST /hr/emp/import', { rows: [row] })).toMatchObject({ count: 1 })
  // The same row again finds its person by personKey, and as they already have a salary there is
  // nothing to fill in either.
  expect(await boss.must('POST /hr/emp/import', { rows: [row] })).toMatchObject({ count: 0 })
  await boss.must('POST /hr/emp/save', { no: 'E004', was: { cno: '' }, now: { cno: 'HT-1' } })
  // Reduces the last employee on the list, E004, to their number, whether a contract number is
  // shown, and the salary. A hidden salary reads as undefined.
  const seen = async (by: typeof boss) =>
    (await by.call('GET /hr/emps')).data!.map(({ no, cno, salary }) => [no, Boolean(cno), salary]).at(-1)
  // The owner sees contract and pay, the head of the same department the contract alone, and a
  // worker neither.
  expect([await seen(boss), await seen(head), await seen(worker)]).toEqual([
    ['E004', true, 8700],
    ['E004', true, undefined],
    ['E004', false, undefined],
  ])
  // Whoever joined by their account has been here for long.
  for (const no of ['E001', 'E002', 'E003'])
    await boss.must('POST /hr/emp/save', { no, was: {}, now: { join: '2020-01-01' } })
  // The head claims E003 for their own department in the data they send. The refusal shows that
  // the stored department decides, not the sent one.
  const resigned = { no: 'E003', name: '李小满', dept: '生产部', pos: '', st: '离职' as const }
  expect((await saveEmployee(app, head.token, resigned)).msg).toBe('只能修改本部门员工的档案')
  expect((await head.call('GET /hr/dossier?no=E003')).ok).toBe(false)
})

test('a night shift is punched inside the fence, once, across midnight', async () => {
  // `coord` is the centre of the fence, and `flex` 0 leaves no tolerance, so the minutes expected
  // below are exact. Several later tests look this group up or rely on it being there.
  const night = {
    ...OFFICE_HOURS,
    id: 0,
    name: '夜班',
    in: '20:00',
    out: '05:00',
    flex: 0,
    coord: '120,36',
    users: ['E003'],
  }
  // A text that isn't a pair of coordinates can't serve as the centre of a fence.
  expect((await boss.call('POST /att/group/save', { ...night, coord: '定位中…' })).ok).toBe(false)
  await boss.must('POST /att/group/save', night)
  const [first, second] = [dayText(-2), dayText(-1)]
  // Sets the clock, punches as the worker and answers the last line of the reply, or the refusal's
  // message. Just Date is faked, because the app's real timers must go on running while the
  // request is served.
  async function punch(time: string, out: boolean, coord = '120.001,36') {
    vi.useFakeTimers({ toFake: ['Date'], now: instantOf(time) })
    const { data, msg } = await worker.call('POST /att/punch', { out, coord })
    return data?.at(-1) ?? msg
  }
  // 0.01 degrees of longitude at latitude 36 are about 111.3 km × 0.01 × 0.81, or 900 metres. The
  // default position is 0.001 degrees off, some 90 metres, and is accepted.
  expect(await punch(`${first} 19:55`, false, '120.01,36')).toContain('距打卡点：900 米')
  expect(await punch(`${first} 19:55`, false)).toBe('✅ 准时打卡')
  expect(await punch(`${first} 19:55`, false)).toBe('已于 19:55 打过上班卡')
  // The shift ends at 05:00, so 04:50 is ten minutes early although the calendar day has changed.
  expect(await punch(`${second} 04:50`, true)).toBe('⚠️ 早退 10 分钟')
  expect(await punch(`${second} 05:10`, true)).toBe('今日已完成上下班打卡')
  // The same calendar day on which the last shift ended also takes the start of the next one.
  expect(await punch(`${second} 19:00`, false)).toBe('✅ 准时打卡')
  vi.useRealTimers()
  // The newest day comes first, so index 1 is the shift before last. It is filed under the day on
  // which it began, with the clock-out of the following morning.
  expect((await worker.must('GET /att/mine')).log[1]).toEqual({
    day: first,
    in: '19:55',
    out: '04:50',
    st: '早退',
  })
})

test('a field punch counts once somebody else has confirmed it', async () => {
  const { no, anomaly } = await head.must('POST /att/field/submit', FIELD_PUNCH)
  expect(anomaly).toEqual(['位置无坐标'])
  // The head can't confirm their own punch, and the worker may not confirm anybody's. Both
  // refusals must leave it waiting.
  for (const who of [head, worker])
    expect((await who.call('POST /att/field/decide', { no, ok: true, op: '' })).ok).toBe(false)
  expect(await boss.must('GET /att/field/waiting')).toHaveLength(1)
  await boss.must('POST /att/field/decide', { no, ok: true, op: '' })
  expect(await boss.must('GET /att/field/waiting')).toEqual([])
  // The day counts now, after the confirmation, for the person as well as on the month's sheet.
  // The head's sheet lists E002 and E004 but not E003 of another department.
  expect((await head.must('GET /att/mine')).month.days).toBe(1)
  expect((await head.must('GET /att/month')).people).toMatchObject([
    { emp: 'E002', days: 1 },
    { emp: 'E004', days: 0 },
  ])
  // Of the report's cells after the name and department, the fourth counts the days away from the plant.
  const report = (await boss.must('GET /report/table?k=att')).rows as { cells: unknown[] }[]
  // Name and department take the cells 0 and 1, so the fourth one after them has index 5. The rows
  // run from E001 to E004, and the 1 is the head's.
  expect(report.map(({ cells }) => cells[5])).toEqual([0, 1, 0, 0])
  // The position looks valid here, but the `unlocated` flag makes it an anomaly all the same.
  const lost = await worker.must('POST /att/field/submit', { ...FIELD_PUNCH, loc: '120,36', unlocated: true })
  expect(lost.anomaly).toEqual(['未能定位，位置为厂区默认坐标'])
  // Rejected, so that it adds no day to the worker's month.
  await boss.must('POST /att/field/decide', { no: lost.no, ok: false, op: '位置不明' })
})

test('a fix card reaches who decides about it, and the decision reaches who asked', async () => {
  // The list starts with the newest notice. Without one, this gives undefined instead of failing.
  const newest = async (who: typeof boss) => (await who.must('GET /notice/list')).list[0]?.title
  // The worker clocked out ten minutes early that day.
  const card = { date: dayText(-2), period: '下班卡', reason: '手机没电' } as const
  const { id, name } = await worker.must('POST /att/fix/submit', card)
  expect(await newest(head)).toBe(`🩹 ${name} 申请补卡，请审批`)
  // The owner decides although the head was the one notified.
  await boss.must('POST /att/fix/decide', { no: id, ok: true })
  expect(await newest(worker)).toBe(`✅ 补卡已通过：${card.date}`)
  const { log } = await worker.must('GET /att/mine')
  // The card replaces the early leaving of the night shift test: that day's state turns from 早退 to
  // 已确认.
  expect(log.find(({ day, out }: PunchLine) => day === card.date && out)?.st).toBe('已确认')
})

test('a missed punch is asked for once, and only for a day on which one was here', async () => {
  const ask = (date: string, period: string) =>
    worker.call('POST /att/fix/submit', { date, period, reason: '忘记' })
  const day = dayText(-9)
  // The list is in order of number, so index 2 is E003, the worker.
  const { no } = (await boss.must('GET /hr/emps'))[2]!
  // Joining ten days ago puts day -9 just inside their employment and day -11 outside it.
  await boss.must('POST /hr/emp/save', { no, was: { join: '2020-01-01' }, now: { join: dayText(-10) } })
  expect((await ask(day, '上班卡')).ok).toBe(true)
  // A card for both punches overlaps the one already asked for, so it is refused. The clock-out
  // alone is still free, as the next line shows.
  expect((await ask(day, '上下班卡')).msg).toContain('不能重复申请')
  expect((await ask(day, '下班卡')).ok).toBe(true)
  expect((await ask(dayText(-11), '上班卡')).msg).toContain('还未入职')
  // The early join date has to come back: the last test asks for cards of days 20 and 21 ago,
  // which would otherwise lie before it.
  await boss.must('POST /hr/emp/save', { no, was: { join: dayText(-10) }, now: { join: '2020-01-01' } })
})

test('whoever works until after midnight clocks out of yesterday’s shift, and a night shift is no lateness', async () => {
  // Days this far back carry no punches of other tests.
  const [day, nextDay] = [dayText(-41), dayText(-40)]
  const at = (time: string) => vi.useFakeTimers({ toFake: ['Date'], now: instantOf(time) })
  const punch = (out: boolean) => boss.must('POST /att/punch', { out, coord: '' })
  at(`${day} 08:20`)
  await punch(false)
  // Clocking out at 00:40 belongs to the shift of the day before and is no early leaving. It also
  // frees the owner to begin the new day's shift at 08:20.
  at(`${nextDay} 00:40`)
  expect(await punch(true)).toEqual(['下班打卡成功', '时间：00:40', '考勤组：行政班'])
  at(`${nextDay} 08:20`)
  expect((await punch(false)).at(-1)).toBe('✅ 准时打卡')

  // The roster only says that it is a night shift. The company has a group that works at night.
  const { name } = (await boss.must('GET /hr/emps'))[1]!
  // No group is sent with this shift. The punch below still has to find the 20:00 start, which the
  // head's usual group doesn't have.
  await boss.must('POST /hr/shift/save', { date: nextDay, bz: '一车间', who: name, cls: '晚班' })
  at(`${nextDay} 19:50`)
  expect(await head.must('POST /att/punch', { out: false, coord: '120,36' })).toContain(
    '考勤组：夜班（20:00 上班）',
  )
})

test('the roster’s hours hold for their day, and a passed field punch is followed by clocking out', async () => {
  const [day, nextDay] = [dayText(-4), dayText(-3)]
  const at = (hm: string, on = day) => vi.useFakeTimers({ toFake: ['Date'], now: instantOf(`${on} ${hm}`) })
  // The id was given by the server when the night shift test saved the group, so it is looked up
  // by name.
  const group = (await boss.must('GET /lists/window?list=attGroups')).rows.find(
    ({ name }: { name: string }) => name === '夜班',
  )!.id
  const { name } = (await boss.must('GET /hr/emps'))[1]!
  const shift = { date: day, bz: '一车间', who: name }
  // A shift needs somebody on record: a name that nobody has is refused.
  expect((await boss.call('POST /hr/shift/save', { ...shift, who: '没有这人', cls: '晚班' })).ok).toBe(false)
  await boss.must('POST /hr/shift/save', { ...shift, cls: '早班' })
  // The second shift for the same person and day takes the place of the first, so 晚班 is what the
  // head sees at 20:00.
  await boss.must('POST /hr/shift/save', { ...shift, cls: '晚班', group })
  at('20:00')
  expect(await head.must('GET /hr/shift/today')).toMatchObject({ cls: '晚班' })
  const punch = (out: boolean) => head.must('POST /att/punch', { out, coord: '120,36' })
  expect((await punch(false)).at(-1)).toBe('✅ 准时打卡')
  at('05:00', nextDay)
  await punch(true)
  // The roster covers `day` alone. As the head has clocked out of the night shift, dutiesAt may go
  // on to the next day, where their own group's hours apply and 08:30 is the start.
  at('08:30', nextDay)
  expect(await punch(false)).toContain('考勤组：行政班（08:30 上班）')

  // The clock goes back to the first morning, now for the owner, who has no punches on that day.
  at('08:20')
  const field = {
    reason: '送货',
    type: '送货',
    kind: '上班打卡',
    loc: '客户',
    unlocated: false,
    photo: 'a.png',
  }
  // A punch that still waits to be confirmed is followed by it as well.
  const { no } = await boss.must('POST /att/field/submit', { ...field, picture: PICTURE })
  expect((await boss.must('GET /att/mine')).in).toBe('待确认')
  at('17:40')
  // Clocking out works while the morning's punch is still unconfirmed. Otherwise the evening would
  // be lost whenever the confirmation comes late.
  expect((await boss.must('POST /att/punch', { out: true, coord: '' }))[0]).toBe('下班打卡成功')
  await boss.must('POST /att/field/decide', { no, ok: true, op: '' })
  // Confirming the morning afterwards must not wipe out the time of the evening.
  expect(await boss.must('GET /att/mine')).toMatchObject({ in: '已确认', out: '17:40' })
})

test('whoever never punches is missed on no screen', async () => {
  // A Monday between 20 and 14 days ago is a working day on which no other test punches.
  const day = daysFrom(dayText(-20), 7).find((each) => new Date(each).getUTCDay() === 1)!
  vi.useFakeTimers({ toFake: ['Date'], now: instantOf(`${day} 12:00`) })
  const { abnormal } = await boss.must('GET /att/stats')
  // E003 works at night, and E004 has no punch at all.
  const missed = abnormal.map(({ emp, type }: Anomaly) => `${emp} ${type}`)
  // At noon the two on office hours are missing.
  expect(missed).toEqual(['E001 缺卡', 'E002 缺卡'])
  // The risk screen must come to the same number as the statistics.
  expect((await boss.must('GET /hr/risk')).summary.absent).toBe(2)
})

// Follows two requests of four days against a quota of five. The first is withdrawn, the second
// passes one level and is rejected at the next, and the used days are checked after each turn.
test('leave is each person’s own, comes back with a withdrawal or rejection, and follows its document', async () => {
  // Asks for leave from the 1st to the given day of the month, so `days` must be a single digit.
  const ask = (days: number) =>
    worker.call('POST /hr/leave/submit', {
      type: '事假',
      from: `${month}-01`,
      to: `${month}-0${days}`,
      reason: '',
    })
  const used = async (who = worker) => (await who.must('GET /hr/balance')).quota.personal.used
  const first = (await ask(4)).data!.no
  // A request takes its days while it still waits: 4 of 5 are gone, so another 2 don't fit. The
  // head's own quota is untouched.
  expect([await used(), await used(head), (await ask(2)).msg]).toEqual([
    4,
    0,
    expect.stringContaining('事假 剩余 1 天'),
  ])
  // Withdrawing gives the four days back, without which the next request would be refused.
  await worker.must('POST /approval/withdraw', { no: first })
  const second = (await ask(4)).data!.no
  const numbers = (rows: { no: string }[]) => rows.map(({ no }) => no)
  const waiting = async () =>
    numbers(
      (await boss.must('GET /lists/window?list=leaves')).rows.filter(
        ({ st }: { st: string }) => st === '待审批',
      ),
    )
  expect(await waiting()).toEqual([second])
  expect(numbers(await worker.must('GET /hr/leave/mine'))).toEqual([second, first])
  // The summary per person counts withdrawn requests too: two requests with 4 + 4 = 8 days, one of
  // which waits.
  expect(await boss.must('GET /hr/leave/people')).toMatchObject([
    { emp: 'E003', count: 2, days: 8, waiting: 1 },
  ])
  expect(await head.must('GET /hr/leave/mine')).toEqual([])
  // Taking up the withdrawn request again needs four days, while the second one leaves a single
  // day.
  expect((await worker.call('POST /approval/resubmit', { no: first })).msg).toContain('额度不足')
  // Nobody was drawn at the first level, so whoever leads the worker's department, or one above it, may decide there.
  expect((await head.call('POST /hr/leave/decide', { no: second, ok: true })).msg).toContain('正在等待 岚峪')
  // Puts the worker's department below the head's on the chart, or takes it off and back to the
  // top. It writes to the table directly, so the same head can be tested with and without
  // authority over the worker.
  const place = (onChart: boolean) =>
    app.database.change(
      ({
        sql,
      }) => sql`update departments set on_chart = ${onChart}, parent_id = case when ${onChart} = 0 then 0 else (
        select id from departments where company = ${OTHER_COMPANY} and name = '生产部') end
        where company = ${OTHER_COMPANY} and name = '后道车间'`,
    )
  await place(true)
  // Above three days the flow has a second level, which the head can't take as well.
  expect(await head.must('POST /hr/leave/decide', { no: second, ok: true })).toEqual({ st: '待审批' })
  await place(false)
  // Off the chart again, the head is turned away as before.
  expect((await head.call('POST /hr/leave/decide', { no: second, ok: true })).msg).toContain('正在等待 岚峪')
  // The first level was step 0, so the owner rejects at step 1. The days come back even though one
  // level had agreed.
  await boss.must('POST /approval/decide', { no: second, step: 1, ok: false, op: '' })
  expect([await used(), await waiting()]).toEqual([0, []])
})

// Monday to Wednesday makes three days of annual leave. Ending it after one must change the
// request, the quota and the month's attendance alike.
test('a leave that ended early gives its other days back', async () => {
  const ask = { type: '年假', from: monday, to: wednesday, reason: '' }
  const used = async () => (await worker.must('GET /hr/balance')).quota.annual.used
  const { no } = await worker.must('POST /hr/leave/submit', ask)
  // Leave that still waits can't be ended early; it has to pass first.
  expect((await boss.call('POST /hr/leave/end', { no, days: 1 })).msg).toContain('待审批')
  await boss.must('POST /hr/leave/decide', { no, ok: true })
  expect(await used()).toBe(3)
  // The person on leave may not shorten it themselves.
  expect((await worker.call('POST /hr/leave/end', { no, days: 1 })).ok).toBe(false)
  await boss.must('POST /hr/leave/end', { no, days: 1 })
  // With one day left, the end moves to the first day.
  expect((await worker.must('GET /hr/leave/mine'))[0]).toMatchObject({ no, days: 1, to: monday })
  expect([await used(), (await worker.must('GET /att/mine')).month.leave]).toEqual([1, 1])
  expect((await worker.must('GET /notice/list')).list[0].title).toBe('📝 请假天数已更正')
  // Zero days means that the leave wasn't taken at all, so nothing remains counted.
  await boss.must('POST /hr/leave/end', { no, days: 0 })
  expect([await used(), (await worker.must('GET /att/mine')).month.leave]).toEqual([0, 0])
})

test('passed overtime of the wrong day counts on the right one, or not at all', async () => {
  const credit = async () => (await worker.must('GET /hr/balance')).credit
  const before = await credit()
  const { no } = await worker.must('POST /hr/ot/submit', { date: monday, hours: 3, reason: '' })
  await boss.must('POST /hr/ot/decide', { no, ok: true })
  expect((await worker.call('POST /hr/ot/correct', { no, date: wednesday, hours: 2 })).ok).toBe(false)
  // Moves three hours from Monday to two on Wednesday. The credit must rise by 2 in all, not by 3
  // or 5.
  await boss.must('POST /hr/ot/correct', { no, date: wednesday, hours: 2 })
  expect((await worker.must('GET /hr/ot/mine'))[0]).toMatchObject({ no, date: wednesday, hours: 2 })
  expect(await credit()).toBe(before + 2)
  // Zero hours take back the whole credit, so the exchange tested later starts without leftovers.
  await boss.must('POST /hr/ot/correct', { no, date: wednesday, hours: 0 })
  expect(await credit()).toBe(before)
})

test('a leave across New Year takes from each year’s days what lies in it', async () => {
  const year = Number(dayText().slice(0, 4))
  const annual = async () => (await worker.must('GET /hr/balance')).quota.annual.used
  const ask = (to: string) =>
    worker.call('POST /hr/leave/submit', { type: '年假', from: `${year}-12-30`, to, reason: '' })
  const before = await annual()
  // From 30 December to 11 January, 2 days lie in this year and 11 in the next. The next year has
  // 10, so the request fails there, whatever is left of this year.
  expect((await ask(`${year + 1}-01-11`)).msg).toContain(`年假 ${year + 1} 年 剩余 10 天，本次申请 11 天`)
  const { no } = (await ask(`${year + 1}-01-10`)).data!
  // One day shorter, it fits: 2 days come from this year and 10 from the next, which are then used
  // up.
  expect(await annual()).toBe(before + 2)
  // The form shows the year of the chosen days.
  const next = await worker.must(`GET /hr/balance?year=${year + 1}`)
  expect(next.quota.annual).toEqual({ total: 10, used: 10 })
  // Withdrawn, so that the days of both years are free again.
  await worker.must('POST /approval/withdraw', { no })
})

test('a leave whose document is missing or has ended is settled by an administrator', async () => {
  const company = { company: OTHER_COMPANY }
  const ask = (day: string) =>
    worker.must('POST /hr/leave/submit', { type: '病假', from: day, to: day, reason: '' })
  const [lost, ended] = [await ask(`${month}-20`), await ask(`${month}-21`)]
  // Rejecting the document settles its leave as well. The `put` below then restores the record as
  // it was when filed, which leaves a leave waiting for a document that has already ended.
  await boss.must('POST /approval/decide', { no: ended.no, step: 0, ok: false, op: '' })
  await app.database.change(async ({ sql }) => {
    // The other case: the leave waits, but its document is gone.
    await sql`delete from approval_documents where company = ${OTHER_COMPANY} and no = ${lost.no}`
    await LEAVES.put({ sql, session: company }, ended)
  })
  for (const { no } of [lost, ended]) {
    // With no document to follow, the head can't decide. The owner can, and settles the first as
    // passed and the second as rejected.
    expect((await head.call('POST /hr/leave/decide', { no, ok: true })).msg).toContain('请由管理层在此处理')
    expect(await boss.must('POST /hr/leave/decide', { no, ok: no === lost.no })).toEqual({
      st: no === lost.no ? '已通过' : '已驳回',
    })
  }
  // Just the passed one of the two sick days is used.
  expect(await worker.must('GET /hr/balance')).toMatchObject({ quota: { sick: { used: 1 } } })
  // The newest notice comes first, so the leave settled last leads the list.
  expect((await worker.must('GET /notice/list')).list.slice(0, 2)).toMatchObject([
    { title: '❌ 申请被驳回', content: `单号 ${ended.no}` },
    { title: '✅ 申请已通过', content: `单号 ${lost.no}` },
  ])
})

test('passed overtime is credited once, and exchanged once', async () => {
  const { no } = await worker.must('POST /hr/ot/submit', { date: dayText(), hours: 9, reason: '' })
  // Taps repeatedly on purpose. `call` is used instead of `must`, because the later taps may be
  // refused.
  for (let tap = 0; tap < 3; tap++) await boss.call('POST /hr/ot/decide', { no, ok: true })
  // A day costs eight hours: of the 9 credited, 1 is left. Crediting each tap would have given 27.
  expect(await worker.must('POST /hr/ot/exchange', { days: 1 })).toMatchObject({
    credit: 1,
    quota: { comp: { total: 1 } },
  })
  // The one hour that remains doesn't pay for a second day.
  expect((await worker.call('POST /hr/ot/exchange', { days: 1 })).ok).toBe(false)
})

test('the general approval form makes the same requests as their own screens', async () => {
  const file = (template: string, vals: object) => head.call('POST /approval/docs', { template, vals })
  const leave = {
    请假类型: '病假',
    开始日期: monday,
    结束日期: tuesday,
    请假天数: '2',
    请假事由: '发烧',
  }
  // The number of days typed into the form must match its dates: Monday to Tuesday is 2, not 1.
  expect((await file('leave', { ...leave, 请假天数: '1' })).msg).toContain('应为 2 天')
  expect(
    (await file('leave', { ...leave, 结束日期: dayText(10, instantOf(monday)), 请假天数: '11' })).msg,
  ).toContain('额度不足')
  const rejected = (await file('leave', leave)).data!.no
  await boss.must('POST /hr/leave/decide', { no: rejected, ok: false })
  // Resubmitting answers a request whose number is used from here on. The rejected one must not
  // count.
  const again = await head.must('POST /approval/resubmit', { no: rejected })
  const overtime = (await file('overtime', { 加班日期: dayText(), 加班时长: '3', 加班事由: '盘点' })).data!
  for (const { no } of [again, overtime])
    await boss.must('POST /approval/decide', { no, step: 0, ok: true, op: '' })
  // Sick leave stands at 2, not 4, so rejected and resubmitted leave isn't added up.
  expect(await head.must('GET /hr/balance')).toMatchObject({ credit: 3, quota: { sick: { used: 2 } } })
  expect((await head.must('GET /att/mine')).month).toMatchObject({ leave: 2, otH: 3 })
  await file('transfer', {
    调岗员工: '新人',
    原部门岗位: '生产部',
    调入部门岗位: '仓储部',
    生效日期: dayText(),
  })
  // The form names the person, while the list must hold their number, E004.
  expect((await head.must('GET /lists/window?list=transfers')).rows).toMatchObject([
    { emp: 'E004', to: '仓储部' },
  ])
})

test('a kind of leave that the company has added counts as leave, on either form', async () => {
  // Rewrites the choices of the leave form: 婚假 is added, and 病假 is no longer among them. The last
  // check of this test needs both.
  await app.database.change(async ({ sql }) => {
    const within = { sql, session: { company: OTHER_COMPANY } }
    const form = (await TEMPLATES.get(within, 'leave'))!
    const fields = form.fields.map((each) =>
      each.l === '请假类型' ? { ...each, opt: '事假/年假/调休/婚假' } : each,
    )
    await TEMPLATES.put(within, { ...form, fields })
  })
  // A week later, so that the new leave doesn't fall on the head's sick days. Both days still lie
  // in this month, by the 22nd at the latest.
  const [first, second] = [monday, tuesday].map((day) => dayText(7, instantOf(day))) as [string, string]
  const asked = { type: '婚假', from: first, to: first, reason: '' }
  const vals = {
    请假类型: '婚假',
    开始日期: second,
    结束日期: second,
    请假天数: '1',
    请假事由: '婚礼',
  }
  const filed = [
    await head.must('POST /hr/leave/submit', asked),
    await head.must('POST /approval/docs', { template: 'leave', vals }),
  ]
  for (const { no } of filed) await boss.must('POST /hr/leave/decide', { no, ok: true })
  // The 2 sick days of the test before, plus one day from each form.
  expect((await head.must('GET /att/mine')).month).toMatchObject({ leave: 4 })
  expect((await head.call('POST /hr/leave/submit', { ...asked, type: '病假' })).msg).toContain('没有「病假」')
})

test('requests are filed under their template’s labels, and count as an approver has changed them', async () => {
  await app.database.change(async ({ sql }) => {
    const within = { sql, session: { company: OTHER_COMPANY } }
    const flow = (await FLOWS.get(within, 'leave'))!
    // Lets the approver at each node change the number of days, which the decision at the end of
    // this test makes use of.
    await FLOWS.put(within, {
      ...flow,
      nodes: flow.nodes.map((node) => ({ ...node, editable: ['请假天数'] })),
    })
  })
  const filed = {
    leave: await boss.must('POST /hr/leave/submit', {
      type: '年假',
      from: monday,
      to: wednesday,
      reason: '',
    }),
    overtime: await boss.must('POST /hr/ot/submit', { date: dayText(), hours: 1, reason: '' }),
    transfer: await boss.must('POST /hr/transfer/submit', {
      emp: 'E004',
      dept: '仓储部',
      pos: '仓管',
      date: dayText(),
      kind: '晋升',
      reason: '',
    }),
  }
  // The keys of `filed` double as template ids, so each document can be compared with its own
  // template.
  for (const [id, { no }] of Object.entries(filed)) {
    const template = await app.database.change(({ sql }) =>
      TEMPLATES.get({ sql, session: { company: OTHER_COMPANY } }, id),
    )
    // Compares the labels in order too, as the arrays must be equal.
    expect(Object.keys((await boss.must(`GET /approval/doc?no=${no}`)).vals)).toEqual(
      template!.fields.map(({ l }) => l),
    )
  }
  // The approver cuts three days to one while agreeing. Attendance and quota must both follow the
  // changed number, not the one asked for.
  await boss.must('POST /approval/decide', {
    no: filed.leave.no,
    step: 0,
    ok: true,
    op: '',
    vals: { 请假天数: '1' },
  })
  expect((await boss.must('GET /att/mine')).month.leave).toBe(1)
  expect((await boss.must('GET /hr/balance')).quota.annual.used).toBe(1)
})

test.each([
  ['POST /hr/ot/submit', { hours: 3, reason: '' }],
  ['POST /att/fix/submit', { period: '上班卡', reason: '忘记' }],
  ['POST /hr/transfer/submit', { emp: 'E004', dept: '仓储部', pos: '仓管', kind: '晋升', reason: '' }],
] as const)('%s needs the day on which it counts', async (key, body) => {
  // The pattern leaves room for the two characters that name the kind of day, as in 补卡日期.
  expect((await boss.call(key, { ...body, date: '' })).msg).toMatch(/^请填写.{2}日期$/)
})

test('assessments reach the assessed person and nobody beside them', async () => {
  // The points are sent as a positive number. The result 处罚 makes them count as -2.5.
  const body = {
    emps: ['E003', 'E004'],
    type: 1,
    item: '迟到',
    result: '处罚',
    points: 2.5,
    date: dayText(),
    note: '',
    imgs: [],
  }
  await boss.must('POST /hr/assess/add', body)
  const seen = async (by: typeof boss) => (await by.must('GET /lists/window?list=assess')).rows
  // The worker sees their own entry, and the head that of E004 in their department, but neither
  // sees the other's.
  expect([await seen(worker), await seen(head)]).toMatchObject([
    [{ emp: 'E003', score: -2.5 }],
    [{ emp: 'E004' }],
  ])
})

test('only a department whose calculation passed is paid, and a confirmed slip is final', async () => {
  // On the evening of the month's last day, the whole month can be calculated whatever the real
  // date is.
  vi.useFakeTimers({ toFake: ['Date'], now: instantOf(`${lastDayOf(month)} 18:00`) })
  await app.database.change(async (change) => {
    const { sql } = change
    const within = { sql, session: { company: OTHER_COMPANY } }
    // Forty days before the last day of a month is an earlier month, so just the 50,000 belong to
    // the one being paid. `by` holds a name that the worker no longer has, so the work has to be
    // matched by `worker`.
    for (const [date, qty] of [
      [dayText(), 50_000],
      [dayText(-40), 40_000],
    ] as const)
      await keepLog(within, {
        rt: '裁切',
        stepId: 0,
        seq: 1,
        step: '裁切',
        by: '她以前的名字',
        worker: 'u3',
        qty,
        unit: '件',
        wage: 0,
        date,
      } as ProcessLog)
  })
  await boss.must('POST /hr/pay/auto', { month, dept: '全部部门' })
  const slip = await boss.must('GET /hr/pay/slip?no=E003')
  const { net } = payFigures(slip)
  // A head outside the worker's department is refused the slip.
  expect([slip.base, (await head.call('GET /hr/pay/slip?no=E003')).ok]).toEqual([6000, false])
  const filing = { month, dept: '后道车间', note: '' }
  const { no } = await boss.must('POST /hr/pay/submit', filing)
  // A department has one open calculation per month. The refusal names the one that is waiting.
  expect((await boss.call('POST /hr/pay/submit', filing)).msg).toBe(`该部门本月核算单正在审批中：${no}`)
  const proof = { amt: net, date: dayText(), way: '转账', serial: '', imgs: [PICTURE] }
  // The owner stands in for everybody: one agrees, and one pays.
  for (let step = 0; step < 2; step++) {
    // Paying is tried before each decision, so it is refused with none and with one of the two
    // steps passed. `seen` carries the net amount that the payer was shown.
    expect((await boss.call('POST /hr/pay/pay', { month, seen: { net } })).msg).toContain('暂不能发放')
    await boss.must('POST /approval/decide', { no, step, ok: true, op: '', proof })
  }
  // A head sees every document of the company, but this one's totals are a single person's pay.
  const [whole, foreign] = [
    await boss.must(`GET /approval/doc?no=${no}`),
    await head.must(`GET /approval/doc?no=${no}`),
  ]
  // Looks through the whole answer as text, so that an amount can't slip through in a nested
  // field: neither a currency sign nor an `amt` may reach the head.
  expect(
    [JSON.stringify(whole), JSON.stringify(foreign)].map((text) => [/¥/.test(text), text.includes('"amt"')]),
  ).toEqual([
    [true, true],
    [false, false],
  ])
  // The worker doesn't get to see a slip before it is paid.
  expect(await worker.must('GET /hr/pay/mine')).not.toHaveProperty('slip')
  expect((await boss.call('POST /hr/pay/pay', { month, no: 'E004', seen: { net } })).msg).toContain(
    '暂不能发放',
  )
  // Pays the whole month, yet counts 1: E003 is the one person whose department has passed.
  expect(await boss.must('POST /hr/pay/pay', { month, seen: { net } })).toEqual({ count: 1 })
  await boss.must('POST /hr/pay/revoke', { month, no: 'E003' })
  await boss.must('POST /hr/pay/pay', { month, seen: { net } })
  const payouts = await bookedFor(app, boss.token, `发放 ${month} 工资`)
  // Paid, revoked and paid again leaves three bookings, as a revocation adds an opposite one
  // instead of deleting the first.
  expect(payouts.map((lines) => Number(/1002 ([^,]+)/.exec(lines)![1]))).toEqual([-net, net, -net])
  // What was taken back is neither spent nor received.
  const { cf } = await boss.must(`GET /fin/report?period=${month}`)
  const flow = Object.fromEntries(cf.map(({ key, value }: StatementLine) => [key, value]))
  // The three bookings come to one payout: wages are `net`, and the money that came back isn't
  // shown as other income.
  expect(flow).toMatchObject({ cf_wages: net, cf_other_in: 0, cf_net: -net })
  await worker.must('POST /hr/pay/confirm', { month, seen: { net } })
  const { no: emp } = slip
  const raise = { month, no: emp, was: {}, now: { bonus: 1 } }
  // Once the worker has confirmed the slip, even the owner can neither edit nor revoke it.
  expect((await boss.call('POST /hr/pay/edit', raise)).msg).toBe('已确认的工资条不可修改')
  expect((await boss.call('POST /hr/pay/revoke', { month, no: 'E003' })).ok).toBe(false)
  expect(await boss.must('POST /hr/pay/tax', { month })).toMatchObject({ count: 2 })
})

test('中层 sees pay only as a head, who reaches no other department’s by moving people or renaming departments', async () => {
  await boss.must('POST /dept/save', { id: 0, name: '后道车间' })
  const [own, other] = await boss.must('GET /dept/list')
  const [, chief, colleague] = await boss.must('GET /member/list')
  // The ways around the limit: moving oneself to the other department, drawing a colleague into
  // one's own, changing a colleague's phone number, and saving one's own record under the other
  // department.
  const tries = [
    () => head.call(`PUT /member/${chief!.id}`, editOf(chief!, { deptId: other!.id })),
    () => head.call(`PUT /member/${colleague!.id}`, editOf(colleague!, { deptId: own!.id })),
    () => head.call(`PUT /member/${colleague!.id}`, editOf(colleague!, { phone: '13700009999' })),
    () => saveEmployee(app, head.token, { no: 'E002', name: chief!.name, dept: '后道车间', pos: '' }),
  ]
  for (const attempt of tries) expect((await attempt()).msg).toContain('请联系管理层')

  // The slips and assessments on record still carry the name that the head's department takes here.
  const rename = (dept: typeof own, name: string) =>
    head.call('POST /dept/save', { id: dept!.id, ...editOf(dept!, { name }) })
  // The other department gives up its name first, so that the head's own can take it.
  expect(await rename(other, '装订车间')).toMatchObject({ ok: true })
  expect(await rename(own, '后道车间')).toMatchObject({ ok: true })
  const slips = async () => (await head.must('GET /hr/pay/sheet')).slips
  // E003's slip still says 后道车间, which is now the name of the head's department. Matching by that
  // name would show it here.
  expect(await slips()).toEqual([])
  const headship = { was: {}, now: { isHead: true } }
  const heads = { was: {}, now: { heads: ['E002'] } }
  // The head can't appoint themselves, neither through their record nor through the department.
  expect((await head.call('POST /hr/emp/save', { no: 'E002', ...headship })).msg).toContain('请联系管理层')
  expect((await head.call('POST /dept/save', { id: own!.id, ...heads })).msg).toContain('请联系管理层')
  expect(await slips()).toEqual([])
  const record = (await boss.must('GET /hr/emps')).find((each: Employee) => each.no === 'E002')!
  await saveEmployee(app, boss.token, { ...record, isHead: true })
  // What the boss earns stays unseen in a department that somebody else heads.
  const owner = (await boss.must('GET /hr/emps'))[0]!
  // Moves the owner into the head's department for a moment. The slips of E002 and E004 appear,
  // and E001's stays away.
  await boss.must('POST /hr/emp/save', { no: 'E001', ...editOf(owner, { deptId: own!.id }) })
  expect(await slips()).toMatchObject([{ no: 'E002' }, { no: 'E004', dept: '后道车间' }])
  await boss.must('POST /hr/emp/save', {
    no: 'E001',
    was: { deptId: own!.id },
    now: { deptId: owner.deptId },
  })
  // E003's assessment was made under the same department name and must stay hidden as well.
  expect((await head.must('GET /lists/window?list=assess')).rows).toMatchObject([{ emp: 'E004' }])
  await boss.must('POST /dept/del', { id: other!.id })
  // Deleting the department doesn't free its name for the head, since old slips and assessments
  // may still go by it.
  expect((await rename({ ...own!, name: '后道车间' }, '装订车间')).msg).toContain('请联系管理层')
})

test('a member has the department, post and name of their record', async () => {
  // The phone number is that of E004, so the new account belongs to that record. The department
  // sent here is a different one on purpose, and the record's must win.
  await boss.must('POST /account/save', {
    u: 'xinren',
    n: '新人',
    r: '员工',
    st: '启用',
    ph: '13700000001',
    dept: '总经办',
    password: '',
  })
  expect((await boss.must('GET /member/list')).at(-1)).toMatchObject({
    name: '新人',
    dept: '后道车间',
    pos: '计划员',
  })
  const record = { no: 'E004', name: '改名', ph: '13700000001', dept: '生产部', pos: '调度' }
  // The head may not change the name and department of a record that has an account. The owner
  // may, and the member list follows at once.
  expect((await saveEmployee(app, head.token, record)).msg).toContain('请联系管理层')
  expect(await saveEmployee(app, boss.token, record)).toMatchObject({ ok: true })
  expect((await boss.must('GET /member/list')).at(-1)).toMatchObject({
    name: '改名',
    dept: '生产部',
    pos: '调度',
  })
})

test('who isn’t on the roster yet sees the crew of their workshop, whatever it is called today', async () => {
  await boss.must('POST /dept/save', { id: 0, name: '印刷车间' })
  await saveEmployee(app, boss.token, { no: 'E003', name: '李小满', dept: '印刷车间', pos: '' })
  // The two crews are told apart by who works in them and by their names. The worker stands in
  // neither.
  await boss.must('POST /hr/shift/save', { date: dayText(), bz: '印刷组', who: '岚峪', cls: '早班' })
  await boss.must('POST /hr/shift/save', { date: dayText(), bz: '装订组', who: '改名', cls: '早班' })
  const seen = async () => {
    const { crews, shifts } = await worker.must('GET /hr/shifts')
    return [crews, shifts.map(({ bz }: Shift) => bz)]
  }
  expect(await seen()).toEqual([['印刷组'], ['印刷组']])
  const { id } = (await boss.must('GET /dept/list')).at(-1)!
  // The new name has nothing in common with 印刷组 any more, yet the worker must still be shown that
  // crew.
  await boss.must('POST /dept/save', { id, was: { name: '印刷车间' }, now: { name: '数码车间' } })
  expect(await seen()).toEqual([['印刷组'], ['印刷组']])
})

test('a type of assessment stays with its department, whatever that is called today', async () => {
  await boss.must('POST /dept/save', { name: '模具组' })
  const type = { name: '模具考核', dept: '模具组', cycle: '月度', base: 100, note: '', rules: [] }
  await boss.must('POST /hr/assess/type/save', type)
  const { id: deptId } = (await boss.must('GET /dept/list')).at(-1)!
  // The type was saved by the department's name. The id stored beside it is what survives the
  // renaming.
  await boss.must('POST /dept/save', { id: deptId, was: { name: '模具组' }, now: { name: '工装组' } })
  const stored = async () => (await boss.must('GET /lists/window?list=assessTypes')).rows[0]
  const { id, meta } = await stored()
  expect(meta).toMatchObject({ deptId })
  // The edit starts from the department's present name, so that is what the type now shows.
  // Opening it to all departments clears the id to 0.
  await boss.must('POST /hr/assess/type/save', { id, was: { dept: '工装组' }, now: { dept: '全部' } })
  expect((await stored()).meta).toMatchObject({ dept: '全部', deptId: 0 })
})

test('whoever comes back goes on with their old record', async () => {
  const row = { name: '老张', ph: '13700000077', dept: '后道车间', pos: '装订工', join: '', salary: 0 }
  await boss.must('POST /hr/emp/import', { rows: [row] })
  const people = async () => (await boss.must('GET /hr/emps')) as Employee[]
  const old = (await people()).at(-1)!
  // What the table didn't say isn't made up.
  expect(old).toMatchObject({ join: '', cno: '', cst: '', salary: 0 })
  await boss.must('POST /hr/emp/save', { no: old.no, was: { st: '在职' }, now: { st: '离职' } })
  // A different number but the same name and phone: it is the person that must be recognised, not
  // the number.
  const again = { ...row, no: 'E099', cst: '试用', emg: '' }
  const guest = { name: row.name, phone: row.ph, deptName: row.dept, pos: row.pos, role: 'staff' }
  const account = { u: row.ph, n: row.name, r: '员工', st: '启用', ph: row.ph, dept: row.dept, password: '' }
  // Adding a record, inviting directly and creating an account are three ways in, and each has to
  // point to the old record.
  for (const [key, body] of [
    ['POST /hr/emp/add', again],
    ['POST /company/invite/direct', guest],
    ['POST /account/save', account],
  ] as const)
    expect((await boss.call(key, body)).msg).toContain('请在原档案中办理复职')
  await boss.must('POST /hr/emp/save', { no: old.no, was: { st: '离职' }, now: { st: '在职' } })
  await boss.must('POST /account/save', account)
  await boss.must('POST /hr/emp/enrol')
  // The account is tied to the old number, and the time away is kept with the day of leaving and
  // that of the return, both today.
  const back = { no: old.no, userId: expect.any(Number), away: [{ left: dayText(), back: dayText() }] }
  expect((await people()).at(-1)).toMatchObject(back)
  await boss.must('POST /hr/emp/save', { no: old.no, was: { st: '在职' }, now: { st: '离职' } })
})

test('nobody but the owner decides about their own score', async () => {
  const own = {
    emps: ['E002'],
    type: 1,
    item: '奖励',
    result: '奖励',
    points: 50,
    date: dayText(),
    note: '',
    imgs: [],
  }
  expect((await head.call('POST /hr/assess/add', own)).msg).toContain('不能考核自己')
  // The head can't reward themselves, and they can't strike out a penalty that the owner gave them
  // either.
  const [penalty] = await boss.must('POST /hr/assess/add', { ...own, result: '处罚' })
  expect((await head.call('POST /hr/assess/void', { no: penalty.id })).msg).toContain('企业负责人')
  await boss.must('POST /hr/assess/void', { no: penalty.id })
  // A void happens once. Repeating it is refused, so the score can't be given back twice.
  expect((await boss.call('POST /hr/assess/void', { no: penalty.id })).msg).toBe('这张考核单已作废')
})

test('a passed fix card of the wrong day counts on the right one, or not at all', async () => {
  const [right, wrong] = [dayText(-20), dayText(-21)]
  // Reads the stored days directly, newest first, as pairs: whether the clock-in and the clock-out
  // are vouched for by a card.
  const vouched = () =>
    app.database.change(async ({ sql }) => {
      const days = await daysOf({ sql, session: { company: OTHER_COMPANY } }, 'E003', wrong, right)
      return days.map(({ vouched_in, vouched_out }) => [vouched_in, vouched_out].map(Number))
    })
  const ask = (period: '上班卡' | '下班卡') =>
    worker.must('POST /att/fix/submit', { date: wrong, period, reason: '忘记' })
  const [{ id }, other] = [await ask('上班卡'), await ask('下班卡')]
  for (const no of [id, other.id]) await boss.must('POST /att/fix/decide', { no, ok: true })
  const correct = (date: string, by = boss) =>
    by.call('POST /att/fix/correct', { id, date, period: '上班卡' })
  expect((await correct(right, worker)).ok).toBe(false)
  // A card can't be moved to a day that hasn't come yet.
  expect((await correct(dayText(1))).msg).toBe('补卡日期不能晚于今天')
  expect((await correct(right)).ok).toBe(true)
  // The other card of the wrong day still stands.
  expect(await vouched()).toEqual([
    [1, 0],
    [0, 1],
  ])
  // An empty date means that the card counts on no day, so the right day loses its clock-in too.
  expect((await correct('')).ok).toBe(true)
  expect(await vouched()).toEqual([
    [0, 0],
    [0, 1],
  ])
})
