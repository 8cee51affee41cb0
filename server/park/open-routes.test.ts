/** Gateways, time clocks and visitors come without a session, so the general access test doesn't reach their routes. */
import { expect, test } from 'vitest'
import { DOOR, GATEWAY_KEY, sharePark } from '../testing/park'

/**
 * Requests go to the routes of gateways, clocks and visitors with malformed values, with another
 * company's key and with a long backlog, and the replies and stored rows are checked. The fan F
 * and the door D are registered once, up front, and the tests refer to them by these codes, so
 * they must stay in place throughout.
 */
const { app, admin, elsewhere, gateway, database } = await sharePark()
const FAN = { name: '风机', type: 'fan', code: 'F', location: '', gateway: '', protocol: 'http', unit: '' }
await admin.must('POST /park/fire/save', FAN)
await admin.must('POST /park/access/door/save', { ...DOOR, code: 'D', brand: 'zkteco' })

const post = (url: string, type: string, payload: string) =>
  app.inject({ method: 'POST', url, payload, headers: { 'content-type': type, 'x-gw-key': GATEWAY_KEY } })
const punch = (lines: string) => post('/iclock/cdata?SN=D&table=ATTLOG', 'text/plain', lines)

// Each value has an array of its own because the inner array is spread into arguments: [[]] passes
// one empty array.
test.each([
  [null],
  ['a\0b'],
  ['__proto__'],
  ['x'.repeat(99)],
  ['2026-02-30 10:00'],
  [3.4e38],
  [1.5],
  [[]],
  [{}],
])('%j breaks no route, and costs no other item of its report', async (bad) => {
  for (const [path, good, fields] of [
    ['/fire/report', { code: 'F' }, 'code val1 battery online fault'],
    ['/access/report', { door_code: 'D' }, 'door_code card_no direction result at event_id'],
  ] as const) {
    // One item per field with that field spoiled, then the bare value as an item, then a sound
    // one: 7 items for fire, 8 for access. The first has its code spoiled, so a report given up
    // there would accept nothing.
    const items = [...fields.split(' ').map((name) => ({ ...good, [name]: bad })), bad, good]
    expect((await gateway(path, { items })).data.accepted).toBeGreaterThan(0)
  }
  const { url } = await admin.must('POST /park/access/visitor/invite', { host: '李小满', note: '' })
  // As text, null becomes "null", an empty array becomes nothing and an empty object becomes
  // "[object Object]".
  const typed = encodeURIComponent(String(bad))
  const replies = [
    await post('/api/park/fire/cmd/ack', 'application/json', JSON.stringify({ id: bad, ok: true })),
    await app.inject(`/iclock/cdata?SN=${typed}&SN=D`),
    await punch(`${bad}\t2026-01-05 08:00:00\n7\t${bad}`),
    await app.inject(`/visit/pass/${typed}`),
    await post(url, 'application/x-www-form-urlencoded', `name=${typed}&visit_at=${typed}&receipt=${typed}`),
  ]
  // A refusal with a 4xx status is fine here; only a server error counts as breaking a route.
  expect(replies.map(({ statusCode }) => statusCode).filter((status) => status >= 500)).toEqual([])
  await admin.must('GET /park/fire/list')
})

test('another company’s key reaches no device, door or command', async () => {
  const key = 'fedcba9876543210fedcba98'
  await elsewhere.must('POST /park/access/integration/save', {
    provider: 'http',
    was: {},
    now: { push_key: key },
  })
  expect((await gateway('/fire/report', { items: [{ code: 'F' }] }, key)).data.accepted).toBe(0)
  expect((await gateway('/access/report', { items: [{ door_code: 'D' }] }, key)).data.accepted).toBe(0)

  await gateway('/fire/report', { items: [{ code: 'F' }] })
  const [fan] = (await admin.must('GET /park/fire/list')).list
  await admin.must('POST /park/fire/ctrl', { id: fan!.id, action: 'start' })
  // The command is already waiting when the other company pulls. The own gateway's pull comes
  // afterwards and must still find it.
  expect((await gateway('/fire/cmd/pull', undefined, key)).data).toEqual([])
  const [{ id }] = (await gateway('/fire/cmd/pull')).data
  expect((await gateway('/fire/cmd/ack', { id, ok: true }, key)).status).toBe(404)
})

test('a clock’s long backlog is stored whole, and once', async () => {
  // The lines differ only in their number, 0 to 1000, so nothing else keeps these punches of one
  // second apart.
  const lines = Array.from({ length: 1001 }, (_, number) => `${number}\t2020-03-02 08:00:00\t0`).join('\n')
  // The reply counts the lines sent, not the rows added: the second sending also gets 1001, though
  // the table holds no more than before.
  expect([(await punch(lines)).body, (await punch(lines)).body]).toEqual(['OK: 1001', 'OK: 1001'])
  expect(await database.sql`select id from access_passages where at = '2020-03-02 08:00:00'`).toHaveLength(
    1001,
  )
})
