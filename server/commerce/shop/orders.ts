/** A shop's orders as the merchant moves them on. `checkout.ts` takes them in. */
import type { TodoItems } from '../../../api/workbench/todos'
import { Type } from '@sinclair/typebox'
import { isOpen, ORDER_STATES, type OrderStatus, UNLIMITED } from '../../../api/commerce/rules'
import {
  GoodsBack,
  type OrderLine,
  OrderStep,
  PickupCode,
  type ShopOrder,
  type ShopOrdersApi,
} from '../../../api/commerce/shop/orders'
import type { Product } from '../../../api/commerce/shop/catalogue'
import { yuan, round } from '../../../api/money'
import { Editing, Id } from '../../../api/schemas'
import { dayText, monthBefore } from '../../../api/times'
import { countAttempt, forgetAttempts } from '../../base/attempts'
import { edited } from '../../base/edits'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import { limitOf } from '../../base/input'
import type { Acting, InCompany } from '../../base/lists'
import { counted, type Waiting } from '../../base/subsystem'
import { states } from '../../base/database'
import { madeIn } from '../../base/made-in'
import { settleNoticesOf } from '../../messaging/notices'
import { lowerTakings, setTakings } from '../../park/store/costs'
import { bookStoreStock } from '../../park/store/stock'
import { mustFind, MOST_LISTED } from '../rows'
import { dropRecipe, recipeOf } from './catalogue'
import { edit, view } from './records'

/**
 * Moves shop orders through their states and keeps shelf stock, store ingredients and takings in
 * step. A status change and a pickup code both end in `moveOrder`, while a partial return rewrites
 * the order's lines itself. Two stored facts prevent double booking: `held` on a line says how
 * many pieces the order has off the shelf, and `consumed` says that its ingredients are used up.
 * Whoever changes the lines must store them again, because they live as JSON in the order's row.
 */
const CANCELLED = states(ORDER_STATES, 'cancelled')
const WAITING = states(ORDER_STATES, 'waiting')
/**
 * `is_open` repeats what `isOpen` says of `status`, so that the order list can find open orders
 * through an index. Code that writes `status` has to write it too. `receipt` is unique across all
 * companies, whereas `code` may occur more than once.
 */
export const shopOrdersTables = madeIn(
  2,
  `create table shop_orders (
    company bigint not null, id bigint not null, shop bigint not null, shop_name text not null, order_no text not null,
    receipt text not null unique, code text not null, customer text not null, phone text not null, items text not null,
    lines text not null, coupon bigint not null, total double precision not null, otype text not null,
    address text not null, remark text not null, created_at text not null, status text not null,
    consumed bigint not null default 0, is_open bigint not null default 0, primary key (company, id));
  create index shop_orders_by_status on shop_orders (company, status);
  create index shop_orders_by_time on shop_orders (company, created_at);
  create index shop_orders_by_code on shop_orders (company, code);
  create index shop_orders_by_customer on shop_orders (company, shop, phone);
  create index shop_orders_by_coupon on shop_orders (company, coupon, status)`,
  `create index shop_orders_open on shop_orders (company, is_open)`,
)

/** `id` counts the company's orders from 1. */
export interface StoredOrder extends ShopOrder {
  company: number
  /** The unguessable end of the address at which the customer follows the order. */
  receipt: string
  /** What the customer shows at the counter. */
  code: string
  /** Whether the recipes have been taken from the store's stock. */
  consumed: number
}

