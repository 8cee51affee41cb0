/** The meeting centre's rules about times and seats. */
import { clockText, timeText } from '../times'
import { MOST_ROWS } from './limits'
import type { Seat } from './rooms'
import type { AgendaItem, Session } from './sessions'
import { SESSION, type SessionStatus } from './states'

/** YYYY-MM-DD HH:MM in UTC+8. Such texts sort by time. */
export const minuteText = (at = Date.now()) => timeText(at).slice(0, 16)

export type SessionState = 'cancel' | 'done' | 'live' | 'over' | 'todo'
const CLOSED = {
  [SESSION.ended]: 'done',
  [SESSION.cancelled]: 'cancel',
} satisfies Record<Exclude<SessionStatus, typeof SESSION.open>, SessionState>

/** A meeting without an end is over after the minute of its start. */
export function sessionState(
  { status, start_at, end_at }: Pick<Session, 'status' | 'start_at' | 'end_at'>,
  now = minuteText(),
): SessionState {
  if (status !== SESSION.open) return CLOSED[status]
  const end = end_at || start_at
  if (start_at <= now && end >= now) return 'live'
  if (end && end < now) return 'done'
  return start_at < now ? 'over' : 'todo'
}

/** Minutes since midnight of a time such as 9:40; NaN for any other text. */
export function minutesOf(time: string) {
  const [, hours, minutes] = /^(\d\d?):(\d\d)$/.exec(time) ?? []
  return Number(hours) * 60 + Number(minutes)
}

/** 23:50 plus 20 minutes is 00:10. A time that can't be read gives an empty text. */
export function plusMinutes(time: string, minutes: number) {
  const sum = minutesOf(time) + minutes
  return Number.isNaN(sum) ? '' : clockText(sum >= 1440 ? sum - 1440 : sum)
}

/** Whether a booking takes the hour that begins at `hour` o'clock. It takes at least the hour of its start. */
export function coversHour({ start, end }: { start: string; end: string }, hour: number) {
  const first = parseInt(start)
  return first <= hour && hour < Math.max(parseInt(end) || 0, first + 1)
}

/**
 * Lays the agenda over a meeting that begins at the time of day `start` and lasts `span` minutes. Each item with
 * readable times gets a segment, in percent of the meeting; `at` is the item's position in the list.
 */
export function agendaTimeline(items: Pick<AgendaItem, 'start' | 'end'>[], start: string, span: number) {
  const timed = items
    .map((item, at) => {
      const from = minutesOf(item.start) - minutesOf(start)
      const to = minutesOf(item.end) - minutesOf(start)
      return { at, from, to: to < from ? to + 1440 : to }
    })
    .filter(({ from, to }) => !Number.isNaN(from + to))
  const warnings: string[] = []
  const inOrder = timed.toSorted((a, b) => a.from - b.from)
  inOrder.forEach(({ at, from }, place) => {
    const before = inOrder[place - 1]
    if (before && from < before.to) warnings.push(`第${before.at + 1}项与第${at + 1}项时间重叠`)
  })
  for (const { at, from, to } of timed) {
    if (from < 0) warnings.push(`第${at + 1}项开始时间早于会议开始`)
    if (to > span) warnings.push(`第${at + 1}项结束时间晚于会议结束`)
  }
  const segments = timed.map(({ at, from, to }) => {
    const left = Math.min(100, Math.max(0, (from * 100) / span))
    return { at, left, width: Math.min(100 - left, Math.max(2.5, ((to - from) * 100) / span)) }
  })
  return { segments, warnings }
}

export const seatLabel = ({ r, c }: Pick<Seat, 'r' | 'c'>) => `${r}排${c}号`

/** A full grid of seats, row by row. Places that `old` had keep their label and stay switched off. */
export function gridOfSeats(old: Seat[], rows?: number, columns?: number): Seat[] {
  const upTo = (count: number) =>
    Array.from({ length: Math.min(MOST_ROWS, Math.max(1, count)) }, (_, at) => at + 1)
  return upTo(rows || 4).flatMap((r) =>
    upTo(columns || 6).map((c) => {
      const before = old.find((seat) => seat.r === r && seat.c === c)
      return { r, c, label: before?.label || seatLabel({ r, c }), off: before?.off ?? 0 }
    }),
  )
}

/** The seats that can be given, from the front row back. */
export const usableSeats = (layout: Seat[]) =>
  layout.filter(({ off }) => !off).toSorted((a, b) => a.r - b.r || a.c - b.c)

/** Gives each participant without a seat the next free one, while there are any. Seats of one label count as one. */
export function seatEverybody({ attendees, seats }: Pick<AgendaItem, 'attendees' | 'seats'>, layout: Seat[]) {
  const labels = new Set(usableSeats(layout).map(({ label }) => label))
  for (const label of Object.values(seats)) labels.delete(label)
  const free = [...labels]
  const plan = { ...seats }
  for (const { id } of attendees) if (!plan[id] && free.length) plan[id] = free.shift()!
  return plan
}

/** The agenda as an edit compares it: people by their ids alone, since a name may change meanwhile. */
export const agendaByIds = (items: readonly AgendaItem[]) =>
  items.map((item) => ({ ...item, attendees: item.attendees.map(({ id }) => ({ id })) }))

/** The seat plan without those who no longer take part. */
export function seatsOfParticipants({ attendees, seats }: Pick<AgendaItem, 'attendees' | 'seats'>) {
  return Object.fromEntries(attendees.filter(({ id }) => seats[id]).map(({ id }) => [id, seats[id]!]))
}
