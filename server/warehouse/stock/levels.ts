/** What there is of all goods, against their safety lines. Every warning and every plan asks here. */
import { round } from '../../../api/money'
import { isLow, isNear, SCARCE } from '../../../api/warehouse/rules'
import type { StockLevel, StockRow } from '../../../api/warehouse/stock'
import type { Figure } from '../../../api/workbench/workbench'
import type { InCompany } from '../../base/lists'
import type { Teller } from '../../base/subsystem'
import { KEEPING } from '../masters/warehouses'
import { STOCK_TRANSFERS } from './in-transit'
import { stockByCode, stockNearItsLine } from './rows'
import { inUnitOfRow } from './units'
import { badStores, spoiltCodes, usableRowsOf } from './usable'

/** What there is of each code and may be used, in the unit of its oldest row. */
export const usableLevels = async (reading: InCompany) => levelsFrom(reading, await stockByCode(reading))

/** It is asked all day long, so it looks only at what may be low. */
export async function lowLevels(reading: InCompany) {
  const levels = await levelsFrom(reading, await stockNearItsLine(reading))
  return [...levels.values()].filter(isLow)
}

export const scarceLevels = async (reading: InCompany) =>
  [...(await usableLevels(reading)).values()].filter((level) => isLow(level) || isNear(level, SCARCE))

/** The level of one code, for an action: who reads the whole stock collides with everybody who changes it. */
export const levelOf = async (reading: InCompany, code: string) =>
  levelFrom(reading, await usableRowsOf(reading, code), await coming(reading))

async function levelsFrom(reading: InCompany, stock: Map<string, readonly StockRow[]>) {
  for (const sku of await spoiltCodes(reading)) {
    const usable = await usableRowsOf(reading, sku)
    // A batch may be entered by hand before the stores know its goods.
    if (usable.length) stock.set(sku, usable)
  }
  const moving = await coming(reading)
  const levels = new Map<string, StockLevel>()
  for (const [code, rows] of stock) levels.set(code, await levelFrom(reading, rows, moving))
  return levels
}

/** What is on its way to where it may be used. */
async function coming(reading: InCompany) {
  const bad = await badStores(reading)
  return (await STOCK_TRANSFERS.open(reading)).filter(({ toWh }) => !bad.has(toWh))
}

async function levelFrom(
  reading: InCompany,
  rows: readonly StockRow[],
  moving: Awaited<ReturnType<typeof coming>>,
): Promise<StockLevel> {
  const { sku, name, cat, unit, min, loc } = rows[0]!
  let qty = 0
  for (const part of [...rows, ...moving.filter((each) => each.sku === sku)])
    qty += await inUnitOfRow(reading, part.qty, part, rows[0])
  return { sku, name, cat, unit, qty: round(qty, 6), min, loc }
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
