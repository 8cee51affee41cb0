/**
 * Goods that customers send back. The store takes them in, an inspector judges them, and the finance office lowers their
 * bill.
 */
import { BOOKKEEPING } from '../../../api/finance/duties'
import { SELLING } from '../../../api/sales/orders/duties'
import { round } from '../../../api/money'
import { dayText } from '../../../api/times'
import { wholePieces } from '../../../api/warehouse/units'
import { refuse } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'
import { raiseInspection } from '../../equipment/quality/door'
import { notifyThoseWho } from '../../messaging/notices'
import { inStockUnitIfKnown } from '../../warehouse/stock-units'
import { whoHasGoods } from '../../warehouse/wanted'
import { SHIPMENTS } from './records'

/** After half a year, nobody sends goods back. */
const since = () => dayText(-180)

const sent = SHIPMENTS.derived(({ no, order, cus, sku, qtyN = 0, back = 0, unit, at }) => {
  return { no, order, cus, sku, kept: round(qtyN - back, 6), unit, at }
})

/** Whether nothing of what was sent for the order is left with its customer. */
export async function isAllBack(reading: InCompany, order: string) {
  const own = order ? await SHIPMENTS.all(reading, { of: order }) : []
  return own.length > 0 && own.every(({ qtyN, back = 0 }) => qtyN && back >= qtyN)
}

whoHasGoods({
  async sent(reading, wanted) {
    return (await sent(reading))
      .flatMap(({ no, order, cus: whose, sku, kept: qty, unit, at }) =>
        sku === wanted && qty && unit && at >= since() ? [{ no, order, whose, qty, unit, at }] : [],
      )
      .toReversed()
  },

  async takeBack(change, no, { sku, name, qty, unit }) {
    const shipment = await SHIPMENTS.get(change, no)
    if (shipment?.sku !== sku) return refuse(`没有发货单 ${no}`)
    const { cus, order, qtyN = 0, back = 0, unit: sentIn } = shipment
    const returned = sentIn && (await inStockUnitIfKnown(change, { qty, unit }, { sku, unit: sentIn }))
    if (returned) {
      const all = round(back + wholePieces(returned, unit, sentIn), 6)
      const before = back ? `，已退回 ${back} ${sentIn}` : ''
      if (all > qtyN) refuse(`${cus} 这次只收到 ${qtyN} ${sentIn}${before}，退回的不能更多`)
      await SHIPMENTS.put(change, { ...shipment, back: all })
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
    const goods = `${cus} ${source} · ${name} ${qty} ${unit}`
    await notifyThoseWho(change, BOOKKEEPING, '↩ 客户退货，请核对应收和发票', goods, '应收', order)
    await notifyThoseWho(change, SELLING, '↩ 客户退货，请与客户确认返修、补发或退款', goods, '订单', order)
    return `客户退货 ${source} · ${cus}`
  },
})
