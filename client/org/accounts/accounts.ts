/** The company's accounts: who may sign in, and as what. Only administrators see and change them. */
import { ROLE_NAMES, RUNS_COMPANY } from '../../../api/rights'
import type { AccountRow, RoleText } from '../../../api/org/accounts'
import { ACCOUNT_STATES } from '../../../api/org/states'
import { dayText } from '../../../api/times'
import {
  actions,
  adding,
  button,
  decision,
  link,
  links,
  ways,
  card,
  locked,
  notes,
  toast,
} from '../../kit/page'
import { search } from '../../kit/choices'
import type { Colour } from '../../kit/colours'
import { ask, askWhich, menu, say, sheet } from '../../kit/dialogs'
import { kpi, kpis, tag } from '../../kit/records'
import { field, form } from '../../kit/form'
import { table } from '../../kit/table'
import { myUser, may } from '../../shell/session/user'
import { apiGet, apiPost, settled } from '../../shell/requests/rest'
import { backTo, chosenHere, drawPage, redraw, show, to } from '../../shell/routing/routing'
import { saved, service } from '../../shell/requests/service'
import { syncEmployees } from '../people/employees'
import { listDuties, passing, successor } from '../people/leaving'
import { isFound } from '../../shell/words/demo-words'

/** As the back end last answered them; those that wait for approval stand last. */
let accounts: AccountRow[] = []

const head = () => ({
  back: backTo('返回智能人事', 'vHr'),
  title: '人员账户管理',
  sub: '账号 · 角色 · 状态',
})

/**
 * What the user has typed into the search. `vAccount` replaces the object on opening, and the
 * search box writes into it.
 */
let view = { query: '' }

/**
 * The loaded list goes into `accounts` first, and `overview` then builds the page from there
 * rather than from an argument. `changeAccountRole` relies on the same variable to know the other
 * administrators.
 */
export function vAccount() {
  view = chosenHere({ query: '' })
  if (!may(RUNS_COMPANY)) return drawPage(head(), locked('仅管理层可以管理账号'))
  return service({
    head,
    load: () => apiGet('/account/list'),
    content: (list) => ((accounts = list), overview),
  })
}

function overview() {
  const isWaiting = ({ st }: AccountRow) => ACCOUNT_STATES[st].waiting === true
  const matching = accounts.filter(({ u, n, ph }) => isFound(view.query, u, n, ph))
  // Filtering twice moves the waiting accounts to the end and keeps the back end's order within
  // both groups. The figures at the top count all accounts, so a search doesn't change them.
  const found = [...matching.filter(isWaiting), ...matching.filter((each) => !isWaiting(each))]
  const count = (st: AccountRow['st']) => accounts.filter((each) => each.st === st).length
  const waiting = accounts.filter(isWaiting).length
  return [
    kpis(
      kpi('账号总数', accounts.length, '个', '对应员工'),
      kpi('已启用', count('启用'), '个', '可登录'),
      kpi('已禁用', count('禁用'), '个', '限制登录', 'wn'),
      kpi('待审核', waiting, '个', '需开通', waiting ? 'wn' : ''),
    ),
    adding('＋ 新增账号 / 管理员', to('vAcctNew')),
    ways(button('🛡 安全中心', () => show('vSecurity'))),
    card('账号列表', [
      search(view.query, '搜索账号 / 姓名 / 手机号', (query) => (view.query = query)),
      table(
        found,
        [
          ['账号', (each) => each.u],
          ['姓名', (each) => each.n, 'name'],
          ['角色', (each) => tag(each.r, ROLE_COLOURS[each.r]), 'state'],
          ['状态', (each) => tag(each.st, ACCOUNT_STATES[each.st].tone)],
          ['操作', rowActions, 'acts'],
        ],
        { key: ({ id }) => id },
      ),
    ]),
    button('+ 新增账号', to('vAccAdd')),
    card(
      '说明',
      notes(
        '账号与员工档案一一对应，角色决定可见功能范围',
        '禁用后无法登录，历史数据保留',
        '重置密码后为初始密码，首次登录须修改',
      ),
    ),
  ]
}

const ROLE_COLOURS: Record<RoleText, Colour> = { 管理层: 'pur', 中层: 'blue', 员工: 'gray' }

/**
 * The owner's row has a label in place of actions. A waiting account can only be turned down or
 * approved. In the user's own row the first entry is false, so nobody can disable the account they
 * are working with from here.
 */
function rowActions(account: AccountRow) {
  if (account.isOwner) return '主管理员'
  const choices = ACCOUNT_STATES[account.st].waiting
    ? decision(['拒绝', () => deleteAccount(account)], ['审核通过', () => approveAccount(account)], 'small')
    : [
        account.id !== myUser().id &&
          link(account.st === '启用' ? '禁用' : '启用', () => toggleAccount(account)),
        link('改角色', () => changeAccountRole(account)),
        link('重置密码', () => resetPassword(account)),
        link('删除', () => deleteAccount(account)),
      ]
  return links(choices)
}

