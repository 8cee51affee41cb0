/**
 * Random months of people who come, leave and come back, move, are raised, put right, go over to pieces or back, and stay
 * away, against plain arithmetic. They are submitted early, late, partly and twice.
 */
import { afterAll, expect, test, vi } from 'vitest'
import { payFigures } from '../../../api/hr/pay-rules'
import type { PaySheet } from '../../../api/hr/payroll'
import { amountToPay } from '../../../api/approval/claims'
import type { Employee } from '../../../api/org/people'
import { round, sum } from '../../../api/money'
import { daysOfMonth, dayText, instantOf, isWorkDay } from '../../../api/times'
import { keepLog } from '../../production/structure/process-logs'
import { OTHER_COMPANY, shareTestApp } from '../../testing/app'
import { person } from '../../testing/people'
import { OVERTIME } from '../applications/request-records'
import { markLeave } from '../attendance/days'

const { SEED = '1', MONTHS = '2' } = process.env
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
const LOG = {
  rt: '车缝',
  stepId: 0,
  seq: 1,
  step: '车缝',
  mode: '计件',
  rate: 1,
  unit: '件',
  wo: '—',
} as const

/** What HR has said of somebody: the salary of each day, 0 for who is paid by the piece. */
interface Known {
  no: string
  salary: Map<string, number>
  /** The newest one. */
  now: number
  pieces: Map<string, number>
  /** What the slips of each month have paid for pieces. */
  paid: Map<string, number>
  missed: Set<string>
  overtime: number
  advance: number
  left?: string
}

/** Each day is paid by its own terms; 22 or 23 working days are a whole month. */
function byHand({ salary, pieces, paid, missed, overtime }: Known, month: string) {
  const here = [...salary].filter(([day]) => day.startsWith(month))
  const worked = here.filter(([day, each]) => each && isWorkDay(day))
  const average = sum(worked, ([, each]) => each) / (worked.length || 1)
  const all = daysOfMonth(month).filter(isWorkDay).length
  const base = average * Math.min(1, worked.length / Math.min(21.75, all))
  const away = sum(worked, ([day, each]) => (missed.has(day) ? each / 21.75 : 0))
  const isSalaried = worked.length > 0 && here.every(([, each]) => each)
  const before = sum(
    [...paid].filter(([of]) => of !== month),
    ([, amount]) => amount,
  )
  return {
    // Whoever came at all keeps a day's pay.
    salary: worked.every(([day]) => missed.has(day)) ? 0 : Math.max(base - away, average / 21.75),
    pieces: round(sum([...pieces], ([day, wage]) => (salary.get(day) ? 0 : wage)) - before),
    ot: isSalaried ? (average / 21.75 / 8) * 1.5 * overtime : 0,
  }
}

test(`any month pays what its days have earned, seed ${SEED}`, { timeout: 600_000 }, async () => {
  await app.database.change(
    ({ sql }) => sql`update companies set created_at = ${Date.now()} where id = ${OTHER_COMPANY}`,
  )
  await (await person(app, 'admin', OTHER_COMPANY)).must('POST /hr/emp/enrol', {})
  const people: Known[] = []
  for (let at = 0; at < Number(MONTHS); at++) await live(`2027-${String(at + 3).padStart(2, '0')}`, people)
})

/** What all documents have asked to be transferred, and what all slips have paid, by now. */
let [transferred, wages] = [0, 0]

