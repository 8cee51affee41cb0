/** Shipments and receipts. A receipt, its inbound note and the stock change are one action. */
import { exact } from '../../../api/money'
import { BUYING, ORDERING } from '../../../api/purchasing/duties'
import { countedLines, receiptFault, shipmentFault } from '../../../api/purchasing/hub/faults'
import { SIGNERS } from '../../../api/purchasing/hub/choices'
import { orderFigures, orderLines } from '../../../api/purchasing/hub/figures'
import { ByOrder, type HubApi, NewReceipt, NewShipment } from '../../../api/purchasing/hub/hub'
import type { Order, OrderLine, Receipt } from '../../../api/purchasing/hub/records'
import { PAYMENT_STATES } from '../../../api/purchasing/hub/states'
import { dayText } from '../../../api/times'
import { checkedDay, chosenDay } from '../../base/days'
import { type Endpoints, refuse, refuseFor } from '../../base/endpoints'
import type { Acting } from '../../base/lists'
import { monthly, nextCount, padded } from '../../base/numbers'
import { dropInspection, raiseInspection } from '../../equipment/quality/door'
import { keepFile, keepPictures } from '../../base/files'
import { MATERIALS } from '../../warehouse/masters/materials'
import { bookStock, type StockLine } from '../../warehouse/stock/stock'
import { codesNamed, stockRows, stockRowOf } from '../../warehouse/stock/rows'
import { inStockUnitIfKnown } from '../../warehouse/stock/units'
import { standing } from '../../warehouse/costs/document-costs'
import { moveBack, onUndo } from '../../warehouse/documents/undoing'
import { warehouseOf } from '../../warehouse/masters/warehouses'
import { dropArrival, logArrival } from '../orders/arrivals'
import { awaitedByStore, endLine } from '../orders/orders'
import { servedToo } from '../ordered-twice'
import { endHubOrder } from './end-order'
import {
  countOrders,
  fileOf,
  GOODS_RECEIPTS,
  INBOUND_NOTES,
  orderByNumber,
  placedFile,
  receiptKey,
  saveOrder,
  WITH_PICTURES,
} from './records'
import { followReceipts } from './waiting-payments'
import { tellBuyersAndPayers } from './notices'

/**
 * These keys pick the endpoints out of HubApi, so the type check fails when one of them has no
 * handler below or a handler has another name.
 */
type Own = `POST /pur/po/${'ship' | 'receive' | 'end'}` | 'GET /pur/inbound'

