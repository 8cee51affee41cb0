/** Who is on duty and what is dispatched, as this page sees it. */
import { inCheckInOrder } from '../../../api/production/floor/crews'
import { stepOfCode } from '../../../api/production/floor/step-codes'
import { mirror } from '../../shell/mirrors'
import { withNames } from '../goods'
import { rtOf } from '../structure/records'

export const ONDUTY = mirror('onDuty')
export const DISPATCH = mirror('stepDispatches')

export const onDutyList = (code: string) => inCheckInOrder(ONDUTY.filter((duty) => duty.code === code))

/** The step of a code, among the routings that have been loaded. */
export function stepAt(text: string) {
  const found = stepOfCode(text, rtOf)
  return found && { ...found, step: withNames(found.step) }
}
export type Station = NonNullable<ReturnType<typeof stepAt>>
