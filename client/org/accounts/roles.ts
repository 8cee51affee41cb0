/** The company's roles: what each permits, which member has which, and who the owner is. */
import { RUNS_COMPANY } from '../../../api/rights'
import { live } from 'lit-html/directives/live.js'
import type { DataOf, Reply } from '../../../api/contract'
import type { Permission } from '../../../api/modules'
import type { CompanyRole, OrgLogModule, RoleMember } from '../../../api/org/roles'
import {
  html,
  actionBar,
  adding,
  button,
  link,
  links,
  ways,
  card,
  panel,
  empty,
  notes,
  minuteOf,
  toast,
} from '../../kit/page'
import { chips, search, tabs } from '../../kit/choices'
import type { Colour } from '../../kit/colours'
import { ask, askWhich, say, sheet } from '../../kit/dialogs'
import { tag, row, rows } from '../../kit/records'
import { field, form } from '../../kit/form'
import { loadPermissions } from '../../shell/frame/permissions'
import { may, state } from '../../shell/session/user'
import { apiGet, apiPost, settled } from '../../shell/requests/rest'
import { chosenHere, drawPage, here, newest, redraw, show } from '../../shell/routing/routing'
import { saved, service } from '../../shell/requests/service'
import './accounts.css'
import '../org.css'
import { ROLE_TEMPLATES } from '../../../api/org/role-templates'
import { reloadPage } from '../../shell/routing/reload'
import { isFound } from '../../shell/words/demo-words'

/**
 * These three are filled by loadRoles and read by the views and dialogs below. MEMBERS is null
 * before the first load and after a refused request, so readers have to allow for that.
 */
let PERMISSIONS: DataOf<'GET /perm/points'> = []
let ROLES: CompanyRole[] = []
let MEMBERS: DataOf<'GET /perm/members'> | null = null

/**
 * The open tab and the log's filter are kept outside the functions, so they outlast a redraw and
 * are still set when the page is entered again.
 */
let openTab: 'role' | 'member' = 'role'
let loggedModule: OrgLogModule | '' = ''
/** What is searched for among the members. */
let view = { query: '' }

export function vPerm() {
  view = chosenHere({ query: '' })
  return service({
    head: () => ({
      back: ['返回', () => show('vMine')],
      title: '🛡 角色与权限',
      sub: may('owner') ? '你是本企业主管理员 · 拥有全部权限' : `当前角色：${state.permRoleName || '未分配'}`,
    }),
    load: loadRoles,
    // This returns the function and not its result, so the lists and the open tab are read when
    // roles is called.
    content: () => roles,
  })
}

/**
 * The four requests run side by side, and the lists are replaced only after all of them have come
 * back, so the views never mix new roles with old members. What loadPermissions returns is not
 * used here.
 */
async function loadRoles(): Promise<Reply<null>> {
  const [points, roles, members] = await Promise.all([
    settled(apiGet('/perm/points')),
    settled(apiGet('/perm/roles')),
    settled(apiGet('/perm/members')),
    loadPermissions(),
  ])
  // Only a missing connection counts as a failed load, and then the earlier lists stay as they
  // were. A reply that refuses, for instance the members to someone without the right, empties
  // just its own list and the page still opens.
  const refusal = [points, roles, members].find((reply) => !reply.ok && reply.offline)
  if (refusal) return refusal as Reply<null>
  PERMISSIONS = points.ok ? points.data : []
  ROLES = roles.ok ? roles.data : []
  MEMBERS = members.ok ? members.data : null
  return { ok: true, data: null }
}

/** A refusal stays in sight until it is read; success is told in passing. */
async function change(request: Promise<Reply>, done: string, failed: string, next?: () => unknown) {
  if (await saved(request, { alert: true, failed, next })) toast(done)
}

