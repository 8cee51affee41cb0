/** When a meeting takes place, by the device's own clock. */
import { DAY, MINUTE } from '../../../api/times'
import { ymd, ymdHM } from '../../kit/dates'

export interface Slot {
  /** As 2026-11-07 and 09:05; what the user typed in another shape stays as typed. */
  date: string
  time: string
  /** Planned minutes. */
  dur: number
}

const STATES = {
  wait: { key: 'wait', label: '待开始', colour: 'gray' },
  live: { key: 'live', label: '进行中', colour: 'blue' },
  done: { key: 'done', label: '已结束', colour: 'gray' },
} as const

/** A meeting whose date and time form no moment counts as ended. */
export function standingOf(slot: Slot, now = Date.now()) {
  const start = startOf(slot)
  if (now < start) return STATES.wait
  return now < start + (slot.dur || 30) * MINUTE ? STATES.live : STATES.done
}

export const GROUPS = ['🔴 进行中', '📅 今天', '🌤 明天', '🗓 之后', '✅ 已结束'] as const

export function groupOf(slot: Slot, now = Date.now()): (typeof GROUPS)[number] {
  const { key } = standingOf(slot, now)
  if (key !== 'wait') return key === 'live' ? '🔴 进行中' : '✅ 已结束'
  if (slot.date === ymd(new Date(now))) return '📅 今天'
  return slot.date === ymd(new Date(now + DAY)) ? '🌤 明天' : '🗓 之后'
}

/** From five minutes before the start until a minute after it. */
export function startsSoon(slot: Slot, now = Date.now()) {
  const minutes = (startOf(slot) - now) / MINUTE
  return minutes <= 5 && minutes > -1
}

function startOf({ date, time }: Slot) {
  const start = new Date(`${date}T${time}`)
  // Some browsers would take 30 February for a day in March.
  return ymd(start) === date ? start.getTime() : NaN
}

/** The start that a new booking proposes. */
export function nextQuarter(now = new Date()) {
  const start = new Date(now)
  start.setMinutes(Math.ceil(now.getMinutes() / 15) * 15)
  const [date = '', time = ''] = ymdHM(start).split(' ')
  return { date, time }
}

const padded = (text: string) => text.replace(/\d+/g, (digits) => digits.padStart(2, '0'))

/** 2026/11/7 → 2026-11-07 */
export function looseDate(typed: string) {
  const date = typed.trim().replace(/[/.]/g, '-')
  return /^\d{4}-\d\d?-\d\d?$/.test(date) ? padded(date) : date
}

/** 9:5 → 09:05 */
export function looseTime(typed: string) {
  const time = typed.trim()
  return /^\d\d?:\d\d?$/.test(time) ? padded(time) : time
}
