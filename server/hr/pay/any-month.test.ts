/**
 * Random months of people who come, leave and come back, move, are raised, put right, go over to pieces or back, and stay
 * away, against plain arithmetic. Any of that may concern a month that was paid long ago. They are submitted early, late,
 * partly and twice, and slips are withdrawn for no reason.
 */
import { afterAll, expect, test, vi } from 'vitest'
import { type Figures, payFigures, type Reckoned } from '../../../api/hr/pay-rules'
import type { PaySheet } from '../../../api/hr/payroll'
import { amountToPay } from '../../../api/approval/claims'
import type { Employee } from '../../../api/org/people'
import { round, sum } from '../../../api/money'
import { daysOfMonth, instantOf, isWorkDay } from '../../../api/times'
import { OTHER_COMPANY, shareTestApp } from '../../testing/app'
import { approve, sew } from '../../testing/payroll'
import { person } from '../../testing/people'
import { OVERTIME } from '../applications/request-records'
import { markLeave } from '../attendance/days'

const { SEED = '1', MONTHS = '3' } = process.env
let state = Number(SEED)
/** A whole number from 0 on, below this one. */
function any(below: number) {
  state = (state * 48_271) % 2_147_483_647
  return state % below
}
const oneOf = <Value>(values: readonly Value[]) => values[any(values.length)]!

const setClock = (time: string) => vi.useFakeTimers({ toFake: ['Date'], now: instantOf(time) })
setClock('2027-02-01 08:00')
afterAll(() => vi.useRealTimers())
const app = await shareTestApp()

/** What HR has said of somebody. */
interface Known {
  no: string
  /** The salary of each day since the first one, 0 for who is paid by the piece. */
  salary: Map<string, number>
  /** The newest one. */
  now: number
  /** The days on which they worked here. */
  here: Set<string>
  /** The first day of this stay. */
  since: string
  left?: string
  pieces: [day: string, wage: number][]
  missed: Set<string>
  overtime: [day: string, hours: number][]
  /** Typed on this month's slip. */
  advance: number
  rewards: number
  /** What the slip of each month has paid. */
  paid: Map<string, number>
}

/** What the days of a month are worth: each is paid by its own terms, and 22 or 23 working days are a whole month. */
function worth({ salary, here, pieces, missed, overtime }: Known, month: string) {
  const inMonth = ([day]: [string, unknown]) => day.startsWith(month)
  const terms = [...salary].filter(inMonth)
  const worked = terms.filter(([day, each]) => each && here.has(day) && isWorkDay(day))
  const average = sum(worked, ([, each]) => each) / (worked.length || 1)
  const all = daysOfMonth(month).filter(isWorkDay).length
  const base = average * Math.min(1, worked.length / Math.min(21.75, all))
  const away = sum(worked, ([day, each]) => (missed.has(day) ? each / 21.75 : 0))
  // Whoever came at all keeps a day's pay.
  const came = worked.some(([day]) => !missed.has(day))
  const hours = terms.every(([, each]) => each) ? sum(overtime.filter(inMonth), ([, each]) => each) : 0
  return (
    (came ? Math.max(base - away, average / 21.75) + base / 10 : 0) +
    (average / 21.75 / 8) * 1.5 * hours +
    sum(pieces.filter(inMonth), ([day, wage]) => (salary.get(day) ? 0 : wage))
  )
}
const paidBy = ({ base, ot, perf, bonus, unpaid = 0 }: Reckoned) => round(base + ot + perf + bonus - unpaid)

test(`any month pays what its days have earned, seed ${SEED}`, { timeout: 900_000 }, async () => {
  await app.database.change(
    ({ sql }) => sql`update companies set created_at = ${Date.now()} where id = ${OTHER_COMPANY}`,
  )
  await (await person(app, 'admin', OTHER_COMPANY)).must('POST /hr/emp/enrol', {})
  const people: Known[] = []
  const months: string[] = []
  for (let at = 0; at < Number(MONTHS); at++) {
    months.push(`2027-${String(at + 3).padStart(2, '0')}`)
    await live(months, people)
  }
})

