import fastify from 'fastify'
import { afterAll, expect, test, vi } from 'vitest'
import { shareTestApp } from '../testing/app'
import { audit, type AnyEndpoint, serveEndpoints } from './endpoints'
import type { Change } from './database'
import { type Caller, findCaller } from './caller'
import type { Refusal } from './refusal'
import { envelopeOf, sendOutcome } from './replies'
import { type Entry, isSame } from './same-event'

const { database, admin, staff, manager } = await shareTestApp()
await database.migrate({ test: ['create table sheets (id text not null, taken bigint not null)'] })

type Asked = Change & { session: Caller; entry: Entry; body: { qty: number; drops?: true } }

/** Takes sheets, and finds any that have left in the same number. */
async function run(change: Asked) {
  const { sql, body, entry } = change
  const rows = await sql<{ id: string }>`select id from sheets where taken = ${body.qty} order by id`
  await sql`insert into sheets (id, taken) values (${`s${Date.now()}${Math.random()}`}, ${body.qty})`
  for (const { id } of rows) {
    if (await isSame(change, { id, question: `${entry.road} 是同一批吗？`, drops: body.drops }))
      return 'taken over'
  }
  return 'new'
}

const app = fastify()
app.setErrorHandler((error, _, reply) => sendOutcome(reply, envelopeOf(error as Refusal)))
const adding = async ({ sql, body }: Asked) => {
  await sql`insert into sheets (id, taken) values (${`s${Date.now()}${Math.random()}`}, ${body.qty})`
  // The number of a new record may also stand in the request for something else.
  return { id: body.qty }
}
serveEndpoints(app, database, {
  'POST /take': { right: 'member', run } satisfies AnyEndpoint,
  'POST /add': { right: 'member', run: adding } satisfies AnyEndpoint,
  'POST /move': { right: 'member', run: async ({ body }: Asked) => body } satisfies AnyEndpoint,
} as never)
afterAll(() => app.close())

async function take(token: string, body: object, url = '/api/take') {
  const headers = { authorization: `Bearer ${token}` }
  return (await app.inject({ method: 'POST', url, headers, payload: body })).json()
}
const stored = async () => (await database.sql`select id from sheets`).length

test('what may be entered already is booked only once its user has said what it is, and is then settled for all', async () => {
  expect(await take(admin, { qty: 100 })).toMatchObject({ ok: true, data: 'new' })
  const asked = await take(staff, { qty: 100 })
  expect(asked).toMatchObject({ ok: false, msg: '/take 是同一批吗？', twin: { same: '同一批' } })
  expect(await stored()).toBe(1)

  const { id } = asked.twin
  expect(await take(staff, { qty: 100, twins: { [id]: 'same' } })).toMatchObject({ data: 'taken over' })
  expect(await take(staff, { qty: 7, twins: { [id]: 'same' } })).toMatchObject({ data: 'new' })
  const dropped = await take(staff, { qty: 7, drops: true, twins: { [id]: 'same' } })
  expect(dropped).toMatchObject({ ok: false, twin: { drops: true } })
  const dropping = { qty: 7, drops: true, twins: { [dropped.twin.id]: 'same' } }
  expect(await take(staff, dropping)).toMatchObject({ ok: false, msg: '已经登记过，没有重复登记' })

  expect(await take(staff, { qty: 7, twins: { [dropped.twin.id]: 'other' } })).toMatchObject({ data: 'new' })
  const next = await take(manager, { qty: 7 })
  expect(next.twin.id).not.toBe(dropped.twin.id)
})

test('whoever adds the very same record again within minutes is asked whether it is meant', async () => {
  const add = (token: string, body: object) => take(token, body, '/api/add')
  const before = await stored()
  expect(await add(admin, { qty: 3 })).toMatchObject({ ok: true })
  expect([await add(staff, { qty: 3 }), await add(admin, { qty: 4 })]).toMatchObject([
    { ok: true },
    { ok: true },
  ])
  // Whoever has entered something else meanwhile means it.
  expect(await add(admin, { qty: 3 })).toMatchObject({ ok: true })
  const { twin, msg } = await add(admin, { qty: 3 })
  expect(msg).toContain('刚提交过一模一样的内容')
  expect(await add(admin, { qty: 3, twins: { [twin.id]: 'same' } })).toMatchObject({ ok: false })
  expect(await stored()).toBe(before + 4)
  expect(await add(admin, { qty: 3, twins: { [twin.id]: 'other' } })).toMatchObject({ ok: true })
  expect((await add(admin, { qty: 3 })).twin.id).not.toBe(twin.id)

  // So does whoever has done something else, such as deleting the first one.
  const later = (now = Date.now()) => vi.waitUntil(() => Date.now() > now + 1)
  await later()
  await database.change(async ({ sql }) =>
    audit({ sql, session: (await findCaller(sql, `Bearer ${admin}`))! }, '删除', ''),
  )
  await later()
  expect(await add(admin, { qty: 3 })).toMatchObject({ ok: true })

  // What is done with a record that is there already may be done again.
  const move = () => take(admin, { id: 7, qty: 3 }, '/api/move')
  expect([await move(), await move()]).toMatchObject([{ ok: true }, { ok: true }])
})
