/** What the workbench tells of stock below its safety line. */
import type { Figure } from '../../../api/workbench/workbench'
import type { Teller } from '../../base/subsystem'
import { lowLevels } from './levels'
import { KEEPING } from '../masters/warehouses'

/**
 * Turns what `lowLevels` answers into one warning figure: three low codes give the value 3 and a
 * note with the first two names. Without any it answers undefined.
 */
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
