/** The script and style that each screen needs beyond the workbench's, as the build has entered them in its chunks. */
import { readdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { SCREEN_NAMES } from '../../screen-names.mjs'

/** Screens in the built table: the name of one, their module, the places of all its files in the chunk's list, and the names of several. */
const SCREENS =
  /(?:(\w+):|[\w$]+\()\(\)=>[\w$]+\(\(\)=>import\(`\.\/([^`]+)`\)(?:\.then\([^)]*\))?,(?:__vite__mapDeps\()?\[([\d,]*)\]\)+(?:,`([\w ]+)`)?/g
/** The workbenches lie in the table's own chunk. */
const WITH_TABLE = /(\w+):\(\)=>[\w$]+\(\(\)=>Promise\.resolve\(\)/g

/** Compressed as for a plain address, the largest first. Previews, decoder and player load on first use and are not among them. */
export function furtherLoads(built: string) {
  const read = (file: string) => readFileSync(join(built, file), 'utf8')
  const filesIn = (text: string): string[] => text.match(/assets\/[\w.-]+\.(js|css)/g) ?? []
  const withTable = readdirSync(join(built, 'assets'))
    .filter((file) => /^(subsystems|kit)-.*\.(js|css)$/.test(file))
    .map((file) => `assets/${file}`)
  const table = withTable.find((file) => /subsystems-.*\.js$/.test(file))!
  const listed = filesIn(read(table).split('\n')[0]!)
  const screens = new Map(
    [...read(table).matchAll(SCREENS)].flatMap(([, name, module, places, names = name!]) => {
      const files = (places!.match(/\d+/g) ?? []).map((place) => listed[Number(place)]!)
      return names.split(' ').map((each) => [each, new Set([`assets/${module}`, ...files])] as const)
    }),
  )
  for (const [, name] of read(table).matchAll(WITH_TABLE)) screens.set(name!, new Set([table]))
  const unread = SCREEN_NAMES.filter((name) => !screens.has(name))
  if (unread.length) throw new Error(`${table} doesn't tell the files of ${unread.join(', ')}`)
  const loaded = new Set([...filesIn(read('local.html')), ...withTable])
  const bytesOf = (file: string) => (loaded.has(file) ? 0 : statSync(join(built, `${file}.gz`)).size)
  return [...screens]
    .map(([name, files]) => ({ name, bytes: [...files].reduce((sum, file) => sum + bytesOf(file), 0) }))
    .toSorted((a, b) => b.bytes - a.bytes)
}
