/*
 * Maps screen names to dynamic imports, so that a screen's module is asked for when its function
 * is called; the bars' hook loads the assistant's ball likewise.
 */
import type { Hooks } from '../shell/session/hooks'

export const screens = {
  vDashboard: () => import('./workbench'),
  vMytask: () => import('./staff-workbench'),
  vTodo: () => import('./todos/todos'),
  vAiLearn: () => import('./assistant/learning-centre'),
  vExecDash: () => import('./cockpit/cockpit'),
  vReports: () => import('./reports/centre'),
  vReportHome: () => import('./reports/home'),
  vStoreDash: () => import('./store-workbench'),
}

export const hooks: Hooks = {
  bars: [async () => (await import('./assistant/ball')).showBall()],
}
