/**
 * A month in which four workers report their own pieces, of which the leader confirms those of two, and types for two without a phone.
 * Now and then the leader also types what the others have made, both enter the same, or somebody types 600 for 60. MONTHS=30 tries so many
 * months.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { sum } from '../../../api/money'
import type { Worker } from '../../../api/production/floor/steps'
import { DAY, dayText, HOUR, instantOf, isWorkDay, MINUTE } from '../../../api/times'
import { newId } from '../../base/database'
import type { Refusal } from '../../base/refusal'
import { entryOf } from '../../base/same-event'
import { shareTestApp } from '../../testing/app'
import { openPlant } from '../../testing/plant'
import { stepAt } from '../orders/at-step'
import { PROCESS_LOGS } from '../structure/process-logs'
import { bookWork } from './book-work'

const app = await shareTestApp()
afterEach(() => void vi.useRealTimers())

/** Each month begins after the one before: what is stored later has a higher id. */
const startOf = (month: number) => instantOf('2026-11-02 08:00') + (month - 1) * 28 * DAY
const PEOPLE = [11, 12, 13, 14, 15, 16]
const WITHOUT_PHONE = [15, 16]
const CONFIRMED = [13, 14]
const LEADER = 2

/** Of 100 reports of the others, so many are typed by the leader. */
const MONTHS = Array.from({ length: Number(process.env.MONTHS ?? 3) }, (_, at) => at + 1)
test.each(MONTHS.map((month) => [month, [0, 10, 50][(month - 1) % 3]!] as const))(
  'whoever reports is asked only where somebody else has reported for the same worker since, and always where they are the same: month %i, %i of 100 by the leader',
  async (seed, typed) => {
    let state = seed * 7919
    const below = (end: number) => {
      state = (state * 1_103_515_245 + 12_345) % 2_147_483_648
      return Math.floor((state / 2_147_483_648) * end)
    }
    const start = startOf(seed)
    vi.useFakeTimers({ toFake: ['Date'], now: start })
    const { inside, dispatch, rt } = await openPlant(app, 7800 + seed, '货架', [{}])
    const reports = { all: 0, byBoth: 0, asked: 0, askedInVain: 0, mistyped: 0 }
    const made = new Map<string, number>()
    /** How often each was asked in vain about a worker on a day. */
    const askedOn = new Map<string, number>()

    async function report(filedBy: number, by: Worker, wo: string, qty: number, isKnown = false) {
      const twins: Record<string, 'same' | 'other'> = {}
      const isConfirmed = CONFIRMED.includes(filedBy)
      const user = isConfirmed ? LEADER : filedBy
      const own = user === LEADER ? '/proc/report' : '/floor/quick-report'
      const road = isConfirmed ? '/prodreport/confirm' : own
      const filed = isConfirmed ? { filedBy, report: newId(), day: dayText() } : {}
      // With the first report at a step, there is nothing to compare.
      let typed = below(30) || !reports.all || isConfirmed ? qty : 10 * qty
      const enter = () =>
        inside(async (change) => {
          const session = { ...change.session, user }
          const at = (await stepAt(change, rt, 1))!
          const entry = entryOf(road, { twins })
          await bookWork({ ...change, session, entry }, { at, wo, by, qty: typed, ...filed })
        }).then(
          () => undefined,
          (refusal: Refusal) => refusal,
        )
      let [isAsked, isAlike] = [false, false]
      for (let refusal = await enter(); refusal?.twin; refusal = await enter()) {
        const { id } = refusal.twin
        // Each question names what was typed, so that its user notices.
        if (typed !== qty) {
          reports.mistyped++
          typed = qty
          continue
        }
        isAsked = true
        isAlike ||= refusal.message.includes(` ${qty}件（`)
        if (process.env.SHOW && !isKnown) console.log('ASK', dayText(), user, by.id, wo, qty, refusal.message)
        twins[id] = isKnown ? 'same' : 'other'
      }
      reports.all++
      if (isAsked) reports.asked++
      if (isKnown) expect([by.id, qty, isAsked]).toEqual([by.id, qty, true])
      else if (isAsked) {
        reports.askedInVain++
        const on = `${dayText()} ${user} ${by.id}`
        // The same number is asked about whenever it comes.
        if (!isAlike) askedOn.set(on, (askedOn.get(on) ?? 0) + 1)
      }
    }

    let order = { no: '', left: 0 }
    let nextMorning: (() => Promise<void>)[] = []
    for (let day = start; day < start + 26 * DAY; day += DAY) {
      if (!isWorkDay(new Date(day).toISOString())) continue
      const rounds: (typeof nextMorning)[] = [nextMorning, [], [], []]
      nextMorning = []
      for (const user of PEOPLE)
        for (const round of [1, 2, 3]) {
          const qty = 20 + below(61)
          if (order.left < qty) order = { no: await dispatch('货架', 500), left: 500 }
          order.left -= qty
          const [{ no }, by] = [order, { id: `u${user}`, name: `工人${user}` }]
          made.set(by.id, (made.get(by.id) ?? 0) + qty)
          const hasPhone = !WITHOUT_PHONE.includes(user)
          const isTyped = below(100) < typed
          if (hasPhone && isTyped) reports.byBoth++
          const [first, second] = isTyped || !hasPhone ? [LEADER, user] : [user, LEADER]
          rounds[round]!.push(() => report(first, by, no, qty))
          if (below(50) === 0 && hasPhone)
            (rounds[round + 1] ?? nextMorning).push(() => report(second, by, no, qty, true))
        }
      for (const [round, all] of rounds.entries()) {
        vi.setSystemTime(day + round * 2.5 * HOUR)
        for (const each of all) {
          await each()
          vi.setSystemTime(Date.now() + MINUTE)
        }
      }
    }
    for (const each of nextMorning) await each()
    if (process.env.MONTHS) console.log(typed, reports, Math.max(0, ...askedOn.values()))
    // A leader who also types for people with phones is asked about each of them once a day, and so are they.
    if (typed) expect(Math.max(0, ...askedOn.values())).toBeLessThanOrEqual(1)
    else expect(reports.askedInVain).toBeLessThanOrEqual(0.03 * reports.all)
    const logs = await inside((change) => PROCESS_LOGS.all(change))
    const paid = [...made.keys()].map((id) => sum(logs, (log) => (log.worker === id ? log.wage : 0)))
    expect(paid).toEqual([...made.values()].map((qty) => qty / 2))
  },
)
