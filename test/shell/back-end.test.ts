/** The back end as it runs at a company: stopped, killed and started again. */
import { expect, test } from 'vitest'
import { newDatabase } from '../../server/testing/postgres-database'
import { type BackEnd, newFolder, send, signIn, start, stop } from '../back-ends'

const warehouse = (name: string) => ({
  name,
  type: '',
  mgr: '',
  loc: '',
  area: 0,
  stack: '',
  stacks: 0,
  cap: 0,
})

/** The names of the warehouses that the test has added to the six of the demonstration. */
async function added(backEnd: BackEnd, token: string): Promise<string[]> {
  const { data } = await send(backEnd, 'GET /lists/window?list=warehouses', token)
  return data.rows.slice(0, -6).map(({ name }: { name: string }) => name)
}

test('every acknowledged change outlives a kill', async () => {
  const settings = { DATA_DIR: newFolder() }
  const first = await start(settings)
  const token = await signIn(first)
  const acknowledged: string[] = []
  let lost = 0
  /** Fifty people who save twenty times each, one after another. */
  async function save(person: number) {
    for (let i = 0; i < 20; i++) {
      const id = `L${person}-${i}`
      try {
        const reply = await send(first, 'POST /wms/warehouse/save', token, warehouse(id))
        if (reply.ok) acknowledged.push(id)
      } catch {
        lost++
      }
      if (acknowledged.length === 300) first.process.kill('SIGKILL')
    }
  }
  await Promise.all(Array.from({ length: 50 }, (_, person) => save(person)))
  expect(acknowledged.length + lost).toBe(1000)
  expect(lost).toBeGreaterThan(0)

  const second = await start(settings)
  const kept = new Set(await added(second, token))
  expect(acknowledged.filter((id) => !kept.has(id))).toEqual([])
})

test('stopping answers the requests under way, and says why a port can’t be had', async () => {
  const settings = { DATA_DIR: newFolder() }
  const first = await start(settings)
  const port = new URL(first.address).port
  const second = await start({ DATA_DIR: newFolder(), PORT: port })
  expect(second.said.trim()).toBe(`端口 ${port} 已被占用，可以换一个：PORT=${Number(port) + 1} npm start`)

  const token = await signIn(first)
  const changes = Array.from({ length: 50 }, (_, i) =>
    send(first, 'POST /wms/warehouse/save', token, warehouse(`L${i}`)),
  )
  await Promise.race(changes)
  await stop(first, 'SIGTERM')
  expect(first.process.exitCode).toBe(0)
  const replies = await Promise.allSettled(changes)
  const answered = replies.filter((reply) => reply.status === 'fulfilled' && reply.value.ok)
  const third = await start(settings)
  expect(await added(third, token)).toHaveLength(answered.length)
})

test('two back ends on one PostgreSQL serve one company', async () => {
  const { url: DATABASE_URL } = await newDatabase()
  // Both at once on an empty database, each with a folder of its own, as on two machines.
  const both = await Promise.all([1, 2].map(() => start({ DATABASE_URL, DATA_DIR: newFolder() })))
  const [one, two] = both as [BackEnd, BackEnd]

  const tokens = [await signIn(one), await signIn(two, '13800000002')]
  expect(await send(two, 'GET /me', tokens[0])).toMatchObject({ ok: true, data: { user: { id: 1 } } })

  const book = (i: number, kind: string, qty: number) =>
    send(both[i % 2]!, 'POST /wms/doc/book', tokens[(i >> 1) % 2], {
      kind,
      sku: 'P-001',
      qty,
      wh: 'WH-04',
      loc: 'A-01',
      rel: '',
      by: '',
    })
  await book(0, '入库', 50)
  const replies = await Promise.all(Array.from({ length: 200 }, (_, i) => book(i, '出库', 1)))
  expect(replies.filter(({ ok }) => ok)).toHaveLength(50)
  expect(replies.filter(({ msg }) => msg?.startsWith('出库数量超出现有库存'))).toHaveLength(150)
  const { list } = (await send(one, 'GET /wms/docs?wh=WH-04', tokens[1])).data
  expect(new Set(list.map(({ no }: { no: string }) => no)).size).toBe(51)
  const { rows } = (await send(two, 'GET /lists?stock=', tokens[0])).data.stock
  expect(rows.at(-1)[1]).toMatchObject({ sku: 'P-001', wh: 'WH-04', qty: 0 })
})
