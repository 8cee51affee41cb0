/** Attendance as the doors saw it: a day's first entry is the clock-in, its last exit the clock-out. */
import { type Static, Type } from '@sinclair/typebox'
import { type Editing, Flag, Text } from '../../schemas'

export const AttendanceRule = Type.Object({
  work_in: Text('上班时间', 10),
  work_out: Text('下班时间', 10),
  late_min: Type.Integer({ title: '迟到阈值', minimum: 0, maximum: 720 }),
  enabled: Flag,
})
export type AttendanceRule = Static<typeof AttendanceRule>

export interface ClockRow {
  person_name: string
  dept: string
  /** Whole time texts, or empty. */
  first_in: string
  last_out: string
  status: '正常' | '迟到' | '缺卡'
  late_min: number
}

export interface AttendanceDay {
  date: string
  stats: { total: number; present: number; late: number; absent: number }
  cfg: AttendanceRule
  list: ClockRow[]
}

export interface MonthRow {
  person_name: string
  dept: string
  days: number
  absent: number
  late: number
  incomplete: number
  /** Hours with one decimal; empty without a day that has both records. */
  avg_hours: string
  /** HH:MM, or empty. */
  earliest: string
  latest: string
}

export interface AttendanceMonth {
  month: string
  workdays: number
  summary: { persons: number; days: number; late: number; incomplete: number }
  list: MonthRow[]
}

export interface AttendanceApi {
  'GET /park/access/att/list': { data: AttendanceDay }
  /** Of `month`, or of the current one. */
  'GET /park/access/att/month': { data: AttendanceMonth }
  'POST /park/access/att/save': { body: Editing<{}, AttendanceRule>; data: null }
}