async function live(month: string, people: Known[]) {
  setClock(`${month}-01 08:00`)
  const days = daysOfMonth(month)
  let boss = await person(app, 'admin', OTHER_COMPANY)
  const depts = ['车缝', '后道']
  for (const name of depts) await boss.call('POST /dept/save', { name })
  const all: { id: number; name: string }[] = await boss.must('GET /dept/list')
  const ids = new Map(all.map(({ id, name }) => [name, id]))
  for (const known of people) {
    if (!known.left) for (const day of days) known.salary.set(day, known.now)
    known.missed = new Set()
    Object.assign(known, { overtime: 0, advance: 0 })
  }
  const waiting: string[] = []

  async function submit(body: { dept?: string; nos?: string[] } = {}) {
    const reply = await boss.call('POST /hr/pay/submit', { month, dept: '全部部门', note: '', ...body })
    if (reply.ok) waiting.push(reply.data!.no)
    else expect(reply.msg).toMatch(/正在审批中|没有待发放|暂无员工/)
  }
  async function decide() {
    for (const no of waiting.splice(0)) {
      const proof = { amt: 1, date: dayText(), way: '转账', serial: '', imgs: ['data:image/png;base64,AAAA'] }
      for (let { st, step } = await boss.must(`GET /approval/doc?no=${no}`); st === '待审批';)
        ({ st, step } = await boss.must('POST /approval/decide', { no, step, ok: true, op: '', proof }))
      transferred = round(transferred + amountToPay((await boss.must(`GET /approval/doc?no=${no}`)).vals))
    }
  }
  const slipsNow = async () => ((await boss.must(`GET /hr/pay/sheet?month=${month}`)) as PaySheet).slips
  /** Pays who can be paid, and sees that it is what they have earned. */
  async function pay() {
    for (const slip of await slipsNow()) {
      if (!slip.payable || slip.st !== '待发放') continue
      const { no, base, bonus, ot, deduct, unpaid = 0 } = slip
      const known = people.find((each) => each.no === no)
      if (known) {
        const due = byHand(known, month)
        const what = `${month} ${no} ${dayText()}`
        expect(Math.abs(base + bonus - unpaid - due.salary - due.pieces), what).toBeLessThan(1.01)
        expect(Math.abs(ot - due.ot), `${what} overtime`).toBeLessThan(1)
        if (payFigures(slip).net) expect(round(deduct - unpaid), `${what} advance`).toBe(known.advance)
        known.paid.set(month, due.pieces)
      }
      await boss.must('POST /hr/pay/pay', { month, no })
      wages = round(wages + payFigures(slip).net)
    }
  }
  /** What is changed for a paid month is paid anew. */
  async function reopen(known: Known) {
    const slip = (await slipsNow()).find((each) => each.no === known.no)
    if (slip?.st !== '已发放') return
    await boss.must('POST /hr/pay/revoke', { month, no: known.no })
    known.paid.delete(month)
    wages = round(wages - payFigures(slip).net)
  }
  async function edit(known: Known, now: Partial<Employee>, from: string) {
    const before = ((await boss.must('GET /hr/emps')) as Employee[]).find(({ no }) => no === known.no)!
    const was = Object.fromEntries(Object.keys(now).map((key) => [key, before[key as keyof Employee]]))
    await boss.must('POST /hr/emp/save', { no: known.no, from, was, now })
  }
  /** A new salary, from a day of this month on: today, the first one, that of their entry, or any between. */
  async function raise(known: Known, today: string) {
    const entry = [...known.salary.keys()].find((day) => day.startsWith(month))!
    const from = oneOf([today, month, entry, oneOf(days.filter((day) => day <= today))])
    const salary = oneOf([0, 5000, 6500, 8700].filter((each) => each !== known.now))
    await edit(known, { salary }, from)
    for (const day of days) if (day >= from && known.salary.has(day)) known.salary.set(day, salary)
    known.now = salary
  }
  const inside = <Result>(run: (change: Parameters<typeof markLeave>[0]) => Promise<Result>) =>
    app.database.change(({ sql }) => run({ sql, session: { company: OTHER_COMPANY } }))

  const events: ((known: Known, today: string) => Promise<unknown>)[] = [
    raise,
    (known, today) => edit(known, { deptId: ids.get(oneOf(depts))! }, oneOf([today, month])),
    async (known, today) => {
      known.missed.add(today)
      await inside((change) => markLeave(change, known.no, [today], '事假'))
    },
    async (known, today) => {
      const hours = 1 + any(4)
      known.overtime += hours
      const passed = { no: `O-${known.no}-${today}`, emp: known.no, date: today, hours, st: '已通过' }
      await inside((change) => OVERTIME.put(change, passed as never))
    },
    async (known) => {
      const slip = (await slipsNow()).find((each) => each.no === known.no)!
      if (payFigures(slip).net < 300) return
      known.advance += 100
      const body = { month, no: known.no, was: { deduct: slip.deduct }, now: { deduct: slip.deduct + 100 } }
      await boss.must('POST /hr/pay/edit', body)
    },
    async (known, today) => {
      await boss.must('POST /hr/emp/state', { no: known.no, st: '离职', day: today, account: false })
      known.left = today
      for (const day of days) if (day > today) known.salary.delete(day)
      if (any(2)) await submit({ nos: [known.no] })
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
      const stay = days.filter((day) => day >= today).map((day) => [day, salary] as const)
      const nothing = { missed: new Set<string>(), overtime: 0, advance: 0 }
      people.push({ no, now: salary, salary: new Map(stay), pieces: new Map(), paid: new Map(), ...nothing })
    }
    for (const known of people) {
      if (known.left) {
        if (any(20) || known.left === today) continue
        await reopen(known)
        await boss.must('POST /hr/emp/state', { no: known.no, st: '在职', day: today, account: false })
        for (const day of days) if (day >= today) known.salary.set(day, known.now)
        known.left = undefined
        continue
      }
      if (!known.salary.get(today) && any(3)) {
        // Also after payday: that comes with the next pay.
        const wage = 50 + any(300)
        known.pieces.set(today, wage)
        const log = {
          ...LOG,
          worker: `e${known.no}`,
          date: today,
          qty: wage,
          wage,
          bad: 0,
          finished: 0,
          by: '',
        }
        await inside((change) => keepLog(change, { ...log, filedBy: 3 }))
      }
      if (any(10)) continue
      await reopen(known)
      await oneOf(events)(known, today)
    }
    if (today === holiday || !any(15)) await submit(oneOf([{}, { dept: oneOf(depts) }]))
    if (any(3)) await decide()
    const alone = (await slipsNow()).flatMap(({ no, why }) => (why ? no : []))
    if (alone.length && !any(4)) await submit({ nos: alone })
    if (any(2)) await pay()
  }

  // Whoever is paid on the last day gets all; what changed since the submission is submitted anew.
  for (let time = 0; time < 2; time++) {
    await decide()
    await pay()
    await submit()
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