export const shopOrders: Endpoints<ShopOrdersApi> = {
  'GET /shop/stats': {
    right: view,
    async run({ sql, session: { company } }) {
      const today = dayText()
      // Times are stored as text that starts with the day, so comparing texts compares times. In
      // May, `earlier` covers 1 April up to but not including 1 May.
      const month = today.slice(0, 7)
      // The outer select covers this month without cancelled orders; each subselect sets its own
      // limits. `pending` therefore includes waiting orders from earlier months, and `received`,
      // the highest id, includes cancelled ones. An aggregate without grouping yields one row even
      // for a company with no orders, so `totals` is there.
      const [totals] = await sql<
        Record<
          'count' | 'amount' | 'count_today' | 'amount_today' | 'earlier' | 'pending' | 'received',
          number
        >
      >`
        select count(*) as count, coalesce(sum(total), 0) as amount,
          count(case when created_at >= ${today} then 1 end) as count_today,
          coalesce(sum(case when created_at >= ${today} then total end), 0) as amount_today,
          (select coalesce(sum(total), 0) from shop_orders where company = ${company} and status not in ${CANCELLED}
            and created_at >= ${`${monthBefore(month)}-01`} and created_at < ${`${month}-01`}) as earlier,
          (select count(*) from shop_orders where company = ${company} and status in ${WAITING}) as pending,
          (select coalesce(max(id), 0) from shop_orders where company = ${company}) as received
        from shop_orders where company = ${company} and created_at >= ${`${month}-01`} and status not in ${CANCELLED}`
      const { count, amount, count_today, amount_today, earlier, pending, received } = totals!
      return {
        today: { n: count_today, amt: round(amount_today) },
        pending,
        month: { n: count, amt: round(amount) },
        lastMonth: { amt: round(earlier) },
        received,
      }
    },
  },

  // The newest, and all older ones that are still open.
  'GET /shop/orders': {
    right: view,
    run: ({ json, session: { company }, query }) => json<ShopOrder>`
      select id, shop, shop_name, order_no, customer, phone, items, lines, total, otype, address, remark,
        substr(created_at, 1, 16) as created_at, status
      from shop_orders where company = ${company} and (is_open = 1
        or id > (select max(id) from shop_orders where company = ${company}) - ${limitOf(query.limit, MOST_LISTED)})
      order by id desc`,
  },

  'POST /shop/order/update': {
    right: edit,
    body: Editing({ id: Id, confirmed: Type.Optional(Type.Boolean()) }, OrderStep),
    async run(change, body) {
      const order = await orderOf(change)
      const { status } = edited(OrderStep, order, body)
      // Only bringing back a cancelled order needs goods from the shelf again, so only then is the
      // stock compared.
      const missing =
        ORDER_STATES[order.status].cancelled && !ORDER_STATES[status].cancelled
          ? await missingFor(change, order)
          : ''
      // The question is returned before anything is written. When the request comes again with
      // `confirmed`, the order is restored with whatever the shelves still hold.
      if (missing && !body.confirmed) return { question: `${missing}\n仍要恢复这个订单吗？` }
      await moveOrder(change, order, status)
    },
  },

  // Whoever brings back all of it has a cancelled order.
  'POST /shop/order/return': {
    right: edit,
    body: GoodsBack,
    async stands(change) {
      const { total } = await orderOf(change)
      return { total }
    },
    async run(change, body) {
      const { sql, session } = change
      const order = await orderOf(change)
      const { cancelled, done } = ORDER_STATES[order.status]
      if (cancelled) refuse('该订单已取消')
      // Rounded before the comparison, so the amount that is checked is also the one that is
      // booked.
      const refund = round(body.refund)
      if (refund > order.total) refuse(`退款不能超过订单金额 ${yuan(order.total)}`)

      // Keyed by product id, so if an id were sent twice the last quantity would count.
      const back = new Map(body.lines.map(({ id, qty }) => [id, qty]))
      const before: OrderLine[] = JSON.parse(order.lines)
      const kept: OrderLine[] = []
      const returned: string[] = []
      for (const line of before) {
        const more = back.get(line.id) ?? 0
        if (more > line.qty) refuse(`「${line.name}」只有 ${line.qty} 份，不能退 ${more} 份`)
        if (more) returned.push(`${line.name}×${more}`)
        const qty = line.qty - more
        // Pieces the shelf never supplied are given up first. With 5 ordered and 3 held, returning
        // 1 leaves 4 and still 3 held, so no stock goes back; returning 3 leaves 2 and 2 held, so
        // one piece goes back.
        const held = Math.min(line.held ?? 0, qty)
        await sql`update shop_products set stock = stock + ${(line.held ?? 0) - held}
          where company = ${session.company} and id = ${line.id} and stock >= 0`
        if (qty) kept.push({ ...line, qty, held })
      }
      // Fewer matches than requested ids means that an id isn't in the order. This refusal and the
      // next come after the loop has written stock, so they rely on the change being undone as a
      // whole.
      if (returned.length < back.size) refuse('订单里没有这种商品，请刷新后再试')
      if (!kept.length) refuse('全部退回的，请把订单改为「已取消」')

      const total = round(order.total - refund)
      // The note is added to the existing text, so several returns stay readable one after
      // another.
      const items = `${order.items}（退 ${returned.join('，')}）`
      await sql`update shop_orders set lines = ${JSON.stringify(kept)}, items = ${items}, total = ${total}
        where company = ${session.company} and id = ${order.id}`
      // Before completion nothing has been entered in the takings. If 30 of 100 is refunded on an
      // open order, its total becomes 70, and completing it later books 70.
      if (done) await lowerTakings(change, saleOf(order), refund)
      await audit(change, '网店退货', `${order.order_no} ${returned.join('，')} 退款 ${yuan(refund)}`)
    },
  },

  'POST /shop/admin/verify': {
    right: edit,
    body: PickupCode,
    async steps({ change, session }, body) {
      const guesses = `pickup code ${session.company} ${session.user}`
      // Counted outside the `change` below, so that a refusal in there doesn't take the count
      // back. The limit holds for each user of a company.
      await countAttempt(change, guesses, { most: 20, minutes: 5 })
      const { order_no, customer, items, total } = await change(async ({ sql }) => {
        const orders = await sql<StoredOrder>`select * from shop_orders
          where company = ${session.company} and code = ${body.code.trim()} order by id desc`
        // Because codes can repeat, an open order wins over a newer closed one. A closed one is
        // picked only when none is open, and then serves to choose the wording of the refusal.
        const order = orders.find(isOpen) ?? orders[0] ?? refuse('核销码不存在，请和客户核对')
        if (!isOpen(order)) refuse(ORDER_STATES[order.status].done ? '这个核销码已经用过了' : '该订单已取消')
        // Completes the order from whichever open state it is in. The fields returned afterwards
        // come from the row as read, and `moveOrder` changes none of them.
        await moveOrder({ sql, session }, order, '已完成')
        return order
      })
      // A correct code clears the count, so a busy counter doesn't run into the limit.
      await forgetAttempts(change, guesses)
      return { order_no, customer, items, total }
    },
  },
}

