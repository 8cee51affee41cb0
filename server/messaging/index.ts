/*
 * Gathers the messaging features into one Subsystem and holds no logic of its own. Endpoints that
 * a feature adds to its own map arrive here by themselves, since each map is joined whole. A new
 * feature has to be entered by hand, under `endpoints` and, if it stores anything, under `tables`
 * as well.
 */
import { joined } from '../../api/joined'
import type { MessagingApi } from '../../api/messaging'
import type { Subsystem } from '../base/subsystem'
import { announcements, toConfirm, waitingAnnouncements } from './announcements/announcements'
import { announcementsTables, moveAnnouncements, scheduledAnnouncements } from './announcements/records'
import { chatTools } from './chat-tools'
import { chats, chatsTables } from './chats'
import { community, communityTables } from './community/community'
import { demoAnnouncements, demoPosts, demoWorkLogs } from './demo'
import { friends, friendsTables } from './friends/friends'
import { mistakeTables, notices, noticesTables, oldNotices, unreadNotices } from './notices'
import { releases, waitingReleases } from './releases'
import { transcription } from './voice/transcription'
import { moveWorkLogs, workLogs, workLogsTables } from './work-logs/work-logs'

/**
 * Announcements and work logs have handlers in `departmentsJoined` because they refer to a
 * department by id. Community posts have none here: they keep their department as text.
 */
export const messaging: Subsystem<MessagingApi> = {
  endpoints: joined(
    chats,
    chatTools,
    transcription,
    releases,
    notices,
    friends,
    announcements,
    community,
    workLogs,
  ),
  tables: {
    messaging: noticesTables,
    mistakes: mistakeTables,
    chats: chatsTables,
    friends: friendsTables,
    announcements: announcementsTables,
    community: communityTables,
    workLogs: workLogsTables,
  },
  demo: { announcements: demoAnnouncements, posts: demoPosts, workLogs: demoWorkLogs },
  jobs: { oldNotices, scheduledAnnouncements },
  waiting: [toConfirm, waitingReleases],
  reminders: [waitingAnnouncements, unreadNotices],
  hears: {
    departmentsJoined: [moveAnnouncements, moveWorkLogs],
  },
}
