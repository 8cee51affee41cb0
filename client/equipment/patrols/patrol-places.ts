/** What the patrol screens have in common. */
import type { Position } from '../../../api/hr/assessments'

export const TO_TASKS = ['返回巡检', 'vInspect'] as const

/** Whoever plans patrols and sees to what they found. */
export const MANAGING = { role: 'manager', module: 'inspect', edit: true } as const

export const whereText = (loc?: Position) =>
  loc ? `已定位：${loc.addr}${loc.mock ? '（模拟）' : ''}` : '未定位'
