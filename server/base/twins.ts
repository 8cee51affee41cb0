/**
 * One event counts once, whichever screen it is entered on. What no record tells is asked: where a door such as
 * `bookStock` finds that somebody else, or another screen, has just booked the same, the request is refused with a
 * question. The client asks it in one place and repeats the request with the answer.
 */
import type { Twin, TwinAnswers } from '../../api/twins'
import { DAY, dayText, shortDay, timeText } from '../../api/times'
import type { Change } from './database'
import type { Right } from '../../api/rights'
import { type Caller, mayUse } from './caller'
import { pruning } from './jobs'
import { Refusal } from './refusal'
import { putRow } from './rows'

export const twinsTables = [
  // What a user has said to be another event. Nobody is asked about it again.
  `create table told_apart (company bigint not null, id text not null, at bigint not null, primary key (company, id));
  create index told_apart_by_age on told_apart (at)`,
]

/** Longer than any door looks back. */
const KEPT = 93 * DAY

export const pruneToldApart = pruning((sql, now) => sql`delete from told_apart where at < ${now - KEPT}`)

/** The request by which something is entered. Jobs and imports have none, and are asked nothing. */
export interface Entry {
  /** Its path, such as "/wms/doc/book", which tells one way of entering from another. */
  road: string
  answers: TwinAnswers
  /** When the request came. */
  at: number
  /** What this request has booked itself, and what it is about. A door adds it here, so that no part of a request is taken for another. */
  own: Set<string>
  /** When it happened, where it corrects what was entered earlier. */
  day?: string
  /** Its user has chosen the day. */
  isChosen?: boolean
  /** The stock document that was wrong: the goods of this one cost what they did then. */
  paper?: number
  /** Something of it goes by its day, so it may be such a correction. */
  isDated?: boolean
}

export const entryOf = (road: string, body: unknown): Entry => {
  const { twins } = (body ?? {}) as { twins?: unknown }
  const answers = typeof twins === 'object' && twins !== null ? (twins as TwinAnswers) : {}
  const isDated = Object.keys(answers).some((id) => id.startsWith(MISTAKE))
  return { road, answers, at: Date.now(), own: new Set([road, besideOf(road)]), isDated }
}

/** What "/energy/undo" takes back is entered anew by "/energy/save". */
export const besideOf = (road: string) => road.slice(0, road.lastIndexOf('/'))

export interface Entering extends Pick<Change, 'sql'> {
  session: Pick<Caller, 'company'>
  entry?: Entry
}

/** The day on which what is being entered counts: `today`, unless it corrects something. */
export function dayOf({ entry }: Entering, today = dayText()) {
  if (entry) entry.isDated = true
  return entry?.day ?? today
}

/** The same with the present time. */
export const momentOf = (change: Entering) => dayOf(change) + timeText().slice(10)

/** Lets the whole request count on that day. Where its user has chosen it, the request may correct something all the same. */
export function countOn({ entry }: Entering, day: string, isChosen = false) {
  if (entry) Object.assign(entry, { day, isChosen })
}

/** Whether a stock count has found the goods already. The question tells nothing of what a colleague has entered. */
export const FOUND = 'counted'

/** Whoever has just answered that it is another event has seen the present figures. */
export const hasLooked = (entry?: Entry) =>
  Object.keys(entry?.answers ?? {}).some((id) => !id.startsWith(FOUND))

const MISTAKE = 'mistake'

type Asking = Pick<Change, 'sql'> & { session?: Caller; entry?: Entry }

/**
 * What counted in an earlier month, or at another price, and was taken back since yesterday is entered anew by whoever sees to it. They are
 * asked wherever they enter what may be that, until it is there, and then all of the request counts on the day of the mistake.
 */
export async function askIfCorrected({ sql, session, entry }: Asking) {
  if (!session || !entry?.isDated || (entry.day && !entry.isChosen)) return
  // With `|| ''`, the database reads the few mistakes, and not all that was done in these days.
  type Mistake = Record<'day' | 'action' | 'detail' | 'about', string> & { id: number; paper: number | null }
  const mistakes = await sql<Mistake>`select id, day, action, detail, paper, about from audit_log
    where company = ${session.company} and day is not null and at || '' >= ${dayText(-1)} order by id desc`
  for (const { id: no, day, action, detail, paper, about } of mistakes) {
    const id = `${MISTAKE} ${no} ${session.user}`
    if (!entry.answers[id] && !about.split('\n').some((each) => entry.own.has(each))) continue
    const question = `${shortDay(day)} 的登记有误（${action} ${detail}）。现在登记的是它的更正吗？\n是更正的，${entry.isChosen ? '' : '仍'}记在 ${shortDay(entry.day ?? day)}${paper ? '，按当时的成本计' : ''}`
    // Forms without goods mostly have a day of their own, so once is enough.
    const asked = { id, question, same: '更正', again: paper ? true : undefined } as const
    // Where no goods have moved, the day that its user has chosen says it.
    if (!(entry.isChosen && !paper ? entry.day === day : await isSame({ sql, session, entry }, asked)))
      continue
    Object.assign(entry, { day: entry.day ?? day, paper: paper ?? undefined })
    return sql`update audit_log set day = null where company = ${session.company} and id = ${no}`
  }
}

interface Found extends Partial<Twin> {
  /** Names the record that was found: "stock 1204". Who says that it is another event is never asked about this id again. */
  id: string
  /** Who has entered what, and when, so that one look decides it; and whether it is the same. */
  question: string
  /** Keeps what `drops` has told, though nothing else of the request is kept. */
  note?: (change: Change) => Promise<unknown>
  /** Whoever says that it is another event has settled only that: the next one may still be what was found. */
  again?: true
  /** What it takes to read of it. Who lacks that is asked nothing, and takes nothing over. */
  right?: Right
}

/**
 * Whether what is being entered is what was found. Asks the user, unless somebody has answered: true is for a record that
 * takes over what was found, and a paper by hand (`drops`) isn't booked at all.
 */
export async function isSame(change: Entering, found: Found) {
  const { id, question, same = '同一批', other, drops, note, again, right } = found
  const { session, entry } = change
  if (!entry || entry.own.has(id) || (right && !mayUse(session as Caller, right))) return false
  const answer = Object.hasOwn(entry.answers, id) ? entry.answers[id] : undefined
  if (answer === 'same' && drops)
    throw new Refusal('已经登记过，没有重复登记', 200, undefined, undefined, note)
  if (answer === 'same') return true
  if (answer === 'other') {
    if (!again) await tellApart(change, id)
    return false
  }
  if (await isToldApart(change, id)) return false
  throw new Refusal(question, 200, undefined, { id, same, other, drops: note ? undefined : drops })
}

export const tellApart = ({ sql, session }: Entering, id: string) =>
  putRow(sql, 'told_apart', { company: session.company, id }, { at: Date.now() })

/** Whether somebody has said, since then, that what bears this id is another event. */
export async function isToldApart({ sql, session }: Entering, id: string, since = 0) {
  const [apart] = await sql`
    select at from told_apart where company = ${session.company} and id = ${id} and at >= ${since}`
  return apart !== undefined
}
