/**
 * A worker, a leader and 整单报工 tell of the same pieces, each in portions of their own, and some mistype. Whoever answers truly gets a
 * work order and wages that are right. PLAYS=200 tries so many plays.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { Reply } from '../../../api/contract'
import { DAY } from '../../../api/times'
import { shareTestApp, type TestApp } from '../../testing/app'
import { openPlant } from '../../testing/plant'
import { PROCESS_LOGS } from '../structure/process-logs'

const app = await shareTestApp()
afterEach(() => void vi.useRealTimers())

const WAYS = { 工人: '扫码报工', 组长: '工序报工', 整单: '整单报工' } as const
type Teller = keyof typeof WAYS
const { PLAYS } = process.env
// In the last one, the leader tells next morning of the evening before.
const plays = PLAYS ? Array.from({ length: Number(PLAYS) }, (_, at) => at + 1) : [1, 2, 3, 4, 5, 6, 7, 8, 42]

test.each(plays)('pieces of which several have told count once, and are paid once: play %i', async (seed) => {
  let state = seed * 7919
  const below = (end: number) => {
    state = (state * 1_103_515_245 + 12_345) % 2_147_483_648
    return Math.floor((state / 2_147_483_648) * end)
  }
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() })
  /** The true answers: whether others' pieces are among the entered ones, and those that only 整单报工 has counted. */
  let among = { paid: false, counted: false }
  const call: TestApp['call'] = async (key, given) => {
    if (!key.startsWith('POST')) return app.call(key, given)
    const twins: Record<string, string> = {}
    for (;;) {
      const reply: Reply = await app.call(key, { ...given, body: { ...(given!.body as object), twins } })
      if (reply.ok || !reply.twin) return reply as never
      const isDoubt = reply.twin.id.startsWith('doubt')
      const isSame = reply.msg!.includes('整单报工') ? among.counted : among.paid
      twins[reply.twin.id] = isSame && !isDoubt ? 'same' : 'other'
    }
  }
  const { ways, dispatch, pick, post, inside, order, wages } = await openPlant(
    { ...app, call },
    21_000 + seed,
    '货架',
    [{}],
  )
  const no = await dispatch('货架', 9000)
  await pick(no)
  /** How many of all pieces each has told of, and how many were made, and paid. */
  const told: Record<Teller, number> = { 工人: 0, 组长: 0, 整单: 0 }
  let [made, paid] = [0, 0]
  const play: string[] = []
  for (let entry = 0; entry < 7; entry++) {
    if (!below(5)) vi.setSystemTime(Date.now() + DAY)
    const who = (Object.keys(WAYS) as Teller[])[below(3)]!
    const from = told[who]
    const gap = made - from
    const qty = gap && below(2) ? 1 + below(gap) : gap + 10 + below(60)
    among = { paid: from < (who === '整单' ? made : paid), counted: Math.max(from, paid) < told.整单 }
    // No two entries are alike, as one that was sent twice counts once.
    const typed = below(4) ? qty : qty + 1 + below(99)
    play.push(`${who} ${typed}${typed === qty ? '' : `→${qty}`}`)
    await (ways[WAYS[who]] as (qty: number, no: string, step: number) => Promise<unknown>)(typed, no, 1)
    const report = (await inside((change) => PROCESS_LOGS.all(change))).at(-1)!
    if (typed !== qty) await post('/proc/undo', { no: report.no, qty }, 'manager')
    told[who] += qty
    made = Math.max(made, told[who])
    if (who !== '整单') paid = Math.max(paid, told[who])
    expect([play, (await order(no)).done, await wages()]).toEqual([play, made, paid / 2])
  }
})
