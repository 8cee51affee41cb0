/** Books the demonstration company's first rows as a user's actions would. */
import { DEMO_COMPANY, DEMO_PEOPLE } from '../../api/demo'
import { LINE_STORE, RAW_STORE } from '../../api/warehouse/rules'
import type { Change } from '../base/database'
import { demoDocuments, demoMaterials, demoStock } from './demo'
import { addDocument, documentNumber } from './documents/document-log'
import { bookStock } from './stock/stock'

/** What was picked for the work orders, and waits at the line. */
const AT_LINE = [
  ['WO-2202', 'P-009', 4],
  ['WO-2202', 'P-012', 6],
  ['WO-2202', 'P-015', 8],
  ['WO-2201', 'P-003', 12],
] as const

export async function stockTheDemo({ sql }: Change) {
  const { id: user, name } = DEMO_PEOPLE[0]!
  const change = { sql, session: { company: DEMO_COMPANY, user, name } }
  const rows = demoStock()
  const unstocked = demoMaterials()
    .filter(({ sku }) => !rows.some((row) => row.sku === sku))
    .map((material) => ({ ...material, wh: RAW_STORE, qty: 2 * material.min }))
  const lineOf = new Map(demoMaterials().map(({ sku, min }) => [sku, min]))
  const lines = [...rows, ...unstocked].map(({ sku, wh, qty, loc, name, unit, cat, min }) => {
    return { sku, wh, qty, loc, fresh: { name, unit, cat, min: lineOf.get(sku) ?? min } }
  })
  await bookStock(change, lines, { as: 'opening', rel: '' })
  for (const [wo, sku, qty] of AT_LINE) {
    const laid = { sku, wh: LINE_STORE, qty }
    await bookStock(
      change,
      [
        { ...laid, qty: -qty },
        { ...laid, wo },
      ],
      { as: 'opening', rel: '' },
    )
  }
  for (const document of demoDocuments()) await addDocument(change, document)
  // The next number follows those of the documents above.
  await documentNumber(change, 'W', 1190)
}
