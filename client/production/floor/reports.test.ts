/*
 * Runs the reporting screen in a browser against prepared replies and checks what the user sees:
 * the choice of operations, the facts for whoever confirms, and the pieces of confirmed reports.
 * Each test opens the page, enters, sets its replies and only then shows the screen, because
 * showing it sends the requests. The work orders come from one helper, so the tests vary only what
 * matters to them.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { TOP_ROWS } from '../../../api/lists'
import { show } from '../../shell/routing/routing'
import { answer, enter, openPage } from '../../testing/page'
import { screens } from './screens'

/**
 * `to` is excluded: from 1 to 3 gives WO-1 and WO-2. The operation has id 1 in every order, so
 * only the order number tells the jobs apart.
 */
const workOrders = (from: number, to: number) =>
  Array.from({ length: to - from }, (_, at) => ({
    no: `WO-${from + at}`,
    prod: '支架',
    unit: '件',
    ops: [{ id: 1, seq: 1, name: '冲压', machine: '', qty: 10, done: 0, unit: '件' }],
  }))

// The second reply puts WO-0 in front, which moves WO-1 one place down. A choice kept by position
// would now show another order.
test('older work orders join the choice when they are asked for, and a newer one does not shift what is chosen', async () => {
  openPage(screens)
  enter()
  // The first reply is for opening the screen, the second for the button. Each is used up, so one
  // more request for orders would get undefined.
  const replies = [
    { orders: workOrders(1, TOP_ROWS + 1), more: true },
    { orders: workOrders(0, TOP_ROWS + 5), more: false },
  ]
  answer({ 'GET /prodreport/orders': () => replies.shift()!, 'GET /prodreport/list': { list: [] } })
  await show('vReport')
  // Looked up anew on each call, so that a select replaced by a redraw is not read in its old
  // state.
  const choice = () => document.querySelector<HTMLSelectElement>('#content select')!
  // Of several operations, none is chosen for the user.
  expect(choice().selectedOptions[0]!.text).toBe('请选择')
  await page.getByLabelText('工序', { exact: true }).selectOptions('WO-1 · 支架 · 1.冲压')
  // The prompt is an option as well: TOP_ROWS orders and 1. After the older ones have come, it is
  // TOP_ROWS + 5 orders and 1.
  expect(choice().options.length).toBe(TOP_ROWS + 1)
  await page.getByRole('button', { name: '列出更早的工单' }).click()
  // The click is over before the reply has been drawn, so the count is polled.
  await expect.poll(() => choice().options.length).toBe(TOP_ROWS + 6)
  expect(choice().selectedOptions[0]!.text).toBe('WO-1 · 支架 · 1.冲压')
})

test('the only open operation is chosen already, but not a colleague’s, whose name stands there', async () => {
  openPage(screens)
  enter()
  // Gives the texts of all options with a tick before the selected one, so one comparison covers
  // both the list and the choice.
  const chosenOf = async (owner?: string) => {
    const [order] = workOrders(1, 2)
    const orders = [{ ...order!, ops: [{ ...order!.ops[0]!, owner }] }]
    answer({ 'GET /prodreport/orders': { orders, more: false }, 'GET /prodreport/list': { list: [] } })
    await show('vReport')
    const { options, value } = document.querySelector<HTMLSelectElement>('#content select')!
    return [...options].map(({ text, value: own }) => (own === value ? `✓ ${text}` : text))
  }
  expect(await chosenOf()).toContain('✓ WO-1 · 支架 · 1.冲压')
  expect(await chosenOf('陈国梁')).toEqual(['✓ 请选择', 'WO-1 · 支架 · 1.冲压 · 陈国梁'])
})

test('whoever confirms a report reads its plan, hours and pay, and what is odd about it', async () => {
  openPage(screens)
  enter()
  // 600 pieces against a plan of 60, with the doubt already worded in the reply. The screen has to
  // show that text as it is.
  const waiting = {
    id: 1,
    user_name: '李小满',
    wo_no: 'WO-1',
    op_seq: 1,
    op_name: '冲压',
    machine: '',
    remark: '',
    wd: '2026-11-02',
    hm: '17:00',
    good_qty: 600,
    bad_qty: 0,
    unit: '双',
    plan: 60,
    hours: 8,
    wage: 300,
    status: '待确认' as const,
    doubt: '本次报 600双，计划只有 60双',
  }
  answer({
    'GET /prodreport/orders': { orders: workOrders(1, 2), more: false },
    'GET /prodreport/list': { list: [waiting] },
  })
  await show('vReport')
  await expect.element(page.getByText('完成 600 双 / 计划 60 双 · 8 小时 · 工资 ¥300')).toBeVisible()
  await expect.element(page.getByText('请核对')).toBeVisible()
  await expect.element(page.getByText(waiting.doubt)).toBeVisible()
})

test('a confirmed report shows only the pieces that no earlier one holds', async () => {
  openPage(screens)
  enter()
  const report = {
    user_name: '李小满',
    wo_no: 'WO-1',
    op_seq: 1,
    op_name: '冲压',
    machine: '',
    remark: '',
  }
  // Both rows were entered as 40 pieces: the first adds none to PR-1, the second 10. The shared
  // remark thus appears twice, which is why the last check takes the first match.
  const row = (id: number, good_qty: number) => ({
    ...report,
    id,
    wd: '2026-11-02',
    hm: '17:00',
    good_qty,
    bad_qty: 0,
    unit: '件',
    status: '已确认' as const,
    among: { entered: 40, reports: ['PR-1'] },
  })
  answer({
    'GET /prodreport/orders': { orders: [], more: false },
    'GET /prodreport/list': { list: [row(1, 0), row(2, 10)] },
  })
  await show('vReport')
  await expect.element(page.getByText('都已报过')).toBeVisible()
  await expect.element(page.getByText('10 件', { exact: true })).toBeVisible()
  await expect.element(page.getByText('填报 40 件，已记在 PR-1').first()).toBeVisible()
})
