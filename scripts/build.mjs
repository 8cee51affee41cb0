/** Installs what is missing and builds what is stale. Runs on a machine that has nothing but Node.js. */
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'

process.chdir(fileURLToPath(new URL('..', import.meta.url)))

export function install() {
  const [major, minor] = process.versions.node.split('.').map(Number)
  if (!(major >= 24 || (major === 22 && minor >= 12) || (major === 20 && minor >= 19))) {
    console.error(`需要 Node.js 20.19、22.12 或 24（或其后续小版本），当前是 ${process.versions.node}`)
    process.exit(1)
  }
  if (isInstalled()) return
  console.log('正在安装依赖…')
  const windows = process.platform === 'win32'
  const options = ['ci', '--include=dev', '--no-audit', '--no-fund', '--loglevel=error']
  execFileSync(windows ? 'npm.cmd' : 'npm', options, { stdio: 'inherit', shell: windows })
}

/** What npm noted in node_modules agrees with the lock file; packages for other systems may be missing. */
function isInstalled() {
  const packagesOf = (file) => JSON.parse(readFileSync(file, 'utf8')).packages
  try {
    const installed = packagesOf('node_modules/.package-lock.json')
    return Object.entries(packagesOf('package-lock.json')).every(
      ([path, { version, optional }]) => !path || optional || installed[path]?.version === version,
    )
  } catch {
    return false
  }
}

export async function build() {
  const stamp = stampOfSources()
  if (readOr('', 'dist/stamp') === stamp) return
  console.log('正在构建…')
  // A build that is broken off leaves none, so it never counts as finished.
  rmSync('dist/stamp', { force: true })
  const { build } = await import('vite')
  const { NODE_ENV = '' } = process.env
  process.env.NODE_ENV = 'production' // also for the tests, which run what users get
  await build({ logLevel: 'warn', configFile: 'vite.config.ts' })
  await build({ logLevel: 'warn', configFile: 'vite.server.config.ts' })
  process.env.NODE_ENV = NODE_ENV
  writeFileSync('dist/stamp', stamp)
}

/** Changes with every source and every setting that goes into the build. */
function stampOfSources() {
  const sources = ['api', 'client', 'server']
    .flatMap((folder) => readdirSync(folder, { recursive: true }).map((name) => join(folder, name)))
    .filter((path) => !path.endsWith('.test.ts'))
  const settings = readFileSync('vite.config.ts', 'utf8').match(/(?<=process\.env\.)\w+/g) ?? []
  const hash = createHash('sha256').update(JSON.stringify(settings.map((name) => process.env[name])))
  for (const path of [...sources, 'package-lock.json', 'vite.config.ts', 'vite.server.config.ts']) {
    hash.update(`${path} ${statSync(path).mtimeMs}\n`)
  }
  return hash.digest('hex')
}

function readOr(other, file) {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return other
  }
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  install()
  await build()
}
