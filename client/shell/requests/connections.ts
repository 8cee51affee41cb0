/** What has to get through soon, such as a message. */
import type { Reply } from '../../../api/contract'
import { renew } from './renewal'
import { settled } from './rest'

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
