/** Dates and times as the company has them, in UTC+8, whatever zone the back end runs in. */

export const MINUTE = 60_000
export const HOUR = 3_600_000
export const DAY = 86_400_000

/** The second that was asked for last, and its text: a booking writes the same one into many tables. */
let [lastSecond, lastTime] = [NaN, '']

/** YYYY-MM-DD HH:MM:SS. Records keep this whole text, and screens cut their piece out of it. */
export function timeText(at = Date.now()) {
  const second = Math.floor(at / 1000)
  if (second !== lastSecond)
    [lastTime, lastSecond] = [new Date(at + 8 * HOUR).toISOString().slice(0, 19).replace('T', ' '), second]
  return lastTime
}

/** The texts of the last days that were asked for: whoever compares a long list with today asks for each row. */
const dayTexts = new Map<number, string>()

/** YYYY-MM-DD of today, or of the day so many days later. */
export function dayText(days = 0, from = Date.now()) {
  const day = Math.floor((from + days * DAY + 8 * HOUR) / DAY)
  const known = dayTexts.get(day)
  if (known) return known
  const text = new Date(day * DAY).toISOString().slice(0, 10)
  if (dayTexts.size > 1000) dayTexts.clear()
  dayTexts.set(day, text)
  return text
}

/** The instant at which today began, or the day so many days later. */
export const midnight = (days = 0) => Math.floor((Date.now() + 8 * HOUR) / DAY + days) * DAY - 8 * HOUR

/** The instant of a day's beginning, or of a time text with or without seconds; NaN for any other text. */
export function instantOf(text: string) {
  const [, day, time = '00:00'] = /^(\d{4}-\d\d-\d\d)(?:[ T](\d\d:\d\d(?::\d\d)?))?$/.exec(text) ?? []
  const at = Date.parse(`${day}T${time}+08:00`)
  // The 31st of a short month would pass as a day of the next one.
  return at && dayText(0, at) === day ? at : NaN
}

/** "03-12" of a day or time whose neighbours tell the year, as on a chart's axis. Anywhere else, take `shortDay`. */
export const monthDay = (day: string) => day.slice(5, 10)

/** A stored day or time as its day: "03-12", or "2024-03-12" of another year. Any other text stays as it is. */
export const shortDay = (text: string) => withoutThisYear(text, 10)

/** The same to the minute: "03-12 08:05", or "2024-03-12 08:05". */
export const shortTime = (text: string) => withoutThisYear(text, 16)

/** As much of the text as `end` says, in front of it the year only where it is another one. */
export function withoutThisYear(text: string, end?: number) {
  if (!/^\d{4}-\d\d-\d\d/.test(text)) return text
  return text.slice(text.startsWith(dayText().slice(0, 5)) ? 5 : 0, end)
}

/** A typed "MM-DD" gets the year that puts it nearest to `near`. Any other text stays as it is. */
export function wholeDate(typed: string, near: string) {
  const [, month, day] = /^(\d\d?)-(\d\d?)$/.exec(typed) ?? []
  if (!month || !day) return typed
  const distance = (date: string) => Math.abs(instantOf(date) - instantOf(near))
  const dates = [0, 1, -1].map(
    (years) => `${Number(near.slice(0, 4)) + years}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`,
  )
  return dates.filter(instantOf).toSorted((a, b) => distance(a) - distance(b))[0] ?? typed
}

/** Whether it is YYYY-MM-DD of a day that the calendar has. */
export const isDay = (text: string) => text.length === 10 && !Number.isNaN(instantOf(text))

/** How many days `to` lies after `from`: 0 for the same day, NaN where one is no date. */
export const daysBetween = (from: string, to: string) => Math.round((instantOf(to) - instantOf(from)) / DAY)

export const daysFrom = (first: string, count: number) =>
  Array.from({ length: count }, (_, later) => dayText(later, instantOf(first)))

/** Monday to Friday. */
export const isWorkDay = (day: string) => new Date(day).getUTCDay() % 6 !== 0

/** Minutes as hours and minutes, "09:05", or seconds as minutes and seconds, "62:05". */
export const clockText = (count: number) =>
  [count / 60, count % 60].map((part) => String(Math.floor(part)).padStart(2, '0')).join(':')

/** YYYY-MM, as every month is written. */
export const thisMonth = () => dayText().slice(0, 7)

export const monthText = (month: string) => `${month.slice(0, 4)}年${Number(month.slice(5)) || 0}月`

export function monthBefore(month: string, months = 1) {
  const [year, number] = month.split('-').map(Number)
  return new Date(Date.UTC(year!, number! - 1 - months)).toISOString().slice(0, 7)
}

/** How many months `to` lies after `from`; NaN where one is no month. */
export function monthsBetween(from: string, to: string) {
  const [months, later] = [from, to].map((month) => {
    const [year, number] = month.split('-').map(Number)
    return year! * 12 + number!
  })
  return later! - months!
}

/** Every day of a month; none for a text that is no month. */
export function daysOfMonth(month: string) {
  if (!isDay(`${month}-01`)) return []
  const last = Number(lastDayOf(month).slice(8))
  return Array.from({ length: last }, (_, at) => `${month}-${String(at + 1).padStart(2, '0')}`)
}

export function lastDayOf(month: string) {
  const [year, number] = month.split('-').map(Number)
  return `${month}-${new Date(Date.UTC(year!, number!, 0)).getUTCDate()}`
}

/** The day on which a month is closed: its last one, or today within it. */
export const closingDay = (month: string) => (month < thisMonth() ? lastDayOf(month) : dayText())
