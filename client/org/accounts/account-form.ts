/** The two ways in which an administrator makes an account: from scratch, or for an employee. */
import { RUNS_COMPANY } from '../../../api/rights'
import type { NewAccount } from '../../../api/org/accounts'
import { passwordFault } from '../../../api/org/passwords'
import { isPhone } from '../../../api/phones'
import { html, actionBar, button, callout, card, locked } from '../../kit/page'
import { ask } from '../../kit/dialogs'
import { toned } from '../../kit/records'
import { field, form, section } from '../../kit/form'
import { may } from '../../shell/session/user'
import { apiPost } from '../../shell/requests/rest'
import { drawPage, here, show } from '../../shell/routing/routing'
import { saved } from '../../shell/requests/service'
import { DEPTS, loadDepts, placeOf } from '../departments/departments'
import { workingEmployees, firstLoad } from '../people/employees'
import { passwordRule, passwordFaults, passwordScore } from './passwords'
import { nameField } from '../people/choices'

const toAccounts = () => show('vAccount')

/**
 * The way from scratch: the administrator picks role and state and may set a password. The page is
 * drawn before the departments are loaded, so the suggestions read `DEPTS` through a function when
 * they are needed, not once when the form is made.
 */
export async function vAcctNew() {
  const head = {
    back: ['返回账号管理', toAccounts],
    title: '＋ 新增账号',
    sub: '可创建管理员（管理层）/ 中层 / 员工',
  } as const
  if (!may(RUNS_COMPANY)) return drawPage(head, locked('仅管理层可以管理账号'))

  const account = form({
    u: field.text('登录账号', {
      required: '请填写登录账号',
      hint: '如 zhangsan',
      // Yields false for a good name and the message for a bad one. `\w` covers only ASCII
      // letters, digits and the underscore: "zhang_3" passes, "zs" is too short, and a name in
      // Chinese characters is refused.
      check: (u) => !/^\w{3,20}$/.test(u) && '账号需 3-20 位字母/数字/下划线',
    }),
    n: nameField('姓名', { hint: '如 张三' }),
    r: field.select('角色', [['管理层', '管理层（管理员）'], '中层', '员工'], {
      value: '员工',
      required: true,
    }),
    st: field.select('状态', ['启用', '禁用'], { value: '启用', required: true }),
    dept: field.text('所属部门', { hint: '如 生产部 / 销售部', suggest: () => DEPTS.map(({ n }) => n) }),
    ph: field.text('手机号', { as: 'tel', hint: '138xxxx' }),
    password: field.text(`密码（${passwordRule()}）`, {
      hint: '初始密码，留空由系统生成',
      secret: true,
      check: passwordFault,
    }),
  })

  const addAccount = () =>
    account.submit(async (values) => {
      // Two levels of strictness: what `passwordFault` finds is a fault of the field itself, while
      // the policy's objections gathered here only raise a question that the administrator may
      // override. An empty password skips the question, as the system then makes one.
      const problems = values.password ? passwordFaults(values.password) : []
      if (problems.length && !(await ask(`密码不符合策略：${problems.join('；')}\n仍要保存吗？`))) return
      const { u, n, r } = values
      await create(values, `账号已创建\n账号：${u}\n姓名：${n}\n角色：${r}`)
    })
  // Given as a function, so each drawing reads the draft afresh and the strength shown can follow
  // the password typed so far.
  drawPage(() => [
    head,
    section('基本信息', account.fields('u', 'n', 'r', 'st', 'dept', 'ph')),
    card('初始密码', [
      account.fields('password'),
      html`<p class="note">建议首次登录后由本人修改密码。密码强度：${strength(account.draft.password)}</p>`,
    ]),
    card(
      '权限说明',
      ROLE_NOTES.map(([icon, role, note]) => html`<p class="note">${icon} <b>${role}</b>：${note}</p>`),
    ),
    actionBar(button('保存账号', addAccount, 'main')),
  ])
  await here(loadDepts())
}

const ONCE = '请把初始密码告诉本人，首次登录须修改；此密码不会再次显示'

