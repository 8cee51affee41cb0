/** How an order of the chain gets its work orders. */
import { round, sum } from '../../../api/money'
import {
  ByOrder,
  type ChainOrder,
  type ChainOrdersApi,
  type ChainWorkOrder,
} from '../../../api/sales/orders/chain'
import { materialFor, unmadeOf } from '../../../api/sales/orders/rules'
import { SO, SO_STATES, WO, WO_STATES } from '../../../api/sales/orders/states'
import { dayText } from '../../../api/times'
import { type Endpoints, refuse } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'
import { monthly } from '../../base/numbers'
import { audit } from '../../base/audit'
import { billsOf } from './product-bills'
import { CHAIN_EDIT, CHAIN_WORK } from './records'
import { orderOf, productOf, storeOrder } from './chain-store'

/**
 * Turns what is still unmade of a sales order into work orders for production. The endpoint
 * compares the order's lines with the work orders that already exist for it, refuses when nothing
 * is left to plan, and otherwise writes one work order per wanted line and moves the order to
 * `SO.making`. The quantities travel as an array in the order of `order.items`, and a work order
 * stores the line's index as `item`, so both depend on lines keeping their positions.
 */
export const chainMaking: Endpoints<Pick<ChainOrdersApi, 'POST /so/to-wo'>> = {
  'POST /so/to-wo': {
    right: CHAIN_EDIT,
    body: ByOrder,
    async run(change) {
      const order = await orderOf(change, change.body.order_id)
      if (order.dispatched) refuse('该订单已派工，请在「生产工单」里跟进')
      const wanted = unplanned(order, await CHAIN_WORK.all(change, { of: order.id }))
      if (!SO_STATES[order.status].unmade || !wanted.some(Boolean)) refuse('该订单已生成过工单')
      await makeWorkOrders(change, order, wanted)
      await audit(change, '订单转生产', order.order_no)
      return { created: wanted.filter(Boolean).length }
    },
  },
}

/** How much of each line no work order is under way for. */
export function unplanned({ items }: ChainOrder, work: readonly ChainWorkOrder[]) {
  // With 100 unmade and an open work order of 60 that has 20 done and 5 spoilt, 35 are still to
  // come from it, so 65 are wanted.
  return items.map((line, item) => {
    const open = work.filter((each) => each.item === item && WO_STATES[each.status].open)
    return Math.max(0, round(unmadeOf(line) - sum(open, leftOf), 4))
  })
}

/** What a work order has still to make. What it has spoilt isn't made again. */
export const leftOf = ({ qty, done_qty, reports }: ChainWorkOrder) =>
  Math.max(0, round(qty - done_qty - sum(reports, ({ bad_qty }) => bad_qty), 4))

/** A work order for so much of each line, with what the product's bill needs for it. */
export async function makeWorkOrders(
  change: InCompany,
  order: ChainOrder,
  wanted: readonly number[] = order.items.map(({ qty }) => qty),
) {
  const bills = await billsOf(change)
  for (const [item, line] of order.items.entries()) {
    const qty = wanted[item]
    // A line that open work already covers has 0 here and gets no work order.
    if (!qty) continue
    // A product without a bill still gets its work order, with empty `mats`.
    const bill = bills.get(line.product_code) ?? []
    const id = await CHAIN_WORK.newKey(change, Number)
    await CHAIN_WORK.put(change, {
      id,
      wo_no: monthly('MO')(id),
      order_id: order.id,
      item,
      product_name: productOf(line) || bill[0]?.product_name || '—',
      customer_name: order.customer_name,
      ps: dayText(),
      pe: order.dd,
      line_name: '',
      qty,
      done_qty: 0,
      status: WO.waiting,
      issued: false,
      mats: bill.map((each) => ({
        sku: each.sku,
        mat_name: each.mat_name,
        need_qty: materialFor(each, qty),
        issued_qty: 0,
      })),
      reports: [],
    })
  }
  // The status comes last, after the work orders it speaks for are stored.
  await storeOrder(change, { ...order, status: SO.making })
}
