/** How an order of the chain gets its work orders. */
import { round, sum } from '../../../../api/money'
import {
  ByOrder,
  type ChainOrder,
  type ChainOrdersApi,
  type ChainWorkOrder,
} from '../../../../api/sales/orders/chain'
import { isDispatched, leftOf, unmadeOf } from '../../../../api/sales/orders/rules'
import { SO, SO_STATES, WO, WO_STATES } from '../../../../api/sales/orders/states'
import { dayText } from '../../../../api/times'
import { type Endpoints, refuse, audit } from '../../../base/endpoints'
import type { InCompany } from '../../../base/lists'
import { monthly } from '../../../base/numbers'
import { tellOfShortage } from '../materials/mrp'
import { matsOf, needsOf } from '../materials/product-bills'
import { CHAIN_EDIT, CHAIN_WORK } from '../records'
import { orderOf, productOf, storeOrder } from './store'

export const chainMaking: Endpoints<Pick<ChainOrdersApi, 'POST /so/to-wo'>> = {
  'POST /so/to-wo': {
    right: CHAIN_EDIT,
    body: ByOrder,
    async run(change) {
      const order = await orderOf(change, change.body.order_id)
      if (isDispatched(order)) refuse('该订单已派工，请在「生产工单」里跟进')
      const wanted = unplanned(order, await CHAIN_WORK.all(change, { of: order.id }))
      if (!SO_STATES[order.status].unmade || !wanted.some(Boolean)) refuse('该订单已生成过工单')
      await makeWorkOrders(change, order, wanted)
      await audit(change, '订单转生产', order.order_no)
      await tellOfShortage(change, order)
      return { created: wanted.filter(Boolean).length }
    },
  },
}

/** How much of each line no work order is under way for. */
export function unplanned({ items }: ChainOrder, work: readonly ChainWorkOrder[]) {
  return items.map((line, item) => {
    const open = work.filter((each) => each.item === item && WO_STATES[each.status].open)
    return Math.max(0, round(unmadeOf(line) - sum(open, leftOf), 6))
  })
}

/** A work order for so much of each line, with what the product's bill needs for it. */
export async function makeWorkOrders(
  change: InCompany,
  order: ChainOrder,
  wanted: readonly number[] = order.items.map(({ qty }) => qty),
) {
  const needsFor = await needsOf(change)
  for (const [item, line] of order.items.entries()) {
    const qty = wanted[item]
    if (!qty) continue
    const id = await CHAIN_WORK.newKey(change, Number)
    await CHAIN_WORK.put(change, {
      id,
      wo_no: monthly('MO')(id),
      order_id: order.id,
      order_no: order.order_no,
      item,
      product_name: productOf(line) || '—',
      customer_name: order.customer_name,
      ps: dayText(),
      pe: order.dd,
      line_name: '',
      qty,
      done_qty: 0,
      unit: line.unit,
      status: WO.waiting,
      issued: false,
      mats: matsOf(needsFor(line, qty)),
      reports: [],
    })
  }
  await storeOrder(change, { ...order, status: SO.making })
}
