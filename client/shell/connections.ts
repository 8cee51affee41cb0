/**
 * A phone that has walked from one access point to the next may never hear that its old connections are dead. The
 * browser would go on using them, one request after the other.
 */
import type { Reply } from '../../api/contract'
import { backend } from '../kit/backend'
import { settled } from './rest'

/** What a browser opens to one back end. */
const CONNECTIONS = 6

/** Asks once more, over a new connection, when no answer came in time: sooner first, then with patience. */
export async function inTime<T extends Reply>(
  request: (signal: AbortSignal) => Promise<T>,
  /** How much is sent, in bytes. */
  length = 0,
): Promise<T> {
  const signal = AbortSignal.timeout(5000 + length / 10)
  const reply = await settled(request(signal))
  if (reply.ok || !reply.offline || !signal.aborted) return reply
  await renew()
  return settled(request(AbortSignal.timeout(15_000 + length / 10)))
}

/** Small requests take up the connections that lie idle, close those that are dead, and so lead to a new one. */
async function renew() {
  const asked = Array.from({ length: CONNECTIONS - 1 }, (_, at) =>
    fetch(backend(`/factory/version.json?${at}`), {
      mode: 'no-cors',
      cache: 'no-store',
      signal: AbortSignal.timeout(5000),
    }),
  )
  // The first answer has come over a living one.
  await Promise.any(asked).catch(() => {})
}
