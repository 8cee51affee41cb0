import { isDay } from '../../api/times'
import { refuse } from './refusal'

/** A day that somebody typed, as YYYY-MM-DD; an empty text for an empty field. Refuses a day that the calendar lacks. */
export function checkedDay(day: string | null, label: string) {
  if (day && !isDay(day)) refuse(`${label}不是有效的日期`)
  return day ?? ''
}
