import { joined } from '../../api/joined'
import type { MessagingApi } from '../../api/messaging'
import type { Subsystem } from '../base/subsystem'
import { chats, chatsTables } from './chats'
import { notices, noticesTables } from './notices'
import { oldNotices } from './old-notices'
import { releases } from './releases'
import { unreadNotices } from './tellers'

export const messaging: Subsystem<MessagingApi> = {
  endpoints: joined(chats, releases, notices),
  tables: { messaging: noticesTables, chats: chatsTables },
  jobs: { oldNotices },
  reminders: [unreadNotices],
}
