/**
 * Goods that customers send back. The store takes them in, an inspector judges them, and the finance office lowers their
 * bill.
 */
import { BOOKKEEPING } from '../../../api/finance/duties'
import { SELLING } from '../../../api/sales/orders/duties'
import { round, roundedYuan, sum, toCents, toYuan } from '../../../api/money'
import { exceeds, rest } from '../../../api/purchasing/amounts'
import { daysOfTerm, USUAL_TERM } from '../../../api/sales/customers/party-rules'
import type { Shipment } from '../../../api/sales/orders/desk'
import { dayText, instantOf } from '../../../api/times'
import { wholePieces } from '../../../api/warehouse/units'
import type { Hears } from '../../base/hears'
import { refuse } from '../../base/endpoints'
import type { Acting, InCompany } from '../../base/lists'
import { soldCostOf } from '../../finance/ledger/sale-vouchers'
import { dropInspection, raiseInspection } from '../../equipment/quality/door'
import { notifyThoseWho, settleNoticesOf } from '../../messaging/notices'
import { returnToBatches } from '../../warehouse/stock/batches'
import { nameBatch } from '../../warehouse/stock/origins'
import { bookStock } from '../../warehouse/stock/stock'
import { inStockUnitIfKnown } from '../../warehouse/stock/units'
import { papersOf } from '../../warehouse/costs/document-costs'
import { moveBack, onUndo } from '../../warehouse/documents/undoing'
import { CUSTOMERS } from '../customers/parties'
import { type Bill, receivableRows } from './receivables/bill-rows'
import { changeBill, lastSaleChange, postSaleChange, raiseReceivable } from './receivables/bills'
import { changeEarned, storeOrder } from './chain/store'
import { shareOfSold } from './chain/cost-share'
import { orderGotBack } from './dispatch'
import { chainOrderOf, SHIPMENTS } from './records'

/** After half a year, nobody sends goods back. */
const since = () => dayText(-180)

const sent = SHIPMENTS.derived(({ no, order, cus, sku, qtyN = 0, back = 0, unit, at }) => {
  return { no, order, cus, sku, kept: round(qtyN - back, 6), unit, at }
})

/**
 * The day on which the goods of a bill had come back: all that was sent for its order, or so many that they are worth the bill
 * beside what was taken off for others. Nothing as long as they haven't.
 */
export async function dayBack(reading: InCompany, { party, order_no, amount }: Bill) {
  const own = order_no ? await SHIPMENTS.all(reading, { of: order_no }) : []
  if (!own.length || own.some(({ qtyN, back = 0 }) => !qtyN || back < qtyN)) {
    const { credited = 0 } = (await chainOrderOf(reading, { id: order_no, party })) ?? {}
    const worthBack = sum(own, (each) => worthOf(each, billedBack(each)))
    if (!worthBack || exceeds(credited + toYuan(amount), worthBack)) return undefined
  }
  const { sql, session } = reading
  let day = ''
  for (const { no, sku = '' } of own) {
    const [last] = await sql<{ at: string | null }>`select max(at) as at from stock_docs
      where company = ${session.company} and sku = ${sku} and undo = ${`return ${no}`}`
    if ((last!.at ?? '') > day) day = last!.at!
  }
  return day.slice(0, 10) || dayText()
}

/** By these words, the notices of what came back are found again where it turns out to be a mistake. */
const toldOf = ({ cus, order, no, at }: Shipment, name: string, { qty, unit }: Goods) =>
  `${cus} ${order || no} · ${name} ${qty} ${unit}（${at} 发出）`

/** So much of a shipment's goods, in the unit in which they were sent; 0 where that can't be told. */
async function asSent(reading: InCompany, { sku = '', unit: sentIn }: Shipment, { qty, unit }: Goods) {
  const converted = sentIn && (await inStockUnitIfKnown(reading, { qty, unit }, { sku, unit: sentIn }))
  return converted ? wholePieces(converted, unit, sentIn) : 0
}
type Goods = { qty: number; unit: string }

