/** Shipments out of a finished-goods warehouse. They take the goods at once; the order that they cite is billed in the chain. */
import { BOOKKEEPING } from '../../../api/finance/duties'
import { round, roundedYuan, sum } from '../../../api/money'
import type { Right } from '../../../api/rights'
import { SELLING } from '../../../api/sales/orders/duties'
import { stoppedNote } from '../../../api/sales/customers/states'
import { type DeskApi, NewShipment, type Shipment } from '../../../api/sales/orders/desk'
import { unsentOf } from '../../../api/sales/orders/rules'
import { SO_STATES } from '../../../api/sales/orders/states'
import { holdsGoods } from '../../../api/warehouse/rules'
import type { Hears } from '../../base/hears'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import { monthly, nextCount } from '../../base/numbers'
import { mayUse } from '../../base/caller'
import type { Acting } from '../../base/lists'
import { dayOf } from '../../base/same-event'
import { notifyThoseWho } from '../../messaging/notices'
import { activeMembers, whoSeesTo } from '../../org/people'
import { bookStock } from '../../warehouse/stock/stock'
import { isLacking } from '../../warehouse/stock/counted'
import { stockAt } from '../../warehouse/stock/rows'
import { warehouseOf } from '../../warehouse/masters/warehouses'
import { overCredit } from './receivables/credit'
import { unbilledGoods } from './receivables/unbilled'
import { linesServed, orderShipped } from './dispatch'
import { goodsOf, orderOf, toReplace } from './chain/store'
import { madeFor } from './chain/made-for'
import { addShipment, dropShipments, findMissed } from './chain/goods'
import { ORDERS } from './orders'
import { repairedGoods, sendRepaired } from './returns'
import { shipmentsWith } from './traced'
import { CHAIN_ORDERS, chainOrderOf, citedOrder, customerOf, ERP_EDIT, SHIPMENTS } from './records'

/**
 * Sends goods to customers while keeping the stock, the shipment records and the cited order in
 * step. Goods leave by the shipment form or by the store handing them out against a number, and
 * both ways meet in sendOut, which counts them on the order, records the shipments and books the
 * stock under one paper. The form's checks and its question come before that, so an unconfirmed
 * doubt writes nothing. Repaired goods take their own way out, through sendRepaired. The remaining
 * parts only read: what was shipped, what is unbilled and what customers still wait for.
 */
type Own = 'GET /sales/shipped' | 'GET /fin/unbilled' | 'POST /sales/shipment/save'

