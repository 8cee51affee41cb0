/**
 * What a company makes for its own stores, such as boards for its devices. It comes in at the cost of its material, so whoever uses it
 * bears that. Customers' goods lie there without a cost until they leave.
 */
import { round, sum, toYuan } from '../../../api/money'
import type { OwnGoods, WorkOrder } from '../../../api/production/orders/work-orders'
import { inUnit } from '../../../api/warehouse/units'
import type { InCompany } from '../../base/lists'
import { heldInWork } from '../../finance/ledger/sale-vouchers'
import { PICKS } from './records'

type Making = Pick<WorkOrder, 'no' | 'order' | 'stored'>

/** What the next goods of a work order have cost, which still makes as many as are `left`, these too. */
export async function costOfNext(
  reading: InCompany,
  { no, order, stored }: Making,
  qty: number,
  left: number,
) {
  const picked = sum(await PICKS.all(reading, { of: no }), ({ costs = [] }) =>
    sum(costs, (cost) => cost ?? 0),
  )
  const held = Math.min(picked - (stored?.cost ?? 0), toYuan(await heldInWork(reading, order)))
  return round(Math.max(0, held) * Math.min(1, qty / left))
}

/** What has come into the stores of a work order, with these goods; below 0, without them. */
export function withStored(stored: OwnGoods | undefined, goods: OwnGoods): OwnGoods {
  const { sku, unit, qty, cost } = stored ?? { ...goods, qty: 0, cost: 0 }
  return {
    sku,
    unit,
    qty: sum([qty, inUnit(goods.qty, goods.unit, unit) ?? 0]),
    cost: sum([cost, goods.cost]),
  }
}
