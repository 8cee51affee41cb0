/** An order of the chain leaves, whole or in part, and is billed. */
import type { BodyOf, DataOf } from '../../../../api/contract'
import { round, sum, yuan } from '../../../../api/money'
import type { Fitting, ListedOrder } from '../../../../api/sales/orders/chain'
import { heldBackText, mayLeave, offersFrom, partOfLine } from '../../../../api/sales/orders/goods'
import { deliveredWorth, unsentOf } from '../../../../api/sales/orders/rules'
import { amountsText } from '../../../kit/amounts'
import { TRANSPORTING } from '../../../../api/warehouse/duties'
import { button, ways, callout, note } from '../../../kit/page'
import { ask, askWhich, myConfirm, sheet } from '../../../kit/dialogs'
import { fmt } from '../../../kit/records'
import { seenOf } from '../../../kit/edits'
import { field, form } from '../../../kit/form'
import { may } from '../../../shell/session/user'
import { loaded, ready, savedAfterAsking } from '../../../shell/requests/service'
import { apiGet, apiPost } from '../../../shell/requests/rest'
import { redraw, show } from '../../../shell/routing/routing'
import { goodsStores, WAREHOUSES } from '../../../warehouse/stock/records'

type Detail = DataOf<'GET /so/detail'>

/** Says what can leave now, so that its user may send less of it, or only bill what has left before. */
export async function deliverOrder(listed: ListedOrder, wh = ''): Promise<unknown> {
  const { id: order_id, missing, back } = listed
  // The warehouses are waited for first, as `goodsStores` is asked below whether there is more
  // than one store.
  await ready([WAREHOUSES])
  const detail = await loaded(apiGet(`/so/detail?id=${order_id}&wh=${wh}`))
  if (!detail) return
  const { order, items, goods, stopped, unbilled } = detail
  // The answer also holds goods that belong to other orders or to none. Only this order's own
  // count as able to leave here.
  const own = goods.filter(({ of }) => of === order.order_no)
  // One number for each line of the order, at the line's own position. A line with nothing to send
  // keeps its 0, because the form, the bill and the request all go by position.
  const leaving = items.map((_, item) => partOfLine(own.filter(mayLeave), item))
  const hasOthers = goodsStores().length > 1
  // What had been delivered when the detail was loaded. `deliver` sends it along as `seen`.
  const shown = { delivered: sum(items, ({ delivered_qty }) => delivered_qty) }
  // The answer tells where the goods are.
  if (!leaving.some(Boolean))
    return own.some(({ heldBack }) => heldBack === '别仓')
      ? fromStore(
          own,
          (chosen) => deliverOrder(listed, chosen),
          () => deliver({ order_id, anew: true }, shown),
        )
      : deliver({ order_id }, shown)
  const entry = form(
    Object.fromEntries(
      items.flatMap(({ product_name, product_code, unit }, item) => {
        const most = leaving[item]!
        // Several lots of a line may lie in one store, and the set names that store once.
        const stores = new Set(own.flatMap((lot) => (lot.item === item && mayLeave(lot) ? lot.store : [])))
        const from = hasOthers ? `${[...stores].join('、')} ` : ''
        const label = `${product_name || product_code}（${from}可发 ${fmt(most)} ${unit}）`
        // What a count has missed may have left before it.
        const limits = { min: 0, max: unsentOf(items[item]!) }
        // The field starts at what may leave now, but its limit is what is still unsent. With 50
        // in the store and 70 unsent it starts at 50 and can be raised to 70. A line with nothing
        // to send gets no field.
        return most ? [[item, field.number(label, { value: most, required: true, ...limits })]] : []
      }),
    ),
  )
  // Lines without a field, and fields left empty, count as 0, so the list stays as long as
  // `items`.
  const chosen = () => leaving.map((_, item) => entry.draft[item] ?? 0)
  // Only an offer of goods that belong to no order is shown here, and only to a user who may edit
  // the ERP.
  const offer = may('erp.edit') ? offersFrom(detail).find(({ of }) => !of) : undefined
  const heldBack = heldBackText(own)
  sheet(`发货 · ${order.customer_name || order.order_no}`, (box) => {
    const send = () =>
      deliver({ order_id, goods: chosen(), wh: wh || undefined }, shown, async () => {
        // The page is drawn anew before the question about the driver. That question is left out
        // if all quantities were 0, since then nothing has left and the order was only billed.
        await redraw()
        if (sum(chosen()) && may(TRANSPORTING)) toDriver(order.order_no)
      })
    return [
      note('确认发货？会自动扣减成品库存并生成应收账款。'),
      stopped && callout(`⚠ ${stopped}`, 'red'),
      heldBack && callout(heldBack, 'amber'),
      missing.length > 0 && note(`还差 ${amountsText(missing)} 没有完工入库，入库后再发。`),
      back.length > 0 &&
        note(`客户退回的 ${amountsText(back)} 要补发的，请先在订单上点「补发」，否则会少发。`),
      offer && ways(button(`${offer.text}，先从库存发货`, () => show('vShipNew', offer), 'small')),
      storesOf(own).length > 1 &&
        ways(
          button(
            '换个仓库发',
            () => fromStore(own, (chosen) => (box.close(), deliverOrder(listed, chosen))),
            'small',
          ),
        ),
      entry.view('确认发货', send, {
        // Worked out from the fields as they stand, so the amount follows what the user types.
        live: () => callout(billText(items, chosen(), unbilled)),
        beside: !!unbilled && button('只结算已出库的', () => billSent(order_id)),
      }),
    ]
  })
}