export const deliveries: Endpoints<Pick<HubApi, Own>> = {
  'POST /pur/po/ship': {
    right: BUYING,
    body: NewShipment,
    // The count of shipments grows by one with each that is recorded, and the text beside it says
    // that one has just been entered. Without an order there is nothing to compare.
    async stands(change, { po }) {
      const order = await orderByNumber(change, po)
      return order && { shipments: order.shipments.length, why: '该采购单刚登记过发货' }
    },
    async run(change, { po, date, eta, carrier, tracking, quantities }) {
      const file = await placedFile(change, po)
      const { shipments, items } = file.order
      // Comes before the number is drawn and the order is touched, so a fault in the quantities
      // leaves both as they were.
      refuseFor(shipmentFault(orderLines(file), quantities))
      // Quantities are matched to the order's items by position, so they must come in the same
      // order. The zeros are filtered out after the pairing, not before, or later quantities would
      // slide to the wrong goods: [0, 40] for two items gives one line with 40 of the second.
      const shipment = {
        no: monthly('SH')(await nextCount(change, 'hub shipments', () => firstShipmentCount(change))),
        date: checkedDay(date, '发货日期') || dayText(),
        carrier: carrier.trim(),
        tracking: tracking.trim() || '—',
        eta: checkedDay(eta, '预计到达'),
        by: change.session.name,
        items: items.map(({ name }, at) => ({ name, qty: quantities[at] ?? 0 })).filter(({ qty }) => qty),
      }
      shipments.push(shipment)
      await saveOrder(change, file)
      return shipment
    },
  },

  // Receiving takes quantities alone, so a storekeeper needs no price right.
  'POST /pur/po/receive': {
    right: ORDERING,
    body: NewReceipt,
    limit: WITH_PICTURES,
    async stands(change, { po }) {
      const receipts = await GOODS_RECEIPTS.count(change, po)
      return { receipts, why: '该采购单刚录入过验收单' }
    },
    // The order of steps matters. The receipt is stored first because arrivals, inspections and
    // the stock booking refer to its number. Goods get their codes before they are booked, and the
    // order is saved last, since codeGoods writes new codes into its items.
    async run(change, body) {
      const file = await placedFile(change, body.po)
      const { order, receipts } = file
      refuseFor(receiptFault(orderLines(file), body))

      // Goods with neither accepted nor rejected units are left out, so they get no receipt line,
      // arrival or inspection. A line with rejected units alone stays.
      const counted = countedLines(orderLines(file), body.counts).filter(({ ok, bad }) => ok || bad)
      const date = chosenDay(change, body.date, '收货时间')
      const receipt = await keepReceipt(change, order, counted, date)
      const accepted: Accepted[] = []
      // Runs one line after the other on purpose: freeCode looks at the codes that earlier rounds
      // gave to items of this order, which aren't in the stock until takeIn books them.
      for (const line of counted) {
        // Goods are found by name here and in the undo, so a name has to stand for one item within
        // an order.
        const item = order.items.find(({ name }) => name === line.name)!
        if (line.ok) {
          const fresh = await codeGoods(change, item, order.items)
          accepted.push({ ...line, sku: item.sku, fresh })
        }
        // Reads the code from the item and not from the counted line, which was made before
        // codeGoods could fill it in.
        await noteInspected(change, order, receipt, { ...line, sku: item.sku })
      }
      // A receipt on which everything was rejected writes no inbound note and moves no stock.
      if (accepted.length) await takeIn(change, order, receipt, accepted)
      await tellOfRejected(change, order, counted)
      await endOrderedTwice(change, order)
      // The figures and the payments below are worked out from this list, so the new receipt has
      // to be in it before them. It goes to the front, as the newest.
      receipts.unshift(receipt)
      const { isFull } = orderFigures(file)
      await saveOrder(change, await followReceipts(change, file))
      return { no: receipt.no, isStocked: accepted.length > 0, isFull }
    },
  },

  'POST /pur/po/end': {
    right: BUYING,
    body: ByOrder,
    run: (change) => endHubOrder(change, change.body.no, true),
  },

  'GET /pur/inbound': {
    right: 'prices',
    run: async (reading) => (await INBOUND_NOTES.get(reading, reading.query.no ?? '')) ?? null,
  },
}

/** A line of the order with what the receipt says of it. */
type Counted = Pick<OrderLine, 'sku' | 'name' | 'unit'> & { price?: number; ok: number; bad: number }
/** `fresh` is what a new row of the stock takes from the order. */
type Accepted = Counted & Pick<StockLine, 'fresh'>

/**
 * Stores the receipt with its pictures and signatures. A line's qty is accepted plus rejected,
 * such as 298 + 2 = 300, and it holds neither price nor code, which is why receiptUndo looks the
 * code up in the order.
 */
async function keepReceipt(
  change: Acting & { body: NewReceipt },
  { no: po, expectDate }: Order,
  counted: Counted[],
  date: string,
) {
  const { whId, bin, photos, signs } = change.body
  return GOODS_RECEIPTS.put(change, {
    no: await GOODS_RECEIPTS.newKey(change, monthly('GRN')),
    po,
    expectDate,
    date,
    by: change.session.name,
    whId,
    wh: (await warehouseOf(change, whId)).name,
    bin: bin.trim(),
    lines: counted.map(({ name, ok, bad }) => ({ name, qty: exact(ok + bad), ok, bad })),
    photos: {
      delivery: await keepPictures(change, photos.delivery),
      receipt: await keepPictures(change, photos.receipt),
    },
    signs: await keepSigns(change, signs),
  })
}

/**
 * Walks through SIGNERS, so the request must hold an entry for each signer, even one with an empty
 * name. The empty object is complete only after the loop.
 */
async function keepSigns({ sql, session }: Acting, drawn: NewReceipt['signs']) {
  const signs = {} as Receipt['signs']
  for (const [signer] of SIGNERS) {
    const { name, img } = drawn[signer]
    signs[signer] = { name: name.trim(), img: await keepFile(sql, session, { data: img }) }
  }
  return signs
}

