/**
 * What subsystems tell each other of. Whoever tells of something adds it to `Hears`, and calls all that are `heard`. Whoever
 * follows it declares that in the `hears` of its own `index.ts`, so a search for `voucherGone:` finds everybody who does.
 */
export interface Hears {}

export type Hearing = { [Event in keyof Hears]?: readonly Hears[Event][] }

const followers = new Map<string, unknown[]>()

/** `server/subsystems.ts` enters here what the subsystems declare. */
export function letHear(declared: readonly Hearing[]) {
  for (const [event, own] of declared.flatMap(Object.entries<readonly unknown[]>))
    followers.set(event, [...(followers.get(event) ?? []), ...own])
}

/** Those who follow it, in the order of the subsystems. */
export const heard = <Event extends keyof Hears>(event: Event) =>
  (followers.get(event) ?? []) as readonly Hears[Event][]
