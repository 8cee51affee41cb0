/**
 * Goods that customers send back. The store takes them in, an inspector judges them, and the finance office lowers their
 * bill.
 */
import { BOOKKEEPING } from '../../../api/finance/duties'
import { SELLING } from '../../../api/sales/orders/duties'
import { round, roundedYuan, toCents } from '../../../api/money'
import { exceeds, rest } from '../../../api/purchasing/amounts'
import type { OrderLine } from '../../../api/sales/orders/chain'
import type { Shipment } from '../../../api/sales/orders/desk'
import { dayText } from '../../../api/times'
import { LINE_STORE } from '../../../api/warehouse/rules'
import { wholePieces } from '../../../api/warehouse/units'
import type { WantedGoods } from '../../../api/warehouse/wanted'
import type { Hears } from '../../base/hears'
import { refuse } from '../../base/endpoints'
import type { Acting, InCompany } from '../../base/lists'
import { dayOf } from '../../base/same-event'
import { dropInspection, raiseInspection } from '../../equipment/quality/door'
import { notifyThoseWho, settleNoticesOf } from '../../messaging/notices'
import { bookStock } from '../../warehouse/stock/stock'
import { inStockUnitIfKnown } from '../../warehouse/stock/units'
import { papersOf, soldBy } from '../../warehouse/costs/document-costs'
import { moveBack, onUndo } from '../../warehouse/documents/undoing'
import { atOwnCost, type Handed } from '../../warehouse/documents/wanted'
import { type Bill, receivableRows, soldCents } from './receivables/bill-rows'
import { changeBill, postSaleChange, raiseReceivable } from './receivables/bills'
import { changeEarned, storeOrder } from './chain/store'
import { orderGotBack } from './dispatch'
import { chainOrderOf, SHIPMENTS } from './records'

/** After half a year, nobody sends goods back. */
const since = () => dayText(-180)

const sent = SHIPMENTS.derived(({ no, order, cus, sku, qtyN = 0, back = 0, unit, at }) => {
  return { no, order, cus, sku, kept: round(qtyN - back, 6), isBack: back > 0, unit, at }
})

const back = SHIPMENTS.derived((shipment) => (billedBack(shipment) > 0 ? shipment : undefined))

/** Whether the goods have left by this bill. What somebody typed for an order is for all of them. */
const isFor = (bill: Bill) => (shipment: Pick<Shipment, 'order' | 'bill'>) =>
  shipment.order === bill.order_no &&
  (shipment.bill === bill.id || (bill.typed_by !== '' && bill.unsold !== null && soldCents(bill) > 0))

/** What came back of a bill's goods. */
const backOf = async (reading: InCompany, bill: Bill) => (await back(reading)).filter(isFor(bill))

/** As the form of a bill tells it. */
export const toldBack = async (reading: InCompany, bill: Bill) =>
  (await backOf(reading, bill)).map((each) => `${each.no} ${billedBack(each)} ${each.unit}`).join('、')

/** Whether all goods of a bill are back, and others don't replace them. */
export async function isAllBack(reading: InCompany, bill: Bill) {
  const own = (await SHIPMENTS.all(reading, { of: bill.order_no })).filter(isFor(bill))
  const order = await chainOrderOf(reading, { id: bill.order_no, party: bill.party })
  const isReplaced = order?.items.some(({ replaced }) => replaced)
  return own.length > 0 && !isReplaced && own.every(({ back, qtyN }) => back === qtyN)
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
    if (wh === LINE_STORE) refuse('客户退回的货要先检验，请入其他仓库')
    const { cus, order } = shipment
    const returned = await asSent(change, shipment, { qty, unit })
    const { billed } = returned ? await countBack(change, shipment, returned) : { billed: 1 }
    const out = returned ? await papersFor(change, shipment) : []
    const source = order || no
    const goods = toldOf(shipment, name, { qty, unit })
    if (billed > 0)
      await notifyThoseWho(change, BOOKKEEPING, '↩ 客户退货，请核对应收和发票', goods, '应收', order)
    await notifyThoseWho(change, SELLING, '↩ 客户退货，请与客户确认返修、补发或退款', goods, '订单', order)
    const goodsBack = await atOwnCost(change, sentBy(shipment), { sku, wh, loc, unit, qty })
    const { lines } = await bookStock(change, [goodsBack], {
      ...soldBy(out),
      by,
      rel: `客户退货 ${source} · ${cus}`,
      shipment: sentBy(shipment),
      back: sentBy(shipment),
      undo: `return ${no}`,
    })
    const inspected = { source_type: 'return', source_no: source, mat_name: name, sku, unit, qty } as const
    const { row, returned: batches = [], converted } = lines[0]!
    const shelves = [...batches, { qty: converted }].map((each) => ({ ...each, wh }))
    await raiseInspection(change, { ...inspected, shelves })
    return row
  },
}

