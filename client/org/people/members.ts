/** The members of the company: a member's page, and its changes by those who may make them. */
import type { Edit } from '../../../api/edits'
import type { Member, MemberFields, ServerDept } from '../../../api/org/people'
import { html, actions, button, panel, facts } from '../../kit/page'
import { say } from '../../kit/dialogs'
import { field, form } from '../../kit/form'
import { directChat, openChat } from '../../messaging/chats/chats'
import { onReload } from '../../shell/storage/lists'
import { may, rolesToGive, myUser, roleName } from '../../shell/session/user'
import { apiGet, apiPut, settled } from '../../shell/requests/rest'
import { drawPage, here, screenNow, show } from '../../shell/routing/routing'
import { sayNotSaved } from './employees'
import '../org.css'
import { nameField } from './choices'

/** As last loaded; null when the back end gave none, so that the address book shows the employees. */
export let colleagues: Member[] | null = null
// The callback empties the cache, after which `find` gives undefined for whatever id it gets until
// `loadMembers` has filled it again.
onReload(() => (colleagues = null))

/**
 * Gives the reply back as well as filling the cache, because null in `colleagues` does not tell a
 * failed request from an empty list; a caller who needs the difference reads the reply.
 */
export async function loadMembers() {
  const reply = await settled(apiGet('/member/list'))
  colleagues = reply.ok && reply.data.length ? reply.data : null
  return reply
}

/**
 * With no list loaded this is undefined, the same as for an unknown id, and both member pages then
 * go to `vNewChat`.
 */
const find = (id: number) => colleagues?.find((member) => member.id === id)

/** Nothing for a member who works here and may enter. */
export const stateOf = ({ status, works }: Member) => (!works ? '已离职' : !status ? '已停用' : '')

/**
 * Draws from the cached list alone and sends no request, so whoever has changed a member must run
 * `loadMembers` before showing this page.
 */
export function vMemberDetail(id: number) {
  const member = find(id)
  if (!member) return show('vNewChat')
  const { name, phone, dept, pos, account, role } = member
  // Empty for a member in good standing, which the last row turns into 在职. Leaving outranks being
  // barred: a member with neither `works` nor `status` set reads 已离职.
  const left = stateOf(member)
  drawPage(
    { back: ['通讯录', () => show('vNewChat')] },
    panel(
      html`<div class="empty portrait">
          <div class="lead">${[...name][0] ?? '-'}</div>
          <h1>${name || '-'}</h1>
          <p>${[dept || '未分组', pos].filter(Boolean).join(' · ')}</p>
        </div>
        ${facts(
          ['姓名', name],
          ['部门', dept],
          ['手机号', phone || '未填写'],
          ['账号', account],
          ['角色', roleName(role || 'staff')],
          ['状态', left ? html`<b class="bad">${left}</b>` : '在职'],
        )}`,
    ),
    id !== myUser().id &&
      actions(
        may('chat.edit') && button('💬 发消息', () => openCloudMember(name, id), 'main'),
        phone && html`<a class="btn" href="tel:${phone}">📞 打电话</a>`,
      ),
    member.mayEdit && button('编辑员工资料', () => show('vMemberEdit', id)),
  )
}

/** Opens the one-to-one chat with a member, beginning it when there is none. */
export function openCloudMember(name: string, id: number) {
  return openChat(directChat(name, id).id)
}

/**
 * The page is drawn before the departments are asked for, so the form can be used at once; until
 * they arrive the member's present department is the one choice.
 */
export async function vMemberEdit(id: number) {
  const member = find(id)
  if (!member) return show('vNewChat')
  const now = member.dept || '未分组'
  let depts: ServerDept[] | undefined
  // A function and not a fixed list, because `depts` is filled after the form has been made, and a
  // later call then gives the longer list.
  const deptChoices = () => {
    const present = [member.deptId, now] as const
    if (!depts) return [present]
    const list = [[0, '未分组'] as const, ...depts.map((dept) => [dept.id, dept.name] as const)]
    // The select must hold the member's own department or its value would match no option. With
    // departments 1 and 2 loaded, a member of 7 gets 7, 0, 1, 2; a member of 1 gets 0, 1, 2.
    return list.some(([id]) => id === member.deptId) ? list : [present, ...list]
  }
  const edit = form({
    name: nameField('姓名', { value: member.name, required: '姓名不能为空' }),
    phone: field.phone('手机号', '手机号格式不对（需 11 位）', {
      value: member.phone,
      hint: '11 位手机号',
      required: false,
    }),
    deptId: field.select('部门', deptChoices, { value: member.deptId, required: true }),
    role: field.select('角色', rolesToGive(member.role), {
      value: member.role,
      required: true,
    }),
    status: field.select(
      '状态',
      [
        [1, '在职'],
        [0, '停用'],
      ],
      { value: member.status ? 1 : 0, required: true },
    ),
  })
  drawPage(
    {
      back: ['返回详情', () => show('vMemberDetail', id)],
      title: '编辑员工资料',
      sub: `${member.name} · ${now}`,
    },
    edit.panel('保存修改', () => saveMemberEdit(id, edit.edit())),
  )
  const reply = await here(apiGet('/dept/list'))
  // A reply without data leaves `depts` as it was, so the form goes on with the present department
  // as its choice.
  depts = reply.data ?? depts
}

async function saveMemberEdit(id: number, change: Edit<MemberFields>) {
  // Taken before the first wait, so that it stands for the screen on which the user pressed save
  // and not for one opened in the meantime.
  const stillShown = screenNow()
  const reply = await settled(apiPut(`/member/${id}`, change))
  if (!reply.ok) return sayNotSaved(reply)
  // The detail page reads the cache, so the list has to be fetched again before that page is
  // shown, or it would still have the old values.
  await loadMembers()
  await say('✅ 员工资料已更新')
  // The member can be absent from the fresh list, or the list can have failed to load; `find` then
  // has nothing and the address book is shown instead.
  if (stillShown()) await (find(id) ? show('vMemberDetail', id) : show('vNewChat'))
}
