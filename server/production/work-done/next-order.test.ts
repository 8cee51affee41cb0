/*
 * Checks that a report which looks like an earlier one is asked about once, with the right order
 * named, and that answering "same" keeps its pieces from counting twice.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { Reply } from '../../../api/contract'
import { shareTestApp, type TestApp } from '../../testing/app'
import { openPlant } from '../../testing/plant'

const app = await shareTestApp()
afterEach(() => void vi.useRealTimers())

test('a leader who enters what a worker has made for the next order is asked about that order', async () => {
  const asked: string[] = []
  // Stands in for the person at the screen: it repeats a post with an answer to each question
  // until none is left.
  const call: TestApp['call'] = async (key, given) => {
    if (!key.startsWith('POST')) return app.call(key, given)
    const twins: Record<string, string> = {}
    for (;;) {
      const reply: Reply = await app.call(key, { ...given, body: { ...(given!.body as object), twins } })
      if (reply.ok || !reply.twin) return reply as never
      asked.push(reply.msg!)
      twins[reply.twin.id] = reply.msg!.includes(next) ? 'same' : 'other'
    }
  }
  let next = '-'
  const { ways, dispatch, pick, order, wages } = await openPlant({ ...app, call }, 23_001, '货架', [{}])
  const first = await dispatch('货架', 100)
  await pick(first)
  await ways.扫码报工(100, first, 1)
  next = await dispatch('货架', 100)
  await pick(next)
  await ways.扫码报工(30, next, 1)
  await ways.工序报工(30, next, 1)
  // The 130 pieces earn 65. Counting the 30 twice would show 60 done and 80 in wages.
  expect([asked, (await order(next)).done, await wages()]).toEqual([[expect.stringContaining(next)], 30, 65])
})
