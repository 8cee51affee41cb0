/** What is on record about single people. Workers see only their own. */
import type { Personal } from '../../api/hr/requests'
import type { Caller } from '../base/caller'
import { list } from '../base/lists'

const own = (row: Personal, caller: Caller) => caller.role !== 'staff' || row.user === caller.user
const personal = { read: 'member', of: ({ user }: Personal) => user, visible: own } as const

export const LEAVES = list('leaves', { key: 'no', ...personal })
export const OVERTIME = list('overtime', { key: 'no', ...personal })
export const TRANSFERS = list('transfers', { key: 'no', ...personal })
export const ASSESS = list('assess', { key: 'id', ...personal })
export const ABNORMAL = list('abnormal', {
  key: 'id',
  read: { module: 'hr' },
  visible: ({ dept }, caller) => caller.role === 'admin' || dept === caller.dept,
})
