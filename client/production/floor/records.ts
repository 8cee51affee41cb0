/** Who is on duty and what is dispatched, as this page sees it. */
import type { Reply } from '../../../api/contract'
import { inCheckInOrder, parseStepCode, stepCode } from '../../../api/production/floor/rules'
import type { Worker } from '../../../api/production/floor/steps'
import { mirror } from '../../shell/mirrors'
import { apiGet, settled } from '../../shell/rest'
import { onReload, refill } from '../../shell/storage/lists'
import { rtOf } from '../structure/records'

export const ONDUTY = mirror('onDuty')
export const DISPATCH = mirror('stepDispatches')

export const onDutyList = (code: string) => inCheckInOrder(ONDUTY.filter((duty) => duty.code === code))

/** The step of a code, among the routings that have been loaded. */
export function stepAt(text: string) {
  const named = parseStepCode(text)
  const routing = named && rtOf(named.rt)
  const step = routing?.steps[named!.index]
  return routing && step && { routing, step, code: stepCode(routing.code, step.seq) }
}
export type Station = NonNullable<ReturnType<typeof stepAt>>

/** Who can work at a step. The user comes first. */
export const WORKERS: Worker[] = []
onReload(() => refill(WORKERS, []))

/** For `ready`. Without a network, those that were loaded before will do. */
export async function loadWorkers(): Promise<Reply<unknown>> {
  const reply = await settled(apiGet('/floor/workers'))
  if (reply.ok) refill(WORKERS, reply.data)
  return !reply.ok && reply.offline && WORKERS.length ? { ok: true, data: null } : reply
}

export const workerChoices = () => WORKERS.map(({ id, name }) => [id, name] as const)
