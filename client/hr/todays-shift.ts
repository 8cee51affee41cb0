/** The user's shift of today, for the screens that show it beside other things. */
import type { Shift } from '../../api/hr/roster'
import { dayText, isWorkDay } from '../../api/times'
import type { Colour } from '../kit/colours'
import { apiGet, settled } from '../shell/requests/rest'
import { onReload } from '../shell/storage/lists'

/** Undefined until the back end has answered. */
let shift: Shift | null | undefined
onReload(() => (shift = undefined))

export async function loadTodaysShift() {
  const reply = await settled(apiGet('/hr/shift/today'))
  if (reply.ok) shift = reply.data
}

const COLOURS: Record<string, Colour> = { 早班: 'blue', 中班: 'amber', 晚班: 'pur' }
export const shiftColour = (cls = '') => COLOURS[cls] ?? 'gray'

export const myRosterToday = () => (shift ? `今日 ${shift.cls}` : '')

/** What it is called, and who works it. */
export function shiftToday(): [cls: string, crew: string] {
  if (shift) return [shift.cls, `班组：${shift.bz}`]
  if (shift === undefined) return ['—', '\u00a0']
  return isWorkDay(dayText()) ? ['正常班', '未排班，按考勤组上班'] : ['无排班', '今天休息']
}
