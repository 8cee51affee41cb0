/** The names of all screens. Their tables load only in a browser, so they are read as text. */
import { readdirSync, readFileSync } from 'node:fs'
import { basename, join } from 'node:path'

const ENTRY = /(\w+): \(\) => import\(|\(\) => import\('[^']+'\),\s*'([\w ]+)'/g

export const SCREEN_NAMES = readdirSync('client', { recursive: true, encoding: 'utf8' })
  .filter((file) => basename(file) === 'screens.ts')
  .flatMap((file) => [...readFileSync(join('client', file), 'utf8').matchAll(ENTRY)])
  .flatMap(([, name, names]) => name ?? names.split(' '))