function roles() {
  return [
    tabs<typeof openTab>(
      [
        ['role', `角色（${ROLES.length}）`],
        ['member', `成员（${MEMBERS?.list.length ?? 0}）`],
      ],
      openTab,
      (tab) => (openTab = tab),
    ),
    button('📋 组织架构操作日志', () => showOrganisationLog()),
    openTab === 'role' ? rolesTab() : membersTab(),
  ]
}

/**
 * The owner's role has no links and no list of permissions, as it covers everything. For the other
 * roles, editing goes by RUNS_COMPANY but deleting by "owner".
 */
function rolesTab() {
  return [
    may(RUNS_COMPANY) && [
      adding('+ 新建角色', () => editRole(0)),
      ways(button('⚡ 推荐岗位角色', showRoleTemplates)),
    ],
    ROLES.map(({ id, name, note, perms, isOwner }) =>
      card(
        [name, isOwner && tag('唯一', 'pur')],
        [
          html`<p class="note">${isOwner ? '全部权限' : `${perms.length} 项`}${note && ` · ${note}`}</p>`,
          !isOwner && html`<p class="note">${perms.map(permissionLabel).join(' · ') || '（无权限）'}</p>`,
        ],
        !isOwner &&
          links(
            may(RUNS_COMPANY) && link('编辑', () => editRole(id)),
            may('owner') && link('删除', () => deleteRole(id)),
          ),
      ),
    ),
    may('owner') && button('+ 新建角色', () => editRole(0)),
  ]
}

function membersTab() {
  // With MEMBERS null both lists fall back to empty, and the tab shows its notice for no matches.
  const { list = [], roles = [] } = MEMBERS ?? {}
  const found = list.filter(({ name, dept, account, phone }) =>
    isFound(view.query, name, dept, account, phone),
  )
  // Spreading the name splits it by code points, so a rare character made of two code units stays
  // whole; an empty name gives "?". The owner's row is text for everyone, because that role
  // changes hands through transferOwnership and not through the select.
  const memberRow = (member: RoleMember) =>
    row({
      icon: [...member.name][0] ?? '?',
      title: member.name,
      mark: member.isOwner && tag('主管理员', 'pur'),
      text: `${member.dept || '—'} · ${member.account || member.phone}`,
      end: member.isOwner || !may('owner') ? roleOfMember(member) : roleChoice(member, roles),
    })
  return [
    notes(
      `主管理员：${list.find((member) => member.isOwner)?.name ?? '未设置'}`,
      '一个企业只有一个主管理员，主管理员可给成员分配角色。',
      ...(may('owner') ? [] : ['仅主管理员可修改分配']),
    ),
    link('📋 角色变更记录 ›', showChanges),
    search(view.query, '搜索姓名 / 部门 / 账号', (text) => (view.query = text)),
    found.length ? html`<div class="people">${rows(found, memberRow)}</div>` : empty('没有找到相关成员'),
    may('owner') && list.length > 1 && button('🔄 移交主管理员', transferOwnership),
  ]
}

/**
 * The owner is matched by the role's isOwner flag and not by roleId. A member without a role, or
 * with one that ROLES doesn't hold, gets the dash.
 */
function roleOfMember({ isOwner, roleId }: RoleMember) {
  return ROLES.find((role) => (isOwner ? role.isOwner : role.id === roleId))?.name ?? '—'
}

/** Drawn anew after each choice: a refused one shows what still holds. */
function roleChoice({ uid, name, roleId }: RoleMember, roles: { id: number; name: string }[]) {
  // A select hands over text, so "3" has to become 3; the added option with id 0 stands for no
  // role.
  const choose = (event: Event) => assignRole(uid, Number((event.target as HTMLSelectElement).value))
  // The user's choice changes the select in the DOM without lit knowing. live() compares with what
  // the DOM really holds, so the next drawing puts the valid role back; without it lit would see
  // an unchanged value and leave the refused choice selected.
  return html`<select class="cell" aria-label="${name} 的角色" @change=${choose}>
    ${[{ id: 0, name: '未分配' }, ...roles].map(
      (role) => html`<option value=${role.id} .selected=${live(role.id === roleId)}>${role.name}</option>`,
    )}
  </select>`
}

