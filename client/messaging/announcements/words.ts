/** What several screens say of an announcement alike. */
import type { Announcement } from '../../../api/messaging/announcements'
import { shortTime } from '../../../api/times'
import { show } from '../../shell/routing/routing'

/**
 * Gives the screens of announcements the same way back, title and byline, so that a change of
 * wording here reaches each screen that uses them.
 */
export const TO_LIST = ['返回公告列表', (): Promise<void> => show('vAnnList')] as const

export const titleOf = ({ top, title }: Announcement) => (top ? `📌 ${title}` : title)

export const byline = ({ by, at, scope }: Announcement) => `${by} · ${shortTime(at)} · ${scope}`

/**
 * Turns 2026-03-05T08:05 into 2026-03-05 08:05; a missing time becomes an empty text.
 */
export const timeShown = (when = '') => when.replace('T', ' ')
