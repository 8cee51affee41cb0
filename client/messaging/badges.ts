/** The counts in the bars: unread messages, and what waits for the user. */
import { paintCount } from '../shell/frame'
import { apiGet, lyToken, settled } from '../shell/rest'

export async function todoBadgeSync() {
  if (!lyToken()) return
  const reply = await settled(apiGet('/todo/board'))
  if (reply.ok) paintCount('todo', reply.data.total ?? 0)
}

setInterval(todoBadgeSync, 90_000)
