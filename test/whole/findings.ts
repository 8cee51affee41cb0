/** What a walk or a side way has found: which screens were opened, and what looked wrong on them. */
import type { Inspector, Look } from './inspector'

declare global {
  var inspecting: Inspector
}

export type Findings = ReturnType<typeof findings>

/** `unwanted` answers what must not show at a place. */
export function findings(unwanted: (look: Look, place: string) => string[] = () => []) {
  const screens = new Set<string>()
  const faults = new Set<string>()

  function add(place: string, found: string[]) {
    for (const fault of found) faults.add(`${place}: ${fault}`)
  }

  function note(place: string, look: Look) {
    for (const screen of look.opened) screens.add(screen)
    add(place, [
      ...look.faults,
      ...look.failures.map((text) => `fails with "${text}"`),
      ...unwanted(look, place).map((words) => `shows "${words}"`),
    ])
  }

  return { screens, faults, add, note }
}
