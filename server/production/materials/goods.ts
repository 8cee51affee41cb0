/** Goods that a form names by a typed text. */
import { MATERIALS } from '../../warehouse/materials'
import { refuse } from '../../base/refusal'
import type { InCompany } from '../../base/lists'
import { stockRows } from '../../warehouse/stock'
import { ASM_BOM, SEMI_COST } from './records'

/**
 * Answers with the goods that a typed name or code means. What the company doesn't know yet has an empty code. Of two
 * that share a name, the user has to type the code.
 */
export async function goodsNamed(reading: InCompany) {
  const known = [
    ...(await stockRows(reading)),
    ...(await MATERIALS.all(reading)),
    ...(await SEMI_COST.all(reading)),
    ...(await ASM_BOM.all(reading)),
  ]
  const names = new Map(known.toReversed().map(({ sku, name }) => [sku, name]))
  const codes = new Map<string, string[]>()
  for (const [sku, name] of names) codes.set(name, [sku, ...(codes.get(name) ?? [])])

  return (typed: string) => {
    const text = typed.trim()
    if (names.has(text)) return { sku: text, name: names.get(text)! }
    const [sku = '', ...others] = codes.get(text) ?? []
    if (others.length)
      refuse(`有 ${others.length + 1} 种物料叫「${text}」，请改填其编码：${[sku, ...others].join(' 或 ')}`)
    return { sku, name: text }
  }
}
