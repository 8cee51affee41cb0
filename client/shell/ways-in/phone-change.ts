/** Another phone number for the account: both phones prove themselves. */
import { isPhone, maskTel } from '../../../api/phones'
import { sheet } from '../../kit/dialogs'
import { field, form } from '../../kit/form'
import { html, toast } from '../../kit/page'
import { saveLastLogin } from '../platform/identity'
import { apiPost } from '../requests/rest'
import { saved } from '../requests/service'
import { show, isOpen } from '../routing/routing'
import { SESSION } from '../session/session'
import { state } from '../session/user'
import { codeField, sendCodeTo } from './sms-codes'

const boundPhone = () => (state.me ?? SESSION)?.user.phone ?? ''

export function vChangePhone() {
  const bound = boundPhone()
  const send = (phone: string, button: string) => sendCodeTo(phone, button, '请先填写正确的手机号', '发送中')
  // Without a bound number no code is requested; the user is sent to the administrator instead.
  const sendToBound = () => (bound ? send(bound, 'phBtn1') : toast('当前账号未绑定手机，请联系管理员', false))
  const entry = form({
    oldCode: codeField('① 验证原手机号', '请输入原手机 6 位验证码', 'phBtn1', sendToBound, {
      hint: '原手机验证码',
      text: '获取',
    }),
    newPhone: field.phone('② 绑定新手机号', '请输入正确的新手机号', { hint: '新手机号' }),
    newCode: codeField(
      '新手机验证码',
      '请输入新手机 6 位验证码',
      'phBtn2',
      (): unknown => send(entry.draft.newPhone, 'phBtn2'),
      { hint: '新手机验证码', text: '获取' },
    ),
  })
  // A bound value that isn't a valid phone number is shown as it is, unmasked; an empty one shows
  // as 未绑定.
  sheet(
    '📱 更换手机号',
    () => [
      html`<p class="note">
        为保证安全，需同时验证原手机号和新手机号<br />当前绑定：<b
          >${isPhone(bound) ? maskTel(bound) : bound || '未绑定'}</b
        >
      </p>`,
      entry.view('✅ 确认更换', (values) =>
        saved(apiPost('/auth/changephone', values), {
          // This text and the step after it take the number from the reply, not from what was
          // typed.
          done: ({ phone }) => `手机号已更换为 ${phone}`,
          failed: '更换失败',
          next: ({ phone }) => takeOver(phone),
        }),
      ),
      html`<p class="note">原手机已停用收不到短信？<br />请联系企业管理员在「人员账户」中更改</p>`,
    ],
    { id: 'phov', as: 'box' },
  )
}

async function takeOver(phone: string) {
  // Has to come before the next two lines, because boundPhone reads the number that they
  // overwrite. If u and the bound number are both 13800000001, u follows to the new number, while
  // a login name such as chen stays. After the overwrite the two would differ, and u would keep
  // the old number.
  if (state.auth?.u === boundPhone()) state.auth.u = phone
  if (state.me) state.me.user.phone = phone
  if (SESSION) SESSION.user.phone = phone
  // The fingerprint card fills in who worked here last.
  saveLastLogin(state.user, state.role, state.auth)
  if (isOpen('vMine')) await show('vMine')
}
