/** What several screens say of an announcement alike. */
import type { Announcement } from '../../../api/messaging/announcements'
import { show } from '../../shell/routing'
import { shortTime } from '../postings'

export const TO_LIST = ['返回公告列表', (): Promise<void> => show('vAnnList')] as const

export const titleOf = ({ top, title }: Announcement) => (top ? `📌 ${title}` : title)

export const byline = ({ by, at, scope }: Announcement) => `${by} · ${shortTime(at)} · ${scope}`

export const timeShown = (when = '') => when.replace('T', ' ')
