import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { buildApp } from './app'
import { openDatabase } from './base/database'
import { nameOperator } from './commerce/operator'
import { moveDemoOn } from './demo-days'
import { demoAccounts, ensureDemo } from './demo'
import { newToken } from './base/caller'
import { madeUpPassword } from './base/passwords'
import { useSecretKey } from './base/secrets'
import { madeUpOnce, readSettings } from './base/settings'
import { startJobs } from './base/jobs'
import { readAhead } from './base/lists'
import { jobs, tables } from './subsystems'

const settings = readSettings(process.env)
useSecretKey(settings.secretKey || madeUpOnce(settings.folder, 'secret-key', newToken))
const database = await openDatabase({ url: settings.databaseUrl, folder: settings.folder })
await database.migrate(tables)
const password = settings.demoPassword || madeUpOnce(settings.folder, 'demo-password', madeUpPassword)
const isPassword = await ensureDemo(database, password, settings.demoPassword !== '')
await nameOperator(database, settings.platformCompany)
await readAhead(database)

// The bundle of the back end lies beside the built client.
const pages = join(fileURLToPath(import.meta.url), '../../client')
const app = buildApp(database, { pages, backendOrigin: settings.backendOrigin })
let underWay = 0
app.server.on('request', (_, response) => {
  underWay++
  response.once('close', () => underWay--)
})
try {
  await app.listen({ port: settings.port, host: settings.host })
} catch (error) {
  if ((error as { code?: string }).code !== 'EADDRINUSE') throw error
  console.error(`端口 ${settings.port} 已被占用，可以换一个：PORT=${settings.port + 1} npm start`)
  process.exit(1)
}

const stopJobs = startJobs(database, { ...jobs, moveDemoOn })

const { port } = app.server.address() as { port: number }
console.log(`岚峪 · 一体化管理平台

  http://localhost:${port}/factory/

  演示企业账号（密码 ${isPassword ? password : '在首次启动的终端里'}）
  ${demoAccounts().join('\n  ')}
`)

/** Takes no new requests, answers those under way, and closes the database. */
async function stop() {
  setTimeout(() => process.exit(1), 10_000).unref() // Exits even if a request never ends.
  const closed = app.close()
  // Browsers keep idle connections open, which would hold up the close.
  setInterval(() => underWay || app.server.closeAllConnections(), 50).unref()
  await closed
  await stopJobs()
  await database.close()
  process.exit(0)
}
process.once('SIGTERM', stop)
process.once('SIGINT', stop)
