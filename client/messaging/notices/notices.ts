/** Notices: those that this device's operations write, and those that the back end holds for the user. */
import type { NoticeKind } from '../../../api/messaging/notice-kinds'
import type { NewNotice, ServerNotice } from '../../../api/messaging/notices'
import type { Employee } from '../../../api/org/people'
import { todayHM, ymd } from '../../kit/dates'
import { firstRows, onReload, refill } from '../../shell/storage/lists'
import { outbox } from '../../shell/storage/outbox'
import { apiGet, postWithKey, settled } from '../../shell/requests/rest'
import { show } from '../../shell/routing/routing'

export interface Notice {
  at: string
  text: string
  type: NoticeKind
  /** The key of the one record that the notice speaks of. */
  record?: string
  /** The name of the person it is for; missing in a notice to everyone. */
  to?: string
  read?: boolean
}

/** Newest first, at most 60. */
export const NOTICES: Notice[] = []

const unsent = outbox<NewNotice>(([notice], key) => postWithKey(key, '/notice/push', notice!))

/** An employee, or only a name where a record holds no more. */
type Receiver = Pick<Employee, 'name' | 'userId'> | string

/** Tells everyone who works on this device. A tap opens the record. */
export function pushNotice(text: string, type?: NoticeKind, record?: string): void
/** Tells one person, on whatever device they use. It arrives under the user's name. */
export function pushNotice(to: Receiver, title: string, body: string, category: NoticeKind | ''): void
export function pushNotice(first: Receiver, ...more: (string | undefined)[]) {
  const at = todayHM()
  const { name, userId } = typeof first === 'string' ? { name: first, userId: undefined } : first
  const [title = '', body = '', category] = more
  if (more.length < 3) {
    const [type = 'info', record] = more as [NoticeKind?, string?]
    NOTICES.unshift({ at, text: name, type, record, read: false })
  } else {
    const type = (category || 'info') as NoticeKind
    NOTICES.unshift({ at, text: `${title} ${body}`, type, to: name, read: false })
    // An empty name means nobody here, but the back end would take it for everyone.
    const to = userId ?? name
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

export function readAllNotices() {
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
export let SERVER_NOTICES: ServerNotice[] = []
export let SERVER_UNREAD = 0

export async function loadServerNotices(most = 200) {
  const reply = await settled(apiGet(`/notice/list?limit=${most}`))
  if (reply.ok) {
    SERVER_NOTICES = reply.data.list
    SERVER_UNREAD = reply.data.unread
  }
  return reply
}
