/** What a device sends by itself, such as audit entries: kept until the back end has it. */
import type { Reply } from '../../../api/contract'
import { device, personalKey } from './device'
import { onReload } from './lists'
import { newKey } from '../requests/request-keys'
import { hasEnded, sessionToken, settled } from '../requests/rest'

interface Outbox {
  /** The most entries that go in one request. */
  most?: number
  /** Where the device keeps the user's unsent entries, so that they outlive the page. */
  key?: string
}

/** The entries of one request. They stay together under its key, so they count once however often they are sent. */
interface Parcel<T> {
  key: string
  entries: T[]
}

/** The device drops older parcels once it holds this many newer entries. */
const MOST_KEPT = 500

/**
 * Sends entries to the back end, in order. Those that got no answer are sent again when the next one is added, or when
 * the network is back. `post` passes the key on to `postWithKey`.
 */
export function outbox<T>(
  post: (entries: T[], key: string) => Promise<Reply>,
  { most = 1, key }: Outbox = {},
) {
  const waiting: Parcel<T>[] = []
  /** The parcel that still takes entries, because it has never been sent. */
  let open: Parcel<T> | undefined
  let sending = Promise.resolve()

  async function send() {
    while (sessionToken() && waiting.length) {
      const parcel = waiting[0]!
      if (parcel === open) open = undefined
      const reply = await settled(post(parcel.entries, parcel.key))
      if (!reply.ok && (reply.offline || hasEnded())) return
      waiting.splice(waiting.indexOf(parcel), 1)
      changeKept((kept) => without(kept, [parcel]))
    }
  }
  const flush = () => (sending = sending.then(send))
  addEventListener('online', flush)

  /** Other windows of the browser keep their parcels in the same place, so it is read anew for each change. */
  function changeKept(change: (kept: Parcel<T>[]) => Parcel<T>[]) {
    if (!key || !device.get('ly_user')) return
    const place = personalKey(key)
    const parcels = change(device.read<(Parcel<T> | T)[]>(place, []).map(asParcel))
    if (parcels.length) device.write(place, newest(parcels))
    else device.remove(place)
  }

  // When a session starts, what its user left unsent goes first.
  onReload(() => changeKept((kept) => (waiting.unshift(...without(kept, waiting)), kept)))

  return {
    add(entry: T) {
      if (!open || open.entries.length >= most) waiting.push((open = { key: newKey(), entries: [] }))
      const parcel = open
      parcel.entries.push(entry)
      changeKept((kept) => [...without(kept, [parcel]), parcel])
      void flush()
    },
    flush,
  }
}

/** Earlier versions kept bare entries. */
function asParcel<T>(kept: Parcel<T> | T): Parcel<T> {
  return (kept as Parcel<T>).entries ? (kept as Parcel<T>) : { key: newKey(), entries: [kept as T] }
}

function without<T>(parcels: Parcel<T>[], gone: Parcel<T>[]) {
  return parcels.filter(({ key }) => !gone.some((each) => each.key === key))
}

function newest<T>(parcels: Parcel<T>[]) {
  let from = parcels.length
  for (let count = 0; from && count < MOST_KEPT;) count += parcels[--from]!.entries.length
  return parcels.slice(from)
}
