/** Lets the compiler say whether JSON has the form that its type promises. It knows JSON as a type too: that of its very values. */
import { spawnSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

export interface Typed {
  /** Where it stands, as the complaint names it. */
  place: string
  /** What it should be, in terms of `Api`, `Lists` and `Columns`. */
  type: string
  json: string
}

const ROOT = join(import.meta.dirname, '../..')
const from = (file: string) => JSON.stringify(join(ROOT, file))
const HEAD = [
  `import type { Api } from ${from('api/contract')}`,
  `import type { Lists } from ${from('api/records')}`,
  `import type { JSON_COLUMNS } from ${from('server/testing/json-columns')}`,
  'type Columns = typeof JSON_COLUMNS',
  'declare function fits<Type>(json: Type): void',
]

/** What doesn't fit, and why. `called` says in the complaint what the JSON is, in place of all its values. */
export function unfitting(values: Typed[], called: string) {
  const lines = values.map(({ type, json }) => `fits<${type}>(null! as ${json})`)
  const complaints = compile([...HEAD, ...lines]).map(({ line, text }) => {
    const place = values[line - HEAD.length - 1]?.place ?? `line ${line}`
    return `${place}: ${shortened(text, called)}`
  })
  return [...new Set(complaints)]
}

/** What the compiler says of these lines: of each error its last sentence, which names the cause. */
function compile(lines: string[]) {
  const folder = mkdtempSync(join(tmpdir(), 'factory-typed-'))
  try {
    writeFileSync(join(folder, 'typed.ts'), lines.join('\n'))
    const compilerOptions = { types: [], noUnusedLocals: false }
    writeFileSync(
      join(folder, 'tsconfig.json'),
      JSON.stringify({
        extends: join(ROOT, 'tsconfig.json'),
        include: [],
        // What subsystems tell each other of is declared in many files.
        files: ['typed.ts', join(ROOT, 'server/subsystems.ts')],
        compilerOptions,
      }),
    )
    const compiler = join(ROOT, 'node_modules/typescript/bin/tsc')
    const options = [compiler, '-p', folder, '--pretty', 'false']
    const { stdout, status } = spawnSync(process.execPath, options, { encoding: 'utf8' })
    const errors = [...stdout.matchAll(/typed\.ts\((\d+),.*?: error \w+: (.*(?:\n .*)*)/g)]
    if (status !== 0 && !errors.length) throw new Error(`The compiler has failed: ${stdout}`)
    return errors.map(([, line, text]) => ({ line: Number(line), text: text!.split('\n').at(-1)! }))
  } finally {
    rmSync(folder, { recursive: true })
  }
}

/** Without the values themselves, which the compiler shows as a type. */
const shortened = (text: string, called: string) =>
  text
    .trim()
    .replace(/ in type '\{.*?'(?= but )/, ` in ${called}`)
    .replace(/^Type '\{.*?'(?= is )/, `Something in ${called}`)
