export const screens = {
  vChatList: () => import('./chat-list'),
}
