/** Codes by SMS: who may get one, and the buttons that send one and count down until the next. */
import { html } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import type { Reply } from '../../../api/contract'
import { isPhone, plainPhone } from '../../../api/phones'
import { say } from '../../kit/dialogs'
import { $ } from '../../kit/dom'
import { toast } from '../../kit/page'
import { apiPost, settled } from '../requests/rest'
import { field } from './entry-forms'

/** What a button shows in place of its own text, by its id. It counts on while its form is closed. */
const shown = new Map<string, string>()

/** The field of a code, with the button that sends one. */
export function codeField(
  id: string,
  label: string,
  buttonId: string,
  send: () => unknown,
  hint = '6 位验证码',
  text = '获取验证码',
) {
  const button = html`<button
    id=${buttonId}
    type="button"
    class="btn"
    data-text=${text}
    .disabled=${live(shown.has(buttonId))}
    .textContent=${live(shown.get(buttonId) ?? text)}
    @click=${send}
  ></button>`
  return field(id, label, { hint, max: 6, fill: 'one-time-code', button })
}

function paint(id: string, text?: string) {
  if (text === undefined) shown.delete(id)
  else shown.set(id, text)
  const button = $<HTMLButtonElement>(`#${id}`)
  if (!button) return
  button.disabled = text !== undefined
  button.textContent = text ?? button.dataset.text ?? '获取验证码'
}

function countDown(id: string) {
  const end = Date.now() + 60_000
  const tick = () => {
    const left = Math.ceil((end - Date.now()) / 1000)
    if (left <= 0) clearInterval(timer)
    paint(id, left > 0 ? `${left}s` : undefined)
  }
  const timer = setInterval(tick, 1000)
  tick()
}

/** Nothing while the button is sending or counting down. */
async function requestCode(phone: string, button: string, sending: string): Promise<Reply | undefined> {
  if (shown.has(button)) return undefined
  paint(button, sending)
  const reply = await settled(apiPost('/auth/sendcode', { phone }, false))
  if (reply.ok) countDown(button)
  else paint(button)
  return reply
}

/** Sends a code to the number in a field, and says where it went. */
export async function sendSmsCode(inputId: string, buttonId: string) {
  const phone = plainPhone($<HTMLInputElement>(`#${inputId}`)!.value)
  if (!isPhone(phone)) return say('请输入正确的 11 位手机号')
  const reply = await requestCode(phone, buttonId, '获取验证码')
  if (!reply) return
  if (!reply.ok) return say(reply.msg || '发送失败')
  const elsewhere = reply.msg ? `\n\n${reply.msg}` : ''
  await say(`验证码已发送到 ${phone}\n请查看手机短信（5 分钟内有效）${elsewhere}`)
}

/** As `sendSmsCode`, for a number that the caller has checked, with a passing message. */
export async function sendCodeTo(phone: string, button: string, sending = '发送中…') {
  const reply = await requestCode(phone, button, sending)
  if (!reply) return
  if (!reply.ok) return toast(reply.msg || '发送失败', false)
  toast(reply.msg ? `验证码已发送：${reply.msg}` : '验证码已发送')
}
