/*
 * Opens the kit's layers in a real browser and checks how they end, what they answer and what may
 * stand over them. The style sheets are needed, since widths and places on the screen count here.
 * A question is opened first, then answered by a click or a key, and only then awaited. The tests
 * share one document, so what one leaves open is cleared before the next.
 */
import './look.css'
import './kit.css'
import { html } from 'lit-html'
import { afterEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { ask, askText, askWhich, layer, menu, myConfirm, say, sheet } from './dialogs'
import { callout, toast } from './page'
import { row } from './records'

const button = (name: string) => page.getByRole('button', { name })
/**
 * Twenty pixels above the dialog's top edge, so the tap lands on the backdrop, whose events have
 * the dialog itself as target.
 */
const outside = () =>
  userEvent.click(document.querySelector('dialog')!, { position: { x: 5, y: -20 }, force: true })

afterEach(() => {
  vi.useRealTimers()
  for (const dialog of document.querySelectorAll('dialog')) dialog.close()
  // The test of the messages lists all that are on the page, so one left over would spoil it.
  for (const box of document.querySelectorAll('.toast')) box.remove()
})

test.each([
  ['its button', () => button('确定').click(), true, '月报'],
  ['"取消"', () => button('取消').click(), false, null],
  ['the escape key', () => userEvent.keyboard('{Escape}'), false, null],
  ['a tap outside', outside, false, null],
])('a question answered by %s', async (_, answer, agreed, text) => {
  const asked = ask('确认退出登录？')
  await answer()
  expect(await asked).toBe(agreed)
  const named = askText('名称', '月报')
  await answer()
  // Giving up yields null, not the preset text; agreeing without typing yields the preset.
  expect(await named).toBe(text)
  expect(document.querySelector('dialog')).toBeNull()
})

test('a tap inside a dialog closes nothing, a firm one stays, and the page gets its focus back', async () => {
  const opener = document.createElement('button')
  document.body.append(opener)
  opener.focus()
  const read = say('第一行\n第二行')
  await userEvent.click(page.getByText('第一行'))
  expect(document.querySelector('dialog')).not.toBeNull()
  await button('知道了').click()
  await read
  // Closing a modal dialog hands the focus back to what had it before, so the layer must be closed
  // before it is removed.
  expect(document.activeElement).toBe(opener)

  const firm = layer(() => html`<button>在这里</button>`, { firm: true })
  // Pressed repeatedly, the key may close a dialog without asking; the layer then has to open
  // itself again.
  for (let times = 0; times < 3; times++) await userEvent.keyboard('{Escape}')
  await outside()
  // The close event comes later than the closing, so the reopening needs a moment.
  await new Promise((go) => setTimeout(go, 30))
  expect(document.querySelector('dialog:modal')).not.toBeNull()
  firm.close()
  opener.remove()
  // A form that a stray tap mustn't close has a "×", and that is what Back does there.
  sheet('新增门禁', () => '', { firm: true })
  await outside()
  expect(document.querySelector('dialog')).not.toBeNull()
  await userEvent.keyboard('{Escape}')
  expect(document.querySelector('dialog')).toBeNull()
})

test('a new confirmation replaces the one that is open; only its own action runs', async () => {
  const [first, second] = [vi.fn(), vi.fn()]
  myConfirm('删除甲', '', '删除', first)
  myConfirm('删除乙', '', '删除', second)
  expect(document.querySelectorAll('#cfOv')).toHaveLength(1)
  await button('删除').click()
  // Both share one id, so opening the second leaves the first without running its action.
  expect([first, second].map((act) => act.mock.calls.length)).toEqual([0, 1])
  expect(document.querySelector('#cfOv')).toBeNull()
})

test.each([
  ['message', say],
  ['question', ask],
  ['choice', (text: string) => askWhich(text, [[1, text]])],
  ['menu', (text: string) => menu(text, [[text, () => {}]])],
  ['sheet', (text: string) => sheet(text, () => [callout(text), row({ title: text, text, end: '›' })])],
])('a long link stays within a %s', (_, open) => {
  void open(`https://example.com/${'a'.repeat(2000)}`)
  const { clientWidth, scrollWidth } = document.querySelector('dialog[open]')!
  expect(scrollWidth).toBe(clientWidth)
})

test('a menu closes before its action runs', async () => {
  // Returns the dialog that it finds at the moment it is called; null proves that the menu had
  // gone.
  const seen = vi.fn(() => document.querySelector('dialog'))
  menu('王厂长', [['发消息', seen]])
  await button('发消息').click()
  expect(seen).toHaveReturnedWith(null)
})

test('a message goes 1.65 s after it came, a failure later, and one over a dialog can be read', () => {
  vi.useFakeTimers()
  void say('对话框')
  toast('已保存')
  vi.advanceTimersByTime(1000)
  toast('库存不足', false)
  const shown = () => [...document.querySelectorAll('.toast')].map((box) => box.textContent)
  // A modal dialog covers the ordinary page; only a popover opened after it lies above.
  expect(document.querySelector('.toast.bad')?.matches(':popover-open')).toBe(true)
  // 1000 + 649 = 1649 ms after the first message, one short of its end.
  vi.advanceTimersByTime(649)
  expect(shown()).toEqual(['已保存', '库存不足'])
  vi.advanceTimersByTime(1)
  expect(shown()).toEqual(['库存不足'])
  // The failure, which came at 1000, is now 1650 ms old and still stands; at 3150 ms it must have
  // gone.
  vi.advanceTimersByTime(1000)
  expect(shown()).toEqual(['库存不足'])
  vi.advanceTimersByTime(1500)
  expect(shown()).toEqual([])
})
