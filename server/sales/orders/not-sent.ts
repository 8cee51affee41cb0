/** Goods that were sent by mistake: they lie in their store again, and their order awaits its delivery, without a bill. */
import { BOOKKEEPING } from '../../../api/finance/duties'
import { round, roundedYuan, sum } from '../../../api/money'
import { rest } from '../../../api/purchasing/amounts'
import type { ChainOrder } from '../../../api/sales/orders/chain'
import type { Shipment } from '../../../api/sales/orders/desk'
import { SELLING } from '../../../api/sales/orders/duties'
import { deliveredWorth, unsentOf } from '../../../api/sales/orders/rules'
import { refuse } from '../../base/endpoints'
import type { Acting } from '../../base/lists'
import { dayInBooks } from '../../finance/ledger/balances'
import { takeBackCostOf } from '../../finance/ledger/sale-vouchers'
import { notifyThoseWho } from '../../messaging/notices'
import { gainOf, type Papers } from '../../warehouse/costs/document-costs'
import { moveBack, onUndo } from '../../warehouse/documents/undoing'
import { takeBackBill } from './receivables/bills'
import { storeOrder } from './chain/store'
import { billedOf, reopen } from './dispatch'
import { awaitGoods, invoicedByOrder } from './receivables/invoices'
import { addToTotals, chainOrderOf, SHIPMENTS } from './records'

export const shipmentUndo = onUndo('shipment', async (change, no, papers) => {
  await notSent(change, [(await SHIPMENTS.get(change, no)) ?? refuse('发货记录不存在')], papers)
})

export const deliveryUndo = onUndo('delivery', async (change, order, papers) => {
  const own = (await SHIPMENTS.all(change, { of: order })).filter(({ paper }) => paper === papers[0].no)
  await notSent(change, own, papers)
})

async function notSent(change: Acting, shipments: readonly Shipment[], papers: Papers) {
  const [{ no, cus, party = '', order: id }] = shipments as [Shipment]
  const back = shipments.find((each) => each.back)?.back
  if (back) refuse(`${cus} 已退回 ${back}，不能撤回发货\n退货也登记错了的，请先撤回那张入库单`)
  const order = await chainOrderOf(change, { id, party })
  const isServed = order && shipments.every(({ served }) => served)
  const unbilled = isServed ? await orderNotSent(change, order, shipments, papers) : 0
  const serves = id ? { kind: 'sale' as const, no: id } : undefined
  await moveBack(change, papers, {
    as: 'sale',
    order: papers[0].order_no || undefined,
    shipment: shipments[0]!.paper ?? no,
    serves,
  })
  for (const each of shipments) await SHIPMENTS.remove(change, each.no)
  const goods = papers.map(({ mat, qty, unit }) => `${mat} ${qty} ${unit}`).join('、')
  const [title, text] = ['↩ 发货登记有误，已撤回', `${cus} ${id || no} ${goods}`]
  // What the order was billed is gone; its invoice is left to be reversed.
  const isInvoiced = unbilled > 0 && (await invoicedByOrder(change)).has(id)
  const bill = unbilled
    ? `应收已冲减 ${roundedYuan(unbilled)}${isInvoiced ? '，请核对发票' : ''}`
    : '请核对应收'
  const kind = isInvoiced ? '财务' : '应收'
  if (unbilled || !isServed) await notifyThoseWho(change, BOOKKEEPING, title, `${text}，${bill}`, kind, id)
  await notifyThoseWho(change, SELLING, title, text, '订单', id)
}

/** The order awaits these goods again. Answers what its bills were lowered by. */
async function orderNotSent(change: Acting, order: ChainOrder, sent: readonly Shipment[], papers: Papers) {
  const { order_no, party, billed = 0, credited = 0 } = order
  const items = order.items.map((line, item) => {
    const own = sent.filter(({ served }) => served?.line === item)
    const goods = sum(own, ({ served }) => served!.qty)
    const billed = sum(own, ({ served, bill }) => (bill === undefined ? 0 : served!.qty))
    const delivered_qty = rest(line.delivered_qty, goods)
    return {
      ...line,
      delivered_qty,
      // What came out of the stock is to be made after all.
      produced_qty: rest(
        line.produced_qty,
        sum(own, ({ served }) => served!.unmade),
      ),
      billed_qty: delivered_qty ? rest(billedOf(order, line), billed) : undefined,
    }
  })
  const worth = round(
    billed - sum(items, (line) => deliveredWorth({ ...line, delivered_qty: billedOf({}, line) })),
  )
  // The order is in hand again before its bill goes, so that what was paid for it waits for it. What had left beyond it changes nothing.
  const open =
    worth > 0 || items.some(unsentOf) ? await reopen(change, { ...order, items }) : { ...order, items }
  const { lowered, day } =
    worth > 0
      ? await takeBackBill(change, order, worth, { sent, isAll: worth === billed })
      : { lowered: 0, day: await dayInBooks(change, sent[0]!.at.slice(0, 10)) }
  // What they have cost leaves the books with their bill.
  const billedGoods = papers.filter(({ reason }) => reason === 'sold')
  await takeBackCostOf(change, order_no, -Math.round(sum(billedGoods, gainOf)), day)
  const raised = lowered && round(lowered - worth)
  if (raised) await addToTotals(change, party, { amt: -raised })
  const after = {
    ...open,
    credited: round(credited + raised) || undefined,
    billed: round(billed - Math.max(0, worth)) || undefined,
  }
  await storeOrder(change, after)
  await awaitGoods(change, after, day)
  return lowered
}
