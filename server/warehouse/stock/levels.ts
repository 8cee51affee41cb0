/** What there is of all goods, against their safety lines. Every warning and every plan asks here. */
import { round, sum } from '../../../api/money'
import { isLow, isNear, SCARCE } from '../../../api/warehouse/rules'
import type { StockLevel, StockRow } from '../../../api/warehouse/stock'
import type { Figure } from '../../../api/workbench/workbench'
import { groupBy } from '../../../api/groups'
import type { InCompany } from '../../base/lists'
import { reckonedFrom } from '../../base/reports'
import type { Teller } from '../../base/subsystem'
import { KEEPING } from '../masters/warehouses'
import { STOCK_TRANSFERS } from './in-transit'
import { freeRowsOf, stockByCode, stockNearItsLine } from './rows'
import { inStockUnitIfKnown } from './units'
import { badStores, spoiltCodes, usableRowsOf } from './usable'

/**
 * The level of each code, in the unit of its oldest row; expired goods count. An action asks `levelOf` in its place: who reads
 * the whole stock collides with everybody who changes it.
 */
const stockLevels = reckonedFrom(['stock', 'stockTransfers', 'warehouses', 'weights'], async (reading) =>
  levelsFrom(reading, await stockByCode(reading)),
)

async function levelsFrom(reading: InCompany, stock: ReadonlyMap<string, readonly StockRow[]>) {
  const moving = groupBy(await coming(reading), ({ sku }) => sku)
  const levels = new Map<string, StockLevel>()
  for (const [code, rows] of stock) levels.set(code, await levelFrom(reading, rows, moving.get(code)))
  return levels
}

/** What is on its way to where it may be used. */
async function coming(reading: InCompany) {
  const bad = await badStores(reading)
  return (await STOCK_TRANSFERS.open(reading)).filter(({ toWh }) => !bad.has(toWh))
}

/** The level of one code. */
export async function levelOf(reading: InCompany, code: string) {
  const moving = (await coming(reading)).filter(({ sku }) => sku === code)
  return levelFrom(reading, await freeRowsOf(reading, code), moving)
}

async function levelFrom(
  reading: InCompany,
  rows: readonly StockRow[],
  moving: readonly { qty: number; unit: string }[] = [],
): Promise<StockLevel> {
  const { sku, name, cat, unit, min, loc } = rows[0]!
  let qty = 0
  for (const part of [...rows, ...moving])
    qty += part.unit === unit ? part.qty : ((await inStockUnitIfKnown(reading, part, { sku, unit })) ?? 0)
  return { sku, name, cat, unit, qty: round(qty, 6), min, loc }
}

/** The levels without what nobody may use. */
export const usableLevels = async (reading: InCompany) => withoutSpoilt(reading, await stockLevels(reading))

/** It is asked all day long, so it looks only at what may be low. */
export async function lowLevels(reading: InCompany) {
  const levels = await levelsFrom(reading, await stockNearItsLine(reading))
  return [...(await withoutSpoilt(reading, levels)).values()].filter(isLow)
}

export const scarceLevels = async (reading: InCompany) =>
  [...(await usableLevels(reading)).values()].filter((level) => isLow(level) || isNear(level, SCARCE))

async function withoutSpoilt(reading: InCompany, all: ReadonlyMap<string, StockLevel>) {
  const levels = new Map(all)
  for (const sku of await spoiltCodes(reading)) {
    const level = levels.get(sku)
    const spoilt = level ? sum(await usableRowsOf(reading, sku), (row) => row.spoilt) : 0
    if (spoilt) levels.set(sku, { ...level!, qty: round(level!.qty - spoilt, 6) })
  }
  return levels
}

/** What the workbench tells of stock below its safety line. */
export const stockWarnings: Teller<Figure> = {
  right: KEEPING,
  async tell(reading) {
    const low = await lowLevels(reading)
    if (!low.length) return undefined
    return {
      label: '库存预警',
      value: low.length,
      unit: '项',
      note: low
        .slice(0, 2)
        .map(({ name }) => name)
        .join(' / '),
      warns: true,
    }
  },
}
