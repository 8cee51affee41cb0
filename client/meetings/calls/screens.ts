import type { Hooks } from '../../shell/hooks'

export const screens = {
  vMeetHome: () => import('./voice-room'),
  vMeetVideo: () => import('./voice-room'),
}

/** Calls can come in a moment after the sign-in, when the first screen has what it needs. */
function awaitCalls() {
  setTimeout(async () => (await import('./call').catch(() => {}))?.connect(), 800)
}

export const hooks: Hooks = { bars: [awaitCalls] }
