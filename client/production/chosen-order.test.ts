/*
 * Checks in a browser that three forms bring back a chosen work order when they are left and
 * opened again. Answers are canned, so no server is needed. Each case first picks a step or
 * product, then a work order, waits until the draft is in localStorage, goes to the dashboard and
 * returns. That order matters, because the first pick empties the work order.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { type ScreenName, show } from '../shell/routing/routing'
import '../shell/storage/half-written'
import { state } from '../shell/session/user'
import { answer, enter, openPage, standIns } from '../testing/page'
import { screens } from '../subsystems'

/**
 * Builds a list reply in which each row is paired with a key, counted from 1.
 */
const listOf = (...rows: object[]) => ({
  cursor: '1',
  afresh: true,
  rows: rows.map((row, at) => [at + 1, row] as [number, object]),
  more: false,
})
const step = { outKind: 'none', mode: '计件', workMode: '人工', rate: 0.5, yield: 100, ins: [] }
const steps = ['裁切', '折弯'].map((name, at) => ({ ...step, id: at + 1, seq: at + 1, name }))
const routings = ['货架', '支架'].map((prod, at) => ({
  code: `RT-${at + 1}`,
  prod,
  unit: '件',
  base: 1,
  steps,
}))
const line = { id: 'L-01', name: '一号线', type: '', leader: { id: '', name: '—' }, members: [], steps: [] }
const orders = ['WO-1', 'WO-2'].map((no) => {
  return { no, prod: '货架', qty: 100, done: 0, left: 100, picked: {}, isByRouting: true }
})

// Each case gives the screen, the arguments to open it with, the label of the field to change
// first and the option to pick there.
test.each([
  ['vProcReport', ['RT-1'], '工序', '2. 折弯（计件）'],
  ['vStepDispatchNew', [], '派哪道工序（自动工序无需派人）', '2. 折弯（人工）'],
  ['vDispatchNew', ['L-01'], '生产产品', '支架（2 道工序）'],
])('after a reload, %s still has the work order that was chosen', async (name, values, of, other) => {
  openPage({ ...screens, ...standIns({ vDashboard: '工作台' }) })
  enter()
  state.role = 'admin'
  answer({
    'GET /lists': { lines: listOf(line), routings: listOf(...routings), wstock: listOf() },
    'GET /lists/newest': { newest: 0 },
    'GET /floor/workers': [],
    'GET /floor/step-orders': orders,
  })
  const open = () => show(name as ScreenName, ...(values as []))
  const control = page.getByLabelText('关联工单', { exact: true })
  // Undefined while the control is not drawn, so the poll below can simply try again.
  const chosen = () => (control.query() as HTMLSelectElement | null)?.selectedOptions[0]?.text
  const stored = () => Object.entries(localStorage).filter(([key]) => key.startsWith('ly_half_written'))
  await open()
  await page.getByLabelText(of, { exact: true }).selectOptions(other)
  await expect.poll(chosen).toBe('请选择')
  await control.selectOptions('WO-2 · 货架（已报 0/100）')
  // Waits for the draft to be written; leaving sooner could leave nothing to restore.
  await expect.poll(() => JSON.stringify(stored()), { timeout: 3000 }).toContain('WO-2')
  await show('vDashboard')
  await open()
  await expect.element(page.getByText('已恢复上次没有提交的内容')).toBeVisible()
  // Gives a late redraw time to empty the field again, which a check made at once would miss.
  await new Promise((go) => setTimeout(go, 100))
  expect(chosen()).toContain('WO-2')
})
