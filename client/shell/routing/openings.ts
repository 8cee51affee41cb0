/**
 * The screen that is shown, and those that are being opened over it. A screen is left once the next one draws: many are
 * only a sheet or a refusal, and then the one from before goes on.
 */
import type { Step } from './trail'

export interface Opening {
  step: Step
  /** What to stop when the screen is left. */
  stops: (() => void)[]
  /** While this screen has drawn nothing: the one that may have to go on. */
  before?: Opening
  /** How it brings itself up to date, where it needn't be opened anew for that. */
  reload?: () => Promise<void>
  /** It hasn't drawn yet, and will show something else than the screen in sight. */
  leadsAway?: boolean
}

let newest: Opening = { step: { name: 'vDashboard', values: [] }, stops: [] }
/** Those who wait to hear whether the newest screen draws. */
let waiting: (() => void)[] = []

/** The newest opening: that of the screen in sight, unless the next one is still on its way. */
export const opened = () => newest

export function beginOpening(step: Step): Opening {
  // A screen that opens itself anew takes its own place at once.
  const isAgain = step.name === newest.step.name
  const before = isAgain ? newest.before : newest
  if (isAgain) leave(newest)
  newest = { step, stops: [], before }
  return newest
}

/** The newest screen draws: those before it are left. */
export function takePlace() {
  for (let left = newest.before; left;) {
    const { before } = left
    left.before = undefined
    leave(left)
    left = before
  }
  newest.before = undefined
  decide()
}

/** The screen has opened. If it has drawn nothing, the one before it goes on, and stops later what this one has begun. */
export function endOpening(ended: Opening) {
  const { before, stops } = ended
  if (!before) return
  before.stops.push(...stops)
  let later = newest
  while (later !== ended && later.before && later.before !== ended) later = later.before
  if (later === ended) newest = before
  else if (later.before === ended) later.before = before
  decide()
}

function leave({ stops }: Opening) {
  for (const stop of stops.splice(0)) stop()
}

function decide() {
  for (const go of waiting.splice(0)) go()
}

/** Whether this screen goes on. While another one opens, that is known only when it draws, or has drawn nothing. */
export async function goesOn(opening: Opening): Promise<boolean> {
  if (opening === newest) return true
  if (!isCovered(opening)) return false
  await new Promise<void>((go) => waiting.push(go))
  return goesOn(opening)
}

function isCovered(opening: Opening) {
  let covering = newest.before
  while (covering && covering !== opening) covering = covering.before
  return covering !== undefined
}

/** Runs `stop` when this screen is left: for timers, cameras, microphones, sockets and object addresses. */
export function leaving(stop: () => void) {
  newest.stops.push(stop)
}

/** Tells later whether the screen that is shown now still is, and nothing is being opened over it. */
export function screenNow(): () => boolean {
  const mine = newest
  return () => mine === newest
}

/** Makes of `draw` what does nothing once this screen is left. While another one opens, it waits. */
export function onThisScreen(draw: () => unknown): () => void {
  const mine = newest
  return () => void (mine === newest ? draw() : goesOn(mine).then((is) => is && draw()))
}
