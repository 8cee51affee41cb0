/** "同事聊天": the colleagues, and the chats with them that go on. */
import { html, card, locked, page } from '../../../kit/page'
import { row, rows } from '../../../kit/records'
import { may, whyNot } from '../../../shell/session/user'
import { drawPage, drawScreen, here, show } from '../../../shell/routing/routing'
import { avatar } from '../../avatar'
import { CHATS, companyChat, loadChats, COLLEAGUES, directChat, myId } from '../chats'
import { fetchChats } from '../receiving'
import './chat-list.css'

const HEAD = { back: ['返回', () => show('vChatList')] as const, title: '同事聊天' }

/**
 * The right is checked before anything is loaded. The page is drawn from the device's chats first,
 * and the back end is asked after that, so a slow network doesn't hold it up.
 */
export async function vCorpChats() {
  if (!may('chat.view')) return drawPage(HEAD, locked(whyNot('chat.view')))
  await here(loadChats())
  drawScreen(people)
  await fetchChats()
}

function people() {
  // A chat that was opened but has no last message yet isn't listed as going on; nor is one
  // without a `ckey`.
  const going = CHATS.filter(({ ckey, last }) => ckey && last)
  // The user is left out, so the number in the card's title counts the others only, without the
  // row for the whole company.
  const others = COLLEAGUES.filter(({ id }) => id !== myId())
  return page(
    HEAD,
    card(
      '进行中的会话',
      rows(
        going.map((chat) =>
          row({
            icon: avatar(chat),
            title: chat.name,
            text: chat.last || '暂无消息',
            end: chat.unread ? html`<i class="unread">${chat.unread}</i>` : undefined,
            open: () => show('vCorpChat', chat.id),
          }),
        ),
        '还没有会话，点下面的同事开始聊',
      ),
    ),
    card(
      `公司同事（${others.length}）· 点击直接聊天`,
      rows([
        row({
          icon: avatar({ name: '全员群' }),
          title: '全员群',
          text: '写给公司的每一个人',
          end: '发消息',
          open: () => show('vCorpChat', companyChat().id),
        }),
        ...others.map(({ id, name, pos }) =>
          row({
            icon: avatar({ name }),
            title: name,
            text: pos || '员工',
            end: '发消息',
            // `directChat` is called on the tap, not while the rows are drawn, so drawing the list
            // doesn't call it for every colleague.
            open: () => show('vCorpChat', directChat(name, id).id),
          }),
        ),
      ]),
    ),
  )
}
