/*
 * Plays touches on three 80px tiles that are drawn afresh, put into the user's order and made
 * movable before each test. The order is read back from where the tiles stand on the screen,
 * because it is one of style and leaves the elements in their places. The second test needs the
 * first to have run: it starts from the order that the first leaves in the module's state.
 */
import { html, render } from 'lit-html'
import { beforeEach, expect, test } from 'vitest'
import { letTilesMove } from './tile-moves'
import { applyOwnOrder } from './tile-order'
import { layOut } from '../../testing/page'

let opened: string[]

beforeEach(() => {
  layOut('<div id="content"></div>')
  opened = []
  const tile = (key: string) =>
    html`<button
      class="tile"
      data-key=${key}
      .style=${'width: 80px; height: 80px'}
      @click=${() => opened.push(key)}
    >
      ${key}
    </button>`
  const grid = html`<div class="tiles" .style=${'display: flex'}>${['crm', 'erp', 'mes'].map(tile)}</div>`
  render(grid, document.querySelector<HTMLElement>('#content')!)
  applyOwnOrder()
  letTilesMove()
})

const tile = (key: string) => document.querySelector<HTMLElement>(`[data-key=${key}]`)!
const wait = (time: number) => new Promise((go) => setTimeout(go, time))

function touch(type: string, on: HTMLElement, x: number) {
  const finger = new Touch({ identifier: 1, target: on, clientX: x, clientY: 40 })
  on.dispatchEvent(new TouchEvent(type, { touches: [finger], bubbles: true, cancelable: true }))
}

const order = () =>
  ['crm', 'erp', 'mes'].sort(
    (a, b) => tile(a).getBoundingClientRect().left - tile(b).getBoundingClientRect().left,
  )

test('a long press moves a tile, which stays there and does not open', async () => {
  const { right } = tile('mes').getBoundingClientRect()
  touch('touchstart', tile('crm'), 20)
  await wait(500)
  // Five pixels inside the right edge of the last tile, so that `crm` lands behind `mes`.
  touch('touchmove', tile('crm'), right - 5)
  touch('touchend', tile('crm'), right - 5)
  tile('crm').click()
  expect([order(), opened]).toEqual([['erp', 'mes', 'crm'], []])
  expect(localStorage.getItem('ly_fc_order')).toBe('["erp","mes","crm"]')
  // The click straight after the drop must open nothing; after this pause a click counts again.
  await wait(360)
  tile('crm').click()
  expect(opened).toEqual(['crm'])
})

test('the order holds on the next screen; who scrolls drags nothing', async () => {
  expect(order()).toEqual(['erp', 'mes', 'crm'])
  touch('touchstart', tile('erp'), 20)
  // Nine pixels before the press has lasted count as scrolling, so the later move to 200 must not
  // drag.
  touch('touchmove', tile('erp'), 29)
  await wait(500)
  touch('touchmove', tile('erp'), 200)
  touch('touchend', tile('erp'), 200)
  expect(order()).toEqual(['erp', 'mes', 'crm'])
})
