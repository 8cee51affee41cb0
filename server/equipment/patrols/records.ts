/** The lists of patrols. */
import type { PatrolTask } from '../../../api/equipment/patrols'
import { RECTIFICATION_STATES } from '../../../api/equipment/states'
import { type Caller, mayUse } from '../../base/caller'
import { list } from '../../base/lists'
import { demoLog, demoPoints, demoRectifications, demoTasks, firstForms } from './demo'

export const MANAGING = { role: 'manager', module: 'inspect' } as const
export const CHANGING = { ...MANAGING, edit: true } as const

/** Who is named for a patrol may do it, whatever role they have. */
export const isNamed = ({ ownerId, users }: Pick<PatrolTask, 'ownerId' | 'users'>, { user }: Caller) =>
  ownerId === user || users.includes(user)

export const maySee = (task: PatrolTask, caller: Caller) => isNamed(task, caller) || mayUse(caller, MANAGING)

/** Holds only the tasks that somebody has begun: the others follow from the plan. */
export const PATROL_TASKS = list('inspect', {
  at: ({ day }) => day,
  read: 'member',
  visible: maySee,
  demo: demoTasks,
})

export const PATROL_POINTS = list('patrolPoints', { read: MANAGING, demo: demoPoints })
export const PATROL_FORMS = list('patrolForms', { read: MANAGING, initial: firstForms })

export const PATROL_LOG = list('patrolLog', {
  at: ({ time }) => time,
  read: MANAGING,
  demo: demoLog,
})

/** `{ of: '未完成' }` finds the orders that aren't closed. */
export const RECTIFICATIONS = list('rectifications', {
  key: 'no',
  held: true,
  of: ({ st }) => (RECTIFICATION_STATES[st].next ? '未完成' : st),
  read: 'member',
  visible: ({ ownerId }, caller) => ownerId === caller.user || mayUse(caller, MANAGING),
  demo: demoRectifications,
})
