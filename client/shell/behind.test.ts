/*
 * Tests that `drawNewestFirst` draws the top of a list before the whole has arrived, and what the
 * late answer does to the page. `fetch` is replaced, and `arrive` settles the promise that holds
 * back the whole list, so each test chooses the moment at which the load ends.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { $ } from '../kit/dom'
import { enter, openPage, standIns } from '../testing/page'
import { drawNewestFirst } from './behind'
import { mirror } from './mirrors'
import { c, show } from './routing'

const ORDERS = mirror('orders')
const vErp = () =>
  drawNewestFirst([ORDERS], Promise.resolve({ ok: true, data: 2 }), (count, { rows, more }) =>
    c(`${count}: ${rows.map(({ id }) => id).join()}${more ? '…' : ''}`),
  )
const shown = () => $('#content')!.textContent
/**
 * Oldest first, as the mirror holds them; the screen reverses them to "B,A".
 */
const rows = [
  [1, { id: 'A' }],
  [2, { id: 'B' }],
]
const WHOLE = { ok: true, data: { orders: { cursor: '2', afresh: true, more: false, rows } } }

/** Answers the load of the whole list. The window is answered at once. */
let arrive: (reply: object) => void
beforeEach(() => {
  enter()
  openPage({ vErp: async () => ({ vErp }), ...standIns({ vSales: '成品销售' }) })
  const whole = new Promise((go) => (arrive = go))
  const top = { ok: true, data: { rows: [{ id: 'B' }], more: true } }
  vi.spyOn(window, 'fetch').mockImplementation(async (address) =>
    Response.json(String(address).includes('/window') ? top : await whole),
  )
})
afterEach(() => void vi.restoreAllMocks())

test.each([
  [WHOLE, '2: B,A'],
  [{ ok: false, msg: '服务器忙' }, '服务器忙'],
])('the top of a list shows first, and then the rest or why it is missing: %#', async (reply, text) => {
  await show('vErp')
  expect(shown()).toBe('2: B…')
  arrive(reply)
  await expect.poll(shown).toContain(text)
})

test('the rest leaves the next screen alone, and is there when the user comes back', async () => {
  await show('vErp')
  await show('vSales')
  arrive(WHOLE)
  // Waits for the mirror and not for the page, which must stay as it is and so can't tell when the
  // load has ended.
  await expect.poll(() => ORDERS.length).toBe(2)
  expect(shown()).toBe('成品销售')
  await show('vErp')
  expect(shown()).toBe('2: B,A')
})
