/** What punches, leave and contracts add up to, over the people whose records the caller keeps. */
import type { Personal } from './requests'

/** One person's month. Everything is counted in days, but for the hours of passed overtime. */
export interface Tally {
  /** The month's working days, whoever was employed. */
  all: number
  /** Those of them on which this person was employed. */
  here: number
  /** Those that are over, and on which they neither came nor had leave. */
  missing: number
  /** These, and those of leave without pay. */
  missed: number
  /** Those on which they came, had leave or are missing, so that a month adds up. */
  expected: number
  days: number
  late: number
  early: number
  absent: number
  leave: number
  otH: number
}

/** Something irregular in a day's attendance. */
export interface Anomaly extends Personal {
  type: '迟到' | '缺卡' | '早退' | '请假' | '旷工'
  detail: string
  /** A supervisor has agreed to it, by passing a leave, a field punch or a fix card. */
  done: boolean
}

interface Presence {
  name: string
  expected: number
  came: number
}

export interface DayStatistics {
  expected: number
  came: number
  late: number
  lateYesterday: number
  /** The kind of leave of each person who is on leave. */
  leave: string[]
  groups: (Presence & { in: string; out: string; on: boolean })[]
  depts: Presence[]
  abnormal: Anomaly[]
  trend: { day: string; came: number }[]
}

export interface Risk extends Personal {
  level: 'high' | 'mid' | 'low'
  text: string
}

export interface Risks {
  isWorkDay: boolean
  summary: Record<Risk['level'] | 'came' | 'headcount' | 'onDuty' | 'absent' | 'total', number>
  /** Only with `?list=1`. */
  list?: Risk[]
}

export interface StatisticsApi {
  'GET /att/stats': { data: DayStatistics }
  /** `?month=`, this one without it. */
  'GET /att/month': { data: { month: string; people: (Personal & Tally)[] } }
  'GET /hr/risk': { data: Risks }
}
