export const screens = {
  vChatList: () => import('./chat-list'),
  vNoticeAll: () => import('./notice-lists'),
  vSysNotices: () => import('./notice-lists'),
}