/** "MES 生产(改)", and whatever is no permission of a known module as it stands. */
export function permissionLabel(permission: string) {
  // "mes.edit" becomes the module's name from PERMISSIONS plus "(改)". An unknown module keeps its
  // key, and "*" has no kind, so it comes out as "*".
  const [module = '', kind = ''] = permission.split('.')
  const name = PERMISSIONS.find((point) => point.key === module)?.name ?? module
  return name + ({ edit: '(改)', view: '(看)' }[kind] ?? '')
}

/**
 * An id that is not in ROLES, such as the 0 passed by the buttons, opens an empty form for a new
 * role. PERMISSIONS must have been loaded before, since the boxes are made from it.
 */
export function editRole(id: number) {
  const role = ROLES.find((each) => each.id === id)
  const entry = form({
    name: field.text('角色名称', {
      value: role?.name,
      hint: '如：车间主任',
      max: 30,
      required: '请填写角色名称',
    }),
    note: field.text('说明', { value: role?.note, hint: '选填', max: 200 }),
    // The boxes below show these, and change them.
    perms: field.custom('权限分配', role?.perms.toSorted() ?? []),
  })
  const everything = PERMISSIONS.flatMap(({ key }): Permission[] => [`${key}.view`, `${key}.edit`])
  // "*" is spread out into the single permissions so that each box can show its state. Unticking
  // one box of such a role therefore stores an explicit list: with 3 modules, "*" becomes the 5
  // permissions left of 6.
  const ticked = () => new Set(entry.draft.perms.includes('*') ? everything : entry.draft.perms)
  // Sorted like the starting value, so ticking a box and unticking it again gives the same list as
  // before, whatever the order of the clicks.
  const tick = (perms: Iterable<Permission>) => entry.enter({ perms: [...perms].toSorted() })

  const saveRole = () =>
    entry.submit(() => {
      // An existing role sends its id along; for a new one role is undefined and the body goes
      // without.
      const request = apiPost('/perm/role/save', entry.body(role && { id }))
      return change(request, '✅ 已保存', '保存失败', () => show('vPerm'))
    })
  // delete() tells whether the permission was in the set: if it was, the box is now off and the
  // set is right already, otherwise it is added. Viewing and editing are independent, so ticking
  // one doesn't tick the other.
  const box = (permission: Permission, text: string, of: string) =>
    html`<label class="tick-line">
      <input
        type="checkbox"
        aria-label="${of} ${text}"
        .checked=${live(ticked().has(permission))}
        @change=${() => {
          const now = ticked()
          tick(now.delete(permission) ? now : now.add(permission))
        }}
      />${text}
    </label>`
  drawPage(() => [
    { back: ['返回', () => show('vPerm')], title: role ? '编辑角色' : '新建角色' },
    panel(entry.fields('name', 'note')),
    card(
      '权限分配',
      html`<div class="grants">
        ${PERMISSIONS.map(
          ({ key, name }) =>
            html`<div>
              <b>${name}</b>${box(`${key}.view`, '查看', name)}${box(`${key}.edit`, '编辑', name)}
            </div>`,
        )}
      </div>`,
      links(
        link('全选', () => tick(everything)),
        link('全不选', () => tick([])),
      ),
    ),
    actionBar(button('保存', saveRole, 'main')),
  ])
}

/**
 * Saying no ends it here, before the request is made; change() builds on a request that is already
 * under way.
 */
export async function deleteRole(id: number) {
  if (!(await ask('确定删除该角色？'))) return
  await change(apiPost('/perm/role/del', { id }), '已删除', '删除失败')
}

/**
 * The page is redrawn after a refusal as well, so the select returns to the role that holds. A
 * roleId of 0 matches no role afterwards, and nothing further is offered.
 */
