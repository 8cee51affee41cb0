import type { Hooks } from '../shell/session/hooks'
import { isOpen } from '../shell/routing/routing'

export const screens = {
  renderChat: () => import('./chats/window/chat-window'),
  vChatList: () => import('./chats/list/chat-list'),
  vNoticeAll: () => import('./notices/notice-lists'),
  vSysNotices: () => import('./notices/notice-lists'),
  vReleases: () => import('./chats/screening/releases'),
  vCorpChats: () => import('./chats/list/colleagues'),
  vCorpChat: () => import('./chats/window/chat-window'),
  vMembers: () => import('./chats/window/members'),
  vAnnList: () => import('./announcements/list'),
  vAnnDetail: () => import('./announcements/list'),
  vAnnEdit: () => import('./announcements/publishing'),
  vAnnStats: () => import('./announcements/statistics'),
  vAnnTpl: () => import('./announcements/templates'),
  vAnnTplEdit: () => import('./announcements/templates'),
  vCommunity: () => import('./community/feed'),
  vCommPost: () => import('./community/posting'),
  vCommSections: () => import('./community/sections'),
  vCommSecEdit: () => import('./community/sections'),
  vFriendList: () => import('./friends/friends'),
  vMyQr: () => import('./friends/friends'),
  vFriendAdd: () => import('./friends/friends'),
  vFriendChat: () => import('./friends/chat'),
  vWorklog: () => import('./work-logs/logs'),
  vWorklogView: () => import('./work-logs/logs'),
  vWorklogEdit: () => import('./work-logs/logs'),
  vWorklogTpl: () => import('./work-logs/template'),
}

const badges = () => import('./notices/badges')
/** The counts wait until the first view is drawn, since the two would share a slow line. */
let counts = false
/** The to-do tab and the workbench count what they load. */
const countsItself = () => isOpen('vTodo', 'vDashboard', 'vMytask', 'vStoreDash')
const countTodos = async () => countsItself() || (await badges()).countTodos()

export const hooks: Hooks = {
  bars: [
    () => (counts = true),
    async () => (await badges()).countNotices(),
    async () => (await badges()).countAnnouncements(),
    countTodos,
    async () => (await import('./chats/receiving')).followMessages(),
    async () => (await import('./chats/demo-traffic')).startDemoTraffic(),
  ],
  unfinished: [async () => (await import('./chats/delivery')).unsentText()],
  afterDraw: [async () => counts && (await badges()).updateBadge()],
  afterBars: [() => counts && countTodos()],
}
