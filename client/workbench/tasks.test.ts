/*
 * Checks which page the reporting card opens for three lists of tasks. They must be loaded before
 * the card is drawn, since `toReport` reads what `loadTasks` has kept.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { Task } from '../../api/production/floor/step-dispatches'
import { drawScreen } from '../shell/routing/routing'
import { answer, enter, openPage, standIns } from '../testing/page'
import { loadTasks, toReport } from './tasks'

const operation = { no: 'WO-1', prod: '衬衫', step: '整烫', machine: '', qty: 9, done: 0, unit: '件' }
const dispatched = { ...operation, no: 'DP-1', code: 'RTS-RT-01-1' }

// One operation without a code is enough to lead to all operations; a list of dispatches alone
// leads to its first step.
test.each<[string, Partial<Task>[]]>([
  ['the page of the step', [dispatched]],
  ['all operations', [dispatched, operation]],
  ['all operations', []],
])('today’s reporting leads to %s', async (title, tasks) => {
  openPage(standIns({ vStepScan: 'the page of the step', vReport: 'all operations' }))
  enter()
  answer({ 'GET /floor/tasks': tasks as Task[] })
  await loadTasks()
  drawScreen(toReport())
  await page.getByText('今日待报工').click()
  await expect.element(page.getByText(title)).toBeVisible()
})
