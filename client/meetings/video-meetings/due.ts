/** When a to-do is due, by the words in which its deadline was given. */
import { DAY } from '../../../api/times'

/** The end of the day that the phrase names, seen from `now`; null when it names none. */
export function parseDue(phrase: string, now = new Date()): number | null {
  return dueDay(phrase, now)?.setHours(23, 59, 59, 0) ?? null
}

function dueDay(phrase: string, now: Date): Date | undefined {
  const [year, month] = [now.getFullYear(), now.getMonth()]
  const inDays = (days: number) => new Date(year, month, now.getDate() + days)
  const daysAgo = (day: Date) => (now.getTime() - day.getTime()) / DAY

  const near = ['今天', '明天', '后天'].findIndex((word) => phrase.includes(word))
  if (near >= 0) return inDays(near)

  const date = /(\d\d?)\s*月\s*(\d\d?)/.exec(phrase)
  if (date) {
    const inYear = (year: number) => new Date(year, Number(date[1]) - 1, Number(date[2]))
    return inYear(daysAgo(inYear(year)) > 180 ? year + 1 : year)
  }

  const day = /(\d\d?)\s*[日号]/.exec(phrase)
  if (day) {
    const inMonth = (month: number) => new Date(year, month, Number(day[1]))
    return inMonth(daysAgo(inMonth(month)) > 20 ? month + 1 : month)
  }

  const today = now.getDay() || 7
  const nextWeek = phrase.includes('下周')
  const weekday = /周([一二三四五六日天])/.exec(phrase)
  if (weekday) {
    const ahead = ('一二三四五六'.indexOf(weekday[1]!) + 1 || 7) - today
    return inDays(nextWeek || ahead < 0 ? ahead + 7 : ahead)
  }
  if (/本周|这周/.test(phrase)) return inDays(7 - today)
  if (nextWeek) return inDays(14 - today)
  if (phrase.includes('月底')) return new Date(year, month + 1, 0)
  return phrase.includes('月初') ? new Date(year, month, 5) : undefined
}
