/** The counts in the bars: unread messages, and what waits for the user. */
import { paintCount } from '../../shell/frame/frame'
import { isNativeApp, setAppBadge } from '../../shell/platform/native-app'
import { apiGet, sessionToken, settled } from '../../shell/requests/rest'
import { BRAND, PRODUCT } from '../../shell/session/user'
import { CHATS } from '../chats/chats'
import { loadServerNotices, SERVER_UNREAD } from './notices'

/** The unread messages of all chats, muted ones too. */
export function unreadTotal() {
  return CHATS.reduce((sum, { unread }) => sum + unread, 0)
}

export function updateBadge() {
  paintCount('msg', unreadTotal())
  refreshAppBadge()
  document.title = BRAND + PRODUCT
}

/** Announcements that wait for the user's confirmation. Nobody can mark the others as read, so they don't count. */
let unconfirmed = 0

/** The number on the app's icon: unread messages and notices, and announcements. */
function refreshAppBadge() {
  setAppBadge(unreadTotal() + SERVER_UNREAD + unconfirmed)
}

/** Only the app's icon counts announcements, so a browser doesn't ask for them. */
export async function countAnnouncements() {
  if (!isNativeApp()) return
  const reply = await settled(apiGet('/ann/list?newest=1'))
  if (reply.ok) unconfirmed = reply.data.toConfirm
  refreshAppBadge()
}

export async function countNotices() {
  await loadServerNotices()
  updateBadge()
}

export async function countTodos() {
  if (!sessionToken()) return
  const reply = await settled(apiGet('/todo/board?brief=1'))
  if (reply.ok) paintCount('todo', reply.data.total)
}

setInterval(countTodos, 90_000)
