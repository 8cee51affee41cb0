/**
 * What subsystems tell each other of. Whoever tells of something adds it to `Hears`, and calls all that are `heard`. Whoever
 * follows it declares that in the `hears` of its own `index.ts`, so a search for `voucherGone:` finds everybody who does.
 */
export interface Hears {}

export type Hearing = { [Event in keyof Hears]?: readonly Hears[Event][] }

const all: Hearing[] = []

/** `server/subsystems.ts` enters here what the subsystems declare. */
export const letHear = (declared: readonly Hearing[]) => void all.push(...declared)

/** Those who follow it, in the order of the subsystems. */
export const heard = <Event extends keyof Hears>(event: Event) =>
  all.flatMap((own) => (own[event] ?? []) as readonly Hears[Event][])
