/** The materials that a supplier can be said to deliver. */
import { groupBy } from '../../../api/groups'
import { sum } from '../../../api/money'
import { MAT_INV } from '../../production/orders/schedule/records'
import { WSTOCK } from '../../warehouse/stock/records'

interface Supplied {
  name: string
  spec?: string
  stock: number
  unit: string
  warn: number
}

/** By name: those of the schedule's store, then those that only the warehouse holds. Needs `WSTOCK`. */
export function suppliedMaterials() {
  const found = new Map<string, Supplied>()
  for (const material of MAT_INV) if (!found.has(material.name)) found.set(material.name, material)
  const bought = WSTOCK.filter(({ cat }) => !cat.includes('成品'))
  for (const [name, held] of groupBy(bought, (row) => row.name)) {
    const { unit, min: warn } = held[0]!
    if (!found.has(name)) found.set(name, { name, unit, warn, stock: sum(held, ({ qty }) => qty) })
  }
  return found
}

/** The stock codes of these materials, which an inbound document offers for their supplier. */
export function codesOf(names: readonly string[]) {
  return [...new Set(WSTOCK.filter(({ name }) => names.includes(name)).map(({ sku }) => sku))]
}
