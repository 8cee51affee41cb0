import type { ServerResponse } from 'node:http'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { buildApp } from './app'
import { claimFolder, openDatabase } from './base/database'
import { nameOperator } from './commerce/operator'
import { moveDemoOn } from './demo-days'
import { demoAccounts, ensureDemo } from './demo'
import { newToken } from './base/caller'
import { logWithTimes } from './base/log'
import { madeUpPassword } from './base/passwords'
import { useSecretKey } from './base/secrets'
import { CannotStart, madeUpOnce, readSettings, type Settings } from './base/settings'
import { startJobs } from './base/jobs'
import { readAhead } from './base/lists'
import { refuseForeignData } from './base/upgrades'
import { checkDeviceNetworks } from './outside/addresses'
import { jobs, tables, upgrades } from './subsystems'

/** How long a stopping back end waits for a device that sends nothing, and for the longest upload. */
const SILENCE = 30_000
const LONGEST = 300_000

logWithTimes()
try {
  await start()
} catch (error) {
  console.error(error instanceof CannotStart ? `❌ ${error.message}` : error)
  process.exit(1)
}

async function start() {
  const settings = readSettings(process.env)
  checkDeviceNetworks(process.env.DEVICE_NETWORKS)
  if (!settings.databaseUrl) claimFolder(settings.folder)
  useSecretKey(settings.secretKey || madeUpOnce(settings.folder, 'secret-key', newToken))
  const database = await openDatabase({ url: settings.databaseUrl, folder: settings.folder })
  await refuseForeignData(database, tables, upgrades)
  await database.migrate(tables)
  const password = settings.demoPassword || madeUpOnce(settings.folder, 'demo-password', madeUpPassword)
  const isPassword = await ensureDemo(database, password, settings.demoPassword !== '')
  await nameOperator(database, settings.platformCompany)
  await readAhead(database)

  // The bundle of the back end lies beside the built client.
  const pages = join(fileURLToPath(import.meta.url), '../../client')
  const app = buildApp(database, { pages, backendOrigin: settings.backendOrigin })
  const underWay = new Set<ServerResponse>()
  app.server.on('request', (_, response: ServerResponse) => {
    underWay.add(response)
    response.once('close', () => underWay.delete(response))
  })
  await app.listen(settings).catch((error) => explain(error, settings))
  const stopJobs = startJobs(database, { ...jobs, moveDemoOn })

  const { port } = app.server.address() as { port: number }
  console.log(`岚峪 · 一体化管理平台

  http://localhost:${port}/factory/

  演示企业账号（密码 ${isPassword ? password : '在首次启动的终端里'}）
  ${demoAccounts().join('\n  ')}
`)

  /** Takes no new requests, answers those under way, and closes the database. */
  async function stop() {
    setTimeout(() => process.exit(1), LONGEST).unref()
    const closed = app.close()
    // A slow upload may go on. A device that has vanished from the network sends nothing any more.
    for (const { socket } of underWay) socket?.setTimeout(SILENCE, () => socket.destroy())
    // Browsers keep idle connections open, which would hold up the close.
    setInterval(() => underWay.size || app.server.closeAllConnections(), 50).unref()
    await closed
    await stopJobs()
    await database.close()
    process.exit(0)
  }
  process.once('SIGTERM', stop)
  process.once('SIGINT', stop)
}

/** Says what is wrong with `PORT` or `HOST`, which only shows when they are used. */
function explain(error: Error & { code?: string }, { port, host }: Settings): never {
  if (error.code === 'EADDRINUSE')
    throw new CannotStart(`端口 ${port} 已被占用，可以换一个：PORT=${port + 1} npm start`)
  if (error.code === 'EACCES')
    throw new CannotStart(`没有权限使用端口 ${port}，请用 PORT 换一个大于 1023 的端口`)
  if (/^(EADDRNOTAVAIL|ENOTFOUND|EAI_AGAIN|EINVAL)$/.test(error.code ?? ''))
    throw new CannotStart(`HOST=${host} 不是本机的网络地址：127.0.0.1 只供本机访问，0.0.0.0 也供其他设备访问`)
  throw error
}
