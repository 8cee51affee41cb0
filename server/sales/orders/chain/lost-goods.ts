/** An order whose goods have left the stores for something else, or have burnt there, is to be made again, unless they come back. */
import { round, sum, toCents, toYuan } from '../../../../api/money'
import { rest } from '../../../../api/purchasing/amounts'
import type { ChainOrder, OrderLine } from '../../../../api/sales/orders/chain'
import { undeliveredOf, unmadeOf } from '../../../../api/sales/orders/rules'
import { dayText } from '../../../../api/times'
import { refuse } from '../../../base/endpoints'
import type { Hears } from '../../../base/hears'
import type { Acting } from '../../../base/lists'
import { dayOf, type Entering } from '../../../base/twins'
import { notify, settleNoticesOf } from '../../../messaging/notices'
import { heldInWork, postCostOfLost } from '../../../finance/ledger/sale-vouchers'
import { workOn } from '../../../production/orders/own-goods'
import { papersOf } from '../../../warehouse/costs/document-costs'
import { addMade } from '../../../warehouse/costs/values'
import { moveBack, onWholeUndo } from '../../../warehouse/documents/undoing'
import { stockRowOf } from '../../../warehouse/stock/rows'
import { type Booker, bookStock } from '../../../warehouse/stock/stock'
import { inStockUnit, inStockUnitIfKnown } from '../../../warehouse/stock/units'
import { asInStock } from './deliver-order'
import { goodsOf, productOf, storeOrder, withProduced } from './store'
import { costOfGoods, workOnGoods } from './cost-share'
import { heldFor, type Shelves } from './goods-for'
import { CHAIN_ORDERS, whoSells } from '../records'

type Lost = NonNullable<OrderLine['lostBy']>[number]

/** Whoever buys or uses them bears their cost. What has burnt, or is out to be painted, stays a cost of the order that had made it. */
export const missGoods: Hears['goodsLeft'] = async (
  change,
  skus,
  { no, as, rel, record, bearer, date, lines },
) => {
  const open = await CHAIN_ORDERS.open(change)
  const concerned = open.filter(
    (order) =>
      order.order_no !== record &&
      order.items.some((line, item) => undeliveredOf(line) && skus.includes(goodsOf(order, item).sku)),
  )
  // What is left goes to those who are due first.
  const inTurn = concerned.toSorted((a, b) => (a.dd || '~').localeCompare(b.dd || '~') || a.id - b.id)
  const shelves: Shelves = new Map()
  const left = new Map(
    skus.map((sku) => [sku, -sum(lines, ({ row, converted }) => (row?.sku === sku ? converted : 0))]),
  )
  for (const before of inTurn) {
    const order = asInStock(before, await heldFor(change, before, shelves))
    const { order_no, customer_name } = order
    const missing: string[] = []
    const items = [...order.items]
    for (const [item, line] of order.items.entries()) {
      const all = round(unmadeOf(line) - unmadeOf(before.items[item]!), 6)
      if (all <= 0) continue
      missing.push(`${productOf(line)} ${all} ${line.unit}`)
      // What has expired is missing, too, and hasn't left by this paper.
      const { sku, ...goods } = goodsOf(before, item, all)
      const there = left.get(sku)
      if (!there) continue
      const wanted = await inStockUnit(change, goods, (await stockRowOf(change, sku))!)
      left.set(sku, rest(there, wanted))
      const qty = round(all * Math.min(1, there / wanted), 6)
      const lost: Lost = { no, at: dayText(), rel: as === 'hand' ? rel : undefined, qty, cents: 0 }
      if (as === 'sale' || as === 'issue') {
        const only = order.items.map((_, at) => (at === item ? qty : 0))
        const cost = toCents(await costOfGoods(change, before, only))
        lost.bearer = bearer
        lost.cents = Math.max(0, Math.min(cost, await heldInWork(change, order_no)))
        lost.voucher = await postCostOfLost(change, order_no, lost.cents, { to: bearer, date })
        lost.work = await workOnGoods(change, before, item, qty)
        const gone = lines.find(({ row, moved }) => row?.sku === sku && moved < 0)!
        gone.cost = sum([gone.cost ?? 0, toYuan(lost.cents)])
        const usual = await workOn(change, goodsOf(before, item, qty))
        gone.work = sum([gone.work ?? 0, lost.work, -usual])
      }
      const lost_qty = round((line.lost_qty ?? 0) + qty, 6)
      items[item] = { ...line, lost_qty, lostBy: [...(line.lostBy ?? []), lost] }
    }
    if (!missing.length) continue
    await storeOrder(change, { ...order, items })
    // Whoever was told that the goods are there reads the opposite now.
    await settleNoticesOf(change, '订单', order_no)
    // What went out to be painted comes back, and isn't made again.
    const [title, text] = [
      '⚠️ 订单的货不够了',
      `${order_no} ${customer_name} · ${missing.join('、')} 已出库（${rel}），不再回来的请重新生产`,
    ]
    await notify(change, await whoSells(change, order), title, text, '订单', order_no)
  }
}

