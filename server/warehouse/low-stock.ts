/** What the workbench tells of stock below its safety line. */
import type { StockRow } from '../../api/warehouse/stock'
import type { Figure } from '../../api/workbench/workbench'
import { reckonedFrom } from '../base/reports'
import type { Teller, Waiting } from '../base/subsystem'
import { KEEPING } from './warehouses'

/** Nobody is told of more rows than these. */
const MOST = 50

const low = reckonedFrom(['stock'], ({ sql, session: { company } }) => {
  return sql<StockRow & { count: number }>`
    select name, qty, unit, min, loc, count(*) over () as count
    from stock where company = ${company} and qty < min order by place limit ${MOST}`
})

/** Rows below their safety line wait for whoever keeps the warehouse. */
export const lowStock: Waiting<'stock'> = {
  type: 'stock',
  icon: '📦',
  name: '库存预警',
  title: '库存低于安全线，需要补货',
  sub: '有物料低于安全库存',
  right: KEEPING,
  async find(sql, session, most) {
    const rows = await low({ sql, session })
    const items = rows
      .slice(0, most)
      .map(({ name, qty, unit, min, loc }) => ({ name, qty, unit, safe: min, loc }))
    return { count: rows[0]?.count ?? 0, items }
  },
}

export const stockWarnings: Teller<Figure> = {
  right: KEEPING,
  async tell(sql, caller) {
    const { count, items } = await lowStock.find(sql, caller, 2)
    if (!count) return undefined
    return {
      label: '库存预警',
      value: count,
      unit: '项',
      note: items.map(({ name }) => name).join(' / '),
      warns: true,
    }
  },
}
