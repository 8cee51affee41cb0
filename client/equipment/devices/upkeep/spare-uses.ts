/** The table of the spare parts that repairs have taken. */
import type { SpareUse } from '../../../../api/equipment/devices/records'
import { roundedYuan, sum } from '../../../../api/money'
import { table } from '../../../kit/table'
import { short } from '../pieces'
import { SPARE_USES } from '../records'

const amountOf = ({ qty, price }: SpareUse) => qty * price

export function spareUseTable(none: string, withTotal = false) {
  return table(
    SPARE_USES.toReversed(),
    [
      ['维修单', ({ fid }) => fid],
      ['备件', ({ name }) => name, 'name'],
      ['数量', ({ qty }) => qty, 'n'],
      ['金额', (use) => roundedYuan(amountOf(use)), 'sum'],
      ['日期', ({ at }) => short(at)],
    ],
    { none, total: withTotal ? ['合计', '', '', roundedYuan(sum(SPARE_USES, amountOf)), ''] : undefined },
  )
}
