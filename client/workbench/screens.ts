import type { Hooks } from '../shell/hooks'

export const screens = {
  vDashboard: () => import('./workbench'),
  vMytask: () => import('./staff-workbench'),
  vTodo: () => import('./to-dos'),
  vAiLearn: () => import('./assistant/learning-centre'),
  vExecDash: '管理层驾驶舱',
  vReports: '报表中心',
  vStoreDash: () => import('./store-workbench'),
}

export const hooks: Hooks = {
  bars: [async () => (await import('./assistant/ball')).aiFabInit()],
}
