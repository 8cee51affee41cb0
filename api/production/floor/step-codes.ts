/** The codes that are printed for a routing's steps, and the steps that they mean. */
import type { LineStep } from '../structure/lines'
import type { Routing, RoutingStep } from '../structure/routings'

/** The text of a step's QR code. A printed code stays good when the step is moved or renamed. */
export const stepCode = (rtCode: string, { id }: Pick<RoutingStep, 'id'>) => `RTS-${rtCode}-${id}`

/** The routing's code and the step's id; nothing for a text that is no step code. */
export function parseStepCode(text: string) {
  const [, rt, id] = /^RTS-(.+)-(\d+)$/.exec(text) ?? []
  return rt ? { rt, id: Number(id) } : undefined
}

/** The step of a code, with the code as it is printed: "…-01" and "…-1" are one step. */
export function stepOfCode<Found extends Routing>(
  text: string,
  routingOf: (code: string) => Found | undefined,
) {
  const named = parseStepCode(text)
  const routing = named && routingOf(named.rt)
  const step = routing?.steps.find(({ id }) => id === named!.id)
  return routing && step && { routing, step, code: stepCode(routing.code, step) }
}

/** The codes of the routings' steps of that name. */
export const stepsNamed = (routings: readonly Routing[], name: string) =>
  routings.flatMap(({ code, steps }) =>
    steps.filter((step) => step.name === name).map((step) => stepCode(code, step)),
  )

/** The first of the routings' steps that a line's step carries out. It tells what the line's step takes in and puts out. */
export function doneBy<Found extends Routing>(
  { does }: Pick<LineStep, 'does'>,
  routingOf: (code: string) => Found | undefined,
) {
  for (const code of does) {
    const found = stepOfCode(code, routingOf)
    if (found) return found
  }
  return undefined
}