/** What came back and may have been repaired since, for its customers, who owe for it what they did before. */
export async function repairedGoods(reading: InCompany, sku: string, numbers: readonly string[]) {
  const found: WantedGoods[] = []
  for (const { no } of (await sent(reading)).filter((each) => each.sku === sku && each.isBack)) {
    const shipment = (await SHIPMENTS.get(reading, no))!
    const { cus: whose, order: id, unit = '' } = shipment
    const own = await lineOf(reading, shipment)
    // Nobody awaits what was replaced, or is sent with the rest of the order.
    const awaited = own ? (own.line.returned_qty ?? 0) / own.inUnit(1) : Infinity
    const qty = round(Math.min(billedBack(shipment), awaited), 6)
    const named = numbers.includes(no) || numbers.includes(id) || undefined
    if (qty > 0) found.push({ no, whose, way: '返修', qty, unit, named })
  }
  return found
}

/** They go back to the customer of that shipment. */
export async function sendRepaired(change: Acting, before: Shipment, { row, qty, by }: Handed) {
  const returned = await asSent(change, before, { qty, unit: row.unit })
  const most = billedBack(before)
  if (!returned || exceeds(returned, most))
    refuse(`${before.cus} 退回的只有 ${most} ${before.unit}，送回的不能更多`)
  const { lines } = await bookStock(change, [{ sku: row.sku, wh: row.wh, qty: -qty }], {
    ...soldBy(await papersFor(change, before)),
    by,
    uses: false,
    rel: `返修送回 ${before.order || before.no} · ${before.cus}`,
    shipment: sentBy(before),
    undo: `repaired ${before.no}`,
  })
  const { shipment } = await countBack(change, before, -returned)
  const goods = toldOf(before, row.name, { qty, unit: row.unit })
  await tellKept(change, shipment, '📦 返修的货已送回客户', goods, dayOf(change))
  return lines[0]!.row
}

/** They hadn't gone back after all. Whoever keeps the bills lowers that of their customer, as for any goods that came back. */
export const repairedUndo = onUndo('repaired', async (change, no, papers) => {
  const [{ mat, qty, unit }] = papers
  const before = (await SHIPMENTS.get(change, no)) ?? refuse(`没有发货单 ${no}`)
  const { shipment } = await countBack(change, before, await asSent(change, before, { qty, unit }))
  await moveBack(change, papers, { ...soldBy(papers), shipment: sentBy(before) })
  await tellKept(change, shipment, '↩ 返修的货没有送回，已撤回', toldOf(before, mat, { qty, unit }))
})

/** So many more of a shipment's goods are back, or, below 0, with their customer again. Answers how many of them had been billed. */
async function countBack(change: Acting, before: Shipment, returned: number) {
  const { cus, qtyN = 0, back: earlier = 0, unit } = before
  const back = rest(earlier, -returned) || undefined
  const told = earlier ? `，已退回 ${earlier} ${unit}` : ''
  if (returned > 0 && back! > qtyN) refuse(`${cus} 这次只收到 ${qtyN} ${unit}${told}，退回的不能更多`)
  if (exceeds(-returned, earlier)) refuse(`${cus} 退回的货已修好送回，请先撤回那次出库`)
  const after = await orderGotBack(change, returned < 0 ? { ...before, back } : before, returned)
  const backAt = returned > 0 ? dayOf(change) : back ? before.backAt : undefined
  const shipment = await SHIPMENTS.put(change, { ...after, back, backAt })
  const billed = round(billedBack(shipment) - billedBack(before), 6)
  await noteReturned(change, shipment, billed)
  return { shipment, billed }
}

/** The customer has these goods after all, and may owe for them again: since that day, or as if they had never come back. */
async function tellKept(change: Acting, shipment: Shipment, title: string, goods: string, since?: string) {
  const again = await billAgain(change, shipment, since)
  await settleNoticesOf(change, '应收', shipment.order, goods)
  await settleNoticesOf(change, '订单', shipment.order, goods)
  const bill = again ? `应收已调回 ${roundedYuan(again)}，请核对发票` : '请核对应收和发票'
  await notifyThoseWho(change, BOOKKEEPING, title, `${goods}，${bill}`, '应收', shipment.order)
  await notifyThoseWho(change, SELLING, title, goods, '订单', shipment.order)
}

/** By what the stock knows that its goods have left with a shipment. Several may share a paper. */
const sentBy = ({ no, paper = no }: Shipment) => paper

/** What of an order has got a shipment's goods. `inUnit` tells so many of these in the unit of its line. */
async function lineOf(reading: InCompany, { party, order: id, served, qtyN = 0 }: Shipment) {
  const order = served && (await chainOrderOf(reading, { id, party }))
  const line = order && order.items[served.line]
  if (!line) return undefined
  return {
    order,
    line,
    inUnit: (qty: number) => (served.qty * qty) / qtyN,
    changed: (fields: Partial<OrderLine>) => ({
      ...order,
      items: order.items.with(served.line, { ...line, ...fields }),
    }),
  }
}

