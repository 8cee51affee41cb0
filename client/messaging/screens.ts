/*
 * Maps view names to dynamic imports, so that a screen's code is fetched only when it is asked
 * for, and supplies the hooks through which messaging joins the session: counting, following
 * messages, finding unsent text and refreshing the badge. The `counts` flag links the hooks: the
 * first entry of `bars` sets it, and until then the steps after drawing do nothing.
 */
import { screensOf } from '../shell/routing/screens-of'
import type { Hooks } from '../shell/session/hooks'
import { isOpen } from '../shell/routing/routing'

export const screens = {
  ...screensOf(() => import('./chats/window/chat-window'), 'renderChat vCorpChat'),
  vChatList: () => import('./chats/list/chat-list'),
  ...screensOf(() => import('./notices/notice-lists'), 'vNoticeAll vSysNotices'),
  vReleases: () => import('./chats/screening/releases'),
  vCorpChats: () => import('./chats/list/colleagues'),
  vMembers: () => import('./chats/window/members'),
  ...screensOf(() => import('./announcements/list'), 'vAnnList vAnnDetail'),
  vAnnEdit: () => import('./announcements/publishing'),
  vAnnStats: () => import('./announcements/statistics'),
  ...screensOf(() => import('./announcements/templates'), 'vAnnTpl vAnnTplEdit'),
  vCommunity: () => import('./community/feed'),
  vCommPost: () => import('./community/posting'),
  ...screensOf(() => import('./community/sections'), 'vCommSections vCommSecEdit'),
  ...screensOf(() => import('./friends/friends'), 'vFriendList vMyQr vFriendAdd'),
  vFriendChat: () => import('./friends/chat'),
  ...screensOf(() => import('./work-logs/logs'), 'vWorklog vWorklogView vWorklogEdit'),
  vWorklogTpl: () => import('./work-logs/template'),
}

/**
 * `import()` hands back the same module each time, so every hook can ask for it without loading it
 * twice.
 */
const badges = () => import('./notices/badges')
/** The counts wait until the first view is drawn, since the two would share a slow line. */
let counts = false
/** The to-do tab and the workbench count what they load. */
const countsItself = () => isOpen('vTodo', 'vDashboard', 'vMytask', 'vStoreDash')
/**
 * With one of those views open this yields true before the badges module is even imported, so the
 * same figures aren't requested a second time.
 */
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
