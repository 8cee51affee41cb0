/*
 * Joins the endpoints of tasks, plan and findings into one subsystem, together with its waiting
 * work, its reminder and the duties handed on when a person leaves.
 */
import type { PatrolsApi } from '../../../api/equipment/patrols'
import { joined } from '../../../api/joined'
import type { Subsystem } from '../../base/subsystem'
import { findings, waitingRectifications, findingDuty } from './findings'
import { plan, patrolDuty } from './plan'
import { duePatrols, patrolsToDo, tasks } from './tasks'

export const patrols: Subsystem<PatrolsApi> = {
  endpoints: joined(tasks, plan, findings),
  waiting: [waitingRectifications, patrolsToDo],
  reminders: [duePatrols],
  hears: {
    personLeaves: [patrolDuty, findingDuty],
  },
}
