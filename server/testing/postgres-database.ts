import { Client } from 'pg'
import { inject } from 'vitest'

/** An empty database on the PostgreSQL server that the tests share. */
export async function newDatabase() {
  const server = inject('postgres')
  const name = `test_${Math.random().toString(36).slice(2)}`
  await runOn(server, `create database ${name}`)
  return {
    url: server.replace(/postgres$/, name),
    drop: () => runOn(server, `drop database ${name} with (force)`),
  }
}

async function runOn(server: string, text: string) {
  const client = new Client(server)
  await client.connect()
  await client.query(text).finally(() => client.end())
}
