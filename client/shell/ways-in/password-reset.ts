/** A new password for someone who has forgotten it, and still has the phone. */
import { html } from 'lit-html'
import { isPhone, plainPhone } from '../../../api/phones'
import type { Layer } from '../../kit/dialogs'
import { $ } from '../../kit/dom'
import { toast } from '../../kit/page'
import { clearEntries, entry, entryForm, field } from './entry-forms'
import { apiPost, settled } from '../requests/rest'
import { codeField, sendCodeTo } from './sms-codes'

export function showForgot() {
  clearEntries('fpPhone', 'fpCode', 'fpPwd', 'fpPwd2')
  entryForm(
    {
      id: 'fpov',
      title: '🔑 找回密码',
      submit: ['✅ 重置密码', setNewPassword],
      foot: html`手机号未绑定或收不到短信？<br />请联系企业管理员或厂家处理`,
    },
    () => [
      html`<p class="note">用注册时绑定的手机号验证身份，重置后所有设备需重新登录</p>`,
      field('fpPhone', '注册手机号', { max: 20, fill: 'tel' }),
      codeField('fpCode', '短信验证码', 'fpBtn', sendCode, ''),
      field('fpPwd', '新密码（至少 8 位，字母+数字）', { fill: 'new-password' }),
      field('fpPwd2', '再次输入新密码', { fill: 'new-password' }),
    ],
  )
}

function sendCode() {
  const phone = plainPhone(entry('fpPhone'))
  if (!isPhone(phone)) return toast('请输入正确的 11 位手机号', false)
  return sendCodeTo(phone, 'fpBtn')
}

async function setNewPassword(form: Layer) {
  const phone = plainPhone(entry('fpPhone'))
  const code = entry('fpCode').trim()
  const password = entry('fpPwd')
  const refuse = (text: string) => toast(text, false)
  if (!isPhone(phone)) return refuse('请输入正确的手机号')
  if (!/^\d{6}$/.test(code)) return refuse('请输入 6 位短信验证码')
  if (password.length < 8) return refuse('密码至少 8 位')
  if (!/[A-Za-z]/.test(password) || !/\d/.test(password)) return refuse('密码需包含字母和数字')
  if (password !== entry('fpPwd2')) return refuse('两次输入的密码不一致')
  const reply = await settled(apiPost('/auth/resetpwd', { phone, code, password }))
  if (!reply.ok) return refuse(reply.msg || '重置失败')
  clearEntries('fpPwd', 'fpPwd2')
  form.close()
  toast('密码已重置，请用新密码登录')
  $<HTMLInputElement>('#u')!.value = phone
  $<HTMLInputElement>('#p')!.value = ''
}