/** Whoever lowers the bill may do so for these goods, so their line has earned less. */
async function noteReturned(change: InCompany, shipment: Shipment, billed: number) {
  const own = billed ? await lineOf(change, shipment) : undefined
  if (!own) return
  const returned_qty = round((own.line.returned_qty ?? 0) + round(own.inUnit(billed), 6), 6)
  if (returned_qty < 0 && own.line.replaced) refuse('退回的货已安排补发，不能撤回')
  await storeOrder(change, own.changed({ returned_qty: Math.max(0, returned_qty) || undefined }))
}

/**
 * A bill is lowered by so much for what came back of its goods, the first ones first, or raised again. Answers the day on which they were
 * back; nothing where none of that is for them.
 */
export async function creditBack(change: Acting, bill: Bill, less: number) {
  let left = less
  const days = []
  for (const shipment of await backOf(change, bill)) {
    const { credited: { amount = 0 } = {}, backAt = dayText() } = shipment
    const worth = await worthBack(change, shipment)
    const part = round(Math.max(-amount, Math.min(left, worth - amount)))
    if (!part) continue
    left = round(left - part)
    days.push(backAt)
    await credit(change, shipment, part, { day: backAt, bill: bill.id })
  }
  return days.sort().at(-1)
}

/** So much more of what came back of a shipment, and so of its order's line, needn't be paid. */
async function credit(
  change: InCompany,
  shipment: Shipment,
  more: number,
  { day, bill }: Omit<NonNullable<Shipment['credited']>, 'amount'>,
) {
  const own = await lineOf(change, shipment)
  const refunded = round((own?.line.refunded ?? 0) + more) || undefined
  if (own) await storeOrder(change, own.changed({ refunded }))
  const amount = round((shipment.credited?.amount ?? 0) + more)
  return SHIPMENTS.put(change, { ...shipment, credited: amount ? { amount, day, bill } : undefined })
}

/** What the customer was billed for and has sent back of a shipment is worth so much. */
async function worthBack(reading: InCompany, shipment: Shipment) {
  const own = await lineOf(reading, shipment)
  return own ? round(own.inUnit(billedBack(shipment)) * own.line.price) : 0
}

/** By which papers a shipment's goods had left. */
async function papersFor(reading: InCompany, { no, order, sku, paper, at }: Shipment) {
  const papers = (await papersOf(reading, paper ? `delivery ${order}` : `shipment ${no}`, at)) ?? []
  return papers.filter((each) => each.sku === sku && (!paper || each.no === paper))
}

export const returnUndo = onUndo('return', async (change, no, papers) => {
  const [{ mat, sku, qty, left, unit }] = papers
  const before = (await SHIPMENTS.get(change, no)) ?? refuse(`没有发货单 ${no}`)
  await dropInspection(change, { source_type: 'return', source_no: before.order || no, sku, qty, left })
  const returned = await asSent(change, before, { qty, unit })
  const { shipment } = await countBack(change, before, -returned)
  // By now the order knows that it has them, so they aren't missed in the store.
  await moveBack(change, papers, { ...soldBy(papers), shipment: sentBy(before) })
  const goods = toldOf(before, mat, { qty, unit })
  const title = `↩ 客户退货登记有误，${left ? '已更正' : '已撤回'}`
  await tellKept(change, shipment, title, goods)
})

/** How much of what came back of a shipment had been billed by then. */
const billedBack = ({ back = 0, unbilledBack = 0 }: Shipment) => round(back - unbilledBack, 6)

/**
 * The customer has goods again for which a bill was lowered, and owes that again: from `since` on, or from the day on which it was lowered.
 * Answers how much.
 */
async function billAgain(change: Acting, shipment: Shipment, since?: string) {
  const { order: id, party = '', cus, at, credited } = shipment
  const amount = credited ? round(credited.amount - (await worthBack(change, shipment))) : 0
  if (!credited || amount <= 0) return 0
  const day = since ?? credited.day
  const now = await credit(change, shipment, -amount, credited)
  const own = (await receivableRows(change, party)).filter((each) => isFor(each)(shipment))
  const bill = own.find((each) => each.id === credited.bill) ?? own[0]
  if (bill) {
    await postSaleChange(change, bill, toCents(amount), day)
    await changeBill(change, bill, { ...bill, amount: bill.amount + toCents(amount) }, day)
  } else {
    const sale = { party, customer: cus, order_no: id, bill_date: since ?? at }
    const raised = await raiseReceivable(change, sale, amount, day)
    await SHIPMENTS.put(change, { ...now, bill: raised.id })
    await changeEarned(change, sale, amount)
  }
  return amount
}
