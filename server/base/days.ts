import { dayText, isDay } from '../../api/times'
import { refuse } from './refusal'
import { countOn, dayOf, type Entering } from './same-event'

/** A day that somebody typed, as YYYY-MM-DD; an empty text for an empty field. Refuses a day that the calendar lacks. */
export function checkedDay(day: string | null, label: string) {
  if (day && !isDay(day)) refuse(`${label}不是有效的日期`)
  return day ?? ''
}

/** All of the request counts on the day that its user has typed. Where that is today's, a correction counts on that of the mistake. */
export function chosenDay(change: Entering, typed: string, label: string) {
  const day = checkedDay(typed, label)
  if (day && day !== dayText()) countOn(change, day, true)
  return dayOf(change)
}
