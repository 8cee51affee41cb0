/** A new password for someone who has forgotten it, and still has the phone. */
import { html } from '../../kit/page'
import { sheet } from '../../kit/dialogs'
import { $ } from '../../kit/dom'
import { field, form } from '../../kit/form'
import { apiPost } from '../requests/rest'
import { saved } from '../requests/service'
import { codeField, sendCodeTo } from './sms-codes'

export function showForgot() {
  // The callbacks read entry only when they run, after the constant is set. Their written return
  // types keep its type from depending on itself.
  const entry = form({
    phone: field.phone('注册手机号', '请输入正确的手机号'),
    code: codeField('短信验证码', '请输入 6 位短信验证码', 'fpBtn', (): unknown =>
      sendCodeTo(entry.draft.phone, 'fpBtn', '请输入正确的 11 位手机号'),
    ),
    password: field.password('新密码（至少 8 位，字母+数字）', {
      required: '密码至少 8 位',
      // Gives the message for a bad password and false for a good one: seven77 has 7 characters
      // and gets the length message, lettersonly gets the other one, paper-2026 passes.
      check: (password) =>
        password.length < 8
          ? '密码至少 8 位'
          : !(/[A-Za-z]/.test(password) && /\d/.test(password)) && '密码需包含字母和数字',
    }),
    again: field.password('再次输入新密码', {
      required: '两次输入的密码不一致',
      check: (again): string | false => again !== entry.draft.password && '两次输入的密码不一致',
    }),
  })
  sheet(
    '🔑 找回密码',
    () => [
      html`<p class="note">用注册时绑定的手机号验证身份，重置后所有设备需重新登录</p>`,
      entry.view('✅ 重置密码', ({ phone, code, password }) =>
        saved(apiPost('/auth/resetpwd', { phone, code, password }), {
          done: '密码已重置，请用新密码登录',
          failed: '重置失败',
          // Leaves the card ready for signing in: the login is the number just used, and the new
          // password has to be typed.
          next() {
            $<HTMLInputElement>('#u')!.value = phone
            $<HTMLInputElement>('#p')!.value = ''
          },
        }),
      ),
      html`<p class="note">手机号未绑定或收不到短信？<br />请联系企业管理员或厂家处理</p>`,
    ],
    { id: 'fpov', as: 'box' },
  )
}
