/**
 * Maps the screen to an import that runs when called.
 */
export const screens = { vMeet: () => import('./centre') }
