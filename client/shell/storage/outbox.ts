import type { Reply } from '../../../api/contract'
import { device, personalKey } from './device'
import { onReload } from './lists'
import { hasEnded, lyToken, settled } from '../rest'

interface Outbox {
  /** So many entries go at once. */
  most?: number
  /** Where the device keeps the user's entries until they are taken, also when the page ends before: the latest 500. */
  key?: string
}

/**
 * Entries on their way to the back end, in order. What got no answer goes with the next one, or when the network is
 * back.
 */
export function outbox<T>(post: (entries: T[]) => Promise<Reply>, { most = 1, key }: Outbox = {}) {
  const waiting: T[] = []
  let sending = Promise.resolve()

  async function send() {
    while (lyToken() && waiting.length) {
      const sent = waiting.slice(0, most)
      const reply = await settled(post(sent))
      if (!reply.ok && (reply.offline || hasEnded())) return
      waiting.splice(0, sent.length)
      changeKept((kept) => without(kept, sent))
    }
  }
  const flush = () => (sending = sending.then(send))
  addEventListener('online', flush)

  /** Other windows of the browser keep theirs in the same place. */
  function changeKept(change: (kept: T[]) => T[]) {
    if (!key || !device.get('ly_user')) return
    const place = personalKey(key)
    const entries = change(device.read<T[]>(place, []))
    if (entries.length) device.write(place, entries.slice(-500))
    else device.remove(place)
  }

  // A session starts: what its user left behind goes first.
  onReload(() => changeKept((kept) => (waiting.unshift(...without(kept, waiting)), kept)))

  return {
    add(entry: T) {
      waiting.push(entry)
      changeKept((kept) => [...kept, entry])
      void flush()
    },
    flush,
  }
}

function without<T>(entries: T[], gone: T[]) {
  const texts = new Set(gone.map((entry) => JSON.stringify(entry)))
  return entries.filter((entry) => !texts.has(JSON.stringify(entry)))
}
