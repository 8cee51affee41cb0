import { screensOf } from '../../shell/routing/screens-of'
import type { Hooks } from '../../shell/session/hooks'

export const screens = {
  ...screensOf(() => import('./voice-room'), 'vMeetHome vMeetVideo'),
}

/** Calls can come in a moment after the sign-in, when the first screen has what it needs. */
function awaitCalls() {
  setTimeout(async () => {
    const call = await import('./call').catch(() => {})
    if (call) call.connect()
    else addEventListener('online', awaitCalls, { once: true })
  }, 800)
}

export const hooks: Hooks = { bars: [awaitCalls] }
