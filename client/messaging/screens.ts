export const screens = {
  renderChat: () => import('./chat-window'),
  vChatList: () => import('./chat-list'),
  vNoticeAll: () => import('./notice-lists'),
  vSysNotices: () => import('./notice-lists'),
  vCorpChats: () => import('./colleagues'),
}
