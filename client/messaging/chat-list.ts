/** The message tab. */
import { html } from 'lit-html'
import type { ServerNotice } from '../../api/messaging'
import { link } from '../kit/buttons'
import { card, empty, failed, loading, page } from '../kit/page'
import { buildNav } from '../shell/frame'
import { c, here, show } from '../shell/routing'
import { state } from '../shell/state'
import { updateBadge } from './badges'
import { loadSysNotices } from './notices'

/**
 * Draws the tab at once with a loading sign, then again with the notices or with a failure that
 * offers this same function for another try. Both drawings go through `draw`, which replaces the
 * whole page and adds the card for chats. The badge is updated before the reply is checked, so
 * also after a failure.
 */
export async function vChatList() {
  state.v = 'chatlist'
  state.tab = 'msg'
  buildNav()
  draw('系统通知', loading())
  const reply = await here(loadSysNotices())
  updateBadge()
  if (!reply.ok) return draw('系统通知', failed(reply.msg || '加载失败', vChatList))
  const { list, unread } = reply.data
  draw(
    `系统通知${unread ? `（${unread} 条未读）` : ''}`,
    list.length ? html`<div class="rows flat">${list.map(noticeRow)}</div>` : empty('暂无通知'),
    link('查看全部 ›', () => show('vSysNotices')),
  )
}

function draw(title: string, notices: unknown, more?: unknown) {
  c(
    page(
      { title: '💬 消息' },
      card(title, notices, more),
      card('聊天', empty('同事聊天与群聊正在建设中，开放后会出现在这里。', undefined, '💬')),
    ),
  )
}

/**
 * Characters 5 to 15 of the time run from month to minute: 2026-03-05 08:05:00 is shown as 03-05
 * 08:05.
 */
function noticeRow({ title, content, created_at, is_read }: ServerNotice) {
  return html`<div class="row">
    <span class="lead">${is_read ? '📄' : '🔔'}</span>
    <span class="main"
      ><b>${title}</b>
      <p>${content}</p></span
    >
    <span class="end num">${created_at.slice(5, 16)}</span>
  </div>`
}
