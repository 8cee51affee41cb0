/** The composition root: the only file that knows every subsystem. */
import './look.css'
import './kit/kit.css'
import './shell/frame.css'
import { useLocalAccounts } from './shell/local-accounts'
import { LY_CLOUD } from './shell/session'
import { start } from './shell/start'
import { state } from './shell/state'
import { screens } from './screens'
import { unbuilt } from './unbuilt'

const people = () => import('./org/employees')
const badges = () => import('./messaging/badges')

useLocalAccounts(() => import('./org/offline-accounts'))
void start({
  screens,
  unbuilt,
  // In this order. Subsystems load when they are first needed, so none of them delays the sign-in card.
  session: {
    early: [async () => (await people()).syncEmployees()],
    // Loads whose replies come in any order, and timers that a page starts once.
    late: [
      async () => (await import('./org/departments')).loadDepts(),
      async () => LY_CLOUD?.user.mustChange && (await import('./org/passwords')).replaceInitialPwd(),
    ],
    bars: [
      async () => (await badges()).noticeBadgeSync(),
      async () => (await badges()).todoBadgeSync(),
      async () => (await import('./messaging/exchange')).followMessages(),
      async () => (await import('./messaging/demo-traffic')).startSim(),
    ],
    unfinished: async () => (await import('./messaging/delivery')).unsentText(),
  },
  waysIn: [
    ['有邀请码？点此加入', async () => (await import('./org/joining')).joinFromSignIn()],
    ['没有账号？注册新账号', async () => (await import('./org/registration')).showRegister()],
  ],
  afterDraw: [async () => (await badges()).updateBadge()],
  // The to-do tab counts what it loads.
  afterBars: [async () => state.tab !== 'todo' && (await badges()).todoBadgeSync()],
})
