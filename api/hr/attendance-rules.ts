/** How punches are judged: the fence, the shift that a moment belongs to, lateness, leaving early, and what a month adds up to. */
import { isEmployed, type Stay } from '../org/employee-rules'
import { dayText, timeText } from '../times'
import type { Hours } from './attendance'
import { isPaidLeave } from './choices'
import type { Shift } from './roster'
import type { Tally } from './statistics'

/** The demonstration plant. */
export const FACTORY_COORD = '120.38264,36.06708'

export const isCoord = (text: string) => /^-?\d+(\.\d+)?,-?\d+(\.\d+)?$/.test(text)

/** The metres between two places given as "longitude,latitude", or -1 when one of them is none. */
export function metresBetween(a: string, b: string) {
  const [lng1, lat1, lng2, lat2] = [a, b]
    .flatMap((text) => [0, 1].map((at) => Number.parseFloat(text.split(',')[at] ?? '')))
    .map((degrees) => (degrees * Math.PI) / 180) as [number, number, number, number]
  const half =
    Math.sin((lat2 - lat1) / 2) ** 2 + Math.cos(lat1) * Math.cos(lat2) * Math.sin((lng2 - lng1) / 2) ** 2
  const metres = 2 * 6_371_000 * Math.asin(Math.sqrt(half))
  return Number.isNaN(metres) ? -1 : metres
}

function toMin(hm = '') {
  const [hours = 0, minutes = 0] = hm.split(':').map(Number)
  return hours * 60 + minutes
}

/** Whoever still works so shortly before the next shift has forgotten to clock out. */
const BEFORE_NEXT = 180

/**
 * The day of the shift that this moment belongs to, and the minutes since that day began. A night shift keeps its
 * day until halfway between its end and the next one's start. Any other does until shortly before the next one, for
 * whoever is still at work.
 */
export function shiftAt(hours: Pick<Hours, 'in' | 'out'>, at = Date.now(), stillAt = false) {
  const [start, end, now] = [hours.in, hours.out, timeText(at).slice(11)].map(toMin) as [
    number,
    number,
    number,
  ]
  const isNight = end < start
  const beganYesterday = isNight ? now < (start + end) / 2 : stillAt && now < start - BEFORE_NEXT
  const minutes = beganYesterday ? now + 1440 : now
  return {
    day: dayText(beganYesterday ? -1 : 0, at),
    sinceStart: minutes - start,
    untilEnd: (isNight ? end + 1440 : end) - minutes,
  }
}
type ShiftNow = ReturnType<typeof shiftAt>

/** Whether a group's hours are those of the roster's class. */
export function isOfClass(cls: Shift['cls'], hours: Pick<Hours, 'in' | 'out'>) {
  if (cls === '休息') return true
  const [start, end] = [toMin(hours.in), toMin(hours.out)]
  if (end < start || start >= 17 * 60) return cls === '晚班'
  return cls === (start >= 11 * 60 ? '中班' : '早班')
}

export function judgeIn(hours: Hours, { sinceStart }: ShiftNow) {
  const lateness = sinceStart - hours.flex
  if (lateness <= 0) return { st: '正常', lines: ['✅ 准时打卡'] }
  if (lateness >= hours.absent)
    return { st: '旷工', lines: [`🚫 超 ${hours.absent} 分钟未打卡，按旷工处理`, hours.absentPen] }
  if (lateness >= hours.late)
    return { st: '迟到', lines: [`⚠️ 迟到 ${lateness} 分钟（标准 ${hours.late} 分钟）`, hours.latePen] }
  return { st: '正常', lines: [`✅ 弹性范围内（${lateness} 分钟），不记迟到`] }
}

export function judgeOut(hours: Hours, { untilEnd }: ShiftNow) {
  return untilEnd > hours.flex
    ? { st: '早退', lines: [`⚠️ 早退 ${untilEnd} 分钟`] }
    : { st: '正常', lines: [] }
}

/** One person's shift: its punches, and what a supervisor has passed for it. */
export interface Day {
  day: string
  emp: string
  /** The time of each punch as HH:MM, and how it was judged. Empty without the punch. */
  came: string
  came_st: string
  went: string
  went_st: string
  /** 1 where a passed field punch or fix card stands in for the punch. */
  vouched_in: number
  vouched_out: number
  /** The kind of leave. */
  on_leave: string
}

const isVouched = ({ vouched_in, vouched_out }: Day) => Boolean(vouched_in || vouched_out)

export const hasCome = (day?: Day) => Boolean(day && (day.came || isVouched(day)))

/** Has begun the shift and not ended it, as far as the punches tell. */
export const isAtWork = (day?: Day) => hasCome(day) && !day!.went && !day!.vouched_out

export const isLate = (day?: Day) => day?.came_st === '迟到' && !day.vouched_in

/** The morning's punch came so late that the day is taken for an absence. */
const isTooLate = (day?: Day) => day?.came_st === '旷工' && !day.vouched_in

export const cameTooLate = (day?: Day) => isLate(day) || isTooLate(day)

/** What is known of one person's month. */
export interface MonthOfPerson {
  /** On which days people come whom the roster doesn't name: Monday to Friday without the holidays. */
  workdays: readonly string[]
  stay: Stay
  days: readonly Day[]
  /** The roster's entries, by day. */
  shifts: ReadonlyMap<string, Pick<Shift, 'cls'>>
  /** The day since which a missing punch is an absence; nothing for who doesn't punch. */
  punchesSince?: string
}

/** The days on which somebody with these shifts is to come, while they work here. */
export const expectedDays = ({ workdays, stay, shifts }: Omit<MonthOfPerson, 'days'>) =>
  shiftDays(workdays, shifts).filter((day) => isEmployed(stay, day))

function shiftDays(workdays: readonly string[], shifts: MonthOfPerson['shifts']) {
  const onRoster = [...shifts].flatMap(([day, { cls }]) => (cls === '休息' ? [] : day))
  return [...workdays.filter((day) => !shifts.has(day)), ...onRoster]
}

/** What somebody's month adds up to. Every screen and the pay go by this. */
export function tallied(
  { workdays, stay, days, shifts, punchesSince }: MonthOfPerson,
  today = dayText(),
): Omit<Tally, 'otH'> {
  const dayOf = new Map(days.map((each) => [each.day, each]))
  const due = shiftDays(workdays, shifts)
  const here = due.filter((day) => isEmployed(stay, day))
  const away = here.filter((day) => !hasCome(dayOf.get(day)))
  const onLeave = away.filter((day) => dayOf.get(day)?.on_leave)
  const isMissing = (day: string) =>
    punchesSince !== undefined && day >= punchesSince && day < today && !dayOf.get(day)?.on_leave
  const missing = away.filter(isMissing).length
  const unpaid = onLeave.filter((day) => !isPaidLeave(dayOf.get(day)!.on_leave)).length
  // Whoever comes on another day, such as a Saturday, was to come that day, and isn't late for it.
  const isAbsent = (day: Day) => isTooLate(day) && here.includes(day.day)
  const came = days.filter(hasCome)
  return {
    all: due.length,
    here: here.length,
    missing,
    missed: missing + unpaid,
    expected: came.length + onLeave.length + missing,
    days: came.filter((day) => !isAbsent(day)).length,
    late: days.filter(isLate).length,
    early: days.filter((day) => day.went_st === '早退' && !day.vouched_out).length,
    absent: days.filter(isAbsent).length + missing,
    leave: onLeave.length,
  }
}
