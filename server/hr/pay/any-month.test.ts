/** Random months of people who come, leave, are raised, and go over to pieces or back, against plain arithmetic. */
import { afterAll, expect, test, vi } from 'vitest'
import type { PaySheet } from '../../../api/hr/payroll'
import type { Employee } from '../../../api/org/people'
import { round, sum } from '../../../api/money'
import { daysOfMonth, dayText, instantOf, isWorkDay, lastDayOf } from '../../../api/times'
import { keepLog } from '../../production/structure/process-logs'
import { OTHER_COMPANY, shareTestApp } from '../../testing/app'
import { person } from '../../testing/people'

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
  pieces: Map<string, number>
  left?: string
  isPaid?: true
}

/** Each day is paid by its own terms; 22 or 23 working days are a whole month. */
function byHand({ salary, pieces }: Known, month: string) {
  const here = [...salary].filter(([day, each]) => each && isWorkDay(day))
  const average = sum(here, ([, each]) => each) / (here.length || 1)
  const all = daysOfMonth(month).filter(isWorkDay).length
  const made = sum([...pieces], ([day, wage]) => (salary.get(day) ? 0 : wage))
  return average * Math.min(1, here.length / Math.min(21.75, all)) + made
}

test(`any month pays what its days have earned, seed ${SEED}`, async () => {
  await app.database.change(
    ({ sql }) => sql`update companies set created_at = ${Date.now()} where id = ${OTHER_COMPANY}`,
  )
  await (await person(app, 'admin', OTHER_COMPANY)).must('POST /hr/emp/enrol', {})
  for (let at = 0; at < Number(MONTHS); at++)
    await live(`2027-${String(at + 3).padStart(2, '0')}`, at * 100 + 100)
})

async function live(month: string, first: number) {
  setClock(`${month}-01 08:00`)
  const days = daysOfMonth(month)
  let boss = await person(app, 'admin', OTHER_COMPANY)
  const people: Known[] = []
  const dept = `车间${first}`
  await boss.must('POST /dept/save', { name: dept })

  async function submit(no?: string) {
    const reply = await boss.call('POST /hr/pay/submit', { month, dept, no, note: '' })
    if (!reply.ok) return reply.msg
    const proof = { amt: 1, date: dayText(), way: '转账', serial: '', imgs: ['data:image/png;base64,AAAA'] }
    for (let step = 0; step < 2; step++)
      await boss.must('POST /approval/decide', { no: reply.data!.no, step, ok: true, op: '', proof })
    return undefined
  }
  const slipsNow = async () =>
    ((await boss.must(`GET /hr/pay/sheet?month=${month}`)) as PaySheet).slips.filter(
      (slip) => slip.dept === dept,
    )
  /** Pays who can be paid, and sees that it is what they have earned. */
  async function pay() {
    const slips = await slipsNow()
    for (const { no, base, unpaid = 0, payable, st } of slips) {
      if (!payable || st !== '待发放') continue
      const known = people.find((each) => each.no === no)!
      expect(Math.abs(base - unpaid - byHand(known, month)), `${month} ${no}`).toBeLessThan(1)
      await boss.must('POST /hr/pay/pay', { month, no })
      known.isPaid = true
    }
  }
  /** A new salary, from a day of this month on: today, the first, or any between. */
  async function change(known: Known, today: string) {
    const from = oneOf([today, month, oneOf(days.filter((day) => day <= today))])
    const [before] = ((await boss.must('GET /hr/emps')) as Employee[]).filter(({ no }) => no === known.no)
    const salary = oneOf([0, 5000, 6500, 8700].filter((each) => each !== before!.salary))
    const edit = { was: { salary: before!.salary }, now: { salary } }
    await boss.must('POST /hr/emp/save', { no: known.no, from, ...edit })
    for (const day of days) if (day >= from && known.salary.has(day)) known.salary.set(day, salary)
  }

  for (const today of days) {
    setClock(`${today} 18:00`)
    boss = await person(app, 'admin', OTHER_COMPANY)
    const working = people.filter(({ left }) => !left)
    if (people.length < 4 || (people.length < 7 && !any(6))) {
      const [no, salary] = [`E${first + people.length}`, oneOf([0, 5000, 8700])]
      await boss.must('POST /hr/emp/save', { no, name: no, dept, pos: '车工', join: today, salary })
      const stay = days.filter((day) => day >= today).map((day) => [day, salary] as const)
      people.push({ no, salary: new Map(stay), pieces: new Map() })
    }
    for (const known of working) {
      if (!any(12)) await change(known, today)
      if (any(3)) {
        const wage = 50 + any(300)
        known.pieces.set(today, wage)
        await app.database.change(({ sql }) =>
          keepLog(
            { sql, session: { company: OTHER_COMPANY } },
            {
              ...LOG,
              worker: `e${known.no}`,
              date: today,
              qty: wage,
              wage,
              bad: 0,
              finished: 0,
              by: '',
              filedBy: 3,
            },
          ),
        )
      }
      if (any(40) || today === lastDayOf(month)) continue
      await boss.must('POST /hr/emp/state', { no: known.no, st: '离职', day: today, account: false })
      known.left = today
      for (const day of days) if (day > today) known.salary.delete(day)
      if (any(2)) await submit(known.no)
    }
    await pay()
  }

  // What changes after the submission is not paid before it is submitted anew.
  await submit()
  for (const known of people) if (!known.isPaid && !known.left && !any(3)) await change(known, days.at(-1)!)
  await pay()
  await submit()
  await pay()
  const earned = people.filter((known) => round(byHand(known, month)) > 0)
  expect(earned.filter(({ isPaid }) => !isPaid)).toEqual([])
}
