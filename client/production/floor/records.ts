/** Who is on duty, as this page sees it. */
import { settled } from '../../shell/requests/rest'
import type { Reply } from '../../../api/contract'
import { inCheckInOrder } from '../../../api/production/floor/crews'
import { stepOfCode } from '../../../api/production/floor/step-codes'
import { mirror } from '../../shell/requests/mirrors'
import { withNames } from '../goods'
import { routingOf } from '../structure/records'

export const ON_DUTY = mirror('onDuty')

export const onDutyList = (code: string) => inCheckInOrder(ON_DUTY.filter((duty) => duty.code === code))

/** For `ready`: what a page of a step opens without, too, where there is no network. */
export async function ifReached<Data>(request: Promise<Reply<Data>>, otherwise: Data) {
  return { ok: true as const, data: (await settled(request)).data ?? otherwise }
}

/** The step of a code, among the routings that have been loaded. */
export function stepAt(text: string) {
  const found = stepOfCode(text, routingOf)
  return found && { ...found, step: withNames(found.step) }
}
export type Station = NonNullable<ReturnType<typeof stepAt>>
