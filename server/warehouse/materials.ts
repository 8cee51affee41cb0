/** The material master's rows. What enters and edits them is in `material-master.ts`. */
import type { Material } from '../../api/warehouse/materials'
import { type InCompany, list } from '../base/lists'
import { demoMaterials } from './demo'

/** `{ of: name }` finds a material by its name. */
export const MATERIALS = list('materials', {
  key: 'sku',
  held: true,
  of: ({ name }) => name,
  read: 'member',
  hidden: ({ seesPrices }) => (seesPrices ? [] : ['price']),
  demo: demoMaterials,
})

type FirstField =
  'sku' | 'name' | 'cat' | 'spec' | 'unit' | 'vendor' | 'price' | 'min' | 'shelf' | 'std' | 'use' | 'loc'
/** What materials hold in a field that is younger than they are. The compiler asks for each that isn't optional. */
export const LATER_FIELDS: Omit<Material, FirstField> = {}

export async function materialsByCode(reading: InCompany) {
  return new Map((await MATERIALS.all(reading)).map((material) => [material.sku, material]))
}
