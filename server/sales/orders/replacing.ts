/** A customer gets other goods for those that came back, and not the money. */
import { BOOKKEEPING } from '../../../api/finance/duties'
import { round } from '../../../api/money'
import { ByOrder, type ChainOrdersApi } from '../../../api/sales/orders/chain'
import { SO_STATES } from '../../../api/sales/orders/states'
import { audit, type Endpoints, refuse } from '../../base/endpoints'
import { notifyThoseWho } from '../../messaging/notices'
import { orderOf, productOf, storeOrder, toReplace, withProduced } from './chain/store'
import { reopen } from './dispatch'
import { CHAIN_EDIT } from './records'

export const replacing: Endpoints<Pick<ChainOrdersApi, 'POST /so/replace'>> = {
  'POST /so/replace': {
    right: CHAIN_EDIT,
    body: ByOrder,
    async run(change) {
      const order = await orderOf(change, change.body.order_id)
      const again = toReplace(order)
      if (!again.some(Boolean)) refuse('没有要补发的退货')
      const isOpen = SO_STATES[order.status].open
      const items = order.items.map((line, item) => {
        const qty = again[item]!
        // What a line lacked when its order was closed early isn't wanted any more.
        const wanted = isOpen ? line.qty : Math.min(line.qty, line.delivered_qty) || line.qty
        if (!qty) return { ...line, qty: wanted }
        return {
          ...line,
          qty: round(wanted + qty, 6),
          replaced: round((line.replaced ?? 0) + qty, 6),
          returned_qty: round(line.returned_qty! - qty, 6) || undefined,
        }
      })
      await (isOpen ? storeOrder(change, withProduced(order, items)) : reopen(change, { ...order, items }))

      const { order_no, customer_name } = order
      const goods = items.flatMap((line, item) =>
        again[item] ? `${productOf(line)} ${again[item]} ${line.unit}` : [],
      )
      const text = `${order_no} ${customer_name} · ${goods.join('、')}`
      await notifyThoseWho(change, BOOKKEEPING, '↩ 客户退货改为补发，应收不变', text, '应收', order_no)
      await audit(change, '退货补发', text)
    },
  },
}
