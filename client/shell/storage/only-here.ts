import { type Act, button, ways, note, toast } from '../../kit/page'
import { tag } from '../../kit/records'
import { isDemoCompany, type KeptList } from './lists'

/** Stands in the head of a screen whose records colleagues don't see, as this device alone keeps them. */
export const onlyHere = () => tag('仅本机', 'amber')

/** On such a screen, the way to the records that colleagues share, and why a real company looks for them first. */
export const companysOwn = (text: string, open: Act) =>
  !isDemoCompany() && open && ways(button(text, open, 'main'), note('本页内容只存本机，同事看不到'))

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
