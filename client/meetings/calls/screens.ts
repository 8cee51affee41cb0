import type { Hooks } from '../../shell/session/hooks'

export const screens = {
  vMeetHome: () => import('./voice-room'),
  vMeetVideo: () => import('./voice-room'),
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
