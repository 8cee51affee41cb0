import { toast } from '../../kit/page'
import type { KeptList } from '../../shell/storage/lists'

/** Stores the list, and says `done` only when the device has taken it. */
export function store(list: KeptList<unknown>, done: string) {
  if (list.save() === 'kept') toast(done)
}

export function remove<T>(list: KeptList<T>, record: T, done = '已删除') {
  const latest = list.now(record)
  if (latest === undefined) return
  list.splice(list.indexOf(latest), 1)
  store(list, done)
}
