/*
 * Keeps the inspect list, whose rows staff see only when users names them.
 */
import { list } from '../base/lists'

export const INSPECT = list('inspect', {
  key: 'id',
  read: { module: 'inspect' },
  visible: ({ users }, { role, user }) => role !== 'staff' || users.includes(user),
})
