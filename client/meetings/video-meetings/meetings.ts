/** The video meetings booked on this device, their summaries, and the reminder before a start. */
import { copyText } from '../../kit/links'
import { toast } from '../../kit/page'
import { myUser } from '../../shell/session/user'
import { keep } from '../../shell/storage/lists'
import type { Mode } from '../history/logs'
import type { Said } from './minutes'
import { type Slot, startsSoon } from './schedule'

export interface Meeting extends Slot {
  /** Six digits. It tells the meeting from all others, also after an edit. */
  code: string
  title: string
  mode: Mode
  /** Display names. */
  members: string[]
  note: string
  /** Who booked it, and when. */
  by: string
  at: string
  /** The ids of the users who were reminded of this start. */
  reminded?: number[]
  /** When its newest summary was made. */
  sumAt?: string
}

export interface Summary extends Pick<Meeting, 'code' | 'title' | 'date' | 'time' | 'members'> {
  id: string
  /** How many seconds it really took. */
  dur: number
  /** The names of the files that were on show at the end. */
  files: string[]
  chat: Said[]
  /** The minutes, as the user may have corrected them. */
  txt: string
  at: string
}

/** The latest start first. */
export const MEETINGS = keep<Meeting>('ly_meet_v1', { key: 'code', cap: 100 })
/** Newest first. A summary outlives its meeting. */
export const SUMMARIES = keep<Summary>('ly_meetsum_v1', { key: 'id', cap: 60 })

export function newMeetingCode(): string {
  const code = String(Math.floor(Math.random() * 1_000_000)).padStart(6, '0')
  return [...MEETINGS, ...SUMMARIES].some((each) => each.code === code) ? newMeetingCode() : code
}

export function copyMeetingCode(code: string) {
  return copyText(code, `会议号已复制：${code}`)
}

let reminder: ReturnType<typeof setInterval> | undefined

/** From the first look at the list on, as long as the page lives. */
export function startReminding() {
  reminder ??= setInterval(remind, 60_000)
}

export function remind() {
  const me = myUser().id ?? 0
  const due = MEETINGS.filter((meeting) => startsSoon(meeting) && !meeting.reminded?.includes(me))
  if (!due.length) return
  for (const meeting of due) meeting.reminded = [...(meeting.reminded ?? []), me]
  MEETINGS.save()
  // Messages stand in one place, so one names them all.
  toast(`⏰ 会议${due.map(({ title }) => `「${title}」`).join('')}5 分钟内开始`)
}
