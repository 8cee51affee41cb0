/*
 * Checks how `saved` reports an outcome: an alert holds back both the result and `next` until it
 * is closed, and a long refusal stays up as a toast.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { $ } from '../kit/dom'
import { saved } from './saving'

afterEach(() => vi.useRealTimers())

test.each([
  [{ ok: true, data: null }, '已保存', 1],
  [{ ok: false, msg: '库存不足' }, '库存不足', 0],
] as const)('an alert waits to be read before anything goes on: %o', async (reply, text, goesOn) => {
  const next = vi.fn()
  const saving = saved(Promise.resolve(reply as never), { done: '已保存', alert: true, next })
  await expect.poll(() => $('dialog')?.textContent).toContain(text)
  expect(next).not.toHaveBeenCalled()
  // The promise in `saving` settles only after this click, so awaiting it any earlier would hang
  // the test.
  $('dialog button')!.click()
  expect(await saving).toBe(reply.ok)
  expect(next).toHaveBeenCalledTimes(goesOn)
})

test('a long refusal stays long enough to be read', async () => {
  vi.useFakeTimers()
  await saved(Promise.resolve({ ok: false, msg: '长'.repeat(30) } as never))
  vi.advanceTimersByTime(6000)
  expect($('.toast.bad:not(.going)')).not.toBeNull()
  vi.advanceTimersByTime(1000)
  expect($('.toast')).toBeNull()
})