/** What all documents have asked to be transferred, and what all slips have paid, by now. */
let [transferred, wages] = [0, 0]

async function live(months: readonly string[], people: Known[]) {
  const month = months.at(-1)!
  setClock(`${month}-01 08:00`)
  const days = daysOfMonth(month)
  let boss = await person(app, 'admin', OTHER_COMPANY)
  const depts = ['车缝', '后道']
  for (const name of depts) await boss.call('POST /dept/save', { name })
  const all: { id: number; name: string }[] = await boss.must('GET /dept/list')
  const ids = new Map(all.map(({ id, name }) => [name, id]))
  for (const known of people) {
    for (const day of days) known.salary.set(day, known.now)
    if (!known.left) for (const day of days) known.here.add(day)
    Object.assign(known, { advance: 0, rewards: 0 })
  }
  const waiting: string[] = []

  async function submit(body: { dept?: string; nos?: string[] } = {}) {
    const reply = await boss.call('POST /hr/pay/submit', { month, dept: '全部部门', note: '', ...body })
    if (reply.ok) waiting.push(reply.data!.no)
    else expect(reply.msg).toMatch(/正在审批中|没有待发放|没有变动|暂无员工|工资条不存在/)
  }
  async function decide() {
    for (const no of waiting.splice(0))
      transferred = round(transferred + amountToPay(await approve(boss, no)))
  }
  const slipsNow = async () => ((await boss.must(`GET /hr/pay/sheet?month=${month}`)) as PaySheet).slips
  const slipOf = async ({ no }: Known) => (await slipsNow()).find((each) => each.no === no)
  /** Pays who can be paid, and sees that all slips together have paid what all days are worth. */
  async function pay() {
    for (const slip of await slipsNow()) {
      if (!slip.payable || slip.st !== '待发放') continue
      const { no, deduct, unpaid = 0 } = slip
      const known = people.find((each) => each.no === no)
      if (known) {
        known.paid.set(month, round(paidBy(slip) - known.rewards))
        const difference = sum([...known.paid.values()]) - sum(months, (each) => worth(known, each))
        const what = `${month} ${no} ${JSON.stringify(slip)}`
        // What is to be taken back may be more than a month's pay.
        if (paidBy(slip) || difference < 0)
          expect(Math.abs(difference), what).toBeLessThan(2.5 * months.length)
        if (payFigures(slip).net > 0) expect(round(deduct - unpaid), `${what} advance`).toBe(known.advance)
      }
      await boss.must('POST /hr/pay/pay', { month, no })
      wages = round(wages + payFigures(slip).net)
    }
  }
  async function edit(known: Known, now: Partial<Employee>, from: string) {
    const before = ((await boss.must('GET /hr/emps')) as Employee[]).find(({ no }) => no === known.no)!
    const was = Object.fromEntries(Object.keys(now).map((key) => [key, before[key as keyof Employee]]))
    await boss.must('POST /hr/emp/save', { no: known.no, from, was, now })
  }
  const inside = <Result>(run: (change: Parameters<typeof markLeave>[0]) => Promise<Result>) =>
    app.database.change(({ sql }) => run({ sql, session: { company: OTHER_COMPANY } }))
  async function type(known: Known, key: keyof Figures & ('bonus' | 'deduct'), more: number) {
    const slip = await slipOf(known)
    if (slip?.st !== '待发放' || payFigures(slip).net < 300) return false
    const body = { month, no: known.no, was: { [key]: slip[key] }, now: { [key]: round(slip[key] + more) } }
    await boss.must('POST /hr/pay/edit', body)
    return true
  }

  /** `day` is today, or any earlier one on which they worked here. */
  const events: ((known: Known, day: string, today: string) => Promise<unknown>)[] = [
    /** A new salary: from today on, this month's first day, or any other. */
    async (known, day, today) => {
      const from = oneOf([today, month, day])
      const salary = oneOf([0, 5000, 6500, 8700].filter((each) => each !== known.now))
      await edit(known, { salary }, from)
      for (const each of known.salary.keys()) if (each >= from) known.salary.set(each, salary)
      known.now = salary
    },
    (known, day) => edit(known, { deptId: ids.get(oneOf(depts))! }, day),
    async (known, day) => {
      known.missed.add(day)
      await inside((change) => markLeave(change, known.no, [day], '事假'))
    },
    async (known, day) => {
      const hours = 1 + any(4)
      const no = `O-${known.no}-${known.overtime.push([day, hours])}`
      await inside((change) =>
        OVERTIME.put(change, { no, emp: known.no, date: day, hours, st: '已通过' } as never),
      )
    },
    async (known) => {
      if (await type(known, 'deduct', 100)) known.advance += 100
    },
    async (known, _, today) => {
      // What is typed after the month's end fixes the slip.
      if (today !== days.at(-1) && (await type(known, 'bonus', 70))) known.rewards += 70
    },
    async (known, day) => {
      const left = day < known.since ? known.since : day
      await boss.must('POST /hr/emp/state', { no: known.no, st: '离职', day: left, account: false })
      known.left = left
      for (const each of known.here) if (each > left) known.here.delete(each)
      if (any(2)) await submit({ nos: [known.no] })
    },
    async (known) => {
      const slip = await slipOf(known)
      if (slip?.st !== '已发放') return
      await boss.must('POST /hr/pay/revoke', { month, no: known.no })
      known.paid.delete(month)
      wages = round(wages - payFigures(slip).net)
    },
  ]

  /** Before a long holiday, all are paid. */
  const holiday = any(2) ? days[10 + any(12)] : undefined
  for (const today of days) {
    setClock(`${today} 18:00`)
    boss = await person(app, 'admin', OTHER_COMPANY)
    if (people.length < 4 || !any(12)) {
      const [no, salary] = [`E${100 + people.length}`, oneOf([0, 5000, 8700])]
      const record = { no, name: no, dept: oneOf(depts), pos: '车工', join: today, salary }
      await boss.must('POST /hr/emp/save', record)
      const stay = days.filter((day) => day >= today)
      people.push({
        no,
        now: salary,
        salary: new Map(stay.map((day) => [day, salary])),
        here: new Set(stay),
        since: today,
        pieces: [],
        missed: new Set(),
        overtime: [],
        advance: 0,
        rewards: 0,
        paid: new Map(),
      })
    }
    for (const known of people) {
      const { left, no } = known
      if (left) {
        if (any(20) || left >= today) continue
        await boss.must('POST /hr/emp/state', { no, st: '在职', day: today, account: false })
        for (const day of days) if (day >= today) known.here.add(day)
        Object.assign(known, { left: undefined, since: today })
        continue
      }
      const before = [...known.here].filter((day) => day <= today)
      if (any(3)) {
        const made: [string, number] = [any(5) ? today : oneOf(before), 50 + any(300)]
        known.pieces.push(made)
        await sew(app, no, ...made)
      }
      if (!any(10)) await oneOf(events)(known, any(2) ? today : oneOf(before), today)
    }
    if (today === holiday || !any(15)) await submit(oneOf([{}, { dept: oneOf(depts) }]))
    if (any(3)) await decide()
    const alone = (await slipsNow()).flatMap(({ no, why }) => (why ? no : []))
    if (alone.length && !any(4)) await submit({ nos: alone })
    if (any(2)) await pay()
  }

  // Whoever is paid on the last day gets all; what changed since the submission is submitted anew.
  for (let time = 0; time < 3; time++) {
    await decide()
    await pay()
    const alone = (await slipsNow()).flatMap(({ no, why }) => (why ? no : []))
    if (time === 1 && alone.length) await submit({ nos: alone })
    else await submit()
  }
  await decide()
  await pay()
  const unpaid = (await slipsNow()).filter(({ st }) => st === '待发放')
  expect(unpaid.map(({ no, why }) => [no, why])).toEqual([])
  // The documents, the slips and the books have one total.
  const { list } = await boss.must(`GET /fin/trial?period=${month}`)
  const bank = list.find(({ code }: { code: string }) => code === '1002')
  expect([transferred, -(bank?.end ?? 0)]).toEqual([wages, wages])
}
