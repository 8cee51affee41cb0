/** The back end as it is, on a database of its own, with two more routes: a plain read, and its rows from memory. */
import { buildApp } from '../../server/app'
import { type Database, openDatabase } from '../../server/base/database'
import type { Acting } from '../../server/base/lists'
import { endpoints } from '../../server/subsystems'
import { prepare } from './harness'

const [folder = '', pages = ''] = process.argv.slice(2)
// The other company's rows are read while those of the large one grow.
await prepare(folder, async ({ sql }) => {
  for (let i = 0; i < 20; i++) {
    await sql`insert into audit_log (company, id, user_id, name, at, action, detail)
      values (8, ${i + 1}, 1, '岚峪', '2026-01-05 08:30', '报工', ${`工单 GD-${1000 + i}：合格 ${i * 10} 件`})`
  }
})

const database = await openDatabase({ url: '', folder })
Object.assign(endpoints, {
  'GET /from-database': {
    right: 'member',
    run: ({ json, session }: Acting & Pick<Database, 'json'>) => json`
      select at, name as "by", action, detail from audit_log where company = ${session.company} order by id desc limit 1000`,
  },
})
const app = buildApp(database, { pages })
let data: unknown
app.get('/api/from-memory', async () => ({ ok: true, data }))
data = (await app.inject({ url: '/api/from-database', headers: { authorization: 'Bearer other' } })).json()
  .data
await app.listen({ port: 0, host: '127.0.0.1' })
process.send!((app.server.address() as { port: number }).port)

for (const end of ['SIGTERM', 'disconnect']) process.once(end, () => process.exit())
