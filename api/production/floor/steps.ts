/** What the requests from a step's pages have in common. */
import { type Static, Type } from '@sinclair/typebox'
import { Figure, Filled, Text } from '../../schemas'

/** Somebody who can work at a step: a member, or an employee without an account. */
export interface Worker {
  /** "u" and the user id, or "e" and the employee's number. */
  id: string
  name: string
}

export const AtStep = Type.Object({ code: Filled('工序码', 200), worker: Text('报工人', 40) })
export type AtStep = Static<typeof AtStep>

/** A form with one quantity for each of the step's inputs. `rev` is that of the routing which the form showed. */
export const withInputs = {
  ...AtStep.properties,
  rev: Type.Integer(),
  inputs: Type.Array(Figure('物料数量'), { maxItems: 200, title: '物料' }),
}
