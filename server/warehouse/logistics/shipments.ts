/** Shipments with a carrier, from the order to the customer's signature. They move no stock. */
import { groupBy } from '../../../api/groups'
import { figureText, round } from '../../../api/money'
import { dayText, timeText } from '../../../api/times'
import { SEES_TRANSPORT, TRANSPORTING } from '../../../api/warehouse/duties'
import {
  type LogisticsOrder,
  type LogisticsApi,
  LogisticsStep,
  NewLogisticsOrder,
  type SentGoods,
} from '../../../api/warehouse/logistics'
import { cargoOf, feeOf, shipmentFigures, totalsOf, nextStep } from '../../../api/warehouse/logistics/rules'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import { heard } from '../../base/hears'
import { type InCompany, list } from '../../base/lists'
import { declared } from '../../base/edits'
import { deleting } from '../../base/plain-lists'
import { warehouseOf } from '../masters/warehouses'
import { CARRIERS } from './carriers'
import { demoShipments } from './demo'
import { shipmentNumber, tracked } from './steps'

/**
 * The endpoints keep a list of shipments and move each one through the states that `nextStep`
 * gives. Saving checks the carrier, the item lines and the goods that were sent, then works out
 * totals, fee and number before it stores the row; the status endpoint advances a stored row by
 * one state. Both pass the order through `tracked`, so a state and its tracking entry are written
 * together. A shipment for goods that have left holds their number in `sent`, by which `noteFor`
 * finds it, to refuse a second one and to list goods that have none.
 */
const LOGISTICS_ORDERS = list('logiOrders', {
  open: ({ st }) => nextStep(st) !== undefined,
  of: ({ sent }) => sent ?? '',
  read: SEES_TRANSPORT,
  demo: demoShipments,
})
const statesAndFees = LOGISTICS_ORDERS.derived(({ st, fee }) => ({ st, fee }))

const right = TRANSPORTING

declare module '../../base/hears' {
  interface Hears {
    /** What has left for a customer by a shipment, or by a stock document, of that number. */
    sent(reading: InCompany, no: string): Promise<SentGoods | undefined>
  }
}

/**
 * Asks the handlers registered under `sent` one after the other and takes the first answer. Where
 * none knows the number it refuses, so callers need no check for missing goods.
 */
async function sentBy(reading: InCompany, no: string) {
  for (const find of heard('sent')) {
    const goods = await find(reading, no)
    if (goods) return goods
  }
  return refuse('没有找到这批货的发货记录，可能已撤回')
}

/** A customer who has fetched the goods needs none, so nobody is asked for long. */
const DAYS_TO_NOTE = 2

const noteFor = async (reading: InCompany, { no }: Pick<SentGoods, 'no'>) =>
  (await LOGISTICS_ORDERS.all(reading, { of: no }))[0]

