/** Ties the lines' steps to those of the routings, from which they have their materials and wages. */
import { stepCode, stepsNamed } from '../../../api/production/floor/step-codes'
import type { LineStep } from '../../../api/production/structure/lines'
import type { Routing } from '../../../api/production/structure/routings'
import type { InCompany } from '../../base/lists'
import { LINES, ROUTINGS } from './records'

/**
 * What a step of a line carries out: the routings' steps of its name. A new name that none of them bears is only
 * another name for the same work.
 */
export async function doneAt(reading: InCompany, name: string, before?: LineStep) {
  if (before?.name === name) return before.does
  const named = stepsNamed(await ROUTINGS.all(reading), name)
  return named.length ? named : (before?.does ?? [])
}

/** Where no line carries out a step of the routing yet, each line that has a step of its name does so from now on. */
export async function tieToLines(change: InCompany, { code, steps }: Routing) {
  const lines = await LINES.all(change)
  const tied = new Set(lines.flatMap((line) => line.steps.flatMap(({ does }) => does)))
  const fresh = steps.filter((step) => !tied.has(stepCode(code, step)))
  for (const line of lines) {
    if (!line.steps.some(({ name }) => fresh.some((step) => step.name === name))) continue
    const now = line.steps.map((each) => {
      const own = fresh.filter(({ name }) => name === each.name).map((step) => stepCode(code, step))
      return { ...each, does: [...each.does, ...own] }
    })
    await LINES.put(change, { ...line, steps: now })
  }
}
