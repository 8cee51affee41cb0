/**
 * One event counts once, whichever screen it is entered on. What no record tells is asked: where a door such as
 * `bookStock` finds that somebody else, or another screen, has just booked the same, the request is refused with a
 * question. The client asks it in one place and repeats the request with the answer.
 */
import type { Twin, TwinAnswers } from '../../api/same-event'
import { DAY, dayText, timeText } from '../../api/times'
import type { Change } from './database'
import type { Right } from '../../api/rights'
import { type Caller, mayUse } from './caller'
import { pruning } from './jobs'
import { Refusal } from './refusal'
import { putRow } from './rows'

export const sameEventTables = [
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
  /** What this request has booked itself. A door adds it here, so that no part of a request is taken for another. */
  own: Set<string>
  /** What it is about, as `tellSubject` has heard. */
  about: { names: string[]; parts: Record<string, number> }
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
  return { road, answers, at: Date.now(), own: new Set(), about: { names: [], parts: {} } }
}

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

/** Asks what only the user knows. The answer settles this request alone: at the next one, it may be another. */
export const isMeant = (change: Entering, id: string, question: string, [same, other]: [string, string]) =>
  isSame(change, { id, question, same, other, again: true })

export const tellApart = ({ sql, session }: Entering, id: string) =>
  putRow(sql, 'told_apart', { company: session.company, id }, { at: Date.now() })

/** Whether somebody has said, since then, that what bears this id is another event. */
export async function isToldApart({ sql, session }: Entering, id: string, since = 0) {
  const [apart] = await sql`
    select at from told_apart where company = ${session.company} and id = ${id} and at >= ${since}`
  return apart !== undefined
}
