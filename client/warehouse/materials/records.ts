/** The material master as this page sees it. */
import { tag } from '../../kit/figures'
import { mirror } from '../../shell/mirrors'
import type { Colour } from '../../kit/colours'

export const MATERIALS = mirror('materials')

const KIND_COLOURS: Record<string, Colour> = { 原料: 'amber', 半成品: 'pur', 辅料: 'blue' }

/** The chip of a material's kind. */
export function kindTag(kind: string) {
  return tag(kind, KIND_COLOURS[kind])
}
