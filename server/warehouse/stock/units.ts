/** Quantities of goods in the unit in which the stock keeps them. */
import type { StockRow } from '../../../api/warehouse/stock'
import { asTyped, inUnit, type Converted, unitHint, wholePieces } from '../../../api/warehouse/units'
import { refuse } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'
import { weightOf } from './weights'

/** A quantity as somebody named it; in the stock's own unit where nobody could name another. */
interface Named {
  qty: number
  unit?: string
}

/** The quantity in the unit in which the material is kept there. Refuses one that can’t be. */
export async function inStockUnit(change: InCompany, line: Named, row: Partial<StockRow>) {
  const converted = await inStockUnitIfKnown(change, line, row)
  const { unit: given = '' } = line
  const { name, unit = '' } = row
  if (converted !== undefined) return wholePieces(converted, given, unit)
  return refuse(`「${name}」的库存按「${unit}」计量，无法按「${given}」登记\n${unitHint(given, unit)}`.trim())
}

/** As `inStockUnit`, but answers nothing where that refuses. */
export async function inStockUnitIfKnown(
  reading: InCompany,
  { qty, unit }: Named,
  { sku = '', unit: own }: Partial<StockRow>,
): Promise<Converted | undefined> {
  if (!unit || !own) return asTyped(qty)
  return inUnit(qty, unit, own) ?? inUnit(qty, unit, own, await weightOf(reading, sku))
}

/**
 * Converts the quantity of one row of some goods to the unit of another row. New rows have the unit of the first. What
 * lies in an older one whose unit can't be converted counts as nothing.
 */
export async function inUnitOfRow(
  reading: InCompany,
  qty: number,
  from?: Partial<StockRow>,
  to?: Partial<StockRow>,
): Promise<Converted> {
  return (await inStockUnitIfKnown(reading, { qty, unit: from?.unit }, to ?? {})) ?? asTyped(0)
}