export async function assignRole(uid: number, roleId: number) {
  const request = apiPost('/perm/assign', { uid, roleId })
  if (await here(saved(request, { alert: true, failed: '分配失败', stays: true }))) toast('✅ 已分配')
  await redraw()
  // Member and role are looked up again after the redraw, so the questions that follow go by what
  // the lists now say and not by the arguments.
  const member = MEMBERS?.list.find((each) => each.uid === uid)
  const role = ROLES.find(({ id }) => id === member?.roleId)
  if (member && role) await offerWhatItNeeds(role, member)
}

/** The work of some posts also needs an account of 中层, or the right to see prices. */
async function offerWhatItNeeds({ name: role, perms }: CompanyRole, { uid, name, role: level }: RoleMember) {
  // A role may be renamed or join several posts, so what it needs goes by its permissions.
  const posts = ROLE_TEMPLATES.filter(({ p }) => p.every((permission) => perms.includes(permission)))
  // A role that includes the permissions of several posts matches them all, and one post with the
  // mark is enough for the question.
  const leads = posts.some((post) => post.leads)
  const needsPrices = posts.some((post) => post.prices)
  const toMiddle = `「${role}」的管理和审核只对「中层」及以上的账号开放，${name} 的账号是「员工」。改为「中层」？`
  if (leads && level === 'staff' && (await ask(toMiddle)))
    await here(
      saved(apiPost('/account/role', { id: uid, r: '中层' }), { done: `${name} 已改为中层`, stays: true }),
    )
  const toPrices = `「${role}」的单据要看到价格才能处理。为 ${name} 开通「金额权限」？`
  // The order saves requests and questions: the list of price rights is fetched only if a post
  // needs prices, and the user is asked only if the member can't see them yet.
  if (needsPrices && !(await seesPrices(uid)) && (await ask(toPrices)))
    await saved(apiPost('/stock/perm/set', { user_id: uid, see_price: 1 }), { done: `${name} 已能看到金额` })
  // Unlike the two questions above, this goes by the name too: a renamed role finds no post here
  // and gets no such message.
  const except = posts.find(({ n }) => n === role)?.except
  if (except && level !== 'admin') await say(`${except}。`)
}

/**
 * Administrators see prices without the flag of their own. A reply without data gives undefined,
 * which the caller takes as "can't see them" and so asks.
 */
async function seesPrices(uid: number) {
  const { data } = await here(apiGet('/stock/perm'))
  return data?.list.some(({ user_id, role, see_price }) => user_id === uid && (role === 'admin' || see_price))
}

/**
 * Whether a template has been added is judged by name alone. Once the role made from it is
 * renamed, the template is offered again.
 */
export function showRoleTemplates() {
  sheet('⚡ 推荐岗位角色', (box) => [
    html`<p class="note">点「添加」即可创建，之后到「成员」里把员工分到这个角色</p>`,
    rows(
      ROLE_TEMPLATES.map(({ n, note, p, leads, prices, except }, at) =>
        row({
          title: n,
          text: [
            `${note} · ${p.length} 项权限`,
            leads && '成员的账号须为「中层」，才能做其中的管理和审核',
            prices && '成员还须开通「金额权限」，才能处理带价格的单据',
            except,
          ],
          end: ROLES.some((role) => role.name === n)
            ? '已添加'
            : button('添加', () => addFromTemplate(at), 'small'),
        }),
      ),
    ),
    button('关闭', box.close),
  ])
}

/**
 * The position must be one within ROLE_TEMPLATES. The exclamation mark only satisfies the
 * compiler; a position outside the list would throw on taking the object apart.
 */
export async function addFromTemplate(at: number) {
  const { n, note, p } = ROLE_TEMPLATES[at]!
  const request = apiPost('/perm/role/save', { name: n, perms: p, note })
  await change(request, `✅ 已创建 ${n}`, '创建失败')
}

