import type { ChatsApi } from './chats'
import type { NoticesApi } from './notices'
import type { ReleasesApi } from './releases'

export interface MessagingApi extends ChatsApi, NoticesApi, ReleasesApi {}
