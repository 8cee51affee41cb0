/*
 * Merges the route maps of the messaging modules into one interface keyed by method and path; two
 * modules that typed one route incompatibly would fail to compile here.
 */
import type { AnnouncementsApi } from './announcements'
import type { ChatToolsApi, SpeechApi } from './chat-tools'
import type { ChatsApi } from './chats'
import type { CommunityApi } from './community'
import type { FriendsApi } from './friends'
import type { NoticesApi } from './notices'
import type { ReleasesApi } from './releases'
import type { WorkLogsApi } from './work-logs'

export interface MessagingApi
  extends
    AnnouncementsApi,
    ChatsApi,
    ChatToolsApi,
    CommunityApi,
    FriendsApi,
    NoticesApi,
    ReleasesApi,
    SpeechApi,
    WorkLogsApi {}