const ROLE_NOTES = [
  ['👑', '管理层（管理员）', '全部模块 · 账号管理 · 权限分配 · 数据导出 · 安全中心'],
  ['🧑‍💼', '中层', '审批 · 生产 · 采购 · 库存 · 报表，不含账号管理'],
  ['👤', '员工', '报工 · 领料 · 巡检 · 请假报销等一线操作'],
] as const

/**
 * From 80 points a password is strong, from 50 to 79 medium, below that weak. An empty one gets a
 * dash, since leaving it blank is allowed and shouldn't look like a poor choice.
 */
function strength(password: string) {
  if (!password) return '—'
  const score = passwordScore(password)
  return score >= 80 ? toned('强', 'green') : score >= 50 ? toned('中', 'amber') : toned('弱', 'red')
}

/**
 * The way for an employee: choosing one fills in the form, and every field can still be changed by
 * hand. The role is never taken over from the employee; it starts as 员工.
 */
export async function vAccAdd() {
  const head = {
    back: ['返回账号列表', toAccounts],
    title: '新增账号',
    sub: '为员工开通系统登录账号',
  } as const
  if (!may(RUNS_COMPANY)) return drawPage(head, locked('仅管理层可以管理账号'))

  const account = form({
    n: nameField('员工姓名', { hint: '如 张三' }),
    u: field.text('登录账号', { required: '请填写登录账号', hint: '如 zhangsan' }),
    ph: field.phone('手机号', '手机号格式不正确', { hint: '11 位手机号', required: false }),
    dept: field.select('所属部门', () => DEPTS.map((dept) => dept.n)),
    r: field.one('账号角色', ['管理层', '中层', '员工'], { value: '员工', required: true }),
  })

  // The select stands outside the form, so its choice has to be copied in. The blank option
  // matches no employee and leaves the form as it is, including what was typed. Otherwise the
  // login name is normally "u" and the number in lower case: number "E012" gives "ue012".
  const fillFromEmployee = (event: Event) => {
    const { value } = event.target as HTMLSelectElement
    const employee = workingEmployees().find((each) => each.no === value)
    if (!employee) return
    const { no, name, dept, ph = '' } = employee
    account.set({
      n: name,
      u: name === '岚峪' ? 'lanyu' : `u${no.toLowerCase()}`,
      // A masked number is nobody's to sign in with.
      ph: isPhone(ph) ? ph : '',
      dept,
    })
  }

  // This form has no fields for state and password, but `NewAccount` is sent with both: the
  // account starts enabled, and the empty password has the system make one. A department that
  // wasn't chosen goes out as an empty string and shows as a dash in the message.
  const saveAccount = () =>
    account.submit(async ({ dept = '', ...values }) => {
      const { n, u, r } = values
      const message = `账号创建成功\n姓名：${n}\n账号：${u}\n角色：${r}\n部门：${dept || '—'}`
      await create({ ...values, dept, st: '启用', password: '' }, message)
    })
  drawPage(() => [
    head,
    section(
      '',
      html`<div class="field">
        <label for="accEmp">选择员工（自动带出信息）</label>
        <select id="accEmp" @change=${fillFromEmployee}>
          <option value="">— 手动填写 —</option>
          ${workingEmployees().map(
            ({ no, name, dept, pos }) =>
              html`<option value=${no}>${name}（${placeOf({ dept, pos })}）</option>`,
          )}
        </select>
      </div>`,
      account.fields(),
    ),
    callout(
      '初始密码由系统生成，员工首次登录后须自行修改。\n角色说明：管理层全模块可见；中层无园区与薪资；员工仅见我的任务/考勤/请假/加班/工资条。',
    ),
    actionBar(button('创建账号', saveAccount, 'main')),
  ])
  // Employees and departments are fetched side by side after the first drawing. The options are
  // built inside the drawing function, so a later drawing includes whoever has arrived.
  await here(Promise.all([firstLoad(), loadDepts()]))
}

/** Makes the account, and shows its initial password below the message. */
function create(account: NewAccount, message: string) {
  // Both forms end here. The password in the message is taken from the reply, not from the form,
  // because an empty one is only decided on the back end. This message is the one chance to read
  // it, so it is an alert and not a passing note.
  return saved(apiPost('/account/save', account), {
    alert: true,
    done: ({ password }) => `${message}\n初始密码：${password}\n\n${ONCE}`,
    next: toAccounts,
  })
}
