import { toast } from '../../kit/toast'
import type { KeptList } from '../../shell/storage/lists'

/** Stores the list, and says `done` only when the device has taken it. */
export function store(list: KeptList<unknown>, done: string) {
  if (list.save() === 'kept') toast(done)
}

export function remove<T>(list: KeptList<T>, record: T, done = '已删除') {
  const at = list.indexOf(record)
  if (at < 0) return
  list.splice(at, 1)
  store(list, done)
}
