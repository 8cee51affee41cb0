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
import { missingParts } from '../materials/own-parts'
import { madeBy, matsOf, needsOf } from '../materials/product-bills'
import { CHAIN_EDIT, CHAIN_WORK } from '../records'
import { orderOf, productOf, storeOrder } from './store'

export const chainMaking: Endpoints<Pick<ChainOrdersApi, 'POST /so/to-wo'>> = {
  'POST /so/to-wo': {
    right: CHAIN_EDIT,
    body: ByOrder,
    async run(change, { order_id }) {
      const order = await orderOf(change, order_id)
      // Where production makes the products, the parts that they lack are still made here.
      const dispatched = isDispatched(order)
      const wanted = dispatched ? [] : unplanned(order, await CHAIN_WORK.all(change, { of: order.id }))
      const created = SO_STATES[order.status].unmade ? await makeWorkOrders(change, order, wanted) : 0
      if (!created) refuse(dispatched ? '该订单已派工，请在「生产工单」里跟进' : '该订单已生成过工单')
      await audit(change, '订单转生产', order.order_no)
      await tellOfShortage(change, order)
      return { created }
    },
  },
}

/** How much of each line no work order is under way for. */
export function unplanned({ items }: ChainOrder, work: readonly ChainWorkOrder[]) {
  return items.map((line, item) => {
    const open = work.filter((each) => each.item === item && !each.part && WO_STATES[each.status].open)
    return Math.max(0, round(unmadeOf(line) - sum(open, leftOf), 6))
  })
}

/**
 * A work order for so much of each line, with what the product's bill needs for it, and one for each part that the company makes
 * itself and lacks. Answers how many they are.
 */
export async function makeWorkOrders(
  change: InCompany,
  order: ChainOrder,
  wanted: readonly number[] = order.items.map(({ qty }) => qty),
) {
  const needsFor = await needsOf(change)
  const { id: order_id, order_no, customer_name, dd: pe } = order
  let created = 0
  async function make(work: Pick<ChainWorkOrder, 'item' | 'part' | 'product_name' | 'qty' | 'unit'>) {
    const id = await CHAIN_WORK.newKey(change, Number)
    await CHAIN_WORK.put(change, {
      id,
      wo_no: monthly('MO')(id),
      order_id,
      order_no,
      ...work,
      customer_name,
      ps: dayText(),
      pe,
      line_name: '',
      done_qty: 0,
      status: WO.waiting,
      issued: false,
      mats: matsOf(needsFor(madeBy(order, work), work.qty)),
      reports: [],
    })
    created++
  }
  for (const [item, line] of order.items.entries()) {
    const qty = wanted[item]
    if (qty) await make({ item, product_name: productOf(line) || '—', qty, unit: line.unit })
  }
  await storeOrder(change, { ...order, status: SO.making })
  for (const { sku: part, name, unit, qty } of (await missingParts(change))(order))
    await make({ item: 0, part, product_name: name, qty, unit })
  return created
}
