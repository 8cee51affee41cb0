/** A screen looks the same whatever was opened before it, although the sheets of other subsystems stay loaded. */
import { readdirSync, readFileSync } from 'node:fs'
import { posix } from 'node:path'
import { expect, test } from 'vitest'
import { groupBy } from '../api/groups'

const files = readdirSync('client', { recursive: true, encoding: 'utf8' })
const read = (file: string) => readFileSync(`client/${file}`, 'utf8')

/** Every screen has the sheets of the kit and of the frame; those of a subsystem load with its screens. */
const ownerOf = (file: string) => (/^(kit|shell\/frame)\//.test(file) ? 'kit' : file.split('/')[0]!)

/**
 * Collects the selectors of the sheets in folders, leaving out `public`. Comments go first, since
 * a brace in one would be taken for a rule. Lists are split at a comma that ends its line, so the
 * comma within `:is(.a, .b)` splits nothing. At-rules and the steps of keyframes, such as `from`
 * or `50%`, are no selectors.
 */
const selectors = files
  .filter((file) => /^(?!public).+\/.+\.css$/.test(file))
  .flatMap((file) =>
    [
      ...read(file)
        .replaceAll(/\/\*.*?\*\//gs, '')
        .matchAll(/[^{};]+(?=\{)/g),
    ]
      .flatMap(([list]) => list.trim().split(/,\n/))
      .filter((selector) => !/^(@|(from|to)\b|\d)/.test(selector))
      .map((selector) => ({ file, owner: ownerOf(file), selector: selector.trim() })),
  )

const namesIn = (selector: string) => selector.match(/[.#][\w-]+|\[data-screen=.+?\]/g) ?? []
const without = (selector: string, what: RegExp) => selector.replaceAll(what, '')

/** Who styles a class or an id. To ask whether it is there doesn't count. */
const owners = new Map<string, Set<string>>()
// Two levels of brackets are matched, so `.a:not(.b:is(.c))` counts as styling `.a` alone.
for (const { owner, selector } of selectors)
  for (const name of namesIn(without(selector, /:(not|has)\(([^()]|\([^()]*\))*\)/g)))
    owners.set(name, (owners.get(name) ?? new Set()).add(owner))

/**
 * A name that stands just within `:has(…)` or `:not(…)` is missing from the map and counts as the
 * asker's own.
 */
const isOwn = (owner: string, name: string) =>
  [...(owners.get(name) ?? [owner])].every((each) => each === owner)

test('each rule of a subsystem names a class or an id of its own', () => {
  // `:has(…)` is kept here: a name within it can tie the rule to its subsystem.
  const strays = selectors.filter(
    ({ owner, selector }) =>
      owner !== 'kit' && !namesIn(without(selector, /:not\([^()]*\)/g)).some((name) => isOwn(owner, name)),
  )
  expect(strays.map(({ file, selector }) => `${file}: ${selector}`)).toEqual([])
})

test('templates take their classes from the kit or from their own subsystem', () => {
  const borrowed = files
    .filter((file) => /(?<!\.test)\.ts$/.test(file))
    .flatMap((file) =>
      [...read(file).matchAll(/class="([^"]*)"/g)]
        .flatMap(([, value]) => without(value!, /\$\{[^}]*\}/g).split(/\s+/))
        .filter((name) => {
          // A class that no collected sheet styles has no owners and passes; one that the kit
          // styles passes too, even if another subsystem refines it.
          const all = owners.get(`.${name}`)
          return all && !all.has('kit') && !all.has(ownerOf(file))
        })
        .map((name) => `${file}: ${name}`),
    )
  expect(borrowed).toEqual([])
})

const loadable = new Set(files.filter((file) => /\.(ts|css)$/.test(file)))

/** What a file loads along with itself, or `later`, when it is needed. */
function importsOf(file: string, later = false) {
  const found = later
    ? /\bimport\('(\.[^']+)'\)/g
    : /^(?:@?import|(?:import|export) (?!type )[^'(=]*? from) '(\.[^']+)'/gm
  // The path is tried as written, which finds sheets, and with `.ts`, which finds modules. Paths
  // that lead out of `client` match neither and drop out.
  return [...read(file).matchAll(found)].flatMap(([, path]) => {
    const place = posix.join(posix.dirname(file), path!)
    return [place, `${place}.ts`].filter((each) => loadable.has(each))
  })
}

function loadedWith(entries: readonly string[]) {
  const all = new Set(entries)
  // The loop over a Set also reaches what is added during it, so this follows the imports of
  // imports; a circle ends because a known file isn't added again.
  for (const file of all) for (const each of importsOf(file)) all.add(each)
  return [...all]
}

test('a screen loads the sheets of what it draws, whichever screens were opened before it', () => {
  const sheetsOf = groupBy(
    selectors.flatMap(({ file, selector }) =>
      namesIn(without(selector, /:not\(([^()]|\([^()]*\))*\)/g)).map((name) => ({ file, name })),
    ),
    ({ name }) => name,
  )
  // From a `${…}` this takes the words of the whole expression, variable names too; those without
  // a sheet are ignored below.
  const drawn = (file: string) =>
    [...read(file).matchAll(/class=("[^"]*"|\$\{[^}]*\})/g)].flatMap(
      ([, value]) => value!.match(/[\w-]+/g) ?? [],
    )
  const always = loadedWith(['main.ts', 'subsystems.ts'])
  const sources = files.filter((file) => /(?<!\.test)\.ts$/.test(file))
  const parts = groupBy(
    sources.flatMap((by) => importsOf(by, true).map((part) => ({ part, by }))),
    ({ part }) => part,
  )
  const missing = new Set<string>()
  for (const [part, loaders] of parts) {
    const own = loadedWith([part]).filter((file) => !always.includes(file))
    // What a screen loads later stands on that screen.
    const sheets = new Set([...always, ...own, ...loadedWith(loaders.map(({ by }) => by))])
    // A name is missing when it has sheets and none of them is loaded; one of several is enough.
    for (const file of own.filter((each) => each.endsWith('.ts')))
      for (const name of drawn(file))
        if (sheetsOf.get(`.${name}`)?.every((each) => !sheets.has(each.file))) missing.add(`${file}: ${name}`)
  }
  // Without this, a pattern that no longer finds imports would leave nothing to check, and the
  // test would pass.
  expect(parts.size).toBeGreaterThan(200)
  expect([...missing]).toEqual([])
})

/** How far a record is: `待审批: 'amber'`, `待开工: { tone: 'amber', … }` or `name: '待生产', tone: 'amber'`. */
const STATE =
  /(?:^\s*|[{,] )'?(\p{Script=Han}{2,})'?: (?:\{ (?:tone|colour): )?'(\w+|#\w+)'|'(\p{Script=Han}{2,})', (?:tone|colour): '(\w+|#\w+)'/gmu
const COLOURS = /^(blue|green|yellow|amber|red|pur|gray|#\w+)$/
/** Here the words are the steps of a scale: how much is left, how bad it burns. */
const SCALES = ['warehouse/stock/home.ts', 'park/fire/labels.ts']

test('a state has the same colour wherever it stands', () => {
  const tables = [
    ...files.map((file) => [file, () => read(file)] as const),
    ...readdirSync('api', { recursive: true, encoding: 'utf8' }).map(
      (file) => [file, () => readFileSync(`api/${file}`, 'utf8')] as const,
    ),
  ].filter(([file]) => /(?<!\.test)\.ts$/.test(file) && !SCALES.includes(file))
  // From a state to its colours, and from each colour to the last file that gave it, so that a
  // failure names where to look.
  const colours = new Map<string, Map<string, string>>()
  for (const [file, text] of tables)
    for (const [, key, first, name, second] of text().matchAll(STATE)) {
      // The pattern fills its first two groups for `待审批: 'amber'` and its last two for `name:
      // '待生产', tone: 'amber'`.
      const [state, colour] = [key ?? name!, first ?? second!]
      if (COLOURS.test(colour)) colours.set(state, (colours.get(state) ?? new Map()).set(colour, file))
    }
  expect(colours.size).toBeGreaterThan(100)
  expect([...colours].filter(([, each]) => each.size > 1)).toEqual([])
})

/** Those prices are texts from outside. */
const TYPED_PRICES = ['client/purchasing/market/market.ts']

test('money is written by the functions for it: ¥158.40, and not ¥158.4', () => {
  const all = ['client', 'server', 'api'].flatMap((folder) =>
    readdirSync(folder, { recursive: true, encoding: 'utf8' }).map((file) => `${folder}/${file}`),
  )
  const bare = all
    .filter((file) => /(?<!\.test|demo[\w-]*)\.ts$/.test(file) && !TYPED_PRICES.includes(file))
    .flatMap((file) =>
      (readFileSync(file, 'utf8').match(/¥\$\{(?:[a-z][\w.]*|fmt\(.*?\))\}/g) ?? []).map(
        (text) => `${file}: ${text}`,
      ),
    )
  // `¥${price}`, `¥${row.price}` and `¥${fmt(sum)}` are caught, a call to another function isn't.
  // The one place that may write the sign before a bare figure is in `api/money.ts`.
  expect(bare).toEqual(['api/money.ts: ¥${figure}'])
})
