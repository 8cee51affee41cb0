/**
 * Random months of a plant in which eight people report on twenty orders in every way, with a plain book beside them. One
 * runs with the tests. MONTHS=30 tries so many others, and a fault names its seed.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { exact, round, sum } from '../../../api/money'
import { DAY, dayText, instantOf, lastDayOf, thisMonth } from '../../../api/times'
import { shareTestApp } from '../../testing/app'
import { openPlant } from '../../testing/plant'
import { stockShelf } from '../../testing/shelf'
import { stockAt } from '../../warehouse/stock/rows'
import { madeSince } from './daily-output'
import { PROCESS_LOGS } from '../structure/process-logs'

const app = await shareTestApp()
// A failed month would otherwise leave the next one on its faked date.
afterEach(() => void vi.useRealTimers())

const STEPS = [
  { name: '裁切', rate: 0.5 },
  { name: '质检', mode: '计时', rate: 30, stdH: 1000 },
  { name: '装配', rate: 2 },
]
/** For a piece. The standard hours of time pay come to ¥3. */
const PAY = [0.5, 3, 2]
/**
 * Twenty orders are spread over twelve days, with up to twenty reports a day. A draw that finds
 * nothing left to do at its step is skipped, so a day may have fewer.
 */
const [ORDERS, DAYS, REPORTS] = [20, 12, 20]
const PEOPLE = ['岚峪', '陈国梁', '李小满', '周平', '何田', '孙立', '郑远', '钱果']
/**
 * Goes by position with the first three people. The other five cannot sign in, and somebody else
 * has to report for them.
 */
const SIGNED_IN = ['admin', 'manager', 'staff'] as const

/** Whom a report has paid, and how much steel it has drawn from the store. */
interface Outcome {
  /**
   * This may be someone other than the person drawn, as some ways pay whoever signs in or is
   * responsible for the operation.
   */
  paid: { name: string; user: number; role: (typeof SIGNED_IN)[number] | undefined }
  drawn: number
  isUnpaid?: boolean
}

/**
 * The same seed gives the same month, so a failure can be run again. Any added or moved call of it
 * changes all that follows in the month.
 */
function randomOf(seed: number) {
  let state = seed
  /** A whole number from 0 to below `end`. */
  const below = (end: number) => {
    // The remainder stays below the divisor, so the share taken of `end` never reaches `end`
    // itself. Seed 1 starts from 7919, which gives 626273788 and thereby 23 of 80: its first order
    // is for 43 pieces.
    state = (state * 1_103_515_245 + 12_345) % 2_147_483_648
    return Math.floor((state / 2_147_483_648) * end)
  }
  return { below, of: <Each>(all: readonly Each[]) => all[below(all.length)]! }
}

interface Book {
  no: string
  qty: number
  /** What has passed each step. */
  made: number[]
  steel: number
  /** Steel that was picked and that nobody has used yet. */
  left: number
  wages: number
  isPicked?: true
}

/**
 * Seeds count from 1, so MONTHS=3 runs 1, 2 and 3, and the one month of a usual run is the first
 * of them.
 */
