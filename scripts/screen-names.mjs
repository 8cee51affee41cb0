/** The names of all screens. Their tables load only in a browser, so they are read as text. */
import { readdirSync, readFileSync } from 'node:fs'
import { basename, join } from 'node:path'

export const SCREEN_NAMES = readdirSync('client', { recursive: true, encoding: 'utf8' })
  .filter((file) => basename(file) === 'screens.ts')
  .flatMap((file) => readFileSync(join('client', file), 'utf8').match(/\w+(?=: \(\) => import\()/g) ?? [])
