/** The materials that a supplier can be said to deliver. */
import { groupBy } from '../../../api/groups'
import { sum } from '../../../api/money'
import { toldApart } from '../../../api/namesakes'
import { isLow } from '../../../api/warehouse/rules'
import { LOCAL_MATERIALS } from '../../production/orders/schedule/records'
import type { LocalMaterial } from '../../production/orders/schedule/types'
import { stockRowOf, usableStock } from '../../warehouse/stock/records'

interface Supplied {
  name: string
  spec?: string
  stock: number
  unit: string
  isLow: boolean
}

const suppliedHere = ({ name, spec, stock, unit, warn }: LocalMaterial): Supplied => {
  return { name, spec, stock, unit, isLow: stock <= warn }
}

/**
 * As a supplier's `mats` names them: the warehouse's materials by their codes, and those that only the schedule's own
 * store on this device has, by their names. That store's figures go first. Needs `WSTOCK` and `WAREHOUSES`.
 */
export function suppliedMaterials() {
  const local = new Map<string, Supplied>(
    LOCAL_MATERIALS.toReversed().map((material) => [material.name, suppliedHere(material)]),
  )
  const found = new Map<string, Supplied>()
  const bought = usableStock().filter(({ cat }) => !cat.includes('成品'))
  for (const [sku, held] of groupBy(bought, (row) => row.sku)) {
    const { name, unit } = held[0]!
    const stock = sum(held, ({ qty }) => qty)
    found.set(sku, local.get(name) ?? { name, unit, stock, isLow: held.some(isLow) })
  }
  const known = new Set(bought.map(({ name }) => name))
  for (const material of LOCAL_MATERIALS)
    if (!known.has(material.name)) found.set(material.name, suppliedHere(material))
  return found
}

/** The materials as a field's choices. Namesakes differ by their codes. */
export function suppliedChoices() {
  const all = [...suppliedMaterials()]
  const names = toldApart(
    all,
    ([, { name }]) => name,
    ([material]) => material,
  )
  return [...names].map(([[material], name]) => [material, name] as const)
}

/** The present name of a material that a supplier delivers. */
export const suppliedName = (material: string) => stockRowOf(material)?.name ?? material
