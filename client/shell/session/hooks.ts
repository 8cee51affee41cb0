/** The moments at which the shell lets the subsystems act. A subsystem names its steps beside its screens. */

export interface Hooks {
  /** When a session starts, before its first view is drawn. */
  early?: Step[]
  /** After that view: loads whose replies come later, in any order. */
  late?: Step[]
  /** Also after that view, but only on a page with bars: an embedded part skips these. */
  bars?: Step[]
  /** After every drawing of a screen, on a page with bars. */
  afterDraw?: Step[]
  /** After every building of the bars. */
  afterBars?: Step[]
  /** Before a sign-out. A step answers a warning when the user would leave something unfinished. */
  unfinished?: Step[]
}

type Step = () => unknown

let load = async (): Promise<Hooks[]> => []

export function useHooks(given: typeof load) {
  load = given
}

/** Starts the steps of that moment in their order, and answers what they answer. */
export async function runHooks(moment: keyof Hooks) {
  const all = (await guarded(load)) ?? []
  return Promise.all(all.flatMap((hooks) => hooks[moment] ?? []).map(guarded))
}

/** Runs a step whose failure must not stop the next one. */
export async function guarded<T>(step: () => T) {
  try {
    return await step()
  } catch (error) {
    console.error(error)
    return undefined
  }
}
