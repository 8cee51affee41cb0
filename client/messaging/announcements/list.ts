/** The list of announcements, and one of them with its schedule and its confirmation. */
import type { Announcement, ListedAnnouncement } from '../../../api/messaging/announcements'
import { type AnnouncementState, isDraft } from '../../../api/messaging/states'
import { backendAddress } from '../../kit/backend'
import {
  html,
  actionBar,
  actions,
  adding,
  button,
  buttons,
  link,
  ways,
  callout,
  card,
  panel,
  empty,
  notes,
  stack,
  type View,
  dotted,
} from '../../kit/page'
import { ask, askText } from '../../kit/dialogs'
import { tag, row, rows } from '../../kit/records'
import { begunBy, may } from '../../shell/session/user'
import { reach } from '../../shell/requests/reach'
import { ready, saved } from '../../shell/requests/service'
import { apiGet, apiPost, settled } from '../../shell/requests/rest'
import { drawPage, redraw, show, to } from '../../shell/routing/routing'
import { attachedFiles, pinButton } from '../postings'
import { countAnnouncements, countTodos } from '../notices/badges'
import { byline, timeShown, titleOf, TO_LIST } from './words'

/**
 * The Record type demands an entry for each state, so a new state won't compile until it has a
 * mark here. Published is the normal case and shows none.
 */
const MARKS: Record<AnnouncementState, View> = {
  published: '',
  scheduled: tag('⏰ 待发布', 'amber'),
  draft: tag('草稿'),
}

/**
 * Lives outside the page function, so a redraw keeps how far back the user has gone.
 */
const listReach = reach()

/**
 * Loads, then draws. The button for older announcements depends on the list being shorter than the
 * total count.
 */
export async function vAnnList() {
  // The list is asked for only after the catch-up has finished, so that it shows what that call
  // changed. Side by side, it could come back with the earlier state.
  const [{ list, count, unread }] = await ready(
    [],
    settled(apiPost('/ann/catchup')).then(() => apiGet(`/ann/list?newest=${listReach.newest}`)),
  )
  drawPage(
    {
      title: '📢 通知公告',
      sub: `${count} 条 ｜ 我未读 ${unread}`,
    },
    may('notice.edit') && adding('+ 发布公告', () => show('vAnnEdit')),
    ways(
      button('📋 公告模板', to('vAnnTpl')),
      may({ role: 'manager', module: 'notice', edit: true }) && button('📊 阅读统计', to('vAnnStats')),
    ),
    rows(list, announcementRow, empty('还没有公告', begunBy('notice.edit'))),
    listReach.more('查看更早的公告', list.length < count),
  )
}

/**
 * Pinning is offered only to managers who may edit notices, and not on a draft.
 */
function announcementRow(announcement: ListedAnnouncement) {
  const { id, type, st, when, needRead, files, body, top, readN, isRead } = announcement
  // Parts that don't apply are false or 0 here instead of text: an announcement without files
  // gives 0, not 📎0.
  const about = [
    byline(announcement),
    needRead && '需确认已读',
    st === 'scheduled' && `定时 ${timeShown(when)}`,
    files.length && `📎${files.length}`,
  ]
  // Line breaks become spaces so that the excerpt runs on as one piece of text.
  return row({
    title: titleOf(announcement),
    mark: [MARKS[st], tag(type, type === '公告' ? 'blue' : type === '制度' ? 'pur' : 'green')],
    text: [
      dotted(...about),
      `${body.replaceAll('\n', ' ')}…`,
      html`已读 ${readN} 人 ${isRead ? tag('✅ 我已读', 'green') : tag('⏳ 未读', 'red')}`,
    ],
    buttons:
      may({ role: 'manager', module: 'notice', edit: true }) &&
      !isDraft(announcement) &&
      pinButton(top, () => togglePin(announcement)),
    open: () => show('vAnnDetail', id),
  })
}

/**
 * Fetches the single announcement, with the names of its readers, and puts the page together from
 * its state. A published one has no callout about its publication.
 */
