export const screens = {
  vDashboard: () => import('./workbench'),
  vMytask: () => import('./workbench'),
  vTodo: () => import('./to-dos'),
}
