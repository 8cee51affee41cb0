/** The days between a chat's messages. */

export const dayOf = (ts: number | undefined) => (ts === undefined ? '' : new Date(ts).toDateString())

/** 今天, 昨天, 3月5日; with the year when it is another. */
export function dayText(ts: number, now = new Date()) {
  const day = new Date(ts)
  if (dayOf(ts) === now.toDateString()) return '今天'
  if (dayOf(ts) === dayOf(new Date(now).setDate(now.getDate() - 1))) return '昨天'
  const year = day.getFullYear() === now.getFullYear() ? '' : `${day.getFullYear()}年`
  return `${year}${day.getMonth() + 1}月${day.getDate()}日`
}