export async function vAnnDetail(id: number) {
  const [announcement] = await ready([], apiGet(`/ann/detail?id=${id}`))
  const { title, body, imgUrl, files, reads, top, needRead, isRead } = announcement
  // True only while a confirmation is both asked for and still to be given; the hint and the
  // button at the foot appear and go together with it.
  const awaitsMe = needRead && !isRead
  drawPage(
    { back: TO_LIST, title, sub: byline(announcement) },
    publication(announcement, announcement.maySchedule),
    panel([
      html`<p class="lines">${body}</p>`,
      imgUrl && html`<img class="carried" src=${backendAddress(imgUrl)} alt="公告图片" />`,
    ]),
    files.length > 0 && card(`附件（${files.length}）`, stack(...attachedFiles(files))),
    panel(
      stack(
        html`<p>已读 ${reads.length} 人：${reads.join('、') || '—'}</p>`,
        buttons(
          may({ role: 'manager', module: 'notice', edit: true }) &&
            !isDraft(announcement) &&
            pinButton(top, () => togglePin(announcement)),
          needRead && isRead && tag('✅ 已读', 'green'),
        ),
      ),
    ),
    awaitsMe && notes('该公告需确认已读，未确认将出现在待办提醒中'),
    awaitsMe && actionBar(button('✅ 确认已读', () => confirm(id), 'main')),
  )
}

/**
 * The caller passes in whether the schedule may be changed, as the server's answer said; a draft
 * goes by the edit right instead.
 */
function publication(announcement: Announcement, maySchedule: boolean) {
  const { id, st, when } = announcement
  // Functions instead of finished views, so only the one for the present state is built.
  const shown: Record<AnnouncementState, () => View> = {
    published: () => false,
    draft: () =>
      callout(
        html`📝 草稿（未发布）${may('notice.edit') && html`— ${link('立即发布', () => publishNow(id))}`}`,
        'gray',
      ),
    scheduled: () => [
      callout(`⏰ 定时发布中：${timeShown(when)}`, 'amber'),
      maySchedule &&
        actions(
          button('立即发布', () => publishNow(id), 'main'),
          button('改时间', () => reschedule(announcement)),
          button('取消定时', () => cancelSchedule(id), 'danger'),
        ),
    ],
  }
  return shown[st]()
}

/**
 * Within this module the name hides the browser's own confirm, so questions go through ask.
 */
function confirm(id: number) {
  return saved(apiPost('/ann/confirm', { id }), {
    alert: true,
    // Three things change with a confirmation: this page, the count of unread announcements and
    // that of to-dos, where an unconfirmed one is listed. None waits for another.
    next: () => Promise.all([redraw(), countAnnouncements(), countTodos()]),
  })
}

/**
 * Sends the state that is wanted, not a request to switch, so a second tap on the same drawing
 * asks for the same result. The message is worded from the state before the change.
 */
function togglePin({ id, top, title }: Announcement) {
  const done = `${top ? '已取消置顶' : '已置顶'}：${title}`
  return saved(apiPost('/ann/top', { id, on: !top }), { alert: true, done })
}

function publishNow(id: number) {
  return saved(apiPost('/ann/publish', { id }), {
    alert: true,
    // The number of people told is known only from the server's answer, hence a function.
    done: ({ told }) => `已立即发布并推送 ${told} 人`,
  })
}

/**
 * The stored time has a space where the prompt asks for a T: 2026-12-01 09:00 is offered as
 * 2026-12-01T09:00. Only null stops here; another answer is posted as typed.
 */
async function reschedule({ id, when: before = '' }: Announcement) {
  const when = await askText('修改定时发布时间（格式 2026-12-01T09:00）', before.replace(' ', 'T'))
  if (when === null) return
  const done = `已改为定时发布：${timeShown(when)}`
  await saved(apiPost('/ann/reschedule', { id, when }), { alert: true, done })
}

/**
 * The announcement isn't deleted: it goes back to being a draft and can still be published from
 * its page.
 */
async function cancelSchedule(id: number) {
  if (!(await ask('取消定时发布？\n公告将变为草稿，不再自动发布'))) return
  await saved(apiPost('/ann/unschedule', { id }), {
    alert: true,
    done: '已取消定时，公告转为草稿',
    // Goes to the list, where it now carries the mark of a draft.
    next: () => show('vAnnList'),
  })
}
