export const screens = {
  vDashboard: () => import('./workbench'),
  vMytask: () => import('./staff-workbench'),
  vTodo: () => import('./to-dos'),
}
