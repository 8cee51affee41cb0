/** Who is on duty and what is dispatched, as this page sees it. */
import { inCheckInOrder, stepOfCode } from '../../../api/production/floor/rules'
import { mirror } from '../../shell/mirrors'
import { rtOf } from '../structure/records'

export const ONDUTY = mirror('onDuty')
export const DISPATCH = mirror('stepDispatches')

export const onDutyList = (code: string) => inCheckInOrder(ONDUTY.filter((duty) => duty.code === code))

/** The step of a code, among the routings that have been loaded. */
export const stepAt = (text: string) => stepOfCode(text, rtOf)
export type Station = NonNullable<ReturnType<typeof stepAt>>
