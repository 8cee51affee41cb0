/**
 * A phone that has walked from one access point to the next may never hear that its old connections are dead. The
 * browser would go on using them, one request after the other, and hold those that wait on them for minutes.
 */
import { backend } from '../../kit/backend'

/** How many connections a browser opens to one back end. */
const CONNECTIONS = 6
/** After this long, what has no answer may hang on a dead connection. */
const DOUBTFUL = 12_000

/**
 * Occupies the idle connections with small requests until one of them is answered. The dead ones are closed, and the
 * browser opens a new one.
 */
export async function renew() {
  const asked = Array.from({ length: CONNECTIONS }, (_, at) =>
    fetch(backend(`/factory/version.json?${at}`), {
      mode: 'no-cors',
      cache: 'no-store',
      signal: AbortSignal.timeout(5000),
    }),
  )
  await Promise.any(asked).catch(() => {})
}

/**
 * Waits for what `load` asks for. If it takes long, `giveUp` ends the wait, and it is asked for once more. That needs no
 * answer over another connection: there is none where everything that hangs holds them all.
 */
export async function overNewOne<T>(load: () => Promise<T>, giveUp: () => void): Promise<T> {
  const wait = { isOver: false, isGivenUp: false }
  const timer = setTimeout(async () => {
    await renew()
    if (wait.isOver) return
    wait.isGivenUp = true
    giveUp()
  }, DOUBTFUL)
  try {
    return await load()
  } catch (error) {
    if (!wait.isGivenUp) throw error
    return load()
  } finally {
    clearTimeout(timer)
    wait.isOver = true
  }
}