/** The paper by which they had left was a mistake. */
export const findGoods: Hears['goodsBack'] = async (change, papers, date) => {
  const [{ no, at }] = papers
  const back = await papersOf(change, `outside ${no}`, at.slice(0, 10), dayText())
  if (back) refuse(`${no} 的货已有回库，不能撤回\n回库也登记错了的，请先撤回 ${back[0].no}`)
  for (const paper of papers) await regain(change, no, date, paper)
}

/** Of the goods that have left by this paper, so many, or all, are their orders' again. What another one has paid comes back with all. */
async function regain(
  change: Booker,
  no: string,
  date: string,
  { sku, unit, qty: back }: Record<'sku' | 'unit', string> & { qty: number },
) {
  let left = back
  let unpaid = 0
  for (const order of await CHAIN_ORDERS.open(change)) {
    let now: ChainOrder = order
    for (const item of order.items.keys())
      for (const lost of order.items[item]!.lostBy?.filter((each) => each.no === no) ?? []) {
        const line = now.items[item]!
        const goods = goodsOf(order, item, lost.qty)
        const whole = goods.sku === sku && (await inStockUnitIfKnown(change, goods, { sku, unit }))
        const qty = whole ? round(lost.qty * Math.min(1, left / whole), 6) : 0
        if (!qty) continue
        if (lost.rel) unpaid += Math.min(left, whole || 0)
        left = rest(left, whole || 0)
        const still = rest(lost.qty, qty)
        if (!still) await postCostOfLost(change, order.order_no, -lost.cents, { to: lost.bearer, date })
        const lostBy = line.lostBy!.flatMap((each) =>
          each !== lost ? each : still ? { ...lost, qty: still } : [],
        )
        const found = {
          ...line,
          // What was made anew meanwhile is over.
          produced_qty: Math.min(line.qty, round(line.produced_qty + qty, 6)),
          lost_qty: rest(line.lost_qty ?? 0, qty) || undefined,
          lostBy: lostBy.length ? lostBy : undefined,
        }
        now = withProduced(now, now.items.with(item, found))
      }
    if (now === order) continue
    await storeOrder(change, now)
    await settleNoticesOf(change, '订单', order.order_no)
  }
  if (unpaid)
    await addMade(
      change,
      sku,
      await inStockUnit(change, { qty: unpaid, unit }, (await stockRowOf(change, sku))!),
    )
}

/** Goods that went out to be worked on, as to be painted, come back to their order. */
export const goodsOutside: Hears['handedOut'] = {
  async holding(reading, { sku }) {
    const open = await CHAIN_ORDERS.open(reading)
    return open.flatMap((order) =>
      order.items.flatMap(({ unit, lostBy = [] }, item) =>
        lostBy.flatMap(({ no, at, rel: whose, qty }) =>
          whose && goodsOf(order, item).sku === sku
            ? { no, order: order.order_no, whose, way: '加工' as const, qty, unit, at }
            : [],
        ),
      ),
    )
  },

  async takeBack(change: Acting & Entering, no, { sku, unit, qty, wh, loc, by }) {
    const lost = (await CHAIN_ORDERS.open(change))
      .flatMap(({ items }) => items.flatMap(({ lostBy = [] }) => lostBy))
      .find((each) => each.no === no)
    if (!lost) return undefined
    const { sql, session } = change
    const [paper] = await sql<Record<'cost' | 'qty', number>>`
      select cost, qty from stock_docs where company = ${session.company} and sku = ${sku} and no = ${no}`
    const paid = paper && round((paper.cost / paper.qty) * qty)
    const movement = {
      as: 'hand',
      by,
      rel: `${no} ${lost.rel}`,
      date: dayOf(change),
      place: change.entry?.paper,
      undo: `outside ${no}`,
      back: no,
    } as const
    // Nobody is asked whether it is what a colleague has entered, such as the same goods from production.
    const own = { ...change, entry: undefined }
    const { lines } = await bookStock(own, [{ sku, wh, loc, unit, qty, paid }], movement)
    await regain(change, no, movement.date, { sku, qty, unit })
    return lines[0]!.row
  },
}

/** They hadn't come back after all, and are out by the paper `no` again, not by the one that is taken back. */
export const outsideUndo = onWholeUndo('outside', async (change, no, papers) => {
  await moveBack(change, papers, { as: 'hand' })
  const isAgain = (lost: Lost) => lost.no === papers[0].no
  for (const order of await CHAIN_ORDERS.open(change)) {
    if (!order.items.some(({ lostBy }) => lostBy?.some(isAgain))) continue
    const items = order.items.map((line) => {
      return { ...line, lostBy: line.lostBy?.map((lost) => (isAgain(lost) ? { ...lost, no } : lost)) }
    })
    await CHAIN_ORDERS.put(change, { ...order, items })
  }
})
