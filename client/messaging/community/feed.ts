/** The community's feed, with its likes and comments. */
import { repeat } from 'lit-html/directives/repeat.js'
import { splitAtMentions } from '../../../api/messaging/mentions'
import type { Post } from '../../../api/messaging/community'
import { shortTime } from '../../../api/times'
import { backendAddress } from '../../kit/backend'
import { html, busy, button, buttons, card, empty, locked, note, stack, toast } from '../../kit/page'
import { asOptions, chips } from '../../kit/choices'
import { say } from '../../kit/dialogs'
import { typed } from '../../kit/drawing'
import { tag, row, rows } from '../../kit/records'
import { myName, may, whyNot } from '../../shell/session/user'
import { ready, saved } from '../../shell/requests/service'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { drawPage, newest, show, to } from '../../shell/routing/routing'
import { attachedFiles, pinButton } from '../postings'
import { avatar } from '../avatar'
import { SECTIONS } from './sections'
import { type Reach, reachHere } from '../../shell/requests/reach'

/**
 * Draws the feed of posts with filters, likes, pins and comment boxes. One Feed object lives as
 * long as the visit, and the drawing function reads it each time, so changes are written into that
 * object instead of replacing it. Liking, pinning and commenting send a request and then run
 * reload, which fetches the posts again with the current filters and reach. Counts and states
 * therefore come from the back end and are not reckoned here.
 */
const TITLE = '💬 员工社区'

/** The filters stay while the page lives. An empty one lets everything through. */
const filters = { sec: '', dept: '' }

/**
 * Posts, total and depts are overwritten by each successful reload. The other fields belong to
 * this visit and come from no reply.
 */
interface Feed {
  posts: Post[]
  /** How many posts fit the filters. */
  total: number
  /**
   * How far the feed reaches back; load sends its newest as the number of posts wanted.
   */
  shown: Reach
  depts: string[]
  /** The comment boxes that the user has opened or closed, and what stands in their fields. */
  boxes: Map<number, boolean>
  /**
   * Kept by post id, apart from the posts, so that half-written comments outlive a reload.
   */
  drafts: Map<number, string>
}

export async function vCommunity() {
  if (!may('chat.view')) return drawPage({ title: TITLE }, locked(whyNot('chat.view')))
  const shown = reachHere(30)
  // The reach has to exist before the first load, which reads the number of posts from it.
  const [loaded] = await ready([SECTIONS], load(shown))
  const feed: Feed = { ...loaded, shown, boxes: new Map(), drafts: new Map() }
  // Sections that are switched off are not offered as filters, though their posts can still appear
  // under all sections.
  const sections = SECTIONS.filter(({ on }) => on).map(({ icon, name }) => [name, `${icon} ${name}`] as const)
  // The filters are changed first, because load reads them when it is called. Choosing a section
  // leaves the chosen department as it is, and the other way round.
  const filter = (chosen: Partial<typeof filters>) => (Object.assign(filters, chosen), reload(feed))
  drawPage(() => [
    {
      title: TITLE,
      sub: `${feed.total} 条动态 · 全员可见`,
      tools:
        may({ role: 'admin', module: 'chat', edit: true }) &&
        button('⚙️ 板块设置', () => show('vCommSections'), 'small'),
    },
    chips([['', '全部板块'], ...sections], filters.sec, (sec) => filter({ sec })),
    chips([['', '全部部门'], ...asOptions(feed.depts)], filters.dept, (dept) => filter({ dept })),
    may('chat.edit') &&
      rows([
        row({
          icon: avatar({ name: myName() }),
          title: '说点什么，或发图片、视频…',
          end: '发布',
          open: to('vCommPost'),
        }),
      ]),
    feed.posts.length
      ? repeat(
          feed.posts,
          ({ id }) => id,
          (post) => postCard(feed, post),
        )
      : empty('该筛选下暂无动态'),
    shown.more('更早的动态', feed.posts.length < feed.total, () => reload(feed)),
  ])
}

/**
 * Empty filters are sent too: with none chosen and newest at 30, the query is sec=&dept=&most=30.
 */
const load = ({ newest }: Reach) =>
  apiGet(`/comm/feed?${new URLSearchParams({ ...filters, most: String(newest) })}`)

/**
 * After a failed reply the posts on screen stay as they were, and a toast gives the reason.
 */
