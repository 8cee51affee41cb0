/** The composition root: the only file that knows every subsystem. */
import './look.css'
import './kit/kit.css'
import './shell/frame.css'
import { start } from './shell/start'
import { screens } from './screens'
import { unbuilt } from './unbuilt'

const people = () => import('./org/employees')
const badges = () => import('./messaging/badges')

void start({
  screens,
  unbuilt,
  // In this order. Subsystems load when they are first needed, so none of them delays the sign-in card.
  session: {
    early: [async () => (await people()).syncEmployees()],
    // Loads whose replies come in any order, and timers that a page starts once.
    late: [
      async () => (await import('./org/departments')).loadDepts(),
      async () => (await badges()).noticeBadgeSync(),
      async () => (await badges()).todoBadgeSync(),
    ],
  },
  waysIn: [['有邀请码？点此加入', async () => (await import('./org/joining')).joinFromSignIn()]],
  afterDraw: [async () => (await badges()).updateBadge()],
  afterBars: [async () => (await badges()).todoBadgeSync()],
})
