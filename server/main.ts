import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { buildApp } from './app'
import { openDatabase } from './database'
import { demoAccounts, demoPassword, ensureDemo } from './demo'
import { readSettings } from './settings'
import { tables } from './subsystems'

const settings = readSettings(process.env)
const database = await openDatabase({ url: settings.databaseUrl, folder: settings.folder })
await database.migrate(tables)
const password = demoPassword(process.env.DEMO_PASSWORD, settings.folder)
await ensureDemo(database, password)

// The bundle of the back end lies beside the built client.
const pages = join(fileURLToPath(import.meta.url), '../../client')
const app = buildApp(database, { pages, backendOrigin: settings.backendOrigin })
await app.listen({ port: settings.port, host: settings.host })

const { port } = app.server.address() as { port: number }
console.log(`岚峪 · 一体化管理平台

  http://localhost:${port}/factory/

  演示企业账号（密码 ${password}）
  ${demoAccounts().join('\n  ')}
`)

/** Answers what is under way, takes nothing new, and lets go of the database. */
async function stop() {
  // Browsers hold connections open that they may never use.
  setTimeout(() => app.server.closeAllConnections(), 2000)
  await app.close()
  await database.close()
  process.exit(0)
}
process.once('SIGTERM', stop)
process.once('SIGINT', stop)