export async function toggleAccount(account: AccountRow) {
  const { id, u, n, st } = account
  // Only an enabled account gets disabled; any other state leads to 启用. Waiting accounts don't get
  // this link, as they go through `approveAccount`.
  const next = st === '启用' ? '禁用' : '启用'
  const done = `已${next}账号：${u}（${n}）`
  await saved(apiPost('/account/status', { id, st: next }), { alert: true, done })
}

export async function approveAccount({ id, u, n, r }: AccountRow) {
  // The role in the question is the one on the account's row. The request carries only the id, so
  // a different role has to be set afterwards.
  if (!(await ask(`通过账号 ${u}（${n} 申请${r}角色）的注册申请？\n将其设为「启用」`))) return
  const done = `审核通过\n${u}（${n}）\n已设为「启用」\n\n已通知对方登录`
  await saved(apiPost('/account/approve', { id }), { alert: true, done })
}

/** Deletes an account, or turns an application down. Whoever loses the account has usually left. */
export async function deleteAccount({ id, u, n, st }: AccountRow) {
  const saying = { alert: true, done: `账号「${u}」已删除` }
  const question = `确定删除账号 ${u}（${n}）？\n删除后该员工将无法登录，历史记录保留`
  // An application takes the short way: one confirmation and a request to reject it, without
  // asking about duties or leaving.
  if (ACCOUNT_STATES[st].waiting)
    return menu(question, [['确认删除', () => saved(apiPost('/account/reject', { id }), saying), 'danger']])

  // Without the right to edit staff, or when the request fails, there is nothing to read: `no`
  // stays undefined and the duties empty. The account can still be deleted, but the sheet then
  // offers no leaving.
  const reply = may('hr.edit') ? await settled(apiGet(`/hr/emp/duties?user=${id}`)) : undefined
  const { no, st: state = '在职', duties = [] } = (reply?.ok && reply.data) || {}
  // An employee whose state is missing counts as working, through the default above. Only then is
  // leaving suggested and the last working day required.
  const works = no !== undefined && state === '在职'
  // The employees are brought up to date only when there are duties to hand on, and before the
  // field for the successor is made.
  if (passing(duties).length) await settled(syncEmployees())
  const choice = form({
    leaves: field.toggle('同时办理离职', { value: works }),
    day: field.date('最后工作日', { value: dayText(), required: works }),
    to: successor(duties, id),
  })
  sheet(question, (box) => {
    // The day and the successor go along only when the employee leaves as well. With the switch
    // off, spreading `false` adds nothing, and the request is just the id and `leaves: false`.
    const remove = ({ leaves, day, to }: { leaves: boolean; day: string; to?: number }) =>
      saved(apiPost('/account/delete', { id, leaves, ...(leaves && { day, to }) }), {
        ...saying,
        next: () => (box.close(), redraw()),
      })
    // Entries that are false draw nothing. The successor is asked for only if the person still
    // works here and has duties that pass to somebody.
    return [
      listDuties(duties),
      works && passing(duties).length > 0 && choice.fields('to'),
      works && choice.fields('leaves', 'day'),
      actions(button('确认删除', () => choice.submit(remove), 'danger')),
    ]
  })
}

export async function changeAccountRole(account: AccountRow) {
  const { id, n, r } = account
  const next = await askWhich(
    `修改 ${n} 的角色（当前：${r}）`,
    Object.values(ROLE_NAMES).map((name) => [name, name] as const),
  )
  // Closing the question or picking the present role sends nothing.
  if (!next || next === r) return
  const isAdmin = (each: AccountRow) => each.r === '管理层' && each.st === '启用'
  // Refuses to take the role from the last enabled administrator; disabled ones don't count. The
  // comparison is by object identity, so `account` must be the very row held in `accounts`. A copy
  // would find its own original there and take it for a second administrator.
  if (isAdmin(account) && !accounts.some((each) => each !== account && isAdmin(each)))
    return say('至少需要保留 1 个启用的管理员账号')
  if (await saved(apiPost('/account/role', { id, r: next }), { alert: true })) toast(`角色已修改为 ${next}`)
}

export async function resetPassword({ id, n }: AccountRow) {
  if (!(await ask(`重置 ${n} 的密码为初始密码？\n对方会在所有设备上退出登录`))) return
  await saved(apiPost('/account/reset', { id }), {
    alert: true,
    // The new password is known only from the reply and is shown just this once, so the message
    // has to stay until the administrator has read it.
    done: ({ password }) =>
      `已重置 ${n} 的密码为 ${password}\n请告诉本人，首次登录须修改；此密码不会再次显示`,
  })
}