export const soldGoods: Hears['handedOut'] = {
  async holding(reading, goods, numbers) {
    return (await sent(reading))
      .flatMap(({ no, order, cus: whose, sku, kept: qty, unit, at }) => {
        const named = numbers.includes(no) || numbers.includes(order) || undefined
        const isMeant = sku === goods.sku && qty && unit && (named || at >= since())
        return isMeant ? [{ no, order, whose, way: '退货' as const, qty, unit, at, named }] : []
      })
      .toReversed()
  },

  async takeBack(change, no, { sku, name, qty, unit, wh, loc, by }) {
    const shipment = await SHIPMENTS.get(change, no)
    if (shipment?.sku !== sku) return undefined
    const { cus, order, qtyN = 0, back = 0, unit: sentIn } = shipment
    const returned = await asSent(change, shipment, { qty, unit })
    let isBilled = true
    let cost = { paid: 0, share: 0 }
    if (returned) {
      const all = round(back + returned, 6)
      const before = back ? `，已退回 ${back} ${sentIn}` : ''
      if (all > qtyN) refuse(`${cus} 这次只收到 ${qtyN} ${sentIn}${before}，退回的不能更多`)
      const after = await orderGotBack(change, shipment, returned)
      await SHIPMENTS.put(change, { ...after, back: all })
      const billed = round(billedBack({ ...after, back: all }) - billedBack(shipment), 6)
      isBilled = billed > 0
      cost = await takeBackCost(change, shipment, { qty, billed })
      await noteReturned(change, shipment, billed)
    }
    const source = order || no
    await raiseInspection(change, {
      source_type: 'return',
      source_no: source,
      mat_name: name,
      sku,
      unit,
      qty,
    })
    const goods = toldOf(shipment, name, { qty, unit })
    if (isBilled)
      await notifyThoseWho(change, BOOKKEEPING, '↩ 客户退货，请核对应收和发票', goods, '应收', order)
    await notifyThoseWho(change, SELLING, '↩ 客户退货，请与客户确认返修、补发或退款', goods, '订单', order)
    // What was made for the order has no cost in the store: the order bears that until its bill.
    const isMade = shipment.served?.unmade === 0
    const goodsBack = { sku, wh, loc, unit, qty, paid: cost.paid || (isMade ? 0 : undefined) }
    const { lines } = await bookStock(change, [goodsBack], {
      as: 'sale',
      by,
      order,
      share: cost.share,
      rel: `客户退货 ${source} · ${cus}`,
      record: batchedFor(shipment),
      undo: `return ${no}`,
    })
    await returnToOwnBatches(change, shipment, returned, wh)
    return lines[0]!.row
  },
}

/** By what the batches know for whom their goods have left: a paper for several shipments names the order. */
const batchedFor = ({ no, order, paper }: Shipment) => (paper ? order : no)

/** Goods that a shipment had taken from batches belong to these again, with their shelf life. */
async function returnToOwnBatches(change: Acting, shipment: Shipment, returned: number, to: string) {
  const { no, order, paper, sku = '' } = shipment
  const all = paper ? await SHIPMENTS.all(change, { of: order }) : []
  const others = all.filter((each) => each.no !== no && each.paper && each.sku === sku)
  const kept = sum([shipment, ...others], ({ qtyN = 0, back = 0 }) => qtyN - back)
  const drawn = { no: batchedFor(shipment), sku, to, as: '客户退货' }
  for (const goods of await returnToBatches(change, drawn, returned / kept)) await nameBatch(change, goods)
}

/** Whoever lowers the bill may do so for these goods, so their line has earned less. */
async function noteReturned(
  change: InCompany,
  { party, order: id, served, qtyN = 0 }: Shipment,
  billed: number,
) {
  const order = served && billed && (await chainOrderOf(change, { id, party }))
  const line = order && order.items[served.line]
  if (!line) return
  const qty = round((served.qty * billed) / qtyN, 6)
  const returned_qty = round((line.returned_qty ?? 0) + qty, 6)
  if (returned_qty < 0 && line.replaced) refuse('退回的货已安排补发，不能撤回')
  const returned = round((line.returned ?? 0) + qty * line.price)
  await storeOrder(change, {
    ...order,
    items: order.items.with(served.line, {
      ...line,
      returned: returned || undefined,
      returned_qty: Math.max(0, returned_qty) || undefined,
    }),
  })
}

/**
 * What so much of a shipment had cost in the stock, and its billed part in production, when it was sold: that is the `share` of
 * all that was sold of its order. The invoice of its material may still change both.
 */
