/**
 * A phone that has walked from one access point to the next may never hear that its old connections are dead. The
 * browser would go on using them, one request after the other.
 */
import type { Reply } from '../../api/contract'
import { backend } from '../kit/backend'
import { settled } from './rest'

/** How many connections a browser opens to one back end. */
const CONNECTIONS = 6

/**
 * Waits a short time for the answer, then asks again over a new connection and waits longer. A POST keeps its key for
 * the second try, so it counts once.
 */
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

/** Occupies the idle connections with small requests. The dead ones are closed, and the browser opens a new one. */
async function renew() {
  const asked = Array.from({ length: CONNECTIONS - 1 }, (_, at) =>
    fetch(backend(`/factory/version.json?${at}`), {
      mode: 'no-cors',
      cache: 'no-store',
      signal: AbortSignal.timeout(5000),
    }),
  )
  // One answer is enough: its connection works.
  await Promise.any(asked).catch(() => {})
}
