import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { show } from '../../shell/routing/routing'
import '../../shell/storage/half-written'
import { screens } from '../../subsystems'
import { answer, enter, openPage, standIns } from '../../testing/page'

test('after a reload, an invoice is still for the order that was chosen', async () => {
  openPage({ ...screens, ...standIns({ vDashboard: '工作台' }) })
  enter()
  const order = { prod: '礼盒', amount: 1130, st: '已完成' as const, uninvoiced: 1130 }
  answer({
    'GET /sales/customer-names': ['北岸', '南岸'].map((name) => ({ id: name, name, title: name, back: 0 })),
    'GET /sales/customer-orders': [
      { ...order, id: 'SO-0', amount: 0, uninvoiced: 0 },
      ...['SO-1', 'SO-2'].map((id) => ({ id, ...order })),
    ],
    'GET /lists/newest': { newest: 0 },
  })
  const control = page.getByLabelText('订单', { exact: true })
  const chosen = () => (control.element() as HTMLSelectElement).selectedOptions[0]!.text
  const stored = () => Object.entries(localStorage).filter(([key]) => key.startsWith('ly_half_written'))
  await show('vInvNew')
  // SO-0 has nothing left to invoice, so the form begins with SO-1 and SO-2 is a real choice.
  expect(chosen()).toContain('SO-1')
  await page.getByLabelText('客户', { exact: true }).selectOptions('南岸')
  await expect.poll(chosen).toContain('SO-1')
  await control.selectOptions('SO-2 · 礼盒 ¥1,130')
  await expect.poll(() => JSON.stringify(stored())).toContain('SO-2')
  await show('vDashboard')
  await show('vInvNew')
  await expect.element(page.getByText('已恢复上次没有提交的内容')).toBeVisible()
  // A late answer could still reset the choice to SO-1, so it is read after a pause.
  await new Promise((go) => setTimeout(go, 100))
  expect(chosen()).toContain('SO-2')
})
