/*
 * Drives the reset form through the page: types into its inputs, clicks its buttons and reads the
 * texts that follow. One table spoils a single field of a valid set at a time and expects that no
 * request goes out. The last test follows the code button on fake timers, with one prepared fetch
 * answer for each click.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { $ } from '../../kit/dom'
import { showForgot } from './password-reset'

afterEach(() => {
  vi.restoreAllMocks()
  for (const dialog of document.querySelectorAll('dialog')) dialog.remove()
})

/**
 * In the order in which the form draws its inputs, because fill finds an input by its place in
 * this list.
 */
const FIELDS = ['phone', 'code', 'password', 'again'] as const
const GOOD = { phone: '13800000003', code: '123456', password: 'paper-2026', again: 'paper-2026' }

function fill(values: Partial<typeof GOOD>) {
  const inputs = document.querySelectorAll<HTMLInputElement>('#fpov input')
  for (const [name, text] of Object.entries(values)) {
    const field = inputs[FIELDS.indexOf(name as 'phone')]!
    field.value = text
    // Setting a value from a script fires no input event, so one is sent by hand.
    field.dispatchEvent(new InputEvent('input', { bubbles: true }))
  }
}

test.each([
  [{ phone: '1380000000' }, '请输入正确的手机号'],
  [{ phone: '1380000003' }, '请输入正确的手机号'],
  [{ code: '12345' }, '请输入 6 位短信验证码'],
  [{ password: 'seven77' }, '密码至少 8 位'],
  [{ password: 'lettersonly' }, '密码需包含字母和数字'],
  [{ again: 'paper-2027' }, '两次输入的密码不一致'],
])('asks for what is wrong before it sends anything: %o', async (change, text) => {
  const sent = vi.spyOn(globalThis, 'fetch')
  showForgot()
  fill({ ...GOOD, ...change })
  $('#fpov .btn.main')!.click()
  await expect.poll(() => document.querySelector('dialog:last-of-type .lines')?.textContent).toBe(text)
  expect(sent).not.toHaveBeenCalled()
})

test('counts down on the button after a code was sent, also over a closed form, and not after a refusal', async () => {
  vi.useFakeTimers()
  const answer = (reply: object) =>
    vi.spyOn(globalThis, 'fetch').mockResolvedValueOnce({ json: async () => reply } as Response)
  showForgot()
  fill({ phone: GOOD.phone })
  answer({ ok: false, msg: '短信发送失败，请稍后重试' })
  $('#fpBtn')!.click()
  expect($('#fpBtn')!.textContent).toBe('发送中…')
  await vi.advanceTimersByTimeAsync(10)
  expect($('#fpBtn')!.textContent).toBe('获取验证码')

  answer({ ok: true, data: null })
  $('#fpBtn')!.click()
  await vi.advanceTimersByTimeAsync(10)
  expect($('#fpBtn')!.textContent).toBe('60s')
  showForgot()
  // The count goes on from the first form: 60 seconds less 30, not a fresh 60.
  await vi.advanceTimersByTimeAsync(30_000)
  expect($('#fpBtn')!.textContent).toBe('30s')
  expect($<HTMLButtonElement>('#fpBtn')!.disabled).toBe(true)
  await vi.advanceTimersByTimeAsync(30_000)
  expect($('#fpBtn')!.textContent).toBe('获取验证码')
  vi.useRealTimers()
})
