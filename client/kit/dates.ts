const WEEKDAYS = '日一二三四五六'

const two = (value: number) => String(value).padStart(2, '0')

/** 3月5日 周三, and of another year 2024年3月5日 周二 */
export function today(now = new Date()) {
  const year = now.getFullYear() === new Date().getFullYear() ? '' : `${now.getFullYear()}年`
  return `${year}${now.getMonth() + 1}月${now.getDate()}日 周${WEEKDAYS[now.getDay()]}`
}

/** 03-05 */
export function todayShort(now = new Date()) {
  return `${two(now.getMonth() + 1)}-${two(now.getDate())}`
}

/** 2025-03-05, by the device's own clock */
export function ymd(day = new Date()) {
  return `${day.getFullYear()}-${todayShort(day)}`
}

/** 08:05 */
export function nowHM(now = new Date()) {
  return `${two(now.getHours())}:${two(now.getMinutes())}`
}

/** 3月5日 周三 08:05 */
export function todayHM(now = new Date()) {
  return `${today(now)} ${nowHM(now)}`
}

/** 2025-03-05 08:05 */
export function ymdHM(at = new Date()) {
  return `${ymd(at)} ${nowHM(at)}`
}

/** A stored `ymd` or `ymdHM` as `today` or `todayHM` writes it. Any other text stays as it is. */
export function withWeekday(stored: string) {
  return stored.replace(/^\d{4}-\d\d-\d\d/, (day) => today(new Date(`${day}T00:00`)))
}
