/*
 * Checks how `saved` ends for ready-made replies: which alert or toast appears, whether the sheet
 * closes, and whether `next` runs.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { sheet } from '../../kit/dialogs'
import { $ } from '../../kit/dom'
import { saved } from './service'

// Runs even after a failed test, so that the fake clock doesn't reach the next one.
afterEach(() => vi.useRealTimers())

test.each([
  [{ ok: true, data: null }, '已保存', 1],
  [{ ok: false, msg: '库存不足' }, '库存不足', 0],
] as const)('an alert waits to be read before anything goes on: %o', async (reply, text, goesOn) => {
  const next = vi.fn()
  const saving = saved(Promise.resolve(reply as never), { done: '已保存', alert: true, next })
  await expect.poll(() => $('dialog')?.textContent).toContain(text)
  // `follow` waits for the alert to close before it calls `next`.
  expect(next).not.toHaveBeenCalled()
  $('dialog button')!.click()
  expect(await saving).toBe(reply.ok)
  expect(next).toHaveBeenCalledTimes(goesOn)
})

test('a long refusal stays long enough to be read', async () => {
  vi.useFakeTimers()
  await saved(Promise.resolve({ ok: false, msg: '长'.repeat(30) } as never), { stays: true })
  vi.advanceTimersByTime(6000)
  expect($('.toast.bad:not(.going)')).not.toBeNull()
  // That makes 7000 ms in all: the toast is there at 6000 and gone by 7000.
  vi.advanceTimersByTime(1000)
  expect($('.toast')).toBeNull()
})

test('a form whose event is entered already closes without entering it again', async () => {
  const layer = sheet('出库单', () => 'form')
  const next = vi.fn()
  const reply = { ok: false, msg: '是同一批，没有重复登记', dropped: 'known' } as const
  // `known` closes the form through `back()` but returns false before `next` and the `done` text.
  expect(await saved(Promise.resolve(reply), { done: '已出库', next })).toBe(false)
  await expect.poll(() => $('dialog')).toBeNull()
  expect([next.mock.calls.length, $('.toast')?.textContent]).toEqual([
    0,
    expect.stringContaining('没有重复登记'),
  ])
  layer.close()
})
