/** Messages between the back ends of one database, over a connection that is opened again whenever it is lost. */
import { setTimeout as pause } from 'node:timers/promises'
import { Client } from 'pg'
import { connectionTo, endsConnection } from './postgres-pool'
import { runEffect } from './shared'
import type { Database, Listener } from './types'

/** While the server is away, the newest of this many messages wait for it. */
const MOST_WAITING = 10_000

export async function openChannel(url: string): Promise<Pick<Database, 'publish' | 'subscribe' | 'close'>> {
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
    send()
  }

  async function reconnect() {
    connection = undefined
    await pause(200)
    if (!closed) connect().catch(reconnect)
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

  await connect()
  return {
    publish(topic, message) {
      if (waiting.push(JSON.stringify({ topic, message })) > MOST_WAITING) waiting.shift()
      send()
    },
    subscribe: (listener) => void listeners.push(listener),
    close,
  }
}