export const shipments: Endpoints<Pick<DeskApi, Own>> = {
  'GET /sales/shipped': {
    right: { module: ['mes', 'erp'] },
    async run(reading, query) {
      const found = await shipmentsWith(reading, query)
      // Only these six fields go out, so the amounts stay hidden from readers of this list.
      return found.map(({ no, cus, qty, at, wh, loc }) => ({ no, cus, qty, at, wh, loc }))
    },
  },

  'GET /fin/unbilled': {
    right: { module: 'fin' },
    run: (reading) => unbilledGoods(reading, Number(reading.query.but)),
  },

  'POST /sales/shipment/save': {
    right: ERP_EDIT,
    body: NewShipment,
    // With an order cited, a shipment for that order is alike whatever its goods. Without one,
    // customer and goods must both match.
    stands: (change) =>
      SHIPMENTS.sameSince(change, ({ no, party, order, sku, item, qty }) => {
        const { body } = change
        const isAlike = body.order ? order === body.order : party === body.party && sku === body.sku
        return isAlike && `${order || '该客户'} 刚发过货（${no} ${item} ${qty}）`
      }),
    async run(change, { party, sku, whId, loc, st, confirmed, ...body }) {
      // Zero is refused, and so is what rounds to it at six digits, such as 0.0000004.
      const qtyN = round(body.qtyN, 6) || refuse('请填写出库数量')
      const { name, unit, qty: held } = (await stockAt(change, sku, whId)) ?? refuse('该仓库无此物料库存')
      const warehouse = await warehouseOf(change, whId)
      if (!holdsGoods(warehouse)) refuse('销售只能从成品仓出货')
      // Asked before the doubts below, so nobody confirms a shipment that the stock can't cover.
      if (await isLacking(change, { sku, wh: whId, qty: held }, qtyN))
        refuse(`库存不足：${name} 现有 ${held} ${unit}`)
      const qty = body.qty.trim() || refuse('请填写发货数量')
      const customer = await customerOf(change, party)
      const cited = await citedOrder(change, customer, body.order)
      // served is the index of the first line that takes these goods. It may be 0, hence the
      // comparisons with undefined.
      const chained = cited && (await chainOrderOf(change, cited))
      // Goods that the order doesn't have may travel with it. They are billed by themselves.
      const [served] = chained ? linesServed(chained, { sku, name }) : []
      // Goods beside the order are recorded without its number, so they don't count as delivered
      // on it and go to the receivables.
      const isBeside = chained && served === undefined
      const order = isBeside ? undefined : cited
      const amount = round(body.amount)
      const overLimit = await overCredit(change, customer, amount, order?.id)
      const product_code = served === undefined ? undefined : chained!.items[served]!.product_code
      const whose = await madeFor(change, sku, { party, product_code })
      const print = whose && `「${name}」原是为 ${whose} 做的，可能有该客户的标识，请先核对`
      // A count for the served line. Zero or nothing raises no doubt.
      const back = served !== undefined && toReplace(chained!)[served]
      const again =
        back &&
        `该订单退回的 ${back} 还没有了结：修好送回的，请在「出入库管理」登记出库；补发的，请先在订单里点「补发」。其余才在这里发货`
      const doubts = [stoppedNote(customer), overLimit, print, again].filter(Boolean).join('\n')
      // The question is returned instead of an error. Once the user agrees, the form is sent again
      // with confirmed, and all the checks above run anew.
      if (doubts && !confirmed)
        return { question: `${doubts}\n\n是否继续${overLimit ? '（记为超额发货）' : ''}？` }

      const [cus, wh] = [customer.name, warehouse.name]
      const { no, left, beyond } = await sendOut(change, {
        party,
        cus,
        order: order?.id ?? '',
        item: order?.prod ?? (isBeside ? name : '—'),
        qty,
        qtyN,
        unit,
        sku,
        amount,
        whId,
        wh,
        loc,
        st,
        carrier: body.carrier.trim() || '—',
      })
      await audit(
        change,
        '销售出库',
        `${cus} ${name} ${qtyN}${unit} 从 ${wh}${overLimit ? '（超额发货）' : ''}`,
      )
      // The order is billed in the chain, and anything else among the receivables.
      const isChained = order && chained
      const label = `${cus} ${name} ${qty}${amount ? ` ${roundedYuan(amount)}` : ''}`
      if (!isChained) await notifyThoseWho(change, BOOKKEEPING, '📦 已发货，请登记应收', label, '应收', party)
      const billers = await namesOfOthers(change, isChained ? SELLING : BOOKKEEPING)
      // Read again, because the shipment may have just completed the order. Its id is returned
      // only while the order is still open.
      const now = isChained && (await chainOrderOf(change, order))
      const order_id = now && SO_STATES[now.status].open ? now.id : undefined
      const at = dayOf(change)
      return { no, name, unit, wh, left: left.qty, at, order_id, billers, beyond: beyond || undefined }
    },
  },
}

/** The names of those who have the right, where the caller lacks it. */
async function namesOfOthers(change: Acting, right: Right) {
  // A caller with the right can do the billing, so no names are needed.
  if (mayUse(change.session, right)) return undefined
  const others = await whoSeesTo(change, right)
  return (await activeMembers(change)).flatMap(({ id, name }) => (others.includes(id) ? name : []))
}

/** Without an amount, the goods are worth what their order says. */
type Sent = Omit<Shipment, 'no' | 'at' | 'amount'> &
  Required<Pick<Shipment, 'sku' | 'whId' | 'qtyN' | 'unit'>> &
  Partial<Pick<Shipment, 'amount'>>

/**
 * Takes the goods out of their store, and counts them on the order that the shipment cites. Where several of its lines get
 * some, each has a shipment of its own.
 */
