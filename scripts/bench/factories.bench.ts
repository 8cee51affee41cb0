/**
 * Factories with a busy year, in each of which 200 people are at work, on one PostgreSQL: three with one back end, and six
 * with two and three, among which all people are spread. Changes that collide start over, and the database's log tells
 * where.
 */
import { copyToPostgres } from '../../server/testing/copy-to-postgres'
import { startPostgres } from '../../server/testing/postgres'
import { copyFactory } from './fillers/factories'
import { FILLED, inFolder, row, serving } from './harness'
import { crowd, tellAnswers } from './year/crowd'
import { filled } from './year/filled'

const FACTORIES = [FILLED, 101, 102, 103, 104, 105]

let log = ''
// As the README advises for so many people.
const settings = {
  max_pred_locks_per_transaction: 2048,
  max_pred_locks_per_page: 16,
  autovacuum_analyze_scale_factor: 0.01,
}
const postgres = await startPostgres((text) => (log += text), settings)
await inFolder(async (folder) => {
  const data = { ...(await filled(folder, 1)), url: postgres.url }
  await copyToPostgres(data.folder, data.url)
  await copyFactory(data.url, FILLED, FACTORIES.slice(1))

  const withBackEnds = (
    count: number,
    factories: number[],
    ports: number[] = [],
  ): ReturnType<typeof crowd> =>
    ports.length < count
      ? serving(data, (port) => withBackEnds(count, factories, [...ports, port]))
      : crowd(ports, factories)
  for (const [count, factories] of [
    [1, FACTORIES.slice(0, 3)],
    [2, FACTORIES],
    [3, FACTORIES],
  ] as const) {
    log = ''
    const answers = await withBackEnds(count, factories)
    tellAnswers(`${factories.length} factories of 200 people, back ends: ${count}`, answers)
    tellCollisions()
  }
}).finally(postgres.remove)

/** How many changes started over, and the statements at which most of them did. */
function tellCollisions() {
  const places = new Map<string, number>()
  for (const [, statement] of log.matchAll(
    /ERROR: {2}(?:could not serialize|deadlock)[^]*?STATEMENT: {2}(.*\n?.*)/g,
  )) {
    const place = statement!.replace(/\s+/g, ' ').slice(0, 60)
    places.set(place, (places.get(place) ?? 0) + 1)
  }
  const most = [...places].toSorted((a, b) => b[1] - a[1])
  row('  changes that started over', `${most.reduce((sum, [, count]) => sum + count, 0)}`)
  for (const [place, count] of most.slice(0, 5)) row(`    ${place}`, `${count}`)
}
