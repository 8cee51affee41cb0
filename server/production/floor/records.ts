/** Who is on duty, and what has been dispatched to people at a step. */
import { STEP_DISPATCH_STATES } from '../../../api/production/states'
import { list } from '../../base/lists'
import { seesWagesOf } from '../structure/process-logs'
import { demoStepDispatches } from './demo'

export const ON_DUTY = list('onDuty', { key: 'key', read: { module: 'mes' } })

/** The material that people have kept at a step after their duty, by the key of that duty. */
export const HELD_MATERIAL = list('heldMaterial', { key: 'key', read: { module: 'mes' } })

export const dutyKey = (code: string, worker: string) => `${code} ${worker}`

export const STEP_DISPATCHES = list('stepDispatches', {
  key: 'no',
  read: { module: 'mes' },
  of: ({ st }) => (STEP_DISPATCH_STATES[st].open ? '未完成' : '已完成'),
  open: ({ st }) => STEP_DISPATCH_STATES[st].open === true,
  seesAll: (caller, { members }) => members.some(({ id }) => seesWagesOf(caller, id)),
  othersSee:
    'no rt stepId seq stepName mode rate workMode line qty unit reported members hours wo date at plan st by',
  demo: demoStepDispatches,
})
