/** The screens that the user came through, oldest first. The last one is the screen that is shown. */
import type { ScreenName } from './screen-names'
import type { Tab } from '../session/user'

/** The records in sight tell the place too: when the user comes back, the list may have grown or lost some. */
export interface Place {
  scrolled: number
  records: { text: string; top: number }[]
}

export interface Step {
  name: ScreenName
  values: unknown[]
  /** The view key and the tab under which the screen was last drawn. */
  key?: string
  tab?: Tab
  /** The chat window takes its chat from the state, not from an argument. */
  chat?: string
  /** Where the user was on the page when they left it. */
  place?: Place
  /** What they had chosen there, such as a filter. */
  kept?: object
  /** Going back never returns to this screen. */
  passed?: boolean
}

/** How many steps back the user can go. */
const MOST = 40

export const trail: Step[] = []

/** Adds a step. Opening a screen that the user came through is a return to it: the steps after it are dropped. */
export function addStep(step: Step) {
  if (trail.at(-1)?.passed) trail.pop()
  if (trail.at(-1)?.name === step.name) trail.pop()
  const earlier = trail.findLastIndex((each) => isReturn(step, each))
  if (earlier >= 0) trail.length = earlier
  trail.push(step)
  if (trail.length > MOST + 1) trail.shift()
}

/** A back link names a list without the filter that it was opened with, so missing arguments count as equal. */
export function isReturn(step: Step, to: Step) {
  return (
    step.name === to.name &&
    step.chat === to.chat &&
    step.values.every((value, at) => value === to.values[at])
  )
}
