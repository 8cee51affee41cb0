import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { TOP_ROWS } from '../../../api/lists'
import { show } from '../../shell/routing/routing'
import { answer, enter, openPage } from '../../testing/page'
import { screens } from './screens'

const workOrders = (from: number, to: number) =>
  Array.from({ length: to - from }, (_, at) => ({
    no: `WO-${from + at}`,
    prod: '支架',
    unit: '件',
    ops: [{ id: 1, seq: 1, name: '冲压', machine: '', qty: 10, done: 0 }],
  }))

test('older work orders join the choice when they are asked for, and a newer one does not shift what is chosen', async () => {
  openPage(screens)
  enter()
  const replies = [
    { orders: workOrders(1, TOP_ROWS + 1), more: true },
    { orders: workOrders(0, TOP_ROWS + 5), more: false },
  ]
  answer({ 'GET /prodreport/orders': () => replies.shift()!, 'GET /prodreport/list': { list: [] } })
  await show('vReport')
  const choice = () => document.querySelector<HTMLSelectElement>('#content select')!
  // Of several operations, none is chosen for the user.
  expect(choice().selectedOptions[0]!.text).toBe('请选择')
  await page.getByLabelText('工序', { exact: true }).selectOptions('WO-1 · 支架 · 1.冲压')
  expect(choice().options.length).toBe(TOP_ROWS + 1)
  await page.getByRole('button', { name: '列出更早的工单' }).click()
  await expect.poll(() => choice().options.length).toBe(TOP_ROWS + 6)
  expect(choice().selectedOptions[0]!.text).toBe('WO-1 · 支架 · 1.冲压')
})

test('far more than was planned, or more hours than a day has, is asked about, and whoever confirms reads both', async () => {
  openPage(screens)
  enter()
  const [order] = workOrders(1, 2)
  const waiting = {
    id: 1,
    newest: 0,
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
    unit: '件',
    plan: 10,
    hours: 8,
    status: '待确认' as const,
  }
  const sent = answer({
    'GET /prodreport/orders': { orders: [order!], more: false },
    'GET /prodreport/list': { list: [waiting] },
  })
  await show('vReport')
  await expect.element(page.getByText('完成 600 件 / 计划 10，8 小时')).toBeVisible()
  await page.getByLabelText('本次完成').fill('600')
  await page.getByRole('button', { name: '提交' }).click()
  await expect.element(page.getByText('本次报 600，WO-1 的这道工序计划 10，已报 0')).toBeVisible()
  expect(JSON.stringify(sent)).not.toContain('/prodreport/save')
})
