/** Asking for an account from the sign-in card. An administrator of the company decides. */
import { ROLE_NAMES } from '../../../api/rights'
import { menu, sheet } from '../../kit/dialogs'
import { field, form } from '../../kit/form'
import { html, link } from '../../kit/page'
import { myCompany } from '../../shell/session/user'
import { apiPost } from '../../shell/requests/rest'
import { saved } from '../../shell/requests/service'
import { device } from '../../shell/storage/device'
import { showCompanyRegistration } from '../../shell/ways-in/company-registration'
import { codeField, sendSmsCode } from '../../shell/ways-in/sms-codes'
import { joinFromSignIn } from '../invitations/joining'

/** In the order in which they are checked. What was typed stays while the form is closed. */
const entry = form({
  u: field.text('登录账号', {
    hint: '3-20 位字母/数字/下划线',
    max: 20,
    required: '账号需为 3-20 位字母/数字/下划线',
    // The anchors make the whole login count: "ab_1" passes, while "ab" is too short and "ab-1"
    // has a character outside \w. Chinese characters fail too, since \w covers ASCII only.
    check: (login) => !/^\w{3,20}$/.test(login) && '账号需为 3-20 位字母/数字/下划线',
  }),
  n: field.text('姓名', { hint: '真实姓名', max: 50, required: '请输入姓名' }),
  password: field.password('密码', {
    hint: '至少 6 位',
    required: '密码至少 6 位',
    // This counts characters and nothing else; "abcdef" passes here.
    check: (password) => password.length < 6 && '密码至少 6 位',
  }),
  again: field.password('确认密码', {
    hint: '再次输入',
    required: '两次密码不一致',
    // The first password is read from the draft at the moment of checking. As entry refers to
    // itself here, the return type has to be written out, or TypeScript can't infer the type of
    // the form.
    check: (again): string | false => again !== entry.draft.password && '两次密码不一致',
  }),
  ph: field.phone('手机号', undefined, { hint: '11 位手机号（用于验证登录）' }),
  code: codeField('短信验证码', '短信验证码错误或已过期', 'rgBtn', (): unknown =>
    sendSmsCode(entry.draft.ph, 'rgBtn'),
  ),
  dept: field.text('所属部门', { hint: '如 生产部', max: 50 }),
  r: field.one('申请角色', [ROLE_NAMES.staff, ROLE_NAMES.manager, ROLE_NAMES.admin], {
    value: ROLE_NAMES.staff,
    required: true,
  }),
})

/**
 * An application must name a company, so without a known id the user is offered other ways in. The
 * form itself lives outside this function, which is why opening the sheet again finds the earlier
 * input.
 */
export function showRegister() {
  const { id: company, name } = lastCompany()
  if (company === undefined) return offerWays()
  sheet(
    '📝 注册新账号',
    ({ close }) => [
      html`<p class="note">加入「${name}」：注册后由管理员审核通过，即可登录使用系统</p>`,
      entry.view(
        '提交注册申请',
        ({ u, n, r, ph, code, dept, password }) =>
          saved(apiPost('/account/apply', { company, u, n, r, ph, code, dept, password }), {
            alert: true,
            done: `注册申请已提交\n账号：${u}\n姓名：${n}\n角色：${r}\n\n待管理员审核通过后即可登录`,
            // The code and both passwords are emptied once the application is in; the name, login,
            // phone, department and role stay in the form.
            next: () => entry.set({ code: '', password: '', again: '' }),
          }),
        { laidOut: () => entry.fields('u', 'n', 'ph', 'code', 'dept', 'password', 'again', 'r') },
      ),
      html`<p class="note">已有账号？${link('去登录', close)}</p>`,
    ],
    { id: 'regov', as: 'box' },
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
  // The session's company goes first, then the one stored on the device. If neither exists, the
  // empty object leaves id undefined, and showRegister takes that as "no company known".
  const company = myCompany()
  return company.id === undefined ? device.read<typeof company>('ly_last_company', {}) : company
}
