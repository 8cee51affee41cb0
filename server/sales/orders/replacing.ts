/** A customer gets other goods for those that came back, and not the money. */
import { BOOKKEEPING } from '../../../api/finance/duties'
import { round } from '../../../api/money'
import {
  ByOrder,
  type ChainOrder,
  type ChainOrdersApi,
  type OrderLine,
} from '../../../api/sales/orders/chain'
import { rest } from '../../../api/purchasing/amounts'
import { replacementsSent, unsentOf } from '../../../api/sales/orders/rules'
import { SO_STATES } from '../../../api/sales/orders/states'
import { audit, type Endpoints, refuse } from '../../base/endpoints'
import type { Acting } from '../../base/lists'
import { notifyThoseWho } from '../../messaging/notices'
import { orderOf, productOf, storeOrder, toReplace, withProduced } from './chain/store'
import { reopen } from './dispatch'
import { CHAIN_EDIT } from './records'

export const replacing: Endpoints<Pick<ChainOrdersApi, 'POST /so/replace'>> = {
  'POST /so/replace': {
    right: CHAIN_EDIT,
    body: ByOrder,
    async run(change, { order_id }) {
      const order = await orderOf(change, order_id)
      const again = toReplace(order)
      if (!again.some(Boolean)) refuse('没有要补发的退货')
      const isOpen = SO_STATES[order.status].open
      // What a line lacked when its order was closed early isn't wanted any more.
      const wanted = order.items.map((line) =>
        isOpen ? line : { ...line, qty: Math.min(line.qty, line.delivered_qty) || line.qty },
      )
      const items = replaced(wanted, again)
      await (isOpen ? storeOrder(change, withProduced(order, items)) : reopen(change, { ...order, items }))
      const text = await tell(change, order, again, '↩ 客户退货改为补发，应收不变')
      await audit(change, '退货补发', text)
    },
  },
}

/** The lines of an order that ends early. What was to replace other goods, and hasn't left, is the customer's money again. */
export async function endReplacing(change: Acting, order: ChainOrder, items: OrderLine[]) {
  const missing = items.map((line) => {
    return Math.min(unsentOf(line), rest(line.replaced ?? 0, replacementsSent(line)))
  })
  if (!missing.some(Boolean)) return items
  await tell(change, order, missing, '↩ 客户退货不再补发，请核对应收和发票')
  return replaced(
    items,
    missing.map((qty) => -qty),
  )
}

/** So much more of each line replaces what came back of it. */
const replaced = (items: readonly OrderLine[], more: readonly number[]) =>
  items.map((line, item) => {
    const qty = more[item]!
    if (!qty) return line
    return {
      ...line,
      qty: round(line.qty + qty, 6),
      replaced: round((line.replaced ?? 0) + qty, 6) || undefined,
      paidFirst: round(line.delivered_qty - replacementsSent(line), 6),
      returned_qty: round((line.returned_qty ?? 0) - qty, 6) || undefined,
    }
  })

async function tell(
  change: Acting,
  { order_no, customer_name, items }: ChainOrder,
  goods: readonly number[],
  title: string,
) {
  const named = items.flatMap((line, item) =>
    goods[item] ? `${productOf(line)} ${goods[item]} ${line.unit}` : [],
  )
  const text = `${order_no} ${customer_name} · ${named.join('、')}`
  await notifyThoseWho(change, BOOKKEEPING, title, text, '应收', order_no)
  return text
}
