import { placeOf, stackCodes } from '../../../api/warehouse/rules'
import type { Warehouse } from '../../../api/warehouse/stock'

/** The locations that every warehouse has: A-01 to D-05. */
export const LOCATIONS = [...'ABCD'].flatMap((aisle) => [1, 2, 3, 4, 5].map((place) => `${aisle}-0${place}`))

/** What a document in that warehouse can name: where the goods lie now, its own positions, and the usual locations. */
export function locationsOf(warehouse: Warehouse, ...present: string[]) {
  const usual = new Map(LOCATIONS.map((loc) => [placeOf(loc), loc]))
  const own = stackCodes(warehouse).map((code) => usual.get(code) ?? code)
  return [...new Map([...LOCATIONS, ...own, ...present].map((loc) => [placeOf(loc), loc])).values()]
}