const seeds = Array.from({ length: Number(process.env.MONTHS ?? 1) }, (_, at) => at + 1)
test.each(seeds)('a random month agrees with a book that is kept by hand: seed %i', async (seed) => {
  const random = randomOf(seed * 7919)
  // Each seed opens a company of its own, as all months share one app.
  const { inside, post, get, rt, ...plant } = await openPlant(app, 7600 + seed, '货架', STEPS)
  await inside(async (change) => {
    const { sql, session } = change
    // Together with what the plant has from the start, this makes the 10,000 from which the end of
    // the test subtracts.
    await stockShelf(change, [{ sku: 'M-1', wh: 'WH-01', qty: 9000 }])
    for (const [at, name] of PEOPLE.entries())
      if (at > 2)
        await sql`insert into members (company, user_id, name, role, owner, dept, pos)
          values (${session.company}, ${900 + at}, ${name}, 'staff', 0, '', '')`
  })
  const people = PEOPLE.map((name, at) => ({ name, user: at > 2 ? 900 + at : at + 1, role: SIGNED_IN[at] }))
  type Person = (typeof people)[number]
  // The plain book: wages by name, finished pieces by day, and the orders. It is kept from the
  // quantities that are meant, never from mistyped ones.
  const earned = new Map<string, number>()
  const finished = new Map<string, number>()
  const books: Book[] = []

  async function newOrder() {
    const qty = 20 + random.below(80)
    const no = await plant.dispatch('货架', qty)
    for (const { name } of STEPS) {
      // Some operations are shared by two.
      const part = random.below(2) ? Math.floor(qty / 2) : qty
      // An order for 43 is shared as 21 and 22, so no piece is lost in halving. One person may
      // draw both shares.
      for (const share of part < qty ? [part, qty - part] : [qty]) {
        const { user, name: owner } = random.of(people)
        await post('/prod/op/add', { no, name, machine: '', owner, ownerId: user, qty: share })
      }
    }
    books.push({ no, qty, made: [0, 0, 0], steel: 0, left: 0, wages: 0 })
  }

  // Steps count from 0 in this test and from 1 in the codes and calls.
  const station = (step: number, { user }: Person) => ({
    code: `RTS-${rt}-${step + 1}`,
    worker: `u${user}`,
  })
  const idOf = ({ user, name }: Person) => ({ id: `u${user}`, name })
  async function checkIn(step: number, person: Person) {
    const duty = { mode: '兼管', env: Array(5).fill(true), dev: 'D' }
    // Being refused is no fault here, as whoever scanned earlier may still be on duty at the step
    // when this is called again.
    await post('/floor/check-in', { ...station(step, person), ...duty }).catch(() => undefined)
  }

  /** Each answers what isn't as usual: that `person` is paid, and no steel drawn. */
  const ways = {
    async supervisor({ no }: Book, step: number, qty: number, person: Person) {
      await post('/proc/report', { rt, step: step + 1, qty, wo: no, by: idOf(person) }, 'manager')
    },
    async scan({ no }: Book, step: number, qty: number, person: Person) {
      await checkIn(step, person)
      const at = station(step, person)
      const orders = await get(`/floor/step-orders?code=${at.code}`)
      const { picked } = orders.find((order: { no: string }) => order.no === no)
      // Only the first step uses steel, a kilogram for each piece, and what was picked for the
      // order goes first. For 30 pieces with 12 kg picked, 18 are drawn from the store.
      const drawn = step ? 0 : Math.max(0, qty - (picked['M-1 kg'] ?? 0))
      const inputs = drawn ? [{ sku: 'M-1', name: '钢材', unit: 'kg', qty: drawn }] : []
      await post('/floor/quick-report', { ...at, qty, hours: 0, inputs, wo: no }, 'staff')
      return { drawn }
    },
    async report({ no }: Book, step: number, qty: number, person: Person) {
      // People who cannot sign in are reported by the staff account. The report then pays that
      // account's person, which is why the way answers with somebody else.
      const role = person.role ?? 'staff'
      const { ops } = await plant.order(no)
      const { id, seq, name } = ops.find((op: { name: string }) => op.name === STEPS[step]!.name)
      const filed = {
        wo_no: no,
        op_id: id,
        op_seq: seq,
        op_name: name,
        good_qty: qty,
        bad_qty: 0,
        remark: '',
      }
      await post('/prodreport/save', filed, role)
      // Each report is confirmed at once, so the one just filed is the only one waiting.
      const [waiting] = (await get('/prodreport/list?pending=1')).list
      await post('/prodreport/confirm', { id: waiting.id, action: 'pass' })
      return { paid: people[SIGNED_IN.indexOf(role)]! }
    },
    async dispatch({ no }: Book, step: number, qty: number, person: Person) {
      const work = { rt, step: step + 1, qty, hours: 0, plan: '', wo: no, members: [`u${person.user}`] }
      const dispatched = await post('/floor/dispatch/save', work)
      // From nothing to all of it is reported singly, and ending the dispatch counts the rest: of
      // 10 with 4 reported, the last 6. Either way the person earns the full quantity.
      const part = random.below(qty + 1)
      if (part) await post('/proc/report', { rt, step: step + 1, qty: part, wo: no, by: idOf(person) })
      // Whoever is still on duty there may yet report the rest.
      await post('/floor/check-out', station(step, person)).catch(() => undefined)
      // It ends by itself once all of it is reported.
      if (part < qty) await post('/floor/dispatch/done', { no: dispatched.no })
    },
    /** It pays whoever is responsible. */
    async operation(book: Book, step: number, qty: number, person: Person) {
      const { ops } = await plant.order(book.no)
      const op = ops.find(
        (op: { name: string; st: string }) => op.name === STEPS[step]!.name && op.st !== '已完成',
      )
      const named = { no: book.no, id: op.id }
      // Operations are started one after another, and a colleague may be at another one.
      const isStarted = op.st === '进行中' || (await post('/prod/op/start', named).then(Boolean, () => false))
      // Where the operation cannot be started, the pieces are reported by the supervisor instead,
      // and the person drawn is paid as usual.
      if (!isStarted) return ways.supervisor(book, step, qty, person)
      await post('/prod/op/report', { ...named, qty })
      return { paid: people.find(({ user }) => user === op.ownerId)! }
    },
    /** It pays nobody, and tells of the finished pieces alone. */
    async whole(book: Book, step: number, qty: number, person: Person) {
      // This tells of finished pieces, so it fits the last step alone. The other cases go to the
      // supervisor's way.
      if (step < 2 || !book.isPicked) return ways.supervisor(book, step, qty, person)
      await post('/prod/wo/report', { no: book.no, qty })
      return { isUnpaid: true }
    },
    async line({ no }: Book, step: number, qty: number, person: Person) {
      const crew = { name: '甲线', wsId: '', type: '', leader: idOf(person), members: [idOf(person)] }
      const { id: lineId } = await post('/line/save', crew)
      const terms = { shift: '白班', by: '', note: '', members: [idOf(person)], steps: [step + 1] }
      const dispatched = await post('/line/dispatch', { lineId, rt, qty, wo: no, ...terms })
      await post('/line/dispatch/report', { no: dispatched.no, seq: step + 1, qty, by: idOf(person) })
    },
  }

  /** What nobody has corrected yet. */
  const mistyped: { report: string; no: string; qty: number }[] = []
  const PLAIN: (keyof typeof ways)[] = ['supervisor', 'report', 'line']
  // Takes the last log as the newest, so it has to be asked right after the report it is meant to
  // find, before anything else is reported.
  const newest = async () => (await inside((change) => PROCESS_LOGS.all(change))).at(-1)!.no
  const correct = ({ report, qty }: (typeof mistyped)[number]) => post('/proc/undo', { no: report, qty })

  // Only the date is faked, so that real timers go on working for the app. The month starts twelve
  // days back and moves on by hand.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() - DAYS * DAY })
  const from = dayText()
  for (let day = 0; day < DAYS; day++) {
    // Keeps the orders in step with the days: two are open on the first day, four on the second,
    // five on the third and all twenty on the last.
    while (books.length < ((day + 1) * ORDERS) / DAYS) await newOrder()
    const said = new Map<string, { step: number; person: Person; qty: number }>()
    for (let count = 0; count < REPORTS; count++) {
      const book = random.of(books)
      const step = random.below(STEPS.length)
      // A step can only take what the one before has passed on. With 43 ordered and 30, 10 and 0
      // made, there is room for 13, 20 and 10.
      const room = (step ? book.made[step - 1]! : book.qty) - book.made[step]!
      if (!room) continue
      const qty = random.below(2) ? room : 1 + random.below(room)
      const person = random.of(people)
      // Where a wrong quantity stands, some screens offer the order no more.
      const isWrong = mistyped.some((each) => each.no === book.no)
      if (!step && !random.below(3) && !isWrong) {
        const picked = 1 + random.below(40)
        await plant.pick(book.no, picked)
        book.steel += picked
        book.left += picked
        book.isPicked = true
      }
      const way = random.of(isWrong ? PLAIN : (Object.keys(ways) as (keyof typeof ways)[]))
      // Up to three times the right quantity. It may hit the right one by chance, and then nothing
      // needs correcting.
      const typed = 1 + random.below(3 * qty)
      // Now and then somebody mistypes the quantity. Some see it at once, and take the report back or correct it.
      const slip = way === 'dispatch' ? 9 : random.below(10)
      // One in ten is entered wrongly, taken back entirely and then entered rightly. A dispatch
      // gets no slip, since it can leave several logs and the newest would not stand for all of
      // it.
      if (slip === 0) {
        await ways[way](book, step, typed, person)
        await post('/proc/undo', { no: await newest(), qty: 0 })
      }
      // Others see it days later, or in the next month.
      const isLate = slip < 3 && PLAIN.includes(way)
      // A scan at the first step is never mistyped here, because the steel it draws is worked out
      // from the quantity entered, and the plain book would then note too much.
      const entered = slip && (slip === 1 || isLate) && (way !== 'scan' || step) ? typed : qty
      const outcome: Outcome = { paid: person, drawn: 0, ...(await ways[way](book, step, entered, person)) }
      if (entered !== qty) {
        const mistake = { report: await newest(), no: book.no, qty }
        if (isLate) mistyped.push(mistake)
        else await correct(mistake)
      }
      const { paid, drawn } = outcome
      // Counts the right quantity at once, even while the wrong one still stands in the app. The
      // two agree only after the last correction.
      const wage = outcome.isUnpaid ? 0 : qty * PAY[step]!
      earned.set(paid.name, exact((earned.get(paid.name) ?? 0) + wage))
      book.wages = exact(book.wages + wage)
      book.made[step]! += qty
      book.steel += drawn
      if (!step) book.left = Math.max(0, book.left - qty)
      // A late correction has to change the day of the report, not the day on which it is made, or
      // the comparison by day fails.
      if (step === 2) finished.set(dayText(), (finished.get(dayText()) ?? 0) + qty)
      const key = `${step} ${paid.user}`
      // What differs from their reports would be taken for pieces that nobody has reported.
      if (!isWrong && !isLate) said.set(key, { step, person: paid, qty: (said.get(key)?.qty ?? 0) + qty })
    }
    // At the end of their shifts, people name what they have reported that day once more.
    for (const { step, person, qty } of said.values()) {
      await checkIn(step, person)
      // These pieces are all reported already, so naming them again must add neither output nor
      // wages.
      await post('/floor/end-report', {
        ...station(step, person),
        outQty: qty,
        bad: 0,
        inputs: [],
        energy: [],
      })
    }
    vi.setSystemTime(Date.now() + DAY)
    // On about one day in three, the two oldest mistakes are put right.
    if (!random.below(3)) for (const mistake of mistyped.splice(0, 2)) await correct(mistake)
  }
  // Goes past the end of the month, so that the mistakes still left are corrected in the next one.
  // None may remain when the books are compared.
  vi.setSystemTime(instantOf(`${lastDayOf(thisMonth())}`) + 2 * DAY)
  for (const mistake of mistyped.splice(0)) await correct(mistake)

  const made = await inside((change) => madeSince(change, from))
  const byDay = new Map<string, number>()
  for (const row of made) byDay.set(row.day, (byDay.get(row.day) ?? 0) + row.finished)
  // Days that add up to nothing are left out, as a report that was taken back can leave such a day
  // behind.
  expect(Object.fromEntries([...byDay].filter(([, qty]) => qty))).toEqual(Object.fromEntries(finished))
  const { people: paid } = await get('/proc/summary')
  const wages = paid.map(({ by, wage }: { by: string; wage: number }) => [by, wage])
  expect(Object.fromEntries(wages)).toEqual(Object.fromEntries(earned))
  const steel = await inside((change) => stockAt(change, 'M-1', 'WH-01'))
  expect(steel!.qty).toBe(10_000 - sum(books, (book) => book.steel))

  await post('/cost/wo/calc')
  const { rows } = await get('/prod/wo/margins')
  let goods = 0
  for (const { no, qty, made, steel, wages } of books) {
    const order = await plant.order(no)
    // An operation shared by two stands in the order twice, so its parts are added up by name
    // before they are compared.
    const passed = STEPS.map(({ name }) =>
      sum(order.ops, (op: { name: string; done: number }) => (op.name === name ? op.done : 0)),
    )
    expect({ no, done: order.done, passed }).toEqual({ no, done: made[2], passed: made })
    const margin = rows.find((row: { no: string }) => row.no === no)
    const { cost } = await get(`/cost/wo/detail?wo_no=${no}`)
    const both = [margin.material, margin.operations, cost.mat_cost, cost.labor_cost]
    // Steel costs 8 a kilogram. The margins and the costing have to show the same material and
    // wages, also for orders that are still unfinished.
    expect([no, ...both]).toEqual([no, steel * 8, round(wages), steel * 8, round(wages)])
    // Only orders that are complete go to the store, and its stock must then be exactly their sum.
    if (made[2] !== qty) continue
    await post('/prod/wo/receive', { no, qty, wh: 'WH-02', loc: '', quality: '合格' })
    goods += qty
  }
  const stored = await inside(
    ({ sql, session }) => sql<{ qty: number }>`
    select coalesce(sum(qty), 0) as qty from stock where company = ${session.company} and wh = 'WH-02'`,
  )
  expect(stored[0]!.qty).toBe(goods)
})