/**
 * Without a connection there is a message and no sheet. A refusal by the back end opens the sheet
 * with an empty list, which reads as "no changes yet".
 */
export async function showChanges() {
  const reply = await here(apiGet('/perm/changes?limit=80'))
  if (!reply.ok && reply.offline) return say('网络错误')
  const list = reply.ok ? reply.data : []
  sheet('📋 角色变更记录', (box) => [
    html`<p class="note">最近 ${list.length} 条 · 谁把谁从什么角色改成了什么</p>`,
    rows(
      list.map(({ user_name, from_role, to_role, op_name, created_at }) =>
        row({
          title: user_name,
          text: [
            `${from_role || '未分配'} → ${to_role || '未分配'}`,
            `操作人：${op_name} · ${minuteOf(created_at)}`,
          ],
        }),
      ),
      '暂无变更记录',
    ),
    button('关闭', box.close),
  ])
}

/** What was done to departments, people and roles; without a module, those chosen last. */
export async function showOrganisationLog(module = loggedModule) {
  // Stored for the next call without an argument. The chip for everything passes an empty string,
  // which is not undefined, so it does replace the earlier choice.
  loggedModule = module
  // An empty module leaves the filter empty and the address ends after the limit. "部门" gives
  // "&module=%E9%83%A8%E9%97%A8", since Chinese characters can't stand in a query unencoded.
  const filter = module && (`&module=${encodeURIComponent(module)}` as const)
  const reply = await newest('orgLogs', apiGet(`/org/logs?limit=120${filter}`))
  if (!reply.ok && reply.offline) return say('网络错误')
  const list = reply.ok ? reply.data : []
  sheet(
    '📋 组织架构操作日志',
    (box) => [
      html`<p class="note">最近 ${list.length} 条 · 部门 / 员工 / 角色的每一次变动</p>`,
      chips(LOG_MODULES, module, showOrganisationLog),
      rows(
        list.map((entry) =>
          row({
            title: [tag(entry.module, LOG_COLOURS[entry.module]), ' ', entry.action],
            mark: entry.target,
            text: [entry.detail, `操作人：${entry.op_name} · ${minuteOf(entry.created_at)}`],
          }),
        ),
        '暂无记录',
      ),
      button('关闭', box.close),
    ],
    { id: 'orgLogs' },
  )
}

/**
 * Pairs of value and label for the chips; the empty value means no filter. Being declared below
 * the function does no harm, as it is read only when the log is opened.
 */
const LOG_MODULES = [
  ['', '全部'],
  ['部门', '部门'],
  ['员工', '员工'],
  ['角色', '角色'],
] as const
/**
 * The Record type asks for a colour for each module, so a module added to OrgLogModule won't
 * compile until it has one here.
 */
const LOG_COLOURS: Record<OrgLogModule, Colour> = { 部门: 'blue', 员工: 'gray', 角色: 'pur' }

export async function transferOwnership() {
  // The present owner can't be chosen. If the members were never loaded, the list is empty as well
  // and the message below is shown.
  const candidates = MEMBERS?.list.filter((member) => !member.isOwner) ?? []
  if (!candidates.length) return say('没有可移交的成员')
  const next = await askWhich(
    '移交给谁？',
    candidates.map((each) => [each, `${each.name}（${each.dept || '—'}）`] as const),
  )
  if (!next) return
  // The second question names the person, because after the transfer the user no longer has the
  // right to take it back.
  if (!(await ask(`确认把主管理员移交给 ${next.name} ？\n移交后你将变为普通管理员角色。`))) return
  // The lists and rights in memory still belong to the former owner, so a successful transfer ends
  // in reloading the page.
  await saved(apiPost('/perm/transfer', { uid: next.uid }), {
    alert: true,
    done: '✅ 已移交，请重新登录',
    failed: '移交失败',
    next: reloadPage,
  })
}
