/** The lists of notices: those that the back end holds for the user, and those that this device's operations wrote. */
import type { ServerNotice } from '../../../api/messaging/notices'
import { instantOf, shortTime } from '../../../api/times'
import { html, button, link, card, empty, note, page, type View } from '../../kit/page'
import { tag, tinted, row, rows } from '../../kit/records'
import { saved, service } from '../../shell/requests/service'
import { apiGet, apiPost, settled } from '../../shell/requests/rest'
import { show, to, redraw } from '../../shell/routing/routing'
import { countNotices, updateBadge } from './badges'
import { edgeOf, signOf, subjectOf } from './notice-kinds'
import {
  loadServerNotices,
  type Notice,
  NOTICES,
  readAllNotices,
  readNotice,
  SERVER_NOTICES,
  SERVER_UNREAD,
  unreadNoticeCount,
} from './notices'
import './notice-lists.css'
import { reachHere } from '../../shell/requests/reach'

type Open = () => unknown

const back = ['返回消息', () => show('vChatList')] as const

/** The newest notices, for the message tab; nothing while there are none. */
export function newestNotices(): View {
  // Reads only what is already loaded; false draws nothing.
  if (!SERVER_NOTICES.length) return false
  const open = () => show('vSysNotices')
  return card(
    html`🔔 系统通知${!!SERVER_UNREAD && tag(SERVER_UNREAD, 'red')}`,
    rows(
      SERVER_NOTICES.slice(0, 3).map((notice) =>
        row({
          title: titleWithSign(notice),
          text: notice.content.replace(/\n/g, ' ').slice(0, 48),
          end: noticeTime(notice.created_at),
          edge: notice.is_read ? undefined : 'red',
          open,
        }),
      ),
    ),
    link('查看全部 ›', open),
  )
}

export function vSysNotices() {
  const shown = reachHere()
  return service({
    frame: (content) => {
      const sub = `${SERVER_NOTICES.length} 条 ｜ 未读 ${SERVER_UNREAD}`
      return page({ back, title: '🔔 系统通知', sub }, content)
    },
    // The list asks for as many as the reader has reached, which shown keeps between loads.
    load: () => loadServerNotices(shown.newest),
    // The icon's number includes SERVER_UNREAD, so the bars are painted again once a load has
    // brought a new count.
    content({ list, unread, more }) {
      updateBadge()
      return [
        !!unread && button('全部标为已读', () => readAllServerNotices()),
        rows(
          list.map((notice) => serverNoticeRow(notice)),
          empty('暂无系统通知', undefined, '🔔'),
        ),
        shown.more('更早的通知', !!more),
      ]
    },
  })
}

/**
 * Also draws the approvals in vNoticeAll. An unread notice can be tapped even if it opens nothing,
 * since the tap marks it read; a read one without a subject can't be tapped at all.
 */
function serverNoticeRow(notice: ServerNotice) {
  const { id, kind, content, created_at, is_read } = notice
  const subject = subjectOf(kind, notice.record)
  return html`<div class="notice ${is_read ? 'read' : ''}">
    ${row({
      title: titleWithSign(notice),
      text: [
        html`<span class="lines">${content}</span>`,
        html`${noticeTime(created_at)} ｜ ${is_read ? '已读' : tinted('未读', 'red')}`,
      ],
      edge: is_read ? undefined : 'red',
      open: is_read && !subject ? undefined : () => readAndOpen(id, subject),
    })}
  </div>`
}

/**
 * With a subject, its screen opens without waiting for the back end, and the counts are loaded
 * again once the request has ended. Counting earlier could still include this notice. Without a
 * subject the reader stays here, so the list is redrawn after the answer.
 */
async function readAndOpen(id: number, subject: Open | undefined) {
  const read = settled(apiPost('/notice/read', { id }))
  if (!subject) return read.then(redraw)
  void read.then(countNotices)
  return subject()
}

function readAllServerNotices() {
  return saved(apiPost('/notice/read', { all: 1 }), { done: '已全部标为已读' })
}

/** The title begins with the sign of its kind, unless it brings one of its own. */
export function titleWithSign({ kind, title }: Pick<ServerNotice, 'kind' | 'title'>) {
  // "⏰ 催办" stays as it is, while "维护" of an unknown kind becomes "🔔 维护". The u flag is needed for
  // \p to work.
  return /^\p{Extended_Pictographic}/u.test(title) ? title : `${signOf(kind)} ${title}`
}

/** 3-05 08:05, or 2025-03-05 08:05 */
export const noticeTime = (at: string) => (instantOf(at) ? shortTime(at).replace(/^0/, '') : at.slice(5, 16))

/** The notices that this page has written itself, then the back end's notices of approvals. */
export function vNoticeAll() {
  // Until the back end answers, these hold only this page's own notices. content then replaces
  // them with the sums: 2 unread here and 3 waiting there give 5.
  let unread = unreadNoticeCount()
  let count = NOTICES.length
  return service({
    head: () => ({ back, title: '🔔 审批播报', sub: `${count} 条通知 ｜ 未读 ${unread}` }),
    load: () => apiGet('/notice/list?of=approvals'),
    content({ list, unread: waiting }) {
      // Computed afresh instead of added to the old value, so drawing again doesn't count the back
      // end's notices twice.
      unread = unreadNoticeCount() + waiting
      count = NOTICES.length + list.length
      return [
        !!unread && button('全部标为已读', () => allRead(waiting)),
        rows(
          [...NOTICES.map(noticeRow), ...list.map((notice) => serverNoticeRow(notice))],
          empty(
            '暂无播报',
            [note('单据有进展时会在这里告诉你'), button('发起审批', to('vNewDoc'), 'small main')],
            '🔔',
          ),
        ),
      ]
    },
  })
}

/** Without an answer from the back end, nothing is claimed to be read. */
function allRead(waiting: number) {
  // With nothing waiting on the back end there is nothing to save, so only the page's own notices
  // are marked.
  if (!waiting) return readAllNotices()
  return saved(apiPost('/notice/read', { all: 1, of: 'approvals' }), {
    done: '已全部标为已读',
    // Runs only after the save has succeeded. The new count is fetched without waiting for it, and
    // the result of readAllNotices is what is handed back.
    next: () => (void countNotices(), readAllNotices()),
  })
}

/**
 * The position is the index that NOTICES.map passes, and readNotice finds the notice by it. The
 * array must therefore be mapped whole and in its own order; filtering or sorting it first would
 * mark the wrong notice.
 */
function noticeRow({ at, text, type, record, to, read }: Notice, position: number) {
  const subject = subjectOf(type, record)
  return html`<div class="notice ${read ? 'read' : ''}">
    ${row({
      title: text,
      text: html`${at}${to ? ` ｜ 接收：${to}` : ''} ｜ ${read ? '已读' : tinted('未读', 'red')}`,
      edge: read ? undefined : edgeOf(type),
      open: read && !subject ? undefined : () => open(position, subject),
    })}
  </div>`
}

/**
 * Marking comes first and is awaited, so the subject's screen is the last to be shown. Without a
 * subject the tap only marks the notice read.
 */
async function open(position: number, subject: Open | undefined) {
  await readNotice(position)
  await subject?.()
}
