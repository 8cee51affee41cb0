/** Shipments with a carrier, from the order to the customer's signature. They move no stock. */
import { round } from '../../../api/money'
import { dayText, timeText } from '../../../api/times'
import {
  type LogisticsOrder,
  type LogisticsApi,
  LogisticsStep,
  NewLogisticsOrder,
} from '../../../api/warehouse/logistics'
import { cargoOf, feeOf, shipmentFigures, totalsOf, nextStep } from '../../../api/warehouse/logistics/rules'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import { list } from '../../base/lists'
import { declared } from '../../base/edits'
import { deleting } from '../../base/plain-lists'
import { warehouseOf } from '../masters/warehouses'
import { CARRIERS } from './carriers'
import { demoShipments } from './demo'
import { shipmentNumber, tracked } from './steps'

const LOGISTICS_ORDERS = list('logiOrders', {
  open: ({ st }) => nextStep(st) !== undefined,
  of: ({ sent }) => sent ?? '',
  read: { module: 'wms' },
  demo: demoShipments,
})
const statesAndFees = LOGISTICS_ORDERS.derived(({ st, fee }) => ({ st, fee }))

const right = { module: 'wms', edit: true } as const

export const shipments: Endpoints<Omit<LogisticsApi, `POST /logi/vendor/${string}`>> = {
  'GET /logi/order/figures': {
    right: { module: 'wms' },
    run: async (reading) => shipmentFigures(await statesAndFees(reading)),
  },

  'POST /logi/order/save': {
    right,
    body: NewLogisticsOrder,
    again: true,
    async run(change) {
      const asked = declared(NewLogisticsOrder, change.body)
      const carrier = (await CARRIERS.get(change, asked.vid)) ?? refuse('请先在比价结果里选一家物流商')
      const items = asked.items.filter(({ name }) => name.trim())
      if (!items.length) refuse('请至少填写一行商品明细')
      const [before] = asked.sent ? await LOGISTICS_ORDERS.all(change, { of: asked.sent }) : []
      if (before) refuse(`${asked.sent} 已有发货单 ${before.no}`)
      const warehouse = asked.whId ? await warehouseOf(change, asked.whId) : undefined
      const totals = totalsOf(items)
      const id = await LOGISTICS_ORDERS.newKey(change, (count) => 1000 + count)
      const order: LogisticsOrder = {
        ...asked,
        ...totals,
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
      return { no: order.no }
    },
  },

  'POST /logi/order/status': {
    right,
    body: LogisticsStep,
    async run(change) {
      const { id, status } = change.body
      const order = (await LOGISTICS_ORDERS.get(change, id)) ?? refuse('发货单不存在，可能已被删除')
      const st = nextStep(order.st) ?? refuse('该单已签收，流程结束')
      if (status !== st) refuse(`该单状态为「${order.st}」，下一步是「${st}」`)
      const trackingNo = change.body.trackingNo.trim() || order.trackingNo
      await LOGISTICS_ORDERS.put(
        change,
        tracked({ ...order, st, trackingNo }, change.session.name, timeText()),
      )
      await audit(change, '更新发货单状态', `${order.no} ${st}`)
    },
  },

  'POST /logi/order/del': deleting(LOGISTICS_ORDERS, { right, what: '发货单', describe: ({ no }) => no }),
}
