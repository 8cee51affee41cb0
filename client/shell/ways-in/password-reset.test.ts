import { afterEach, expect, test, vi } from 'vitest'
import { $ } from '../../kit/dom'
import { showForgot } from './password-reset'

afterEach(() => vi.restoreAllMocks())

function fill(id: string, text: string) {
  const field = $<HTMLInputElement>(`#${id}`)!
  field.value = text
  field.dispatchEvent(new InputEvent('input', { bubbles: true }))
}

const GOOD = { fpPhone: '13800000003', fpCode: '123456', fpPwd: 'paper-2026', fpPwd2: 'paper-2026' }

test.each([
  [{ fpPhone: '1380000000' }, '请输入正确的手机号'],
  [{ fpPhone: '1380000003' }, '请输入正确的手机号'],
  [{ fpCode: '12345' }, '请输入 6 位短信验证码'],
  [{ fpPwd: 'seven77' }, '密码至少 8 位'],
  [{ fpPwd: 'lettersonly' }, '密码需包含字母和数字'],
  [{ fpPwd2: 'paper-2027' }, '两次输入的密码不一致'],
])('asks for what is wrong before it sends anything: %o', async (change, text) => {
  const sent = vi.spyOn(globalThis, 'fetch')
  showForgot()
  for (const [id, value] of Object.entries({ ...GOOD, ...change })) fill(id, value)
  $('#fpov .btn.main')!.click()
  await expect.poll(() => [...document.querySelectorAll('.toast')].at(-1)?.textContent).toBe(text)
  expect(sent).not.toHaveBeenCalled()
  expect($<HTMLInputElement>('#fpPwd')!.value).toBe({ ...GOOD, ...change }.fpPwd)
})

test('counts down on the button after a code was sent, also over a closed form, and not after a refusal', async () => {
  vi.useFakeTimers()
  const answer = (reply: object) =>
    vi.spyOn(globalThis, 'fetch').mockResolvedValueOnce({ json: async () => reply } as Response)
  showForgot()
  fill('fpPhone', GOOD.fpPhone)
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
  await vi.advanceTimersByTimeAsync(30_000)
  expect($('#fpBtn')!.textContent).toBe('30s')
  expect($<HTMLButtonElement>('#fpBtn')!.disabled).toBe(true)
  await vi.advanceTimersByTimeAsync(30_000)
  expect($('#fpBtn')!.textContent).toBe('获取验证码')
  vi.useRealTimers()
})
