/** Shipments and receipts. A receipt, its inbound note and the stock change are one action. */
import { exact } from '../../../api/money'
import { BUYERS, BUYING, ORDERING, PAYING } from '../../../api/purchasing/duties'
import { countedLines, receiptFault, shipmentFault } from '../../../api/purchasing/hub/checks'
import { SIGNERS } from '../../../api/purchasing/hub/choices'
import { orderFigures, orderLines } from '../../../api/purchasing/hub/figures'
import {
  ByOrder,
  type HubApi,
  type InboundNote,
  NewReceipt,
  NewShipment,
  type OrderLine,
  type Receipt,
} from '../../../api/purchasing/hub/records'
import { dayText } from '../../../api/times'
import { checkedDay } from '../../base/days'
import { type Endpoints, refuseFor } from '../../base/endpoints'
import type { Acting } from '../../base/lists'
import { monthly, nextCount, padded } from '../../base/numbers'
import { raiseInspection } from '../../equipment/quality/door'
import { notify } from '../../messaging/notices'
import { whoSeesTo } from '../../org/people'
import { keepFile, keepPictures } from '../../shell/files'
import { MATERIALS } from '../../warehouse/materials'
import {
  bookStock,
  codesNamed,
  type StockLine,
  stockRows,
  toldInStock,
  stockRowOf,
} from '../../warehouse/stock'
import { warehouseOf } from '../../warehouse/warehouses'
import { logArrival } from '../orders/arrivals'
import { awaitedByStore, endLine } from '../orders/orders'
import { servedToo } from '../same-purchase'
import { endHubOrder } from './ending'
import {
  countOrders,
  fileOf,
  GOODS_RECEIPTS,
  INBOUND_NOTES,
  orderByNumber,
  saveOrder,
  WITH_PICTURES,
} from './records'

type Own = `POST /pur/po/${'ship' | 'receive' | 'end'}` | 'GET /pur/inbound'