export const waitingOrders: Waiting<'shop'> = {
  type: 'shop',
  icon: '🏪',
  name: '网店订单',
  title: '客户在网店下了单，接单后自动移除',
  sub: '有网店订单等待接单',
  right: edit,
  async find({ sql, session: { company } }, most) {
    // The window count is worked out before `limit` applies, so each row carries the number of all
    // waiting orders while at most `most` are listed, oldest first.
    const rows = await sql<TodoItems['shop'] & { count: number }>`
      select order_no as no, customer, items, substr(created_at, 1, 16) as time, count(*) over () as count
      from shop_orders where company = ${company} and status in ${WAITING} order by id limit ${most}`
    return counted(rows, ({ no, customer, items, time }) => ({ no, customer, items, time }))
  },
}

/**
 * The company in the condition keeps an id from reaching another company's order, since ids repeat
 * between companies.
 */
const orderOf = async ({ sql, session, body }: InCompany & { body: { id: number } }) =>
  mustFind(
    await sql<StoredOrder>`select * from shop_orders where company = ${session.company} and id = ${body.id}`,
  )

/** What tells the order from all others among the takings. */
const saleOf = ({ id }: StoredOrder) => `shop ${id}`

/** Ingredients are used up once, at the first completion; no later step brings them back or takes them again. */
async function moveOrder(change: Acting, order: StoredOrder, status: OrderStatus) {
  // Choosing the state the order already has ends here, with no stock, takings or audit entry
  // touched.
  if (status === order.status) return
  await settleNoticesOf(change, '网店', order.order_no)
  let lines: OrderLine[] = JSON.parse(order.lines)
  const isDone = ORDER_STATES[status].done === true
  // Cancelling empties `held` and leaving a cancelled state fills it again. A step between two
  // states that aren't cancelled does neither, so the pieces stay reserved.
  if (ORDER_STATES[status].cancelled) lines = await putBack(change, lines)
  if (ORDER_STATES[order.status].cancelled) lines = await takeFromShelves(change, lines)
  // Uses the quantities left after any returns. A recipe line of 0.2 in an order for 3 pieces is
  // booked as -0.6. Once `consumed` is set, a second completion skips this.
  if (isDone && !order.consumed) {
    for (const { id, name, qty } of lines) {
      const note = `订单 ${order.order_no} ${name}×${qty}`
      const recipe = await recipeOf(change, id)
      await bookStoreStock(
        change,
        recipe.map((line) => ({ id: line.item_id, qty: -line.qty * qty, note, short: 'takeAll' })),
      )
    }
  }
  // A customer who brings everything back gets the money back today. Any other step puts a mistaken one right.
  if (ORDER_STATES[order.status].done && ORDER_STATES[status].cancelled)
    await lowerTakings(change, saleOf(order), order.total)
  else await setTakings(change, saleOf(order), isDone ? { amount: order.total } : undefined)
  // Status, `is_open`, `consumed` and the lines are written together, so the row's flags and
  // `held` match its state. `consumed` stays set when a completed order is moved back.
  await change.sql`update shop_orders set status = ${status}, is_open = ${isOpen({ status })}, consumed = ${isDone || order.consumed > 0},
      lines = ${JSON.stringify(lines)}
    where company = ${change.session.company} and id = ${order.id}`
  // Must stay behind the completion step above, which still reads the recipes through `recipeOf`.
  if (!isOpen({ status })) for (const { id } of lines) await dropRecipe(change, id)
  await audit(change, '网店订单', `${order.order_no} ${order.status} → ${status}`)
}

