/**
 * Goods that customers send back. The store takes them in, an inspector judges them, and the finance office lowers their
 * bill.
 */
import { BOOKKEEPING } from '../../../api/finance/duties'
import { SELLING } from '../../../api/sales/orders/duties'
import { dayText } from '../../../api/times'
import { refuse } from '../../base/endpoints'
import { raiseInspection } from '../../equipment/quality/door'
import { notifyThoseWho } from '../../messaging/notices'
import { whoHasGoods } from '../../warehouse/wanted'
import { SHIPMENTS } from './records'

/** After half a year, nobody sends goods back. */
const since = () => dayText(-180)

const sent = SHIPMENTS.derived(({ no, order, cus, sku, qtyN, unit, at }) => {
  return { no, order, cus, sku, qtyN, unit, at }
})

whoHasGoods({
  async sent(reading, wanted) {
    return (await sent(reading))
      .flatMap(({ no, order, cus: whose, sku, qtyN: qty, unit, at }) =>
        sku === wanted && qty && unit && at >= since() ? [{ no, order, whose, qty, unit, at }] : [],
      )
      .toReversed()
  },

  async takeBack(change, no, { sku, name, qty, unit }) {
    const shipment = await SHIPMENTS.get(change, no)
    if (shipment?.sku !== sku) return refuse(`没有发货单 ${no}`)
    const { cus, order, qtyN = 0 } = shipment
    if (shipment.unit === unit && qty > qtyN) refuse(`${cus} 这次只收到 ${qtyN} ${unit}，退回的不能更多`)
    const source = order || no
    await raiseInspection(change, {
      source_type: 'return',
      source_no: source,
      mat_name: name,
      sku,
      unit,
      qty,
    })
    const goods = `${cus} ${source} · ${name} ${qty} ${unit}`
    await notifyThoseWho(change, BOOKKEEPING, '↩ 客户退货，请核对应收和发票', goods, '应收', order)
    await notifyThoseWho(change, SELLING, '↩ 客户退货，请与客户确认返修、补发或退款', goods, '订单', order)
    return `客户退货 ${source} · ${cus}`
  },
})