async function takeBackCost(
  change: InCompany,
  { no, party, order: id, sku = '', qtyN = 0, served, paper, at }: Shipment,
  { qty, billed }: Record<'qty' | 'billed', number>,
) {
  const papers = (await papersOf(change, paper ? `delivery ${id}` : `shipment ${no}`, at)) ?? []
  const own = papers.filter((each) => each.sku === sku && (!paper || each.no === paper))
  const inStock = own.length ? (sum(own, ({ cost }) => cost) / sum(own, (each) => each.qty)) * qty : 0
  const order = served && (await chainOrderOf(change, { id, party }))
  if (!order || !billed) return { paid: round(inStock), share: 0 }
  const goods = order.items.map((_, item) => (item === served.line ? (served.qty * billed) / qtyN : 0))
  const share = await shareOfSold(change, order, goods)
  return { paid: round(inStock + toYuan(await soldCostOf(change, id)) * share), share }
}

export const returnUndo = onUndo('return', async (change, no, papers) => {
  const [{ mat, sku, qty, left, unit, at }] = papers
  const before = (await SHIPMENTS.get(change, no)) ?? refuse(`没有发货单 ${no}`)
  await dropInspection(change, { source_type: 'return', source_no: before.order || no, sku, qty, left })
  const returned = await asSent(change, before, { qty, unit })
  const { order, back = 0 } = before
  const now = { ...before, back: rest(back, returned) || undefined }
  const shipment = await SHIPMENTS.put(change, await orderGotBack(change, now, -returned))
  // By now the order knows that it has them, so they aren't missed in the store.
  await moveBack(change, papers, { as: 'sale', shipment: batchedFor(before) })
  const billed = round(billedBack(before) - billedBack(shipment), 6)
  await noteReturned(change, shipment, -billed)
  const again = await billAgain(change, shipment, billed, at)
  const goods = toldOf(before, mat, { qty, unit })
  await settleNoticesOf(change, '应收', order, goods)
  await settleNoticesOf(change, '订单', order, goods)
  const title = '↩ 客户退货登记有误，已撤回'
  const bill = again ? `应收已调回 ${roundedYuan(again)}，请核对发票` : '请核对应收和发票'
  await notifyThoseWho(change, BOOKKEEPING, title, `${goods}，${bill}`, '应收', order)
  await notifyThoseWho(change, SELLING, title, goods, '订单', order)
})

/** How much of what came back of a shipment had been billed by then. */
const billedBack = ({ back = 0, unbilledBack = 0 }: Shipment) => round(back - unbilledBack, 6)

/** What so many of a shipment's goods were sold for. */
const worthOf = ({ amount, qtyN }: Shipment, qty: number) => (qtyN ? (amount * qty) / qtyN : 0)

/**
 * So many goods of the shipment have stayed with the customer after all. If their order was billed less by just what had
 * come back, they are owed again. Any other amount was taken off for a reason that nobody has noted, so the finance office
 * decides on it. Answers by how much the bill has risen.
 */
async function billAgain(change: Acting, shipment: Shipment, qty: number, returned: string) {
  const { order: order_no, party = '', cus, at } = shipment
  const order = await chainOrderOf(change, { id: order_no, party })
  if (!order?.credited || !qty) return 0
  const { credited } = order
  const stillBack = sum(await SHIPMENTS.all(change, { of: order_no }), (each) =>
    worthOf(each, billedBack(each)),
  )
  if (Math.abs(credited - stillBack - worthOf(shipment, qty)) >= 1) return 0
  const amount = round(credited - stillBack)
  const bills = (await receivableRows(change, party)).filter((bill) => bill.order_no === order_no)
  const bill = bills.find(({ bill_date }) => bill_date === at) ?? bills[0]
  if (bill) {
    const day = await lastSaleChange(change, bill)
    await postSaleChange(change, bill, toCents(amount), day)
    await changeBill(change, bill, { ...bill, amount: bill.amount + toCents(amount) }, day)
    return amount
  }
  // It was deleted when everything had come back, and the books have taken it back on that day.
  const customer = await CUSTOMERS.get(change, party)
  const due_date = dayText(Math.min(daysOfTerm(customer?.term ?? USUAL_TERM), 3650), instantOf(at))
  const sale = { party, customer: customer?.name ?? cus, order_no, due_date, bill_date: at }
  await raiseReceivable(change, sale, { amount, rest: amount, share: 0 }, returned.slice(0, 10))
  await changeEarned(change, sale, amount)
  return amount
}
