import type { Hooks } from '../../shell/hooks'

export const screens = {
  vMeetHome: () => import('./voice-room'),
  vMeetVideo: () => import('./voice-room'),
}

/** Calls can come in a moment after the sign-in, when the first screen has what it needs. */
function vcBoot() {
  setTimeout(async () => (await import('./call').catch(() => {}))?.vcConnect(), 800)
}

export const hooks: Hooks = { bars: [vcBoot] }
