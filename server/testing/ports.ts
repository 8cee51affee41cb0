import { once } from 'node:events'
import { createServer } from 'node:net'

/** A port on which nobody listens. From 32768 on, the system may give it to a connection before it is used. */
export async function freePort(): Promise<number> {
  const port = 11_000 + Math.floor(Math.random() * 21_000)
  const probe = createServer().listen(port, '127.0.0.1')
  const isFree = await once(probe, 'listening').then(
    () => true,
    () => false,
  )
  if (!isFree) return freePort()
  await once(probe.close(), 'close')
  return port
}
