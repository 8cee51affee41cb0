/** Another phone number for the account: both phones prove themselves. */
import { html } from 'lit-html'
import { isPhone, maskTel, plainPhone } from '../../../api/phones'
import type { Layer } from '../../kit/dialogs'
import { toast } from '../../kit/page'
import { clearEntries, entry, entryForm, field } from './entry-forms'
import { saveLastLogin } from '../platform/identity'
import { apiPost, settled } from '../requests/rest'
import { show, isOpen } from '../routing/routing'
import { SESSION } from '../session/session'
import { codeField, sendCodeTo } from './sms-codes'
import { state } from '../session/user'

const boundPhone = () => (state.me ?? SESSION)?.user.phone ?? ''

export function vChangePhone() {
  const bound = boundPhone()
  clearEntries('phOldCode', 'phNew', 'phNewCode')
  entryForm(
    {
      id: 'phov',
      title: '📱 更换手机号',
      submit: ['✅ 确认更换', changePhone],
      foot: html`原手机已停用收不到短信？<br />请联系企业管理员在「人员账户」中更改`,
    },
    () => [
      html`<p class="note">
        为保证安全，需同时验证原手机号和新手机号<br />当前绑定：<b id="phCur"
          >${isPhone(bound) ? maskTel(bound) : bound || '未绑定'}</b
        >
      </p>`,
      codeField('phOldCode', '① 验证原手机号', 'phBtn1', () => sendCode(1), '原手机验证码', '获取'),
      field('phNew', '② 绑定新手机号', { hint: '新手机号', max: 20, fill: 'tel' }),
      codeField('phNewCode', '新手机验证码', 'phBtn2', () => sendCode(2), '新手机验证码', '获取'),
    ],
  )
}

function sendCode(which: 1 | 2) {
  const phone = which === 1 ? boundPhone() : plainPhone(entry('phNew'))
  if (which === 1 && !phone) return toast('当前账号未绑定手机，请联系管理员', false)
  if (!isPhone(phone)) return toast('请先填写正确的手机号', false)
  return sendCodeTo(phone, `phBtn${which}`, '发送中')
}

async function changePhone(form: Layer) {
  const oldCode = entry('phOldCode').trim()
  const newPhone = plainPhone(entry('phNew'))
  const newCode = entry('phNewCode').trim()
  const refuse = (text: string) => toast(text, false)
  if (!/^\d{6}$/.test(oldCode)) return refuse('请输入原手机 6 位验证码')
  if (!isPhone(newPhone)) return refuse('请输入正确的新手机号')
  if (!/^\d{6}$/.test(newCode)) return refuse('请输入新手机 6 位验证码')
  const reply = await settled(apiPost('/auth/changephone', { oldCode, newPhone, newCode }))
  if (!reply.ok) return refuse(reply.msg || '更换失败')
  const { phone } = reply.data
  if (state.auth?.u === boundPhone()) state.auth.u = phone
  if (state.me) state.me.user.phone = phone
  if (SESSION) SESSION.user.phone = phone
  // The fingerprint card fills in who worked here last.
  saveLastLogin(state.user, state.role, state.auth)
  form.close()
  toast(`手机号已更换为 ${phone}`)
  if (isOpen('vMine')) await show('vMine')
}
