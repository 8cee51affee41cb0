/** Friends in other companies: the list, the user's own code, and a scanned one. */
import type { Friend, FriendCard } from '../../../api/messaging/friends'
import { html, actions, button, decision, card } from '../../kit/page'
import { tag, row, rows } from '../../kit/records'
import { qrCanvas } from '../../kit/qr'
import { ready, saved } from '../../shell/requests/service'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { drawPage, show } from '../../shell/routing/routing'
import { avatar } from '../avatar'
import '../chats/list/chat-list.css'

const toList = (): Promise<void> => show('vFriendList')

/**
 * Nothing is drawn until the reply to /friend/list is in. ready takes a list of requests and gives
 * back a list of replies, hence the destructuring. With no requests the first card's argument is
 * false, so that card is left out, while the friends' card stays and shows its hint when the list
 * is empty.
 */
export async function vFriendList() {
  const [{ requests, friends }] = await ready([], apiGet('/friend/list'))
  drawPage(
    { back: ['返回', () => show('vChatList')], title: '好友' },
    actions(
      button('📷 扫码加好友', () => show('vScan'), 'main'),
      button('📱 我的二维码', () => show('vMyQr')),
    ),
    requests.length > 0 &&
      card(
        `新的好友申请（${requests.length}）`,
        rows(requests, ({ reqId, name, company }) =>
          row({
            key: reqId,
            icon: avatar({ name }),
            title: name,
            text: company,
            buttons: decision(['拒绝', () => reject(reqId)], ['同意', () => accept(reqId)], 'small'),
          }),
        ),
      ),
    card(`我的好友（${friends.length}）`, rows(friends, friendRow, '还没有好友，扫一扫加一个吧')),
  )
}

/**
 * Both answers send the id of the request (reqId), not the fid by which friendRow opens a chat.
 */
const accept = (id: number) => saved(apiPost('/friend/accept', { id }), { alert: true })
const reject = (id: number) => saved(apiPost('/friend/reject', { id }))

/**
 * An unread count of 0 gives no end mark, and without a last message the text is the company
 * alone, with no dangling dot.
 */
function friendRow({ fid, name, realname, company, lastMsg, unread }: Friend) {
  return row({
    key: fid,
    icon: avatar({ name }),
    title: name,
    mark: realname && tag('已实名', 'green'),
    text: lastMsg ? `${company} · ${lastMsg}` : company,
    end: unread ? html`<i class="unread">${unread}</i>` : undefined,
    open: () => show('vFriendChat', fid, name),
  })
}

export async function vMyQr() {
  const [me] = await ready([], apiGet('/friend/qr'))
  drawPage(
    { back: ['返回', toList], title: '我的二维码' },
    html`<section class="card empty friend-card">
      ${qrCanvas(me.code, 210)} <b>${me.name}</b> ${placeOf(me)}
      ${me.realname ? tag('✓ 已实名', 'green') : tag('未实名')}
      <p class="note">对方用「扫一扫」扫此码即可加我为好友</p>
    </section>`,
  )
}

/**
 * Everything but the digits is dropped from the scanned text, so "LYUID-42" and "42" both become
 * LYUID-42. What remains can go into the query string without escaping.
 */
export async function vFriendAdd(scanned: string) {
  const code = `LYUID-${scanned.replace(/\D/g, '')}`
  const [person] = await ready([], apiGet(`/friend/lookup?code=${code}`))
  // Serves both a new request and the answer to one that the other person has already sent; the
  // reply's mutual tells which text to show. The code goes along with the id that the lookup gave.
  const add = () =>
    saved(apiPost('/friend/add', { uid: person.id, code }), {
      alert: true,
      done: ({ mutual }) => (mutual ? '你们已成为好友！' : '申请已发送，等待对方同意'),
      next: toList,
    })
  // All four views are built, and the person's relation picks the one that is drawn. Its values
  // must therefore match these keys.
  const next = {
    friend: tag('✓ 你们已是好友', 'green'),
    sent: tag('已发送申请，等待对方同意', 'amber'),
    incoming: button('对方已申请，点击同意加好友', add, 'main'),
    other: button('加为好友', add, 'main'),
  }
  drawPage(
    { title: '添加好友' },
    html`<section class="card empty">
      <div>${avatar({ name: person.name })}</div>
      <b>${person.name} ${person.realname && tag('已实名', 'green')}</b>
      ${placeOf(person)} ${next[person.relation]}
    </section>`,
  )
}

/**
 * A person without a department shows as 未分组, and the position follows only where there is one, as
 * in "销售部 · 经理".
 */
function placeOf({ company, dept, pos }: FriendCard) {
  return html`<p>${company}</p>
    <p>${dept || '未分组'}${pos && ` · ${pos}`}</p>`
}
