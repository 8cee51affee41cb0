/** Signing in by a code that is sent to the phone. */
import { html } from 'lit-html'
import { isPhone, plainPhone } from '../../../api/phones'
import { type Layer, say } from '../../kit/dialogs'
import { $ } from '../../kit/dom'
import { entry, entryForm, field, setEntry } from './entry-forms'
import { thisDevice } from '../platform/identity'
import { apiPost, settled } from '../requests/rest'
import { cloudEnter } from '../session/session'
import { pickCompany, showJoinInvite } from './sign-in'
import { codeField, sendSmsCode } from './sms-codes'

/** With a number, for someone whom a company has invited, and who has to prove the phone first. */
export function showPhoneLogin(invited = '') {
  // The first-launch screens would stand in the way; they show again at the next start.
  for (const screen of ['#welWrap', '#privWrap']) $(screen)?.remove()
  if (isPhone(invited)) setEntry('lp_ph', invited)
  phoneAndCode('使用注册手机号登录', loginByPhone)
}

/** Asks for a phone number and the code that is sent to it. `signIn` calls `close` once they have been accepted. */
export function phoneAndCode(
  whose: string,
  signIn: (proof: { phone: string; code: string }, close: () => void) => unknown,
) {
  const submit = (form: Layer) => {
    const phone = plainPhone(entry('lp_ph'))
    const code = entry('lp_code').trim()
    if (!isPhone(phone)) return say('请输入正确的 11 位手机号')
    if (!code) return say('请输入验证码')
    return signIn({ phone, code }, () => {
      setEntry('lp_code', '')
      form.close()
    })
  }
  entryForm(
    {
      id: 'lgov',
      title: '📱 手机验证码登录',
      submit: ['登录', submit],
      foot: html`${whose}<br />验证码将发送到您的手机`,
    },
    () => [
      field('lp_ph', '手机号', { hint: '请输入 11 位手机号', max: 20, fill: 'tel' }),
      codeField('lp_code', '验证码', 'lp_btn', () => sendSmsCode('lp_ph', 'lp_btn')),
    ],
  )
}

async function loginByPhone(proof: { phone: string; code: string }, close: () => void) {
  const reply = await settled(apiPost('/auth/login', { loginType: 'sms', ...proof, ...thisDevice() }, false))
  if (!reply.ok) return say(reply.msg || '登录失败')
  close()
  if (reply.needJoin && reply.invite) return showJoinInvite(reply.invite, { own: reply.data })
  if ('needSelect' in reply.data) return pickCompany(reply.data)
  cloudEnter(reply.data)
}
