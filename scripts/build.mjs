/** Installs what is missing and builds what is stale. Runs on a machine that has nothing but Node.js. */
import { execFileSync } from 'node:child_process'
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

const npm = process.platform === 'win32' ? 'npm.cmd' : 'npm'

export function install() {
  const installed = 'node_modules/.package-lock.json'
  if (existsSync(installed) && statSync(installed).mtimeMs >= statSync('package-lock.json').mtimeMs) return
  console.log('正在安装依赖…')
  execFileSync(npm, ['ci', '--no-audit', '--no-fund'], {
    stdio: 'inherit',
    shell: process.platform === 'win32',
  })
}

export async function build() {
  const origin = process.env.BACKEND_ORIGIN ?? ''
  if (!isStale(origin)) return
  console.log('正在构建…')
  const { build } = await import('vite')
  await build({ logLevel: 'warn', configFile: 'vite.config.ts' })
  await build({ logLevel: 'warn', configFile: 'vite.server.config.ts' })
  writeFileSync('dist/built-for', origin)
}

function isStale(origin) {
  if (!existsSync('dist/built-for') || readFileSync('dist/built-for', 'utf8') !== origin) return true
  const built = statSync('dist/built-for').mtimeMs
  const sources = ['api', 'client', 'server'].flatMap((folder) =>
    readdirSync(folder, { recursive: true }).map((name) => join(folder, name)),
  )
  return [...sources, 'package-lock.json', 'vite.config.ts', 'vite.server.config.ts'].some(
    (path) => statSync(path).mtimeMs > built,
  )
}
