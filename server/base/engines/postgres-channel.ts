/** Messages between the back ends of one database, over a connection that is opened again whenever it is lost. */
import { setTimeout as pause } from 'node:timers/promises'
import { Client } from 'pg'
import { CannotStart } from '../settings'
import { connectionTo, endsConnection, type outageLog } from './postgres-pool'
import { codeOf, runEffect } from './shared'
import type { Database, Listener } from './types'

/** While the server is away, the newest of this many messages wait for it. */
const MOST_WAITING = 10_000

export async function openChannel(
  url: string,
  outage: ReturnType<typeof outageLog>,
): Promise<Pick<Database, 'publish' | 'subscribe' | 'close'>> {
  const listeners: Listener[] = []
  const waiting: string[] = []
  let connection: Client | undefined
  let sending: Promise<unknown> | undefined
  let closed = false

  async function connect() {
    const client = new Client(connectionTo(url))
    client.on('error', () => {}) // 'end' follows
    client.on('notification', ({ payload }) => runEffect(() => deliver(payload!)))
    try {
      await client.connect()
      await client.query('listen factory')
    } catch (error) {
      await client.end()
      throw error
    }
    if (closed) return client.end()
    client.once('end', reconnect)
    connection = client
    outage.back()
    send()
  }

  /** After a reboot, the server may be ready later than the back end. */
  async function connectAtLast(): Promise<void> {
    try {
      await connect()
    } catch (error) {
      // A wrong password, or no such database, doesn't get better by waiting.
      if (/^(28|3D)/.test(codeOf(error)))
        throw new CannotStart(`数据库拒绝连接，请检查 DATABASE_URL：${(error as Error).message}`)
      outage.away(error)
      await pause(500)
      return connectAtLast()
    }
  }

  async function reconnect() {
    connection = undefined
    await pause(200)
    if (closed) return
    connect().catch((error) => {
      outage.away(error)
      return reconnect()
    })
  }

  function deliver(text: string) {
    const { topic, message } = JSON.parse(text)
    for (const listener of listeners) runEffect(() => listener(topic, message))
  }

  function send() {
    if (sending || !connection || !waiting.length) return
    const client = connection
    const text = waiting.shift()!
    sending = client
      .query({ name: 'publish', text: `select pg_notify('factory', $1)`, values: [text] })
      .catch(async (error) => {
        if (!endsConnection(error)) return console.error(error)
        waiting.unshift(text)
        if (connection === client) connection = undefined
        await client.end()
      })
      .finally(() => {
        sending = undefined
        send()
      })
  }

  async function close(): Promise<void> {
    closed = true
    if (sending) return sending.then(close)
    await connection?.end()
  }

  await connectAtLast()
  return {
    publish(topic, message) {
      if (waiting.push(JSON.stringify({ topic, message })) > MOST_WAITING) waiting.shift()
      send()
    },
    subscribe: (listener) => void listeners.push(listener),
    close,
  }
}
