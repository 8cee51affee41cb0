export const screens = {
  vDashboard: () => import('./workbench'),
  vMytask: () => import('./staff-workbench'),
  vTodo: () => import('./to-dos'),
  vAiLearn: 'AI 学习中心',
  vExecDash: '管理层驾驶舱',
  vReports: '报表中心',
  vStoreDash: () => import('./store-workbench'),
}
