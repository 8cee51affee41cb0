/** The table of the spare parts that repairs have taken. */
import type { SpareUse } from '../../../../api/equipment/devices/records'
import { roundedYuan } from '../../../../api/money'
import { shortDay } from '../../../../api/times'
import { table } from '../../../kit/table'
import { windowOf } from '../../../shell/requests/mirrors'
import { reach } from '../../../shell/requests/reach'

const usesReach = reach()
export const loadSpareUses = () => windowOf('spareUses', { newest: usesReach.newest })

/** `total` is what all of them have cost, also those that aren't shown. */
export function spareUseTable(uses: { rows: SpareUse[]; more: boolean }, none: string, total?: number) {
  return [
    table(
      uses.rows,
      [
        ['维修单', ({ fid }) => fid],
        ['备件', ({ name }) => name, 'name'],
        ['数量', ({ qty }) => qty, 'n'],
        ['金额', ({ qty, price }) => roundedYuan(qty * price), 'sum'],
        ['日期', ({ at }) => shortDay(at)],
      ],
      { none, total: total === undefined ? undefined : ['合计', '', '', roundedYuan(total), ''] },
    ),
    usesReach.more('显示更早的领用', uses.more),
  ]
}
