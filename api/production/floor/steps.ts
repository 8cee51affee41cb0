/** What the requests from a step's pages have in common. */
import { type Static, Type } from '@sinclair/typebox'
import { Figure, Filled, Text } from '../../schemas'

/** Somebody who works in the plant. A record keeps the name of its day beside the id. */
export const Worker = Type.Object({
  /**
   * "u" and the user id of a member, or "e" and the number of an employee without an account. Empty where nobody is named,
   * and in older records for a name that nobody bears.
   */
  id: Text('人员编号', 40),
  name: Text('姓名', 40),
})
export type Worker = Static<typeof Worker>

/** How long reported work took. Without it, time pay goes by what was planned. */
export const WorkedHours = Type.Optional(Figure('实际工时'))

/** Whose work is reported. */
export interface Reporter extends Worker {
  /** The last day of who has left: their last work is often entered after that. */
  left?: string
}

/** A worker to choose. */
export interface WorkerChoice extends Reporter {
  /** The name in a choice: a namesake's comes with what tells them apart. */
  label: string
}

export const AtStep = Type.Object({ code: Filled('工序码', 200), worker: Text('报工人', 40) })
export type AtStep = Static<typeof AtStep>

/** A form with a quantity for each of the step's inputs, as the form showed them. */
export const withInputs = {
  ...AtStep.properties,
  inputs: Type.Array(
    Type.Object({
      sku: Text('物料编码'),
      name: Text('物料名'),
      unit: Text('单位', 20),
      qty: Figure('物料数量'),
    }),
    { maxItems: 200, title: '物料' },
  ),
}
export type TakenInput = Static<typeof withInputs.inputs>[number]
