export const screens = {
  vNewChat: () => import('./address-book'),
}
