/** The script and style that each screen needs beyond the workbench's, as the build has entered them in its chunks. */
import { readdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'

/** A screen in the built table: its name, its module, and the places of all its files in the chunk's list. */
const SCREEN =
  /(\w+):\(\)=>[\w$]+\(\(\)=>import\(`\.\/([^`]+)`\)(?:\.then\([^)]*\))?,(?:__vite__mapDeps\()?\[([\d,]*)\]/g

/** The built file that holds the table of screens. */
export const tableIn = (built: string) =>
  `assets/${readdirSync(join(built, 'assets')).find((file) => /^subsystems-.*\.js$/.test(file))}`

/** Compressed as for a plain address, the largest first. Previews, decoder and player load on first use and are not among them. */
export function furtherLoads(built: string) {
  const read = (file: string) => readFileSync(join(built, file), 'utf8')
  const filesIn = (text: string): string[] => text.match(/assets\/[\w.-]+\.(js|css)/g) ?? []
  const table = tableIn(built)
  const listed = filesIn(read(table).split('\n')[0]!)
  const screens = new Map(
    [...read(table).matchAll(SCREEN)].map(([, name, module, places]) => [
      name!,
      new Set([`assets/${module}`, ...(places!.match(/\d+/g) ?? []).map((place) => listed[Number(place)]!)]),
    ]),
  )
  if (!screens.has('vDashboard')) throw new Error(`${table} holds no screens that can be read`)
  const loaded = new Set([...filesIn(read('local.html')), table, ...screens.get('vDashboard')!])
  const bytesOf = (file: string) => (loaded.has(file) ? 0 : statSync(join(built, `${file}.gz`)).size)
  return [...screens]
    .map(([name, files]) => ({ name, bytes: [...files].reduce((sum, file) => sum + bytesOf(file), 0) }))
    .toSorted((a, b) => b.bytes - a.bytes)
}