/** Takes as much as is there: an order that was cancelled and is taken up again may find the shelf empty. */
export async function takeFromShelves({ sql, session: { company } }: InCompany, lines: readonly OrderLine[]) {
  const taken: OrderLine[] = []
  for (const line of lines) {
    // Read afresh for each line, so a second line with the same product sees what the first one
    // left.
    const [product] =
      await sql<Product>`select stock from shop_products where company = ${company} and id = ${line.id}`
    // With 5 ordered and 3 in stock, 3 are held and the stock falls to 0. A negative stock or a
    // product that is gone gives 0, and nothing is written.
    const held = Math.min(line.qty, Math.max(0, product?.stock ?? 0))
    if (held)
      await sql`update shop_products set stock = stock - ${held} where company = ${company} and id = ${line.id}`
    // The caller has to store these lines: `held` is the sole record of how much may go back to
    // the shelf later.
    taken.push({ ...line, held })
  }
  return taken
}

/** What others have bought since the order was cancelled. */
async function missingFor({ sql, session: { company } }: InCompany, order: StoredOrder) {
  const missing = []
  for (const { id, name, qty } of JSON.parse(order.lines) as OrderLine[]) {
    const [product] =
      await sql<Product>`select stock from shop_products where company = ${company} and id = ${id}`
    // A product that no longer exists counts as unlimited and raises no question, although
    // `takeFromShelves` will hold nothing for it. With 5 ordered and 2 left, the line is reported
    // along with the 2.
    const left = product?.stock ?? UNLIMITED
    if (left !== UNLIMITED && left < qty)
      missing.push(`「${name}」订了 ${qty} 份，${left > 0 ? `只剩 ${left} 份` : '已售罄'}`)
  }
  // Nothing missing gives an empty text, which the caller takes as no need to ask.
  return missing.join('\n')
}

/**
 * Gives back what was held, not what was ordered: 5 ordered with 3 held returns 3. A negative
 * stock is left as it is. The lines come back with `held` at 0, and once they are stored, the same
 * pieces can't be returned a second time.
 */
async function putBack({ sql, session: { company } }: InCompany, lines: readonly OrderLine[]) {
  for (const { id, held = 0 } of lines)
    await sql`update shop_products set stock = stock + ${held} where company = ${company} and id = ${id} and stock >= 0`
  return lines.map((line) => ({ ...line, held: 0 }))
}
