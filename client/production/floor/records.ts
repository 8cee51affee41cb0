/** Who is on duty, as this page sees it. */
import { inCheckInOrder } from '../../../api/production/floor/crews'
import { stepOfCode } from '../../../api/production/floor/step-codes'
import { mirror, windowOf } from '../../shell/mirrors'
import { settled } from '../../shell/rest'
import { withNames } from '../goods'
import { routingOf } from '../structure/records'

export const ON_DUTY = mirror('onDuty')

export const onDutyList = (code: string) => inCheckInOrder(ON_DUTY.filter((duty) => duty.code === code))

/** The step of a code, among the routings that have been loaded. */
export function stepAt(text: string) {
  const found = stepOfCode(text, routingOf)
  return found && { ...found, step: withNames(found.step) }
}
export type Station = NonNullable<ReturnType<typeof stepAt>>

/** The number of the newest dispatch, so that the back end knows which of them a form's user has seen. */
export async function newestDispatch(list: 'stepDispatches' | 'lineDispatches') {
  const { data } = await settled(windowOf(list, { newest: 1 }))
  return data && (data.rows[0]?.no ?? '')
}
