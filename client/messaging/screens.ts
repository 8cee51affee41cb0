import type { Hooks } from '../shell/hooks'
import { state } from '../shell/state'

export const screens = {
  renderChat: () => import('./chat-window'),
  vChatList: () => import('./chat-list'),
  vNoticeAll: () => import('./notice-lists'),
  vSysNotices: () => import('./notice-lists'),
  vReleases: () => import('./releases'),
  vCorpChats: () => import('./colleagues'),
  vAnnList: '通知公告',
  vCommunity: '员工社区',
  vFriendAdd: '添加好友',
  vFriendList: '我的好友',
  vMembers: '群成员',
  vMyQr: '我的二维码',
  vWorklog: '工作日志',
}

const badges = () => import('./badges')

export const hooks: Hooks = {
  bars: [
    async () => (await badges()).noticeBadgeSync(),
    async () => (await badges()).todoBadgeSync(),
    async () => (await import('./exchange')).followMessages(),
    async () => (await import('./demo-traffic')).startSim(),
  ],
  unfinished: [async () => (await import('./delivery')).unsentText()],
  afterDraw: [async () => (await badges()).updateBadge()],
  // The to-do tab counts what it loads.
  afterBars: [async () => state.tab !== 'todo' && (await badges()).todoBadgeSync()],
}
