/** The composition root: the only file that knows every subsystem. */
import './look.css'
import './kit/kit.css'
import './shell/frame.css'
import { start } from './shell/start'
import { screens } from './screens'
import { unbuilt } from './unbuilt'

void start({
  screens,
  unbuilt,
  // In this order. Subsystems load when they are first needed, so none of them delays the sign-in card.
  session: {
    early: [async () => (await import('./org/employees')).syncEmployees()],
    late: [async () => (await import('./org/employees')).bootEmps()],
  },
  afterDraw: [],
  afterBars: [async () => (await import('./messaging/badges')).todoBadgeSync()],
})
