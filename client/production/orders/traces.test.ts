/*
 * Runs the tracing screen in a browser against prepared replies, to check that a search widens the
 * choices without changing the selection, and that choosing the old order then holds.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { show } from '../../shell/routing/routing'
import { answer, enter, openPage } from '../../testing/page'
import { screens } from './screens'

test('an old work order is searched for and traced, and what was chosen stays until then', async () => {
  openPage(screens)
  enter()
  const [newest, old] = ['WO-900', 'WO-7'].map((no) => ({ no, prod: '支架' }))
  // Used up in turn, one for each request for names. The last puts the newest order first again,
  // so the old one stays selected only if the screen keeps the choice.
  const replies = [
    { rows: [newest!], count: 800 },
    { rows: [old!, newest!], count: 1 },
    { rows: [newest!, old!], count: 800 },
  ]
  const workOrder = { ...old, qty: 10, unit: '件', machine: '—', st: '已完工', ops: [] }
  answer({
    'GET /prod/wo/names': () => replies.shift()!,
    'GET /prod/wo/origin': { workOrder, picks: [], reports: [], batches: [] } as never,
  })
  await show('vQTrace')
  const choice = () => document.querySelector<HTMLSelectElement>('#content select')!
  const chosen = () => choice().selectedOptions[0]!.text
  await page.getByRole('searchbox', { name: '在 800 项中搜索' }).fill('wo-7')
  await expect.poll(() => choice().options.length).toBe(2)
  expect(chosen()).toBe('WO-900')
  await page.getByLabelText('选择工单').selectOptions('WO-7')
  // Waits until the third reply is taken, before the selection is checked.
  await expect.poll(() => replies.length).toBe(0)
  await expect.poll(chosen).toBe('WO-7')
})
