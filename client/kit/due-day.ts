import { dayText, daysBetween, shortDay } from '../../api/times'
import { tinted } from './records'
import type { View } from './page'

/** The day by which something is due; in red, and by how much it is late, as long as it `isAwaited`. */
export function dueDay(day: string, isAwaited: boolean): View {
  const late = isAwaited ? daysBetween(day, dayText()) : 0
  return late > 0 ? tinted(`${shortDay(day)} 逾期 ${late} 天`, 'red') : shortDay(day) || '—'
}
