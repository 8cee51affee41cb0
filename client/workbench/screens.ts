export const screens = {
  vDashboard: () => import('./workbench'),
  vMytask: () => import('./staff-workbench'),
  vTodo: () => import('./to-dos'),
  vAiLearn: 'AI 学习中心',
  vExecDash: () => import('./cockpit/cockpit'),
  vReports: () => import('./reports/centre'),
  vReportHome: () => import('./reports/home'),
  vStoreDash: () => import('./store-workbench'),
}
