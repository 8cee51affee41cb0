/** The material master as this page sees it. */
import { toldApart } from '../../../api/namesakes'
import type { Material } from '../../../api/warehouse/materials'
import { tag } from '../../kit/records'
import { mirror } from '../../shell/requests/mirrors'
import type { Colour } from '../../kit/colours'
import { categoryName } from '../stock/records'

export const MATERIALS = mirror('materials')

/** The materials as a field's choices. Namesakes differ by category, specification and code. */
export function materialChoices() {
  const marks = (material: Material) => {
    const { spec, sku } = material
    return [categoryName(material), spec !== '—' && spec, sku].filter(Boolean).join(' · ')
  }
  const names = toldApart(MATERIALS, ({ name }) => name, marks)
  return [...names].map(([{ sku, unit }, name]) => [sku, `${name}（${unit}）`] as const)
}

const KIND_COLOURS: Record<string, Colour> = { 原料: 'amber', 半成品: 'pur', 辅料: 'blue' }

/** The chip of a material's kind. */
export function kindTag(kind: string) {
  return tag(kind, KIND_COLOURS[kind])
}
