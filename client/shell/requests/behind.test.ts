/*
 * A small screen of orders draws its top, "A…", and leaves the whole list to loadBehind. The tests
 * hold back the reply to `fetch` until they call `arrive`, so they can look at the page before and
 * after it, or move to another screen in between.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { $ } from '../../kit/dom'
import { enter, openPage, standIns } from '../../testing/page'
import { loadBehind } from './behind'
import { mirror } from './mirrors'
import { drawScreen, show } from '../routing/routing'

const ORDERS = mirror('orders')
async function vErp() {
  const drawWhole = () => drawScreen(ORDERS.map(({ id }) => id).join())
  // Once the mirror has rows, the screen draws them all at once and asks for nothing.
  if (ORDERS.length) return drawWhole()
  drawScreen('A…')
  loadBehind([ORDERS], drawWhole)
}
const shown = () => $('#content')!.textContent
const rows = [
  [1, { id: 'A' }],
  [2, { id: 'B' }],
]
const WHOLE = { ok: true, data: { orders: { cursor: '2', afresh: true, more: false, rows } } }

/** Answers the load of the whole list. */
let arrive: (reply: object) => void
beforeEach(() => {
  enter()
  openPage({ vErp: async () => ({ vErp }), ...standIns({ vSales: '成品销售' }) })
  const whole = new Promise((go) => (arrive = go))
  // Each request waits for the same reply but gets a Response of its own, as a body can be read
  // only once.
  vi.spyOn(window, 'fetch').mockImplementation(async () => Response.json(await whole))
})
afterEach(() => void vi.restoreAllMocks())

test.each([
  [WHOLE, 'A,B'],
  [{ ok: false, msg: '服务器忙' }, '服务器忙'],
])('the top of a list shows first, and then the rest or why it is missing: %#', async (reply, text) => {
  await show('vErp')
  expect(shown()).toBe('A…')
  arrive(reply)
  await expect.poll(shown).toContain(text)
})

test('the rest leaves the next screen alone, and is there when the user comes back', async () => {
  await show('vErp')
  await show('vSales')
  arrive(WHOLE)
  // The mirror fills although its screen has been left. Only the drawing is dropped, so the next
  // visit finds A and B there.
  await expect.poll(() => ORDERS.length).toBe(2)
  expect(shown()).toBe('成品销售')
  await show('vErp')
  expect(shown()).toBe('A,B')
})
