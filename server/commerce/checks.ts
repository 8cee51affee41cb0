import { dayText, instantOf } from '../../api/times'
import { refuse } from '../base/endpoints'

export const GONE = '这条记录不存在，可能已被删除'

/** The row that a statement found or changed. */
export function found<Row>([row]: Row[]) {
  return row ?? refuse(GONE)
}

/** Refuses a day that the calendar doesn't have. */
export function checkedDay(day: string | null, label: string) {
  if (!day) return null
  const at = instantOf(day)
  return Number.isNaN(at) || dayText(0, at) !== day ? refuse(`${label}不正确`) : day
}