export const deliveries: Endpoints<Pick<HubApi, Own>> = {
  'POST /pur/po/ship': {
    right: BUYING,
    body: NewShipment,
    async stands(change) {
      const order = await orderByNumber(change, change.body.po)
      return order && { shipments: order.shipments.length, why: '该采购单刚登记过发货' }
    },
    async run(change) {
      const { po, date, eta, carrier, tracking, quantities } = change.body
      const file = await fileOf(change, po)
      const { shipments, items } = file.order
      refuseFor(shipmentFault(orderLines(file), quantities))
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
    async stands(change) {
      const receipts = await GOODS_RECEIPTS.count(change, change.body.po)
      return { receipts, why: '该采购单刚录入过验收单' }
    },
    async run(change) {
      const { po, whId, counts, photos } = change.body
      const file = await fileOf(change, po)
      const { order, receipts } = file
      refuseFor(receiptFault(orderLines(file), change.body))

      const counted = countedLines(orderLines(file), counts).filter(({ ok, bad }) => ok || bad)
      const head = {
        po,
        date: checkedDay(change.body.date, '收货时间') || dayText(),
        by: change.session.name,
        whId,
        wh: (await warehouseOf(change, whId)).name,
        bin: change.body.bin.trim(),
      }
      const receipt = await GOODS_RECEIPTS.put(change, {
        ...head,
        no: await GOODS_RECEIPTS.newKey(change, monthly('GRN')),
        expectDate: order.expectDate,
        lines: counted.map(({ name, ok, bad }) => ({ name, qty: exact(ok + bad), ok, bad })),
        photos: {
          delivery: await keepPictures(change, photos.delivery),
          receipt: await keepPictures(change, photos.receipt),
        },
        signs: await keepSigns(change, change.body.signs),
      })

      const lines: InboundNote['lines'] = []
      const goods: StockLine[] = []
      for (const { name, unit, ok, bad, price } of counted) {
        const item = order.items.find((each) => each.name === name)!
        if (ok) {
          const fresh = await codeGoods(change, item, order.items)
          goods.push({
            sku: item.sku,
            wh: whId,
            loc: head.bin,
            qty: ok,
            unit,
            fresh,
            paid: ok * (price ?? 0),
          })
          lines.push({ sku: item.sku, name, qty: ok, unit, price })
        }
        const total = exact(ok + bad)
        // An id of the archive, which no supplier of the warehouse has.
        const from = { po, vid: order.supId, vendor: order.sup }
        await logArrival(change, { ...from, sku: item.sku, mat: name, unit, total, good: ok })
        const arrived = { mat_name: name, sku: item.sku, unit, qty: total }
        await raiseInspection(
          change,
          { source_type: 'purchase', source_no: receipt.no, ...arrived },
          { ok_qty: ok, ng_qty: bad, inspector: head.by },
        )
      }
      if (lines.length) {
        const no = await INBOUND_NOTES.newKey(change, monthly('INB'))
        await INBOUND_NOTES.put(change, { ...head, no, sup: order.sup, grn: receipt.no, lines })
        await bookStock(change, goods, {
          as: 'purchase',
          no,
          rel: `${po} 验收入库`,
          serves: { kind: 'purchase', no: po, rest: true },
          vid: order.supId,
          vendor: order.sup,
          date: head.date,
          summary: `采购入库 ${no} ${order.sup}`,
        })
      }
      const rejected = counted.filter(({ bad }) => bad).map(({ name, unit, bad }) => `${name} ${bad} ${unit}`)
      if (rejected.length) {
        const told = `${po} ${order.sup}：${rejected.join('、')}`
        const people = [...(await whoSeesTo(change, BUYERS)), ...(await whoSeesTo(change, PAYING))]
        await notify(change, people, '↩ 验收有不合格', told, '采购单', po)
      }
      for (const { sku, name, qty, unit } of order.items) {
        const own = { no: po, sku: sku || undefined, name, qty, unit }
        const other = await servedToo(change, own, await awaitedByStore(change))
        if (other) await endLine(change, other.line)
      }
      receipts.unshift(receipt)
      const { isFull } = orderFigures(file)
      if (!order.ended) order.st = isFull ? '已验收' : '部分验收'
      await saveOrder(change, file)
      return { no: receipt.no, isStocked: lines.length > 0, isFull }
    },
  },

  'POST /pur/po/end': {
    right: BUYING,
    body: ByOrder,
    async run(change) {
      await endHubOrder(change, change.body.no, true)
      return null
    },
  },

  'GET /pur/inbound': {
    right: 'prices',
    async run(reading) {
      return (await INBOUND_NOTES.get(reading, reading.query.no ?? '')) ?? null
    },
  },
}

async function keepSigns({ sql, session }: Acting, drawn: NewReceipt['signs']) {
  const signs = {} as Receipt['signs']
  for (const [signer] of SIGNERS) {
    const { name, img } = drawn[signer]
    signs[signer] = { name: name.trim(), img: await keepFile(sql, session, { data: img }) }
  }
  return signs
}

/**
 * Goods that the stock doesn't know get their code when they first arrive, and keep it for the next delivery. Answers
 * what a new row of the stock takes from the order.
 */
async function codeGoods(change: Acting, item: OrderLine, items: readonly OrderLine[]) {
  const { name, unit } = item
  const known = item.sku ? await stockRowOf(change, item.sku) : await enteredSince(change, item)
  item.sku ||= known?.sku ?? (await freeCode(change, items))
  return { name, unit: known?.unit ?? unit, cat: known?.cat ?? '采购入库', min: 0 }
}

/** Goods that had no code when they were ordered may have been entered under their name meanwhile. */
async function enteredSince(change: Acting, { name, unit }: OrderLine) {
  const [known, ...others] = await codesNamed(change, name)
  return known && !others.length && (await toldInStock(change, { qty: 1, unit }, known)) ? known : undefined
}

/** The counter begins above the count of orders, and so after the demonstration's shipments. */
const firstShipmentCount = async (change: Acting) => (await countOrders(change)) + 1

/**
 * The code after the count of stock rows, or the next one that is free. It always begins with a 0, so that a material
 * that is entered later never gets the same one.
 */
async function freeCode(change: Acting, items: readonly OrderLine[]) {
  const rows = await stockRows(change)
  const taken = new Set([...rows, ...items].map(({ sku }) => sku))
  for (let count = rows.length + 1; ; count++) {
    const sku = `P-0${padded(count, 2)}`
    if (!taken.has(sku) && !(await MATERIALS.get(change, sku))) return sku
  }
}
