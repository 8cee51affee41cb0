/** Measures what the system is meant to hold, over real HTTP and in a real browser, beside what it should be. */
import { execFileSync, fork } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { load, median, row } from './bench/figures.mjs'
import { build, install } from './build.mjs'
import { needChromium } from './chromium.mjs'

process.env.NODE_ENV = 'production'
install()
needChromium()
await build()
const { build: bundle } = await import('vite')
const { measurePages } = await import('./bench/pages.mjs')

// `npm run bench -- warehouse` measures only that subsystem; "base" is what they all stand on.
const wanted = process.argv.slice(2)
const isWanted = (name) => !wanted.length || wanted.includes(name)
if (isWanted('base')) await measureBase()
for (const file of readdirSync('scripts/bench')) {
  if (!file.endsWith('.bench.ts') || !isWanted(file.split('.')[0])) continue
  console.log()
  execFileSync(process.execPath, [await bundled(file)], { stdio: 'inherit' })
}

async function bundled(file) {
  await bundle({
    configFile: 'vite.server.config.ts',
    logLevel: 'warn',
    build: { ssr: `scripts/bench/${file}`, outDir: 'dist/bench' },
  })
  return 'dist/bench/main.js'
}

async function measureBase() {
  const folder = mkdtempSync(join(tmpdir(), 'factory-bench-'))
  const server = fork(await bundled('server.ts'), [folder, 'dist/client'])
  const [port] = await once(server, 'message')
  try {
    const { card, workbench, redraw } = await measurePages(port, 5)
    const read = { method: 'GET', token: 'other' }
    const entry = { at: '2026-01-05 08:30', action: '报工', detail: '工单 GD-#：合格 480 件' }
    const change = {
      method: 'POST',
      token: 'large',
      path: '/audit/add',
      body: JSON.stringify({ entries: [entry] }),
      // With fewer, the server waits for the next requests.
      connections: 256,
    }
    // In turns, so that whatever else the machine does weighs on all of them.
    const rates = { memory: [], database: [], log: [], changes: [] }
    for (let round = 0; round < 9; round++) {
      rates.memory.push(await load(port, { ...read, path: '/from-memory' }))
      rates.database.push(await load(port, { ...read, path: '/from-database' }))
      rates.log.push(await load(port, { ...read, path: '/audit/list' }))
      rates.changes.push(await load(port, change))
    }
    const [memory, database, log, changes] = Object.values(rates).map(median)
    // Each against the reads of its own round, as the machine may be slower in the next.
    const share = (of) => Math.round(100 * median(of.map((rate, round) => rate / rates.memory[round])))

    console.log()
    row('Script and style until the sign-in card', kilobytes(card.bytes), 'at most 40 kB')
    row('Script and style until the workbench', kilobytes(workbench.bytes), 'at most 100 kB')
    row('Time until the card, on a slow phone', seconds(card.time), 'at most 1.5 s')
    row('Time until the workbench, on a slow phone', seconds(workbench.time), 'at most 1.5 s')
    row('  the next morning', seconds(workbench.again))
    row('Requests until the workbench', whole(workbench.requests))
    row('Redraw of 1,000 rows', redraw, 'at most 16 ms')
    row('Signed-in reads of 20 rows a second', whole(database), `at least 60 %: ${share(rates.database)} %`)
    row('  the same rows from memory', whole(memory))
    row('  the same rows as the audit log ranks them', whole(log))
    row(
      'Acknowledged changes a second',
      whole(changes),
      `at least 30 % of the reads from memory: ${share(rates.changes)} %`,
    )
  } finally {
    server.kill('SIGTERM')
    await once(server, 'exit')
    rmSync(folder, { recursive: true, force: true })
  }
}

function kilobytes(bytes) {
  return `${(bytes / 1000).toFixed(1)} kB`
}

function seconds(time) {
  return `${(time / 1000).toFixed(2)} s`
}

function whole(number) {
  return number.toLocaleString('en')
}
