/** What there is of all goods, against their safety lines. Every warning and every plan asks here. */
import { groupBy } from '../../../api/groups'
import { round, sum } from '../../../api/money'
import { rest } from '../../../api/purchasing/amounts'
import { isLow, isNear, LINE_STORE, SCARCE } from '../../../api/warehouse/rules'
import type { StockLevel, StockRow } from '../../../api/warehouse/stock'
import type { Figure } from '../../../api/workbench/workbench'
import type { InCompany } from '../../base/lists'
import type { Teller } from '../../base/subsystem'
import { KEEPING } from '../masters/warehouses'
import { STOCK_TRANSFERS } from './in-transit'
import { rowsOf, stockNearItsLine } from './rows'
import { sharedInAll } from './shares'
import { inUnitOfRow } from './units'
import { badStores, spoiltCodes, spoiltParts, usableOf, usableRowsOf, usableStock } from './usable'

/** What there is of each code and may be used, in the unit of its oldest row. */
export const usableLevels = async (reading: InCompany) => levelsFrom(reading, await usableStock(reading))

/** It is asked all day long, so it looks only at what may be low: also codes of which some are spoilt. */
export async function lowLevels(reading: InCompany) {
  const [near, spoilt] = [await stockNearItsLine(reading), await spoiltCodes(reading)]
  const known = new Set(near.map(({ sku }) => sku))
  for (const sku of spoilt) if (!known.has(sku)) near.push(...(await rowsOf(reading, sku)))
  const levels = await levelsFrom(reading, await usableOf(reading, near, spoilt))
  return [...levels.values()].filter(isLow)
}

export const scarceLevels = async (reading: InCompany) =>
  [...(await usableLevels(reading)).values()].filter((level) => isLow(level) || isNear(level, SCARCE))

/** The level of one code, for an action: who reads the whole stock collides with everybody who changes it. */
export const levelOf = async (reading: InCompany, code: string) =>
  levelFrom(reading, await usableRowsOf(reading, code), await coming(reading))

async function levelsFrom(reading: InCompany, stock: readonly StockRow[]) {
  const [moving, shared] = [await coming(reading), await sharedInAll(reading)]
  const levels = new Map<string, StockLevel>()
  for (const [code, rows] of groupBy(stock, ({ sku }) => sku)) {
    const free = rows.map((row) =>
      row.wh === LINE_STORE ? { ...row, qty: rest(row.qty, shared.get(code) ?? 0) } : row,
    )
    levels.set(code, await levelFrom(reading, free, moving))
  }
  return levels
}

/** What is on its way to where it may be used, and how much of it has expired, in the unit of the code's oldest row. */
async function coming(reading: InCompany) {
  const [bad, spoilt] = [await badStores(reading), await spoiltParts(reading)]
  const moving = (await STOCK_TRANSFERS.open(reading)).filter(({ toWh }) => !bad.includes(toWh))
  return moving.map((each) => {
    return { ...each, expired: sum(spoilt, ({ wh, qty }) => (wh === each.no ? qty : 0)) }
  })
}

async function levelFrom(
  reading: InCompany,
  rows: readonly StockRow[],
  moving: Awaited<ReturnType<typeof coming>>,
): Promise<StockLevel> {
  const { sku, name, cat, unit, min, loc } = rows[0]!
  const own = moving.filter((each) => each.sku === sku)
  let qty = -sum(own, ({ expired }) => expired)
  for (const part of [...rows, ...own]) qty += await inUnitOfRow(reading, part.qty, part, rows[0])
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
