/** Asking for an account from the sign-in card. An administrator of the company decides. */
import { ROLE_NAMES } from '../../../api/rights'
import { html } from 'lit-html'
import type { RoleText } from '../../../api/org/accounts'
import { isPhone, plainPhone } from '../../../api/phones'
import { asOptions, chips } from '../../kit/choices'
import { type Layer, menu, say } from '../../kit/dialogs'
import { myCompany } from '../../shell/session/user'
import { apiPost } from '../../shell/requests/rest'
import { saved } from '../../shell/requests/service'
import { device } from '../../shell/storage/device'
import { showCompanyRegistration } from '../../shell/ways-in/company-registration'
import { clearEntries, entry, entryForm, field } from '../../shell/ways-in/entry-forms'
import { codeField, sendSmsCode } from '../../shell/ways-in/sms-codes'
import { joinFromSignIn } from '../invitations/joining'

const ROLE_TEXTS = [ROLE_NAMES.staff, ROLE_NAMES.manager, ROLE_NAMES.admin]
let role: RoleText = '员工'

export function showRegister() {
  const company = lastCompany()
  if (company.id === undefined) return offerWays()
  const open = entryForm(
    {
      id: 'regov',
      title: '📝 注册新账号',
      submit: ['提交注册申请', (form) => saveRegister(form, company.id!)],
      foot: html`已有账号？<button type="button" class="link" @click=${() => open.close()}>去登录</button>`,
    },
    (form) => [
      html`<p class="note">加入「${company.name}」：注册后由管理员审核通过，即可登录使用系统</p>`,
      field('rgU', '登录账号', { hint: '3-20 位字母/数字/下划线', max: 20 }),
      field('rgN', '姓名', { hint: '真实姓名', max: 50 }),
      field('rgPh', '手机号', { hint: '11 位手机号（用于验证登录）', max: 20, fill: 'tel' }),
      codeField('rgCode', '短信验证码', 'rgBtn', () => sendSmsCode('rgPh', 'rgBtn')),
      field('rgDept', '所属部门', { hint: '如 生产部', max: 50 }),
      field('rgP', '密码', { hint: '至少 6 位', fill: 'new-password' }),
      field('rgP2', '确认密码', { hint: '再次输入', fill: 'new-password' }),
      html`<p class="note">申请角色</p>
        ${chips(asOptions(ROLE_TEXTS), role, (chosen) => {
          role = chosen
          form.redraw()
        })}`,
    ],
  )
}

/** This device knows no company that could be asked. */
function offerWays() {
  menu('注册新账号', [
    ['🏢 开通自己的企业', showCompanyRegistration],
    ['🎟 加入已有企业（向管理员索取邀请码）', joinFromSignIn],
  ])
}

/** The company in which people last worked on this device. */
function lastCompany() {
  const company = myCompany()
  return company.id === undefined ? device.read<typeof company>('ly_last_company', {}) : company
}

async function saveRegister(form: Layer, company: number) {
  const text = (id: string) => entry(id).trim()
  const [u, n, code, dept] = [text('rgU'), text('rgN'), text('rgCode'), text('rgDept')]
  const ph = plainPhone(entry('rgPh'))
  const password = entry('rgP')
  const problems: [wrong: boolean, text: string][] = [
    [!/^\w{3,20}$/.test(u), '账号需为 3-20 位字母/数字/下划线'],
    [!n, '请输入姓名'],
    [password.length < 6, '密码至少 6 位'],
    [password !== entry('rgP2'), '两次密码不一致'],
    [!isPhone(ph), '请输入正确的 11 位手机号'],
    [!/^\d{6}$/.test(code), '短信验证码错误或已过期'],
  ]
  const problem = problems.find(([wrong]) => wrong)
  if (problem) return say(problem[1])
  return saved(apiPost('/account/apply', { company, u, n, r: role, ph, code, dept, password }), {
    alert: true,
    done: `注册申请已提交\n账号：${u}\n姓名：${n}\n角色：${role}\n\n待管理员审核通过后即可登录`,
    next() {
      clearEntries('rgCode', 'rgP', 'rgP2')
      form.close()
    },
  })
}
