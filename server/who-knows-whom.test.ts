/** On the back end, subsystems look downwards. Only a few look both ways, and each of these for a reason. */
import { readdirSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'

/** Each pair with the reason. */
const BOTH_WAYS = {
  'approval, purchasing': 'no invoice is used twice, and a flow’s conditions know suppliers',
  'approval, sales': 'quotes need consent, and a flow’s conditions know customers',
  'equipment, production': 'what is made gets inspected, and the boards of quality and energy count it',
  'finance, production': 'work posts its vouchers, and costs are reckoned from its records',
  'finance, purchasing': 'as production',
  'finance, sales': 'as production',
  'finance, warehouse': 'as production',
  'hr, production':
    'wages come from what was reported, and a night’s report belongs to the day of the worker’s punch',
  'messaging, org': 'people are told by notices',
  'production, sales': 'an order is made by work orders, and counts as made when they are',
  'purchasing, sales': 'the material plan of orders counts what suppliers will bring',
}

// Collects imports between subsystems as pairs of importer and imported, then keeps those that
// also occur the other way round.
test('only these subsystems know each other', () => {
  const known = new Set<string>()
  for (const file of readdirSync(import.meta.dirname, { recursive: true, encoding: 'utf8' })) {
    const [own, ...inside] = file.split(path.sep)
    // Files directly in this folder belong to no subsystem, and tests don't count as importers.
    if (!inside.length || !/(?<!\.test)\.ts$/.test(file) || ['base', 'outside', 'testing'].includes(own!))
      continue
    const text = readFileSync(path.join(import.meta.dirname, file), 'utf8')
    // Type imports count too; packages don't, as their names don't begin with a dot.
    for (const [, imported = ''] of text.matchAll(/(?:from|import) '(\.[^']+)'/g)) {
      // Resolved from the importing file: in warehouse/undoing.ts, '../base/audit' gives base. A
      // path out of this folder gives '..', which never pairs, as no file here has that as its
      // own.
      const [other, ...within] = path.join(path.dirname(file), imported).split(path.sep)
      if (within.length && other !== own) known.add(`${own}, ${other}`)
    }
  }
  const both = [...known].filter((pair) => {
    const [one, other] = pair.split(', ')
    // Of two mirrored entries, the one in alphabetical order stays.
    return one! < other! && known.has(`${other}, ${one}`)
  })
  // The keys have to stand sorted, and a listed pair that no longer looks both ways fails too.
  expect(both.toSorted()).toEqual(Object.keys(BOTH_WAYS))
})