/** The stores of finished goods in which they lie. */
const storesOf = (goods: readonly Fitting[]) => [
  ...new Map(
    goods.flatMap(({ wh, store, heldBack }) => (!heldBack || heldBack === '别仓' ? [[wh, store]] : [])),
  ),
]

/** A dealer's store, or another one, gives its goods only where somebody chooses it. */
export async function fromStore(
  goods: readonly Fitting[],
  go: (wh: string) => unknown,
  anew?: () => unknown,
) {
  const wh = await askWhich(`${heldBackText(goods)}\n\n从哪个仓库发货？`.trim(), [
    ...storesOf(goods),
    ...(anew ? [['', '那里的货不动，重新生产'] as const] : []),
  ])
  // A store's key goes to `go`, and the empty string is the choice to make the goods anew. The
  // strict comparison keeps that choice apart from a question closed without an answer, after
  // which nothing happens.
  return wh ? go(wh) : wh === '' && anew?.()
}

/**
 * The new charge is the worth of all that will have been delivered, less the worth of what has
 * been, plus what left earlier without a bill. If the worth goes from 300 to 500 and 120 is
 * unbilled, the text says 320, of which 120 from before.
 */
function billText(items: Detail['items'], goods: readonly number[], unbilled: number) {
  // Copies of the lines are raised, as `items` itself is still needed for the worth before and for
  // the next time the user types.
  const after = items.map((line, item) => ({ ...line, delivered_qty: line.delivered_qty + goods[item]! }))
  const worth = sum(after, deliveredWorth) - sum(items, deliveredWorth)
  const before = unbilled ? `，其中之前已出库的 ${yuan(unbilled)}` : ''
  return `本次生成应收 ${yuan(round(worth + unbilled))}${before}`
}

/** The goods stand at the gate, and the driver needs their paper. */
const toDriver = (order: string) =>
  myConfirm(
    '🚚 货已出库',
    '给司机的发货单已填好客户、地址和货物。客户自提的，不用开。',
    '叫车送货，打印发货单',
    () => show('vLogiOrderNew', undefined, order),
    'onward',
  )

/** What has left already needs no question: it is only billed. */
export const billSent = (order_id: number, next?: () => unknown) =>
  deliver({ order_id, goods: [] }, undefined, next)

/** Nothing more is made for the order, and what lies in the store stays there, as when its customer is bankrupt. */
export async function closeOrder({ id: order_id, ready, missing }: ListedOrder) {
  const text = ready
    ? '不再发货，就此结单？\n已做好、还没发的货留在成品库，不生成应收，可以卖给别的客户。'
    : missing.length
      ? `还差 ${amountsText(missing)} 没有完工入库。不再生产，就此结单？`
      : '就此结单？'
  // The empty list says that nothing leaves with the closing, even if goods are ready.
  if (await ask(text)) await deliver({ order_id, close: true, goods: [] })
}

/**
 * Sending, billing, closing and making anew all end in this one request. `seen` is left out of the
 * parameter's type because it is added here from `shown`.
 */
function deliver(
  delivery: Omit<BodyOf<'POST /so/deliver'>, 'seen'>,
  shown = { delivered: 0 },
  next: () => unknown = redraw,
) {
  const { goods, close, anew } = delivery
  // The flag is a parameter so that the same delivery can be sent again once the user has
  // confirmed it.
  const send = (confirmed?: boolean) =>
    apiPost('/so/deliver', { ...delivery, confirmed, seen: seenOf(shown, 'delivered') })
  return savedAfterAsking(send, {
    done({ amount, again }) {
      // An empty list, or one of zeros only, means that nothing left and the order was just
      // billed. Without `goods` the comparison is undefined === false, which doesn't hold, so that
      // counts as sent.
      const billed = goods?.some(Boolean) === false ? '已结算' : '已发货'
      // Needed only when the amount is 0. Closing is looked at first, then goods that have to be
      // made again; what remains is a delivery without a charge.
      const rest = close ? '已结单' : again ? '没有可发的货' : '已发货，不再收款'
      const message = amount ? `${billed} ${yuan(amount)}，应收已生成` : rest
      if (!again) return message
      const why = anew ? '' : '的成品已被其他订单发走或已过期，'
      return `${message}；${amountsText(again)} ${why}请重新生产`
    },
    next,
  })
}
