/** The members of a group. The company's group has everybody with an account; the demonstration's can be changed. */
import type { GroupMember } from '../../../../api/messaging/chat-tools'
import { html, actions, button, notes, dotted } from '../../../kit/page'
import { ask, menu, say } from '../../../kit/dialogs'
import { tag, row, rows } from '../../../kit/records'
import { loadEmployees } from '../../../org/people/choices'
import { workingEmployees, EMPLOYEES } from '../../../org/people/employees'
import { ready } from '../../../shell/requests/service'
import { apiGet } from '../../../shell/requests/rest'
import { drawGone, drawPage, redraw } from '../../../shell/routing/routing'
import { state } from '../../../shell/session/user'
import { avatar } from '../../avatar'
import { type Chat, CHATS, openChat, saveChats } from '../chats'
import { membershipOf } from '../demo-groups'

/**
 * Shows who is in a group, and lets the list be changed where the chat has no ckey. With a ckey
 * the members come from the back end; without one they come from the chat's own membership, filled
 * up with department and position from the employees. Each member's role picks the colour and the
 * mark here. Inviting and removing both end in setMembers, which stores the new list on the chat,
 * saves it and draws the page again.
 */
const ROLES = {
  owner: { color: '#c2410c', mark: tag('群主', 'amber') },
  admin: { color: '#7c3aed', mark: tag('管理员', 'pur') },
  member: { color: '#2563eb', mark: '' },
}

export async function vMembers(chatId: string) {
  const chat = CHATS.find(({ id }) => id === chatId)
  if (!chat) return drawGone('会话')
  // The employees must be there before demoMembers looks up departments and before inviteMember
  // works out who is missing.
  await ready([], loadEmployees())
  const members = chat.ckey ? (await ready([], apiGet('/corp/members')))[0] : demoMembers(chat)
  // Removing is offered for chats without a ckey and not to staff. The row of the owner gets no
  // such button even then.
  const mayRemove = !chat.ckey && state.role !== 'staff'
  drawPage(
    {
      back: ['返回聊天', () => openChat(chatId)],
      title: '群成员',
      sub: html`${chat.name} · ${members.length} 人`,
    },
    actions(button('+ 邀请成员', () => inviteMember(chat, members))),
    rows(members, ({ name, dept, pos, role }) =>
      row({
        icon: avatar({ name, color: ROLES[role].color }),
        title: name,
        mark: ROLES[role].mark,
        text: dotted(dept, pos || '员工'),
        end: mayRemove && role !== 'owner' && button('移出', () => removeMember(chat, name), 'small danger'),
      }),
    ),
    chat.ckey && notes('全员群包含公司里每一位有登录账号的同事，开通账号即入群，停用账号即退群'),
  )
}

function demoMembers(chat: Chat): GroupMember[] {
  const { owner, admin, members } = membershipOf(chat)
  return members.map((name) => {
    // A member whose name matches no employee still gets a row, with these defaults. Of two
    // employees with the same name, the first one supplies the details.
    const { dept = '生产部', pos = '员工' } = EMPLOYEES.find((each) => each.name === name) ?? {}
    // The owner is tested first, so an owner who is also among the admins shows as owner.
    return { name, dept, pos, role: name === owner ? 'owner' : admin.includes(name) ? 'admin' : 'member' }
  })
}

function inviteMember(chat: Chat, members: GroupMember[]) {
  // Members from demoMembers carry no id, so the set then holds names; members with an id are held
  // by it. The filter below has to compare the same kind of value: ids with a ckey, names without.
  const inside = new Set(members.map(({ id, name }) => id ?? name))
  const outside = workingEmployees()
    .filter(({ userId, name }) => !inside.has(chat.ckey ? (userId ?? 0) : name))
    .map(({ name }) => name)
  if (!outside.length) return say('所有员工都已在群内')
  if (chat.ckey) return say(`${outside.join('、')} 还没有可用的登录账号，开通后会自动加入群聊`)
  menu(
    '选择要邀请的成员',
    outside.map((name) => [name, () => invite(chat, name)]),
  )
}

async function invite(chat: Chat, name: string) {
  // The membership is read anew at the tap, so the name is added to the list as it stands then.
  await setMembers(chat, [...membershipOf(chat).members, name])
  await say(`${name} 已加入群聊`)
}

async function removeMember(chat: Chat, name: string) {
  if (!(await ask(`确定将「${name}」移出群聊？`))) return
  await setMembers(
    chat,
    membershipOf(chat).members.filter((each) => each !== name),
  )
}

function setMembers(chat: Chat, members: string[]) {
  // Spreading keeps the owner and the admins while the list of names is replaced. The count on the
  // chat is set along with it, since the two must agree. Saving is not awaited, so the redraw
  // starts at once.
  chat.membership = { ...membershipOf(chat), members }
  chat.members = members.length
  void saveChats()
  return redraw()
}