/** What has arrived stands among the warehouse's arrivals, and its inspection among those of quality. */
async function noteInspected(
  change: Acting,
  { no: po, supId, sup }: Order,
  receipt: Receipt,
  { sku, name, unit, ok, bad }: Counted,
) {
  // Rejected units have arrived too: with 298 good and 2 bad, the arrival and the inspection both
  // count 300.
  const total = exact(ok + bad)
  // An id of the archive, which no supplier of the warehouse has.
  const from = { po, vid: supId, vendor: sup }
  // The receipt number and the code given here are what receiptUndo passes to find this arrival
  // and the inspection again, so both places must change together.
  await logArrival(change, { ...from, grn: receipt.no, sku, mat: name, unit, total, good: ok })
  await raiseInspection(
    change,
    { source_type: 'purchase', source_no: receipt.no, mat_name: name, sku, unit, qty: total },
    { ok_qty: ok, ng_qty: bad, inspector: receipt.by },
  )
}

/** Writes the inbound note and books the goods. */
async function takeIn(
  change: Acting,
  { supId, sup }: Order,
  { no: grn, po, date, by, whId, wh, bin }: Receipt,
  accepted: Accepted[],
) {
  // The note and the booking carry accepted quantities alone. Rejected ones stay on the receipt.
  const no = await INBOUND_NOTES.newKey(change, monthly('INB'))
  const lines = accepted.map(({ sku, name, ok: qty, unit, price }) => ({ sku, name, qty, unit, price }))
  await INBOUND_NOTES.put(change, { no, po, date, by, whId, wh, bin, sup, grn, lines })
  // The amount paid is for the whole line: 298 at 78 gives 23,244. A line without a price is
  // booked at 0.
  const goods = accepted.map(({ sku, ok: qty, unit, price = 0, fresh }) => {
    return { sku, wh: whId, loc: bin, qty, unit, fresh, paid: qty * price }
  })
  // The undo key names the receipt and not the inbound note, so that taking the booking back also
  // corrects the receipt, the note, the arrival and the inspection.
  await bookStock(change, goods, {
    as: 'purchase',
    no,
    rel: `${po} 验收入库`,
    undo: receiptKey(grn),
    serves: { kind: 'purchase', no: po, rest: true },
    vid: supId,
    vendor: sup,
    date,
    summary: `采购入库 ${no} ${sup}`,
  })
}

/**
 * Serves both a full withdrawal and a correction. The share of the booking that still stands
 * decides: at 0 the receipt and its note are removed, otherwise they are rewritten with scaled
 * quantities.
 */
export const receiptUndo = onUndo('receipt', async (change, grn, papers) => {
  const receipt = (await GOODS_RECEIPTS.get(change, grn)) ?? refuse('验收单不存在')
  const { po, date } = receipt
  const { order, receipts, payments } = await fileOf(change, po)
  const { supId: vid, sup: vendor } = order
  const serves = { kind: 'purchase', no: po } as const
  const summary = `撤回采购入库 ${grn} ${vendor}`
  await moveBack(change, papers, { as: 'purchase', vid, vendor, serves, date, summary })
  const stands = standing(papers)
  // Worked out with the receipt as it was recorded, so mayCome is what can still come on top of
  // it. That is why the check below compares the increase and not the whole quantity.
  const ordered = orderLines({ order, receipts })
  const lines = []
  for (const line of receipt.lines) {
    const { name, qty: total, ok: good, bad } = line
    const sku = order.items.find((item) => item.name === name)?.sku ?? ''
    // Only accepted units went into the stock, so only they are scaled. If half of 298 good and 2
    // bad stands, ok becomes 149 and left 151. If nothing of the papers stands, left is 0 and the
    // rejected units go as well.
    const ok = exact(good * standing(papers, sku))
    const left = stands && exact(ok + bad)
    const { mayCome = 0 } = ordered.find((item) => item.name === name) ?? {}
    // A correction may also raise the quantity. From 300 to 305 is 5 more, which is refused when 3
    // may still come.
    if (exact(left - total) > mayCome) refuse(`${name} 登记了 ${total}，待收 ${mayCome}，实际收到的不能更多`)
    lines.push({ ...line, qty: left, ok })
    await dropArrival(change, { grn, sku }, { total: left, good: ok })
    const qty = exact(total - left)
    await dropInspection(change, { source_type: 'purchase', source_no: grn, sku, qty, left })
  }
  // Notes are listed by order, and one order can have several receipts, hence the filter. Their
  // lines hold accepted units, so the share applies to the full quantity.
  for (const note of (await INBOUND_NOTES.all(change, { of: po })).filter((each) => each.grn === grn)) {
    const own = note.lines.map((line) => ({ ...line, qty: exact(line.qty * standing(papers, line.sku)) }))
    await (stands
      ? INBOUND_NOTES.put(change, { ...note, lines: own })
      : INBOUND_NOTES.remove(change, note.no))
  }
  const right = { ...receipt, lines }
  await (stands ? GOODS_RECEIPTS.put(change, right) : GOODS_RECEIPTS.remove(change, grn))
  // The corrected receipt keeps its place in the list, and a withdrawn one drops out.
  // followReceipts needs this list rather than the one read at the start.
  const now = receipts.flatMap((each) => (each.no !== grn ? each : stands ? right : []))
  const file = { order, receipts: now, payments }
  // Looks at the payments of the whole order, not just at those for this receipt, and asks the
  // readers to check them.
  const paid = payments.some(({ st }) => PAYMENT_STATES[st].paid) ? '，已付过款，请核对' : ''
  await tellBuyersAndPayers(
    change,
    `↩ 验收登记有误，${stands ? '已更正' : '已撤回'}`,
    `${po} ${vendor} · ${grn}${paid}`,
    po,
  )
  await saveOrder(change, await followReceipts(change, file))
})