export const shipments: Endpoints<Omit<LogisticsApi, `POST /logi/vendor/${string}`>> = {
  'GET /logi/order/figures': {
    right: SEES_TRANSPORT,
    run: async (reading) => shipmentFigures(await statesAndFees(reading)),
  },

  'GET /logi/sent': {
    right,
    async run(reading, { no }) {
      const goods = await sentBy(reading, no ?? '')
      return { ...goods, note: (await noteFor(reading, goods))?.id }
    },
  },

  'GET /logi/unnoted': {
    right,
    async run(reading) {
      const { sql, session } = reading
      // Takes only sales that reduced the stock and have an `undo`, from today back to two days
      // ago.
      const papers = await sql<
        Record<'no' | 'mat' | 'unit' | 'rel' | 'at' | 'undo', string> & { qty: number }
      >`
        select no, mat, qty, unit, rel, at, undo from stock_docs where company = ${session.company}
          and at >= ${dayText(-DAYS_TO_NOTE)} and reason in ('sale', 'sold') and moved < 0 and undo <> '' order by id desc`
      const unnoted = []
      for (const [no, own] of groupBy(papers, (paper) => paper.no)) {
        const { rel, at, undo } = own[0]!
        // Goods that left by a shipment are noted under that shipment's number, not the stock
        // document's: an `undo` of `shipment F-7` makes the search below use `F-7`. With no match,
        // `?? []` leaves `shipment` undefined and the document's own `no` is used.
        const [, shipment] = /^shipment (.+)/.exec(undo) ?? []
        const goods = own.map(({ mat, qty, unit }) => `${mat} ${figureText(qty)} ${unit}`).join('、')
        if (!(await noteFor(reading, { no: shipment ?? no }))) unnoted.push({ no, rel, goods, at })
      }
      return unnoted
    },
  },

  'POST /logi/order/save': {
    right,
    body: NewLogisticsOrder,
    again: true,
    async run(change, body) {
      const asked = declared(NewLogisticsOrder, body)
      const carrier = (await CARRIERS.get(change, asked.vid)) ?? refuse('请先在比价结果里选一家物流商')
      // Rows without a name go before anything is added up, so a blank row can't count in the
      // totals or the cargo text.
      const items = asked.items.filter(({ name }) => name.trim())
      if (!items.length) refuse('请至少填写一行商品明细')
      // An order typed in by hand has no `sent`: it skips both the search for goods and the check
      // for an earlier shipment.
      const goods = asked.sent ? await sentBy(change, asked.sent) : undefined
      const before = goods && (await noteFor(change, goods))
      if (before) refuse(`${asked.sent} 已有发货单 ${before.no}`)
      const warehouse = asked.whId ? await warehouseOf(change, asked.whId) : undefined
      const totals = totalsOf(items)
      // `shipmentNumber` takes the 1000 off again, so a count of 1 gives id 1001 and a number that
      // ends in 001.
      const id = await LOGISTICS_ORDERS.newKey(change, (count) => 1000 + count)
      // What the user sent is spread first, so that the values worked out here replace it. For
      // `fee`, `??` lets an entered 0 stand; only a missing fee falls back to the carrier's price
      // for the weight, and then to 0.
      const order: LogisticsOrder = {
        ...asked,
        ...totals,
        sent: goods?.no,
        soNo: goods?.order,
        id,
        no: shipmentNumber(id, dayText()),
        vname: carrier.name,
        wh: warehouse && { name: warehouse.name, loc: warehouse.loc },
        items,
        cargo: cargoOf(items),
        from: asked.from.trim(),
        fee: round(asked.fee ?? feeOf(carrier, totals.weight) ?? 0),
        date: dayText(),
        st: '待接单',
        trackingNo: '',
        track: [],
      }
      await LOGISTICS_ORDERS.put(change, tracked(order, change.session.name, timeText()))
      await audit(change, '新增发货单', `${order.no} ${order.vname}`)
      return { id, no: order.no }
    },
  },

  'POST /logi/order/status': {
    right,
    body: LogisticsStep,
    async run(change, body) {
      const { id, status } = body
      const order = (await LOGISTICS_ORDERS.get(change, id)) ?? refuse('发货单不存在，可能已被删除')
      const st = nextStep(order.st) ?? refuse('该单已签收，流程结束')
      // The request names the state it wants to reach. If it is sent twice, the second finds the
      // order one state further on and is refused, so no state is skipped or tracked twice.
      if (status !== st) refuse(`该单状态为「${order.st}」，下一步是「${st}」`)
      // A blank number keeps the stored one. It has to be settled before `tracked` runs, which
      // quotes it in the remark for 运输中.
      const trackingNo = body.trackingNo.trim() || order.trackingNo
      await LOGISTICS_ORDERS.put(
        change,
        tracked({ ...order, st, trackingNo }, change.session.name, timeText()),
      )
      await audit(change, '更新发货单状态', `${order.no} ${st}`)
    },
  },

  'POST /logi/order/del': deleting(LOGISTICS_ORDERS, { right, what: '发货单', describe: ({ no }) => no }),
}
