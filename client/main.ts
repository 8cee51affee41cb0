/** The composition root: it hands the subsystems to the shell, which knows none of them. */
import './kit/look.css'
import './kit/kit.css'
import './shell/frame/frame.css'
import { start } from './shell/session/start'
import { useLocalAccounts } from './shell/ways-in/local-accounts'

useLocalAccounts(() => import('./org/accounts/offline-accounts'))
void start({
  subsystems: () => import('./subsystems'),
  waysIn: [
    ['有邀请码？点此加入', async () => (await import('./org/invitations/joining')).joinFromSignIn()],
    ['没有账号？注册新账号', async () => (await import('./org/accounts/registration')).showRegister()],
  ],
})
