/** The signed-in user's own account, and what each role may use. */
import { ROLE_NAMES, RUNS_COMPANY } from '../../../api/rights'
import { html, button, ways, card, panel, facts, notes } from '../../kit/page'
import { tinted } from '../../kit/records'
import { myName, may, type Role, roleName, state } from '../../shell/session/user'
import { apiGet } from '../../shell/requests/rest'
import { backTo, drawPage, here, to } from '../../shell/routing/routing'
import { signOut } from '../../shell/session/session'
import './accounts.css'
import { changeOwnPassword } from './passwords'

/**
 * The order matters: matrix() compares positions, from the highest role to the lowest. Another
 * role has to be put in at its rank.
 */
const ROLES: Role[] = ['admin', 'manager', 'staff']

/** Feature groups, each with the least role that may use it. */
const FEATURES: [group: string, least: Role][] = [
  ['工作台 / 待办 / 消息', 'staff'],
  ['通讯录 / 语音 / 附件', 'staff'],
  ['通知公告发布', 'admin'],
  ['审批设置 / 字段设置', 'admin'],
  ['人员档案 / 组织架构', 'admin'],
  ['账号管理 / 权限分配', 'admin'],
  ['数据导出 / 系统设置', 'admin'],
  ['采购订单审批(超限)', 'manager'],
  ['供应商 / 报价 / 评级', 'manager'],
  ['生产派工 / 工单成本', 'manager'],
  ['库存盘点审批', 'manager'],
  ['财务报表 / 账龄 / 对账', 'manager'],
  ['成品销售 / 发票 / 回款', 'manager'],
  ['设备 / 产线 / OEE / 能耗', 'manager'],
  ['报销/请假/加班 提交审批', 'staff'],
  ['生产领料 / 报工 / 巡检', 'staff'],
]

/**
 * The page is drawn at once with a count of 0, and the drawing function reads waiting from this
 * closure, so a drawing after the reply shows the real number. A failed request leaves the 0 and
 * the plain button.
 */
export async function vPermMatrix() {
  let waiting = 0
  drawPage(() => {
    const name = myName()
    const { auth, me } = state
    const back = may('hr.view') ? backTo('返回智能人事', 'vHr') : undefined
    return [
      { back, title: '🔐 账号与权限', sub: auth && `${auth.u} · ${name}` },
      panel(
        facts(
          ['当前账号', auth?.u],
          ['姓名', name],
          ['所属部门', me?.user.dept],
          ['角色', roleName(state.role)],
          ['账号状态', auth ? html`<span class="toned green">启用</span>` : tinted(`—`, 'amber')],
        ),
      ),
      ways(button('🔑 修改密码', changeOwnPassword), button('🚪 退出登录', signOut)),
      may(RUNS_COMPANY) && button(`👥 账号管理（${waiting} 待审核）`, to('vAccount'), waiting ? 'main' : ''),
      card('功能权限矩阵', matrix()),
      notes(
        '无权限功能不显示操作入口',
        '表中为各级别的默认范围：分配了角色的成员以「角色权限」为准，涉及价格和金额的功能还需开通「金额权限」',
        '本人提交的单据由他人审批，主管理员除外',
        '待审核账号需管理员在「账号管理」中通过',
        '高敏感操作（删除/配置/导出）仅管理层可用',
      ),
    ]
  })
  // Without this right the page has no button for accounts, so the count isn't asked for either.
  if (!may(RUNS_COMPANY)) return
  const reply = await here(apiGet('/account/counts'))
  if (reply.ok) waiting = reply.data.waiting
}

/**
 * A role is ticked when it stands at or before the least role in ROLES. For a row with "manager"
 * (position 1), admin (0) and manager (1) get a tick and staff (2) a dash. The table is drawn from
 * FEATURES and not from may(), so editing a row there changes what people read, not what they are
 * permitted.
 */
function matrix() {
  // A role that is not one of the three columns is shown as staff, so that one column is marked in
  // any case.
  const myRole = ROLES.includes(state.role) ? state.role : 'staff'
  const shade = (role: Role) => (role === myRole ? 'own' : '')
  return html`<table class="matrix">
    <thead>
      <tr>
        <th>功能</th>
        ${ROLES.map((role) => html`<th class=${shade(role)}>${ROLE_NAMES[role]}</th>`)}
      </tr>
    </thead>
    <tbody>
      ${FEATURES.map(
        ([group, least]) =>
          html`<tr>
            <td>${group}</td>
            ${ROLES.map((role) => {
              const isAllowed = ROLES.indexOf(role) <= ROLES.indexOf(least)
              return html`<td class="${shade(role)} ${isAllowed ? 'may' : ''}">${isAllowed ? '✓' : '—'}</td>`
            })}
          </tr>`,
      )}
    </tbody>
  </table>`
}
