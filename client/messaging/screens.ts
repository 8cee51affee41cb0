import type { Hooks } from '../shell/hooks'
import { state } from '../shell/state'

export const screens = {
  renderChat: () => import('./chat-window'),
  vChatList: () => import('./chat-list'),
  vNoticeAll: () => import('./notice-lists'),
  vSysNotices: () => import('./notice-lists'),
  vReleases: () => import('./releases'),
  vCorpChats: () => import('./colleagues'),
  vCorpChat: () => import('./chat-window'),
  vMembers: () => import('./members'),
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

const badges = () => import('./badges')

export const hooks: Hooks = {
  bars: [
    async () => (await badges()).noticeBadgeSync(),
    async () => (await badges()).announcementBadgeSync(),
    async () => (await badges()).todoBadgeSync(),
    async () => (await import('./exchange')).followMessages(),
    async () => (await import('./demo-traffic')).startSim(),
  ],
  unfinished: [async () => (await import('./delivery')).unsentText()],
  afterDraw: [async () => (await badges()).updateBadge()],
  // The to-do tab counts what it loads.
  afterBars: [async () => state.tab !== 'todo' && (await badges()).todoBadgeSync()],
}
