/** A customer brings back a part of what they ordered. Whoever brings back all of it has a cancelled order. */
import { ORDER_STATES } from '../../../api/commerce/rules'
import { GoodsBack, type OrderLine, type ShopOrdersApi } from '../../../api/commerce/shop/orders'
import { round } from '../../../api/money'
import { audit } from '../../base/audit'
import { type Endpoints, refuse } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'
import { lowerTakings } from '../../park/store/costs'
import { found } from '../checks'
import type { StoredOrder } from './orders'
import { edit } from './records'

export const shopReturns: Endpoints<Pick<ShopOrdersApi, 'POST /shop/order/return'>> = {
  'POST /shop/order/return': {
    right: edit,
    body: GoodsBack,
    // Gives the order's total as it is now, looked up with the same query that run starts from.
    async stands(change) {
      const { total } = found(await orderOf(change, change.body.id))
      return { total }
    },
    async run(change) {
      const { sql, session, body } = change
      const order = found(await orderOf(change, body.id))
      const { cancelled, done } = ORDER_STATES[order.status]
      if (cancelled) refuse('该订单已取消')
      // Rounded before the comparison, so the limit is checked against the very amount that is
      // later subtracted and logged.
      const refund = round(body.refund)
      if (refund > order.total) refuse(`退款不能超过订单金额 ¥${order.total}`)

      const back = new Map(body.lines.map(({ id, qty }) => [id, qty]))
      const before: OrderLine[] = JSON.parse(order.lines)
      const kept: OrderLine[] = []
      const returned: string[] = []
      for (const line of before) {
        const more = back.get(line.id) ?? 0
        if (more > line.qty) refuse(`「${line.name}」只有 ${line.qty} 份，不能退 ${more} 份`)
        if (more) returned.push(`${line.name}×${more}`)
        const qty = line.qty - more
        // Pieces that never came out of stock are given back first. Of 5 with 3 held, returning 1
        // leaves 4 with 3 held and adds nothing to stock; returning 3 leaves 2 with 2 held and
        // adds 1. A product with negative stock isn't touched.
        const held = Math.min(line.held ?? 0, qty)
        await sql`update shop_products set stock = stock + ${(line.held ?? 0) - held}
          where company = ${session.company} and id = ${line.id} and stock >= 0`
        if (qty) kept.push({ ...line, qty, held })
      }
      // Each line with a quantity above zero adds one entry, so a shorter list means that an asked
      // id isn't in the order or came with 0.
      if (returned.length < back.size) refuse('订单里没有这种商品，请刷新后再试')
      if (!kept.length) refuse('全部退回的，请把订单改为「已取消」')

      const total = round(order.total - refund)
      const items = `${order.items}（退 ${returned.join('，')}）`
      // The return is appended to the item text, so notes of earlier returns stay in it.
      await sql`update shop_orders set lines = ${JSON.stringify(kept)}, items = ${items}, total = ${total}
        where company = ${session.company} and id = ${order.id}`
      // Before the order is done, its lower total is the whole correction.
      if (done) await lowerTakings(change, `shop ${order.id}`, refund)
      await audit(change, '网店退货', `${order.order_no} ${returned.join('，')} 退款 ¥${refund}`)
    },
  },
}

const orderOf = ({ sql, session }: InCompany, id: number) =>
  sql<StoredOrder>`select * from shop_orders where company = ${session.company} and id = ${id}`
