/** Every POST and PUT carries a key. The back end carries out a request once, however often it comes with that key. */
import { randomId } from '../../kit/random'

/** It begins with the time, which lets the back end store its answers in order. */
export function newKey() {
  return Date.now().toString(36).padStart(9, '0') + randomId()
}

/** Someone who sends the same thing again this long after the last try means it as a new request. */
const RETRY_TIME = 10 * 60_000

const unanswered = new Map<string, { key: string; triedAt: number }>()

/** The same request gets the same key until `answered` is called. After that, an equal request counts again. */
export function keyFor(request: string) {
  const now = Date.now()
  for (const [old, { triedAt }] of unanswered) if (triedAt < now - RETRY_TIME) unanswered.delete(old)
  const key = unanswered.get(request)?.key ?? newKey()
  unanswered.set(request, { key, triedAt: now })
  return {
    key,
    answered() {
      if (unanswered.get(request)?.key === key) unanswered.delete(request)
    },
  }
}
