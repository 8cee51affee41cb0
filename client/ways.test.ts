/** A screen that no way leads to works, and passes every other test, but nobody sees it. */
import { readdirSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { SCREEN_NAMES } from '../scripts/screen-names.mjs'
import { LINKED_SCREENS } from './shell/routing/linked'

const sourcesIn = (folder: string) =>
  readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter((file) => file.endsWith('.ts') && !/\.test\.ts$|screen-rights\.ts$/.test(file))
    .map((file) => readFileSync(`${folder}/${file}`, 'utf8'))
const sources = sourcesIn('client')
/** The back end names the screens that settle a reminder. */
const leading = [...sources, ...sourcesIn('server')]

/** What a page's ‹ names doesn't count: it is how one leaves the pages behind a screen. */
const BACK = /backTo\([^()]*$|back: \[[^\]]*$/

function isLedTo(screen: string) {
  return leading.some((text) => {
    const own = text.search(RegExp(`function ${screen}\\b`))
    const ownEnd = text.indexOf('\n}', own)
    return [...text.matchAll(RegExp(`'${screen}'`, 'g'))].some(
      ({ index }) =>
        !(own >= 0 && index > own && index < ownEnd) &&
        !BACK.test(text.slice(Math.max(0, index - 200), index)),
    )
  })
}

test('every screen is opened from another one, or by a link', () => {
  expect(SCREEN_NAMES).toContain('vWms')
  expect(SCREEN_NAMES.filter((screen) => !LINKED_SCREENS.has(screen) && !isLedTo(screen))).toEqual([])
})

/** What a button, a row or a tile opens by itself, in place of `to`. */
const OPENING = /(?:\b(?:button|link|adding)\((?:(?!=>|next:)[^])*|open: )\(\) => show\('(\w+)'/g

test('no button leads to a screen without asking whether its user may open it', () => {
  const withRight = readFileSync('client/shell/routing/screen-rights.ts', 'utf8')
  const opened = sources.flatMap((text) => [...text.matchAll(OPENING)].map(([, screen]) => screen!))
  expect(opened.length).toBeGreaterThan(100)
  expect(opened.filter((screen) => RegExp(`\\b${screen}\\b`).test(withRight))).toEqual([])
})

/** The files whose values a file imports. */
const importedBy = (file: string) =>
  [...readFileSync(file, 'utf8').matchAll(/^(?:im|ex)port (?!type )(?:([^'";]*?) from )?'([^']+)'/gm)]
    .filter(([, names]) => !names || /[{,]\s*(?!type |\})\w|^[\w*]/.test(names))
    .map(([, , from]) => (from!.startsWith('.') ? `${join(dirname(file), from!)}.ts` : from!))

test('the client imports no values from a file with schemas: it could not be built', () => {
  const api = readdirSync('api', { recursive: true, encoding: 'utf8' }).map((file) => join('api', file))
  const reached = new Set(
    readdirSync('client', { recursive: true, encoding: 'utf8' })
      .filter((file) => /(?<!\.test)\.ts$/.test(file) && !file.startsWith('testing'))
      .flatMap((file) => importedBy(join('client', file)))
      .filter((file) => api.includes(file)),
  )
  // A set also visits what is added meanwhile.
  for (const file of reached) for (const next of importedBy(file)) if (api.includes(next)) reached.add(next)
  expect(reached.size).toBeGreaterThan(50)
  expect([...reached].filter((file) => importedBy(file).includes('@sinclair/typebox'))).toEqual([])
})
