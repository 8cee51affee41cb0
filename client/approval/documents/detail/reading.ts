/** A document for its readers and copy recipients, and the readers' confirmations. */
import { type ApprovalDocument, isMyTurn, readOverdue } from '../../../../api/approval/documents/record'
import { SCOPES, valueText } from '../../../../api/approval/documents/overviews'
import { namesOf } from '../../../../api/approval/flows'
import { html, actions, button, callout, card, facts, stack, type View } from '../../../kit/page'
import { tag } from '../../../kit/records'
import { mapLink } from '../../../kit/links'
import { ready, saved } from '../../../shell/requests/service'
import { apiPost } from '../../../shell/requests/rest'
import { backTo, drawPage, show } from '../../../shell/routing/routing'
import { attachmentList } from '../attachments/attachments'
import { dayOf } from '../centre/items'
import { loadDocument, me, nodeLines } from './document'
import { evidenceOf } from './evidence'
import { resubmitButton } from './resubmit'

/**
 * Draws a document for the people who read it rather than decide on it, and takes the readers'
 * confirmations. `vDocView` needs a number, loads that document and puts the page together from
 * cards, leaving out the parts that come back false. `ownPart` and `confirmations` both look for
 * `me()` among the readers, and both use `confirmRead` for the button. Confirming and urging each
 * post the number and then go on to `vDocDetail`.
 */
export async function vDocView(no?: string) {
  if (!no) return
  const [doc] = await ready([], loadDocument(no))
  const { type, vals, coords, nodes, readers } = doc
  const value = (label: string, stored: string) => {
    const text = valueText(label, stored)
    const map = Object.hasOwn(coords, label) && mapLink(coords[label]!)
    return map
      ? html`${text} <a class="link" href=${map} target="_blank" rel="noopener">📍 地图查看</a>`
      : text
  }
  drawPage(
    {
      back: backTo('返回消息', 'vChatList', { vApprovalChat: '返回审批通知' }),
      title: type,
      sub: `${no} · 抄送查看`,
    },
    confirmations(doc, html`<p class="note">未确认阅知的传阅人会在审批中心「${SCOPES.cc}」中看到</p>`),
    card(
      '单据内容',
      facts(...Object.entries(vals).map(([label, text]) => [label, value(label, text)] as const)),
    ),
    attachmentList(doc),
    evidenceOf(doc, true),
    card(
      '审批进度',
      nodes.length ? nodeLines(doc, ({ name, users }) => `${name} · ${namesOf(users) || '—'}`) : '—',
    ),
    readers.length > 0 &&
      card(
        '传阅已阅情况',
        facts(...readers.map(({ name, readAt }) => [name, readAt ? '✅ 已阅' : '⏳ 未阅'] as const)),
      ),
    isMyTurn(doc, me()) && button('⚡ 去审批此单', () => show('vDocDetail', no), 'main'),
    ownPart(doc),
    resubmitButton(doc),
  )
}

/**
 * Being a reader goes before being a copy recipient: somebody in both lists gets the button or the
 * confirmation, not the note that nothing is needed. Anybody in neither list gets false.
 */
function ownPart({ no, readers, ccs }: ApprovalDocument) {
  const reader = readers.find(({ id }) => id === me())
  if (reader)
    return reader.readAt
      ? callout('✅ 你已于本单确认阅读', 'green')
      : button('✅ 确认已阅', () => confirmRead(no), 'main')
  return ccs.some(({ id }) => id === me()) && callout('你是本单抄送人，仅知会，无需确认。')
}

/** The card 传阅确认. `hint` stands in it while somebody hasn't confirmed. */
export function confirmations(doc: ApprovalDocument, hint?: View) {
  const { no, readers, urgeReadCount } = doc
  if (!readers.length) return false
  const unread = readers.filter(({ readAt }) => !readAt)
  const isLate = readOverdue(doc)
  // `readAt` is looked at first, so a reader who confirmed after the deadline still counts as
  // having read. Characters 11 to 15 are the time of day: "2026-03-05T09:30:00" gives "09:30".
  const stateOf = (readAt?: string) =>
    readAt
      ? `✅ 已阅 · ${dayOf(readAt).slice(-2)} ${readAt.slice(11, 16)}`
      : isLate
        ? '⏰ 超时未阅'
        : '⏳ 未阅'
  // The confirming button needs an unread entry of the user's own, while the urging one doesn't
  // depend on who is looking. A count of zero is left out of its label.
  const buttons = actions(
    unread.some(({ id }) => id === me()) && button('✅ 我已阅', () => confirmRead(no), 'main'),
    button(`⏰ 催办未阅${urgeReadCount ? `（已催${urgeReadCount}次）` : ''}`, () => urgeRead(no)),
  )
  // With five readers of whom two are unread, the title says 3/5. Once nobody is unread, the
  // buttons and the hint go and the list of readers stays.
  return card(
    `传阅确认（${readers.length - unread.length}/${readers.length} 已阅）`,
    stack(
      facts(
        ...readers.map(
          ({ id, name, readAt }) => [`${name}${id === me() ? '（我）' : ''}`, stateOf(readAt)] as const,
        ),
      ),
      unread.length > 0 && [buttons, hint],
    ),
    isLate ? tag('⏰ 已超时', 'red') : undefined,
  )
}

function confirmRead(no: string) {
  return saved(apiPost('/approval/read', { no }), {
    alert: true,
    done: `已确认阅知：${no}`,
    next: () => show('vDocDetail', no),
  })
}

function urgeRead(no: string) {
  return saved(apiPost('/approval/read/urge', { no }), {
    alert: true,
    // The number and the names come from the reply, not from the unread readers on the screen.
    done: (names) => `已催办 ${names.length} 人：${names.join('、')}`,
    next: () => show('vDocDetail', no),
  })
}
