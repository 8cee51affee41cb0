/** Who may design templates and flows, and which roles see every document. */
import { ROLE_NAMES, RUNS_COMPANY } from '../../../api/rights'
import { editOf } from '../../../api/edits'
import { namesOf } from '../../../api/approval/flows'
import { html, actions, button, card, note, notes } from '../../kit/page'
import { say } from '../../kit/dialogs'
import { tag } from '../../kit/records'
import { loadEmployees } from '../../org/people/choices'
import { myName, may, type Role, roleName, state } from '../../shell/session/user'
import { ready } from '../../shell/requests/service'
import { apiPost } from '../../shell/requests/rest'
import { drawPage, show, isOpen } from '../../shell/routing/routing'
import { manyChips, optionsOf } from './controls'
import { saveDesign, TO_GALLERY } from './designing'
import { activePeople, addressBookLink, peopleChips, stillActive } from './people'
import { APPROVAL_PERM, isFlowAdmin } from './records'
import { namesToday } from './texts'
import { section, fieldStack } from '../../kit/form'

/**
 * Edits a draft of the rights, which the controls change through `set`, and sends it with its
 * starting state when the user saves. Nothing is stored before that.
 */
export async function vApprPerm() {
  // Checked before anything is loaded. This asks for the right to run the company, not for
  // isFlowAdmin, which the page only displays further down.
  if (!may(RUNS_COMPANY)) return void say('权限不足\n仅管理层管理员可修改编辑权限')
  // Both are needed before the next lines: the rights record is read without a check for
  // undefined, and the people are matched against the employees.
  await ready([APPROVAL_PERM], loadEmployees())
  const stored = APPROVAL_PERM[0]!
  const rights = {
    roles: stored.roles as Role[],
    users: stillActive(stored.users),
    viewRoles: stored.viewRoles as Role[],
  }
  // The starting point that editOf compares with. The copy is shallow, so the lists in `rights`
  // must be replaced and not changed in place; otherwise `opened` would change with them and the
  // edit would vanish.
  const opened = { ...rights }
  // Assigns into the same object, because the page function and saveRights both read `rights` when
  // they run.
  const set = (values: Partial<typeof rights>) => Object.assign(rights, values)
  // One builder serves both role lists; `key` says which is shown and which is replaced. manyChips
  // hands over a new array, as the shallow copy requires.
  const roleChips = (name: string, key: 'roles' | 'viewRoles') =>
    manyChips(name, optionsOf(ROLE_NAMES), rights[key], (roles) => set({ [key]: roles }))

  function saveRights() {
    const { roles, users } = rights
    // At least one role or one person must remain able to edit. `viewRoles` may be empty: then no
    // role is set to see all documents.
    if (!roles.length && !users.length) return say('至少授权 1 个角色或 1 个人')
    // The text is put together from the draft before the request is answered; an empty list reads
    // 无.
    const done = `编辑权限已保存\n角色：${roles.map(roleName).join('、') || '无'}\n人员：${namesOf(users) || '无'}`
    // saveDesign has loaded the lists anew before it calls back, so the `rev` compared below is
    // fresh, while `stored` still holds the one this page opened with. After a refusal with an
    // unchanged `rev` the page stays, along with the user's choices.
    return saveDesign(apiPost('/approval/rights', editOf(opened, rights)), done, async (ok) => {
      if (ok) await show('vFlowConfig')
      // The page shows what now holds: a colleague's newer rights, or those that keep the user out of the gallery.
      if (isOpen('vApprPerm') && APPROVAL_PERM[0]?.rev !== stored.rev) await show('vApprPerm')
    })
  }
  // Given as a function that reads `rights` when it runs, so a redraw shows the draft and not the
  // stored lists.
  drawPage(() => [
    { back: TO_GALLERY, title: '编辑权限设置', sub: '谁能编辑审批流程与单据模板' },
    section(
      '按角色授权',
      roleChips('按角色授权', 'roles'),
      note('勾选的角色可编辑审批流程、单据模板、传阅抄送、时限等配置'),
    ),
    card(
      '按人员授权（叠加，优先生效）',
      fieldStack(
        peopleChips(
          '按人员授权',
          rights.users,
          (users) => set({ users }),
          activePeople().filter(({ id }) => id),
        ),
        note(`已选：${namesToday(stored.users) || '未单独授权'}`),
      ),
      addressBookLink(rights.users, (users) => set({ users }), { only: ({ userId }) => !!userId }),
    ),
    section(
      '审批单查看范围',
      note('勾选的角色可查看全部审批单；未勾选的角色只能查看本人提交的审批单'),
      roleChips('审批单查看范围', 'viewRoles'),
    ),
    button('保存权限', saveRights, 'main'),
    actions(
      button('📜 查看操作日志', () => show('vAuditLog')),
      button('💾 数据导出与备份', () => show('vBackup')),
    ),
    notes(
      `当前身份：${roleName(state.role)} ${myName()}`,
      html`我是否可编辑：${isFlowAdmin() ? tag('是', 'green') : tag('否', 'red')}`,
      '未授权人员只能提交单据、查看审批进度与流水',
    ),
  ])
}
