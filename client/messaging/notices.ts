/** Notices: those that this device's operations write, and those that the back end holds for the user. */
import type { NewNotice, ServerNotice } from '../../api/messaging/notices'
import { todayHM, ymd } from '../kit/dates'
import { firstRows, onReload, refill } from '../shell/storage/lists'
import { outbox } from '../shell/storage/outbox'
import { apiGet, postWithKey, settled } from '../shell/rest'
import { show } from '../shell/routing'

export interface Notice {
  at: string
  text: string
  /** The category, which gives the notice its colour. */
  type: string
  /** Display name of the person it is for; nobody's name for a notice to everyone. */
  to?: string
  read?: boolean
}

/** Newest first, at most 60. */
export const NOTICES: Notice[] = []

const unsent = outbox<NewNotice>(([notice], key) => postWithKey(key, '/notice/push', notice!))

/** Tells everyone who works on this device. */
export function pushNotice(text: string, type?: string, unused?: undefined): void
/** Tells one person, on whatever device they use. */
export function pushNotice(to: string, title: string, body: string, category: string): void
export function pushNotice(...given: (string | undefined)[]) {
  const at = todayHM()
  if (given.length < 4) {
    const [text = '', type] = given
    NOTICES.unshift({ at, text, type: type || 'info', read: false })
  } else {
    const [to = '', title = '', body = '', category] = given
    const type = category || 'info'
    NOTICES.unshift({ at, text: `${title} ${body}`, type, to, read: false })
    // On the back end, a notice without a name is for everyone; a missing name is nobody.
    if (to) unsent.add({ to, title: title.slice(0, 200), body: body.slice(0, 2000), category: type })
  }
  if (NOTICES.length > 60) NOTICES.pop()
}

export function unreadNoticeCount() {
  return NOTICES.filter((notice) => !notice.read).length
}

export function readNotice(position: number) {
  const notice = NOTICES[position]
  if (!notice) return
  notice.read = true
  return show('vNoticeAll')
}

export function readAllNotice() {
  for (const notice of NOTICES) notice.read = true
  return show('vNoticeAll')
}

const demo = (): Notice[] => [
  { at: `${ymd()} 09:12`, text: '📄 李小满 提交了请假申请', type: 'submit' },
  { at: `${ymd()} 08:40`, text: '✅ 采购单已通过审批', type: 'pass' },
]

const begin = () => refill(NOTICES, firstRows({ demo }))
begin()
onReload(begin)

/** The user's notices on the back end, as last loaded, and how many of all are unread. */
export let SYS_NOTICES: ServerNotice[] = []
export let SYS_UNREAD = 0

export async function loadSysNotices() {
  const reply = await settled(apiGet('/notice/list'))
  if (reply.ok) {
    SYS_NOTICES = reply.data.list
    SYS_UNREAD = reply.data.unread
  }
  return reply
}
