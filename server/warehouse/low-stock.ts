/** What the workbench tells of stock below its safety line. */
import type { Figure } from '../../api/workbench/workbench'
import { firstOf, type Teller, type Waiting } from '../base/subsystem'
import { lowLevels } from './levels'
import { KEEPING } from './warehouses'

/** Goods below their safety line wait for whoever keeps the warehouse. */
export const lowStock: Waiting<'stock'> = {
  type: 'stock',
  icon: '📦',
  name: '库存预警',
  title: '库存低于安全线，需要补货',
  sub: '有物料低于安全库存',
  right: KEEPING,
  async find(reading, most) {
    return firstOf(await lowLevels(reading), most, ({ sku, name, qty, unit, min, loc }) => {
      return { sku, name, qty, unit, safe: min, loc }
    })
  },
}

export const stockWarnings: Teller<Figure> = {
  right: KEEPING,
  async tell(reading) {
    const { count, items } = await lowStock.find(reading, 2)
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
