/** What there is of all goods, against their safety lines. Every warning and every plan asks here. */
import { round } from '../../api/money'
import { isLow, isNear, SCARCE } from '../../api/warehouse/rules'
import type { StockLevel } from '../../api/warehouse/stock'
import { groupBy } from '../../api/groups'
import type { InCompany } from '../base/lists'
import { reckonedFrom } from '../base/reports'
import { spoiltTotals } from './batches'
import { STOCK_TRANSFERS } from './in-transit'
import { stockByCode } from './stock-rows'
import { inStockUnitIfKnown } from './stock-units'

/** By code, in the unit of its oldest row, with what has expired. */
export const stockLevels = reckonedFrom(['stock', 'stockTransfers', 'weights'], async (reading) => {
  const moving = groupBy(await STOCK_TRANSFERS.open(reading), ({ sku }) => sku)
  const levels = new Map<string, StockLevel>()
  for (const [code, rows] of await stockByCode(reading)) {
    const { sku, name, cat, unit, min, loc } = rows[0]!
    let qty = 0
    for (const part of [...rows, ...(moving.get(code) ?? [])])
      qty += (await inStockUnitIfKnown(reading, part, { sku, unit })) ?? 0
    levels.set(code, { sku, name, cat, unit, qty: round(qty, 6), min, loc })
  }
  return levels
})

/** The levels without what has expired, which nobody may use. */
export async function usableLevels(reading: InCompany) {
  const levels = new Map(await stockLevels(reading))
  for (const [sku, spoilt] of await spoiltTotals(reading)) {
    const level = levels.get(sku)
    if (level) levels.set(sku, { ...level, qty: Math.max(0, round(level.qty - spoilt, 6)) })
  }
  return levels
}

export const lowLevels = async (reading: InCompany) =>
  [...(await usableLevels(reading)).values()].filter(isLow)

export const scarceLevels = async (reading: InCompany) =>
  [...(await usableLevels(reading)).values()].filter((level) => isLow(level) || isNear(level, SCARCE))
