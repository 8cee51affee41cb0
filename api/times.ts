/** Dates and times as the company has them, in UTC+8, whatever zone the back end runs in. */

export const HOUR = 3_600_000
export const DAY = 86_400_000

/** YYYY-MM-DD HH:MM:SS. Records keep this whole text, and screens cut their piece out of it. */
export function timeText(at = Date.now()) {
  return new Date(at + 8 * 3_600_000).toISOString().slice(0, 19).replace('T', ' ')
}

/** YYYY-MM-DD of today, or of the day so many days later. */
export function dayText(days = 0, from = Date.now()) {
  return timeText(from + days * DAY).slice(0, 10)
}

/** The instant of a day's beginning, or of a time text with or without seconds; NaN for any other text. */
export function instantOf(text: string) {
  const [, day, time = '00:00'] = /^(\d{4}-\d\d-\d\d)(?:[ T](\d\d:\d\d(?::\d\d)?))?$/.exec(text) ?? []
  const at = Date.parse(`${day}T${time}+08:00`)
  // The 31st of a short month would pass as a day of the next one.
  return at && dayText(0, at) === day ? at : NaN
}
