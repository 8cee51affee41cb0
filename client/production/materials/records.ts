/** The states of the lines' steps, and the assembly routings, as this page sees them. */
import { type RunState, stepKey } from '../../../api/production/materials/running/rules'
import type { LineStep } from '../../../api/production/structure/lines'
import type { Colour } from '../../kit/colours'
import { mirror } from '../../shell/requests/mirrors'

/** The id of the line that the map and its screens show. */
export const MAPPED: { line?: string } = {}

export const STEP_RUN_STATE = mirror('stepStates')
export const ASSEMBLY_ROUTINGS = mirror('assemblyRoutings')

export const RUN_COLOURS: Record<RunState, Colour> = { 运行: 'blue', 待机: 'gray', 异常: 'red' }

export function stepState(lineId: string, step: Pick<LineStep, 'id'>): RunState {
  return STEP_RUN_STATE.by('key').get(stepKey(lineId, step))?.st ?? '待机'
}