/**
 * Sends one message for the whole receipt, naming the goods with rejected units, and none if
 * nothing was rejected.
 */
async function tellOfRejected(change: Acting, { no: po, sup }: Order, counted: Counted[]) {
  const rejected = counted.filter(({ bad }) => bad).map(({ name, unit, bad }) => `${name} ${bad} ${unit}`)
  if (!rejected.length) return
  await tellBuyersAndPayers(change, '↩ 验收有不合格', `${po} ${sup}：${rejected.join('、')}`, po)
}

/** Where the warehouse has ordered the same goods in its own book, nobody waits for them any more. */
async function endOrderedTwice(change: Acting, { no, items }: Order) {
  // Goes through all items of the order, not just those received now. What the warehouse awaits is
  // read anew in each round, because endLine may have changed it in the one before.
  for (const { sku, name, qty, unit } of items) {
    const own = { no, sku: sku || undefined, name, qty, unit }
    const other = await servedToo(change, own, await awaitedByStore(change))
    if (other) await endLine(change, other.line)
  }
}

/**
 * Goods that the stock doesn't know get their code when they first arrive, and keep it for the next delivery. Answers
 * what a new row of the stock takes from the order.
 */
async function codeGoods(change: Acting, item: OrderLine, items: readonly OrderLine[]) {
  const { name, unit } = item
  // Goods with a code are looked up by it, those without by their name.
  const known = item.sku ? await stockRowOf(change, item.sku) : await enteredSince(change, item)
  // An existing code is kept, and a new one is drawn only if no row was found. This changes the
  // order's own item, so the caller has to save the order afterwards.
  item.sku ||= known?.sku ?? (await freeCode(change, items))
  // Unit and category of a known row win over those of the order.
  return { name, unit: known?.unit ?? unit, cat: known?.cat ?? '采购入库', min: 0 }
}

/** Goods that had no code when they were ordered may have been entered under their name meanwhile. */
async function enteredSince(change: Acting, { name, unit }: OrderLine) {
  // A name counts only if exactly one row has it and the ordered unit can be converted to that
  // row's unit; the quantity 1 is just a probe. Otherwise the goods are treated as new, rather
  // than booked to the wrong row.
  const [known, ...others] = await codesNamed(change, name)
  return known && !others.length && (await inStockUnitIfKnown(change, { qty: 1, unit }, known))
    ? known
    : undefined
}

/** The counter begins above the count of orders, and so after the demonstration's shipments. */
const firstShipmentCount = async (change: Acting) => (await countOrders(change)) + 1

/**
 * The code after the count of stock rows, or the next one that is free. It always begins with a 0, so that a material
 * that is entered later never gets the same one.
 */
async function freeCode(change: Acting, items: readonly OrderLine[]) {
  const rows = await stockRows(change)
  // Includes the order's items, because codes given a moment ago have no stock row yet.
  const taken = new Set([...rows, ...items].map(({ sku }) => sku))
  // With 12 rows the search starts at P-013. If that is taken by a row, an item or a material,
  // P-014 is next. It needs no upper limit, since each count gives a different code.
  for (let count = rows.length + 1; ; count++) {
    const sku = `P-0${padded(count, 2)}`
    if (!taken.has(sku) && !(await MATERIALS.get(change, sku))) return sku
  }
}
