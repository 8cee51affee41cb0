/** Signing in to the centre by account and password, or by a code that is sent to the phone. */
import { html, button, card } from '../../kit/page'
import { field, form } from '../../kit/form'
import { drawPage, show } from '../../shell/routing/routing'
import { deviceId } from '../../shell/platform/identity'
import { saved } from '../../shell/requests/service'
import { phoneAndCode } from '../../shell/ways-in/phone-sign-in'
import { BRAND } from '../../shell/session/user'
import { changeSeller } from './records'
import { sellerPost, toMine } from './session'

/**
 * Both ways in end in `signIn`: the card hands it an account and password, the phone dialogue a
 * phone number and code.
 */
export function agGate() {
  const required = '请输入账号和密码'
  const entries = form({
    account: field.text('账号', { required, hint: '服务商账号' }),
    password: field.password('密码', { required, hint: '登录密码' }),
  })
  drawPage(
    { back: ['返回', toMine], title: '服务商中心' },
    card(`${BRAND} · 分销伙伴`, entries.view('登 录', signIn)),
    html`<p class="note">账号由厂家分配，忘记密码请联系厂家</p>`,
    button('📱 手机验证码登录', () => phoneAndCode('使用服务商登记的手机号登录', signIn)),
  )
}

type Login = { account: string; password: string } | { phone: string; code: string }

/**
 * Either form of login is spread into one body, with the device's id added, so the two ways share
 * one request and one outcome.
 */
const signIn = (login: Login) =>
  saved(sellerPost('/agent/login', { ...login, device_id: deviceId() }), {
    alert: true,
    next({ token }) {
      // This has to come before the centre opens, because its requests read the stored token. It
      // also drops what an earlier account had loaded, which `loadCentre` would otherwise fall
      // back on for parts that are refused.
      changeSeller(token)
      return show('vAgent')
    },
  })
