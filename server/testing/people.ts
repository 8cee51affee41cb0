import { expect } from 'vitest'
import type { TestApp } from './app'

/** Signs somebody in. `must` answers the data of a request that has to succeed. */
export async function person(app: TestApp, role: 'admin' | 'manager' | 'staff', company: number) {
  const token = await app.signIn(role, company)
  const call = <Key extends string>(key: Key, body?: unknown) => app.call(key, { token, body })
  async function must<Key extends string>(key: Key, body?: unknown) {
    const reply = await call(key, body)
    expect(reply, key).toMatchObject({ ok: true })
    return reply.data!
  }
  return { token, call, must }
}
