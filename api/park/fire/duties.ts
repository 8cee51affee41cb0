/** Who does what about a fire. Every member sees the devices and their alarms: whoever is near may be the first there. */

/** Whoever makes the rounds of the works goes to see, and says what an alarm has turned out to be. */
export const SETTLES_ALARMS = { module: ['park', 'inspect'], edit: true } as const

/** Whoever keeps the works' devices starts and stops its pumps, fans and shutters, also while the owner sleeps. */
export const SWITCHES_FIRE_DEVICES = { module: ['park', 'device'], edit: true } as const
