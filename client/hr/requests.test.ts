/*
 * Opens a page whose one view calls requestsIn, with fetch replaced by canned answers. It checks
 * that a waiting request too old for the newest window still shows below it, and that the button
 * for older ones brings in the whole list.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { FixCard } from '../../api/hr/punch-requests'
import { c, show } from '../shell/routing'
import { enter, openPage } from '../testing/page'
import { FIX_CARDS, requestsIn } from './requests'

afterEach(() => void vi.restoreAllMocks())

/** The oldest still waits. */
const cards = Array.from({ length: 130 }, (_, at) => ({
  id: `BK-${at}`,
  st: at ? '已通过' : '待审批',
  rev: at + 1,
}))

test('an old request that waits stands under the newest, and the others come when they are asked for', async () => {
  // The order of the tests matters: an address with "during=waiting" gets the waiting answer even
  // if it also contains "/window".
  vi.spyOn(window, 'fetch').mockImplementation(async (address) => {
    const asked = String(address)
    const newest = { rows: cards.slice(-120).toReversed(), more: true }
    const all = { cursor: '1', afresh: true, more: false, rows: cards.map((card) => [card.rev, card]) }
    const data = asked.includes('during=waiting')
      ? { rows: [cards[0]], more: false }
      : asked.includes('/window')
        ? newest
        : { fixCards: all }
    return Response.json({ ok: true, data })
  })
  let seen: { rows: FixCard[]; waiting: number } | undefined
  enter()
  openPage({
    vFixApprove: async () => ({
      async vFixApprove() {
        const { data } = await requestsIn(FIX_CARDS)
        seen = data
        c(data!.older)
      },
    }),
  })
  await show('vFixApprove')
  const numbers = () => seen!.rows.map(({ id }) => id)
  // The newest 120 of 130 run from BK-129 down to BK-10; BK-0 waits and is added, which makes 121.
  expect([seen!.waiting, numbers().length, numbers()[0], numbers().at(-1)]).toEqual([
    1,
    121,
    'BK-129',
    'BK-0',
  ])

  await page.getByRole('button', { name: '查看更早的记录' }).click()
  // Polls, because the full list arrives some time after the click.
  await expect.poll(numbers).toEqual(cards.map(({ id }) => id).toReversed())
})
