import type { Reply } from '../../api/contract'
import { lyToken, settled } from './rest'

/**
 * Entries on their way to the back end, in order. What got no answer goes with the next one, or when the network is
 * back. `post` takes up to `most` at once.
 */
export function outbox<T>(post: (entries: T[]) => Promise<Reply>, most = 1) {
  const waiting: T[] = []
  let sending = Promise.resolve()

  async function send() {
    while (lyToken() && waiting.length) {
      const sent = waiting.slice(0, most)
      const reply = await settled(post(sent))
      if (!reply.ok && reply.offline) return
      waiting.splice(0, sent.length)
    }
  }
  const flush = () => (sending = sending.then(send))
  addEventListener('online', flush)

  return {
    add(entry: T) {
      waiting.push(entry)
      void flush()
    },
    flush,
  }
}