async function sendOut(change: Acting, shipment: Sent, by?: string) {
  const { sku, whId, wh, loc, qtyN: qty, unit, cus, order: cited } = shipment
  const order = cited && (await ORDERS.get(change, cited))
  const chained = order && (await chainOrderOf(change, order))
  const place = chained ? await findMissed(change, chained, [{ sku, unit, qty }], whId) : undefined
  // The stock row must exist: the form has looked it up before, and the store hands out from one.
  const { name } = (await stockAt(change, sku, whId))!
  const parts = order ? await orderShipped(change, order, { sku, name, qty, unit }) : []
  // Rounding clears the tiny remainders of adding fractions, which would otherwise count as goods
  // beyond the order.
  const beyond = round(
    sum(parts, (part) => part.beyond),
    6,
  )
  // Stands in for the amount only where none was given. An amount of 0 stays 0.
  const worth = sum(parts, (part) => part.worth)
  // What leaves for an order that has ended isn't billed by it, so nothing waits.
  const now = chained && (await orderOf(change, chained.id))
  const { amount = worth } = shipment
  const paper = monthly('OUT')(await nextCount(change, 'sales issues'))
  const isShared = parts.length > 1
  // Each line that gets some has its part of the goods and of their price.
  const goods = isShared
    ? parts.map(({ served, share, worth: part }) => {
        // Say 100 pieces for 500 go to two lines with shares 0.6 and 0.4 that are worth 360 and
        // 40. They get 60 and 40 pieces, and 450 and 50 of the amount. If the lines were worth
        // nothing, the shares would split it into 300 and 200.
        const qtyN = round(qty * share, 6)
        return {
          qtyN,
          qty: `${qtyN} ${unit}`,
          amount: round(amount * (worth ? part / worth : share)),
          served,
          paper,
        }
      })
    : [{ amount: round(amount), served: parts[0]?.served }]
  const own: Shipment[] = []
  // Added one after another, so the shipments keep the order of the lines and the first one's
  // number can stand for them.
  for (const each of goods) own.push(await addShipment(change, { ...shipment, ...each }))
  const { no } = own[0]!
  const out = { sku, wh: whId, qty: -qty }
  // The undo text is also read back: sentGoods splits it at the space to get from a paper to its
  // shipments. Its form must therefore stay one word, a space and a number. Shipments that share a
  // paper are found through their order, a single one by its own number.
  const { lines, replaced } = await bookStock(change, [out], {
    as: now && !SO_STATES[now.status].open ? 'sold' : 'sale',
    order: parts.length ? cited : undefined,
    no: paper,
    by,
    loc: `${wh} ${loc}`,
    rel: `销售发货 ${isShared ? cited : no} · ${cus}`,
    shipment: isShared ? paper : no,
    serves: { kind: 'sale', no: cited || undefined, party: shipment.party },
    undo: isShared ? `delivery ${cited}` : `shipment ${no}`,
    place,
  })
  await dropShipments(change, replaced)
  // Whether they correct an earlier day is known only now that the stock has asked.
  for (const each of own) await SHIPMENTS.put(change, { ...each, at: dayOf(change) })
  const left = lines[0]!.row!
  // parts is empty without an order, so this arises only for a cited one. The order won't bill the
  // surplus, which is why the bookkeepers are told.
  if (beyond) {
    const message = `${cus} ${left.name} 比订单 ${cited} 多发 ${beyond}，订单不含这部分`
    await notifyThoseWho(change, BOOKKEEPING, '📦 已发货，请登记应收', message, '应收', shipment.party)
  }
  return { no, left, beyond }
}

export const wantedByCustomers: Hears['wanted'] = {
  async wanting(reading, goods, numbers) {
    // Repaired goods that are to go back come first, followed by the open orders.
    const found = await repairedGoods(reading, goods.sku, numbers)
    for (const order of await CHAIN_ORDERS.open(reading)) {
      const wanted = linesServed(order, goods).map((item) => {
        return goodsOf(order, item, unsentOf(order.items[item]!))
      })
      const qty = sum(wanted, (line) => line.qty)
      // An order with nothing left to send of these goods isn't offered.
      if (!qty) continue
      const { order_no: no, customer_name, party } = order
      const first = await madeFor(reading, goods.sku, { party })
      const whose = first ? `${customer_name}（货是为 ${first} 做的）` : customer_name
      const named = numbers.includes(no) || undefined
      found.push({ no, whose, way: '发货', qty, unit: wanted[0]!.unit, named })
    }
    return found
  },

  async handOut(change, no, handed) {
    const { row, qty, by } = handed
    const sent = await SHIPMENTS.get(change, no)
    // The number may be that of an earlier shipment. If it sent these same goods, they are going
    // back after repair and no new sale is recorded.
    if (sent?.sku === row.sku) return sendRepaired(change, sent, handed)
    const order = await ORDERS.get(change, no)
    // Undefined says that the number isn't a chain order, so nothing is taken out here.
    if (!order || !(await chainOrderOf(change, order))) return undefined
    const { sku, name, unit, wh: whId, loc } = row
    const { cus, party = '' } = order
    const { name: wh } = await warehouseOf(change, whId)
    const goods = { item: name, sku, qty: `${qty} ${unit}`, qtyN: qty, unit }
    const place = { whId, wh, loc, st: '已发货', carrier: '—' } as const
    // No amount is passed, so sendOut prices the goods by the order's lines. Nothing is asked
    // about credit or marks on this way, and by names who handed them out.
    return (await sendOut(change, { party, cus, order: no, ...goods, ...place }, by)).left
  },
}
