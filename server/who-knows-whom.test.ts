/** On the back end, subsystems look downwards. docs/reference.md says why these few look both ways. */
import { readdirSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'

const BOTH_WAYS = [
  'approval, purchasing',
  'approval, sales',
  'equipment, production',
  'finance, production',
  'finance, purchasing',
  'finance, sales',
  'finance, warehouse',
  'hr, production',
  'messaging, org',
  'production, sales',
  'purchasing, sales',
]

test('only these subsystems know each other', () => {
  const known = new Set<string>()
  for (const file of readdirSync(import.meta.dirname, { recursive: true, encoding: 'utf8' })) {
    const [own, ...inside] = file.split(path.sep)
    if (!inside.length || !/(?<!\.test)\.ts$/.test(file) || ['base', 'outside', 'testing'].includes(own!))
      continue
    const text = readFileSync(path.join(import.meta.dirname, file), 'utf8')
    for (const [, imported = ''] of text.matchAll(/(?:from|import) '(\.[^']+)'/g)) {
      const [other, ...within] = path.join(path.dirname(file), imported).split(path.sep)
      if (within.length && other !== own) known.add(`${own}, ${other}`)
    }
  }
  const both = [...known].filter((pair) => {
    const [one, other] = pair.split(', ')
    return one! < other! && known.has(`${other}, ${one}`)
  })
  expect(both.toSorted()).toEqual(BOTH_WAYS)
})
