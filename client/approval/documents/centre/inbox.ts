/** What the message tab shows of approvals: the conversation 审批通知, and the documents that were circulated or copied. */
import type { Circulated, Inbox } from '../../../../api/approval/documents/overviews'
import { shortTime } from '../../../../api/times'
import { html, heading, link, fold } from '../../../kit/page'
import { upTo99, tag, row, rows } from '../../../kit/records'
import { avatar } from '../../../messaging/avatar'
import { apiGet, settled } from '../../../shell/requests/rest'
import { show } from '../../../shell/routing/routing'
import { device } from '../../../shell/storage/device'
import { onReload } from '../../../shell/storage/lists'
import { copiedLines } from '../detail/document'
import { dayOf, statusTag } from './items'

/**
 * Shared by the two drawing functions below. Undefined means not loaded yet, which they treat
 * differently from an inbox that is loaded and empty.
 */
let inbox: Inbox | undefined
// After a reload signal the old counts must not be shown as current, so the state goes back to not
// loaded.
onReload(() => (inbox = undefined))

/** What was loaded before stays when the request fails. */
export async function loadInbox() {
  const reply = await settled(apiGet('/approval/inbox'))
  if (reply.ok) inbox = reply.data
}

export function approvalChatItem() {
  // The defaults let the row be drawn before the inbox has arrived. With a count of 0, the text
  // says there is no activity only once inbox is set; until then it stays blank.
  const { first = '', at = '', count = 0, badge = 0 } = inbox ?? {}
  return rows([
    row({
      icon: avatar({ name: '📋' }),
      title: '审批通知',
      mark: tag('系统', 'blue'),
      text: count ? `${first} · ${count} 条动态` : inbox && '暂无审批动态',
      end: html`${shortTime(at)} ${!!badge && html`<i class="unread">${upTo99(badge)}</i>`}`,
      open: () => show('vApprovalChat'),
    }),
  ])
}

export function circulatedCards() {
  // Gets past this line only with a loaded inbox that has at least one document in either list,
  // which is what makes the destructuring below possible.
  if (!inbox?.mine.length && !inbox?.others.length) return false
  const { mine, others, copied } = inbox
  // The stored value is 1 for folded and 0 for open, with folded as the default. String() makes a
  // stored 1 and '1' compare alike.
  const isOpen = String(device.read('ly_foldcc', 1)) !== '1'
  // Compares with false on purpose: undefined marks a plain copy, which asks for no confirmation
  // and must not be counted as unread.
  const unread = mine.filter(({ isRead }) => isRead === false).length
  function toggleCc(open: boolean) {
    // Writes only when the state differs from the one drawn, so a report of the unchanged state
    // leaves the storage alone.
    if (open !== isOpen) device.write('ly_foldcc', open ? 0 : 1)
  }
  // The tag counts by the totals in copied, while mine may be a shorter excerpt. With copied.mine
  // at 12 and 5 documents in mine, the link offers all 12; with equal numbers it is left out.
  return fold(
    html`📖 传阅/抄送我的单据 ${tag(copied.mine + copied.others)}
      ${!!unread && tag(`${unread} 张待我确认`, 'amber')}
      <small class="note">${isOpen ? '收起' : '展开'}</small>`,
    [
      mine.length > 0 && rows(mine, (doc) => circulatedCard(doc, true)),
      copied.mine > mine.length && link(`查看全部 ${copied.mine} 张 ›`, () => show('vApprovalCenter', 'cc')),
      others.length > 0 && [heading('其他传阅抄送记录'), rows(others, (doc) => circulatedCard(doc, false))],
    ],
    isOpen,
    toggleCc,
  )
}

/**
 * isRead has three cases: undefined for a copy, which gets no reading line, false for a circulated
 * document still to be confirmed, and true for a confirmed one.
 */
function circulatedCard({ no, type, st, by, at, readers, ccs, isRead }: Circulated, isMine: boolean) {
  return row({
    title: type,
    mark: [isMine && tag(isRead === undefined ? '抄送' : '传阅', 'blue'), statusTag(st)],
    text: [
      `${no} ｜ ${by} ｜ ${dayOf(at)}`,
      copiedLines({ readers, ccs }).join(' ｜ '),
      ...(isRead === undefined ? [] : [isRead ? '✅ 我已阅' : '⏳ 待我确认阅读']),
    ],
    open: () => show('vDocView', no),
  })
}
