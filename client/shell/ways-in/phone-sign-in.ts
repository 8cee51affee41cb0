/** Signing in by a code that is sent to the phone. */
import { html } from '../../kit/page'
import { isPhone } from '../../../api/phones'
import { say, sheet } from '../../kit/dialogs'
import { $ } from '../../kit/dom'
import { field, form } from '../../kit/form'
import { thisDevice } from '../platform/identity'
import { apiPost, settled } from '../requests/rest'
import { cloudEnter } from '../session/session'
import { pickCompany, showJoinInvite } from './sign-in'
import { codeField, sendSmsCode } from './sms-codes'

/** What was typed stays while the form is closed. */
const entry = form({
  phone: field.phone('手机号', undefined, { hint: '请输入 11 位手机号' }),
  code: codeField('验证码', '请输入验证码', 'lp_btn', (): unknown =>
    sendSmsCode(entry.draft.phone, 'lp_btn'),
  ),
})

/** With a number, for someone whom a company has invited, and who has to prove the phone first. */
export function showPhoneLogin(invited = '') {
  // The first-launch screens would stand in the way; they show again at the next start.
  for (const screen of ['#welWrap', '#privWrap']) $(screen)?.remove()
  if (isPhone(invited)) entry.set({ phone: invited })
  phoneAndCode('使用注册手机号登录', loginByPhone)
}

interface Proof {
  phone: string
  code: string
}

/** Asks for a phone number and the code that is sent to it. `signIn` calls `close` once they have been accepted. */
export function phoneAndCode(whose: string, signIn: (proof: Proof, close: () => void) => unknown) {
  const box = sheet(
    '📱 手机验证码登录',
    ({ close }) => [
      entry.view('登录', (proof) => signIn(proof, close)),
      html`<p class="note">${whose}<br />验证码将发送到您的手机</p>`,
    ],
    { id: 'lgov', as: 'box', closed: () => entry.set({ code: '' }) },
  )
  return box
}

async function loginByPhone(proof: Proof, close: () => void) {
  const reply = await settled(apiPost('/auth/login', { loginType: 'sms', ...proof, ...thisDevice() }, false))
  if (!reply.ok) return say(reply.msg || '登录失败')
  close()
  if (reply.needJoin && reply.invite) return showJoinInvite(reply.invite, { own: reply.data })
  if ('needSelect' in reply.data) return pickCompany(reply.data)
  cloudEnter(reply.data)
}
