/**
 * The whole system in one company with a busy year: what its screens load, the slowest of them, and 200 people at work
 * at once on each engine. With `YEAR` set to a folder, the filled company is kept there for the next run.
 */
import { cpSync, existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { startPostgres } from '../../server/testing/postgres'
import { crowd } from './year/crowd'
import { fillYear } from './fillers/year'
import { type Bench, browsing, milliseconds, prepare, row, serving } from './harness'
import { furtherLoads } from './year/loads'
import { copyToPostgres } from './year/postgres'
import { timeScreens } from './year/screens'

const loads = furtherLoads('dist/client')
const [largest] = loads
row(
  'The largest further load of a screen',
  `${(largest!.bytes / 1000).toFixed(1)} kB`,
  `at most 50 kB: ${largest!.name}`,
)

const folder = mkdtempSync(join(tmpdir(), 'factory-bench-'))
try {
  const kept = process.env.YEAR ?? folder
  if (!existsSync(join(kept, 'factory.db'))) await prepare(kept, fillYear)
  if (kept !== folder) cpSync(kept, folder, { recursive: true })

  await serving({ folder }, (port) => browsing(port, everyScreen))

  const postgres = await startPostgres()
  try {
    await copyToPostgres(folder, postgres.url)
    await atWork('SQLite', '')
    await atWork('PostgreSQL', postgres.url)
  } finally {
    await postgres.remove()
  }
} finally {
  rmSync(folder, { recursive: true, force: true })
}

async function everyScreen(bench: Bench) {
  const { places, screens, faults } = await timeScreens(bench)
  const untimed = loads.map(({ name }) => name).filter((name) => !screens.has(name))
  console.log(
    `${loads.length - untimed.length} of ${loads.length} screens timed, ${places.length} with tabs and sheets`,
  )
  console.log(`Not timed: ${untimed.toSorted().join(' ')}`)
  console.log('The ten slowest')
  for (const { place, way, time } of places.slice(0, 10))
    row(`  ${place}`, milliseconds(time), `at most 300 ms: ${way}`)
  for (const fault of faults) console.error(`Fault at ${fault}`)
  if (faults.length) process.exitCode = 1
}

async function atWork(engine: string, url: string) {
  const answers = await serving({ folder, url }, crowd)
  const within = (share: number) => milliseconds(answers[Math.ceil(answers.length * share) - 1]!.time)
  const changes = answers.filter(({ key }) => key.startsWith('POST')).length
  console.log(`200 people on ${engine}: ${answers.length} requests, ${changes} of them changes`)
  row('  half of the answers within', within(0.5))
  row('  99 of 100 within', within(0.99), 'at most 100 ms')
  row('  the slowest', within(1), answers.at(-1)!.key)
}
