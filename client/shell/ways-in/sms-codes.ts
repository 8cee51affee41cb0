/** Codes by SMS: the field of one, with the button that sends it and counts down until the next. */
import { live } from 'lit-html/directives/live.js'
import type { Reply } from '../../../api/contract'
import { isPhone } from '../../../api/phones'
import { say } from '../../kit/dialogs'
import { $ } from '../../kit/dom'
import { field } from '../../kit/form'
import { html, toast } from '../../kit/page'
import { apiPost, settled } from '../requests/rest'

/** What a button shows in place of its own text, by its id. It counts on while its form is closed. */
const shown = new Map<string, string>()

/** The back end knows whether it is the code that was sent: here, six digits are asked for. */
export function codeField(
  label: string,
  wrong: string,
  buttonId: string,
  send: () => unknown,
  { hint = '6 位验证码', text = '获取验证码' } = {},
) {
  return field.text(label, {
    hint,
    max: 6,
    keys: 'numeric',
    fill: 'one-time-code',
    secret: true,
    required: wrong,
    check: (code) => !/^\d{6}$/.test(code) && wrong,
    note: () =>
      html`<button
        id=${buttonId}
        type="button"
        class="btn small"
        data-text=${text}
        .disabled=${live(shown.has(buttonId))}
        .textContent=${live(shown.get(buttonId) ?? text)}
        @click=${send}
      ></button>`,
  })
}

function paint(id: string, text?: string) {
  if (text === undefined) shown.delete(id)
  else shown.set(id, text)
  const button = $<HTMLButtonElement>(`#${id}`)
  if (!button) return
  button.disabled = text !== undefined
  button.textContent = text ?? button.dataset.text!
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

/** Sends a code to the number that was entered, and says where it went. */
export async function sendSmsCode(phone: string, button: string) {
  if (!isPhone(phone)) return say('请输入正确的 11 位手机号')
  const reply = await requestCode(phone, button, '获取验证码')
  if (!reply) return
  if (!reply.ok) return say(reply.msg || '发送失败')
  const elsewhere = reply.msg ? `\n\n${reply.msg}` : ''
  await say(`验证码已发送到 ${phone}\n请查看手机短信（5 分钟内有效）${elsewhere}`)
}

/** As `sendSmsCode`, with passing messages. */
export async function sendCodeTo(phone: string, button: string, wrong: string, sending = '发送中…') {
  if (!isPhone(phone)) return toast(wrong, false)
  const reply = await requestCode(phone, button, sending)
  if (!reply) return
  if (!reply.ok) return toast(reply.msg || '发送失败', false)
  toast(reply.msg ? `验证码已发送：${reply.msg}` : '验证码已发送')
}
