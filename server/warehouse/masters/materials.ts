/** The material master's rows. What enters and edits them is in `material-master.ts`. */
import { type InCompany, list } from '../../base/lists'
import { demoMaterials } from '../demo'

/** `{ of: name }` finds a material by its name. */
export const MATERIALS = list('materials', {
  key: 'sku',
  held: true,
  of: ({ name }) => name,
  read: 'member',
  seesAll: ({ seesPrices }) => seesPrices,
  othersSee: 'sku name cat unit spec std vid vendor supplied min shelf use loc',
  demo: demoMaterials,
})

export async function materialsByCode(reading: InCompany) {
  return new Map((await MATERIALS.all(reading)).map((material) => [material.sku, material]))
}
