/** The conversation 审批通知: everything about documents that concerns the user. */
import type { ApprovalItem, FeedItem } from '../../../../api/approval/documents/overviews'
import { html, actionBar, actions, button, decision, empty, spread, toast } from '../../../kit/page'
import type { Colour } from '../../../kit/colours'
import { row, rows } from '../../../kit/records'
import { myName, may } from '../../../shell/session/user'
import { loaded, ready, saved } from '../../../shell/requests/service'
import { apiGet } from '../../../shell/requests/rest'
import { drawPage, show, to } from '../../../shell/routing/routing'
import { leftOut, sendBatch } from './batch'
import { dayOf, statusColour, statusTag, valuesText } from './items'
import { reachHere } from '../../../shell/requests/reach'

/**
 * Kinds without an entry here are legal: itemCard then takes the edge from the document's status
 * instead.
 */
const EDGES: Partial<Record<FeedItem['kind'], Colour>> = {
  approve: 'amber',
  read: 'blue',
  cc: 'gray',
  mention: 'pur',
}

/**
 * Decides both whether the batch button is offered and which cards can be ticked. A document that
 * reached the user as a mention or a copy stays out, even if it is also their turn, until its
 * approve item is in the feed.
 */
const mayPick = ({ kind, doc }: FeedItem) => kind === 'approve' && doc.myTurn

const loadFeed = ({ newest }: { newest: number }) => apiGet(`/approval/feed?most=${newest}`)

export async function vApprovalChat() {
  const shown = reachHere(50)
  let [feed] = await ready([], loadFeed(shown))
  /** The numbers of the picked documents while batch mode is on. */
  let picks: Set<string> | undefined

  // Leaving batch mode discards the set, so entering it again starts with nothing picked.
  const toggleBatch = () => (picks = picks ? undefined : new Set())

  // delete() returns false when the number was not in the set, so one call both unpicks a picked
  // document and detects one to add. It needs picks to be set, which holds because itemCard hands
  // it out in batch mode alone.
  function pickBatch({ no }: ApprovalItem) {
    if (!picks!.delete(no)) picks!.add(no)
  }

  // Reached from the action bar, which is drawn only while picks exists. An empty selection ends
  // here with a message and sends nothing.
  function batchAct(ok: boolean) {
    if (!picks!.size) return toast('请先选择单据', false)
    // picks holds bare numbers, while the feed can carry one document under several kinds.
    // Requiring kind approve keeps a mention of a picked document from adding it to the batch a
    // second time.
    const picked = feed.items.flatMap(({ kind, doc }) =>
      kind === 'approve' && picks!.has(doc.no) ? doc : [],
    )
    return saved(sendBatch(picked, ok, '批量处理'), {
      done: (counts) => [`已${ok ? '通过' : '驳回'} ${counts.done} 单`, ...leftOut(counts)].join('；'),
    })
  }

  // The reply replaces the feed rather than being appended, since the request names how many of
  // the newest items to return. If loaded() yields nothing, the earlier feed stays on screen.
  async function more() {
    feed = (await loaded(loadFeed(shown))) ?? feed
  }

  function itemCard(item: FeedItem) {
    const { kind, title, desc, st, doc } = item
    return row({
      title,
      mark: statusTag(st),
      text: [`${desc} ｜ ${dayOf(doc.at)}`, valuesText(Object.entries(doc.vals).slice(0, 2))],
      edge: EDGES[kind] ?? statusColour(st),
      end: picks ? undefined : '查看详情',
      ticked: picks && mayPick(item) ? picks.has(doc.no) : undefined,
      open: picks ? (mayPick(item) ? () => pickBatch(doc) : undefined) : () => show('vDocView', doc.no),
    })
  }
  drawPage(() => [
    {
      back: ['返回消息', () => show('vChatList')],
      title: '📋 审批通知',
      sub: `${feed.count} 条动态 ｜ 待审批 ${feed.pending}`,
    },
    actions(
      may({ role: 'manager', module: 'appr' }) && button('📊 数据看板', () => show('vApprovalDash')),
      (picks || feed.items.some(mayPick)) && button(picks ? '✕ 退出批量' : '☑ 批量处理', toggleBatch),
    ),
    html`<p class="note">当前身份：${myName()} · 审批/传阅/抄送动态自动汇总在此，点卡片查看详情</p>`,
    rows(feed.items, itemCard, empty('暂无审批动态', button('发起审批', to('vNewDoc'), 'small main'))),
    shown.more('加载更多', feed.more, more),
    picks &&
      actionBar(
        spread(`已选 ${picks.size} 单`),
        decision(['批量驳回', () => batchAct(false)], ['批量通过', () => batchAct(true)]),
      ),
  ])
}
