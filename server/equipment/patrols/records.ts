/** The lists of patrols. */
import type { PatrolTask } from '../../../api/equipment/patrols'
import { RECTIFICATION_STATES } from '../../../api/equipment/states'
import { type Caller, mayUse } from '../../base/caller'
import { refuse } from '../../base/endpoints'
import { list } from '../../base/lists'
import { demoLog, demoPoints, demoRectifications, demoTasks, firstForms } from './demo'

export const MANAGING = { role: 'manager' } as const

/** A manager whose own role leaves out patrols doesn't change them. */
export function checkManages(caller: Caller) {
  if (!mayUse(caller, { module: 'inspect', edit: true })) refuse('没有权限，请联系管理员', 403)
}

export const mayDo = ({ ownerId, users }: PatrolTask, { role, user }: Caller) =>
  role !== 'staff' || ownerId === user || users.includes(user)

/** Holds only the tasks that somebody has begun: the others follow from the plan. */
export const INSPECT = list('inspect', {
  key: 'id',
  at: ({ day }) => day,
  read: { module: 'inspect' },
  visible: mayDo,
  demo: demoTasks,
})

export const IPLAN = list('patrolPoints', { key: 'id', read: MANAGING, demo: demoPoints })
export const ITEMPLATES = list('patrolForms', { key: 'id', read: MANAGING, initial: firstForms })
export const ILOG = list('patrolLog', { key: 'id', at: ({ time }) => time, read: MANAGING, demo: demoLog })

/** `{ of: '未完成' }` finds the orders that aren't closed. */
export const RECTIFY = list('rectifications', {
  key: 'no',
  of: ({ st }) => (RECTIFICATION_STATES[st].next ? '未完成' : st),
  read: MANAGING,
  demo: demoRectifications,
})
