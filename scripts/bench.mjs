/** Measures what the system is meant to hold, over real HTTP and in a real browser, beside what it should be. */
import { execFile, fork } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { build, install } from './build.mjs'
import { needChromium } from './chromium.mjs'

process.env.NODE_ENV = 'production'
install()
needChromium()
await build()
const { build: bundle } = await import('vite')
const { measurePages } = await import('./bench/pages.mjs')
await bundle({
  configFile: 'vite.server.config.ts',
  logLevel: 'warn',
  build: { ssr: 'scripts/bench/server.ts', outDir: 'dist/bench' },
})

const folder = mkdtempSync(join(tmpdir(), 'factory-bench-'))
const server = fork('dist/bench/main.js', [folder, 'dist/client'])
const [port] = await once(server, 'message')
try {
  const { card, workbench, redraw } = await measurePages(port, 5)
  const read = { method: 'GET', token: 'read' }
  const entry = { at: '2026-01-05 08:30', action: '报工', detail: '工单 GD-#：合格 480 件' }
  const change = {
    method: 'POST',
    token: 'write',
    path: '/audit/add',
    body: JSON.stringify({ entries: [entry] }),
  }
  // In turns, so that whatever else the machine does weighs on all of them.
  const rates = { memory: [], database: [], changes: [] }
  for (let round = 0; round < 9; round++) {
    rates.memory.push(await load({ ...read, path: '/from-memory' }))
    rates.database.push(await load({ ...read, path: '/audit/list' }))
    rates.changes.push(await load(change))
  }
  const [memory, database, changes] = Object.values(rates).map((each) => each.toSorted((a, b) => a - b)[4])

  console.log()
  row('Script and style until the sign-in card', kilobytes(card.bytes), 'at most 60 kB')
  row('Script and style until the workbench', kilobytes(workbench.bytes), 'at most 120 kB')
  row('Time until the card, on a slow phone', seconds(card.time), 'at most 1.5 s')
  row('Time until the workbench, on a slow phone', seconds(workbench.time), '')
  row('Redraw of 1,000 rows', `${redraw.toFixed(1)} ms`, 'at most 16 ms')
  row(
    'Signed-in reads of 20 rows a second',
    whole(database),
    `at least 60 %: ${Math.round((database / memory) * 100)} %`,
  )
  row('  the same rows from memory', whole(memory), '')
  row('Acknowledged changes a second', whole(changes), 'at least 10,000')
} finally {
  server.kill('SIGTERM')
  await once(server, 'exit')
  rmSync(folder, { recursive: true, force: true })
}

async function load(request) {
  const options = JSON.stringify({ port, connections: 128, seconds: 1, ...request })
  const { stdout } = await promisify(execFile)(process.execPath, ['scripts/bench/load.mjs', options])
  return Number(stdout)
}

function row(name, value, aim) {
  console.log(`${name.padEnd(44)}${value.padStart(10)}   ${aim}`)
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