async function reload(feed: Feed) {
  const reply = await newest('feed', load(feed.shown))
  if (!reply.ok) return toast(reply.msg || '加载失败', false)
  Object.assign(feed, reply.data)
  // Each post goes back to its default, open if it has comments, so a post that just got its first
  // comment shows it. The drafts are left alone.
  feed.boxes.clear()
}

function postCard(feed: Feed, post: Post) {
  const { id, name, top, text, files, isLiked, likes, comments } = post
  // A stored false must win over the default, hence ?? and not ||. A post with 2 comments starts
  // open; one tap stores false, and it stays closed until the next reload.
  const isOpen = feed.boxes.get(id) ?? comments.length > 0
  const toggleComments = () => feed.boxes.set(id, !isOpen)
  const like = () => likePost(feed, post)
  return card(
    [avatar({ name }), name, top && tag('📌 置顶', 'amber')],
    stack(
      note(origin(post)),
      html`<p class="lines">${withMentions(text)}</p>`,
      attachedFiles(files),
      mediaOf(post),
      buttons(
        may('chat.edit') ? button(`${isLiked ? '❤️' : '🤍'} ${likes}`, like, 'small') : `❤️ ${likes}`,
        button(`💬 ${comments.length}`, toggleComments, 'small'),
      ),
      isOpen && commentBox(feed, post),
    ),
    may({ role: 'manager', module: 'chat', edit: true }) && pinButton(top, () => topPost(feed, post)),
    id,
  )
}

/**
 * Sends the state that is wanted, not a mere toggle: a post that shows as liked sends on: false.
 */
const likePost = (feed: Feed, { id, isLiked }: Post) =>
  saved(apiPost('/comm/like', { id, on: !isLiked }), { next: () => reload(feed) })

function topPost(feed: Feed, { id, top }: Post) {
  // Chosen by the state before the change: a post that is pinned now is about to be unpinned.
  const done = top ? '已取消置顶' : '已置顶该动态'
  return saved(apiPost('/comm/top', { id, on: !top }), { alert: true, done, next: () => reload(feed) })
}

function commentBox(feed: Feed, { id, comments }: Post) {
  const { drafts } = feed
  const submit = (event: SubmitEvent) => {
    // Without this the browser would submit the form itself and leave the page.
    event.preventDefault()
    void busy(event.submitter, () => addComment(feed, id))
  }
  return [
    comments.map(({ by, text, at }) => html`<p><b>${by}</b>：${text} <small>${at.slice(11, 16)}</small></p>`),
    !comments.length && note('还没有评论'),
    may('chat.edit') &&
      html`<form class="search-line" @submit=${submit}>
        <input
          class="search"
          placeholder="写评论…"
          aria-label="写评论"
          maxlength="1000"
          .value=${typed(drafts.get(id) ?? '')}
          @input=${({ target }: Event) => drafts.set(id, (target as HTMLInputElement).value)}
        />
        <button class="btn main">发送</button>
      </form>`,
  ]
}

/**
 * A field that was never touched has no draft, and blanks alone are trimmed away; both end at the
 * prompt. The draft is dropped in next and not before the request, so the text stays in the field
 * meanwhile.
 */
function addComment(feed: Feed, id: number) {
  const text = feed.drafts.get(id)?.trim()
  if (!text) return say('请输入评论内容')
  const next = () => (feed.drafts.delete(id), reload(feed))
  return saved(apiPost('/comm/comment', { id, text }), { next })
}

/**
 * A post whose section no longer exists keeps the section's name and merely loses the icon. With
 * no section at all, the line ends after the time.
 */
function origin({ dept, at, sec }: Post) {
  const icon = SECTIONS.by('name').get(sec)?.icon ?? ''
  return `${dept} · ${shortTime(at)}${sec && ` · ${icon} ${sec}`}`
}

function withMentions(text: string) {
  return splitAtMentions(text).map((part, at) => (at % 2 ? html`<mark>@${part}</mark>` : part))
}

function mediaOf({ media }: Post) {
  if (!media) return false
  const { type, name, url } = media
  // Media without an address cannot be shown, so its name stands in for it.
  if (!url) return note(`${type === 'video' ? '🎬 视频' : '🖼 图片'}：${name}`)
  const address = backendAddress(url)
  return type === 'video'
    ? html`<video class="carried" src=${address} controls playsinline preload="metadata"></video>`
    : html`<a href=${address} target="_blank" rel="noopener"
        ><img class="carried" src=${address} alt=${name} loading="lazy"
      /></a>`
}
