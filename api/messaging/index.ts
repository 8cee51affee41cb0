import type { ChatsApi } from './chats'
import type { NoticesApi } from './notices'

export interface MessagingApi extends ChatsApi, NoticesApi {}
