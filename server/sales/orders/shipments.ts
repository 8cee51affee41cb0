/** Shipments out of a finished-goods warehouse. They take the goods at once; the order that they cite is billed in the chain. */
import { BOOKKEEPING } from '../../../api/finance/duties'
import { round, roundedYuan } from '../../../api/money'
import type { Right } from '../../../api/rights'
import { SELLING } from '../../../api/sales/orders/duties'
import { stoppedNote } from '../../../api/sales/customers/states'
import { type DeskApi, NewShipment } from '../../../api/sales/orders/desk'
import { holdsGoods } from '../../../api/warehouse/rules'
import { type Endpoints, refuse } from '../../base/endpoints'
import { monthly, nextCount } from '../../base/numbers'
import { mayUse } from '../../base/caller'
import type { Acting } from '../../base/lists'
import { audit } from '../../base/audit'
import { notifyThoseWho } from '../../messaging/notices'
import { activeMembers, whoSeesTo } from '../../org/people'
import { bookStock, stockAt } from '../../warehouse/stock'
import { warehouseOf } from '../../warehouse/warehouses'
import { overCredit } from './bills'
import { orderShipped } from './dispatch'
import { addShipment } from './goods'
import { chainOrderOf, citedOrder, customerOf, ERP_EDIT, SHIPMENTS } from './records'

type Own = 'GET /sales/shipped' | 'POST /sales/shipment/save'

export const shipments: Endpoints<Pick<DeskApi, Own>> = {
  'GET /sales/shipped': {
    right: { module: ['mes', 'erp'] },
    async run(reading) {
      const found = reading.query.order ? await SHIPMENTS.all(reading, { of: reading.query.order }) : []
      return found.toReversed().map(({ no, cus, qty, at, wh, loc }) => ({ no, cus, qty, at, wh, loc }))
    },
  },

  'POST /sales/shipment/save': {
    right: ERP_EDIT,
    body: NewShipment,
    stands: (change) =>
      SHIPMENTS.sameSince(change, ({ no, party, order, sku, item, qty }) => {
        const { body } = change
        const isAlike = body.order ? order === body.order : party === body.party && sku === body.sku
        return isAlike && `${order || '该客户'} 刚发过货（${no} ${item} ${qty}）`
      }),
    async run(change) {
      const { party, sku, whId, loc, st, confirmed, ...body } = change.body
      const qtyN = round(body.qtyN, 6) || refuse('请填写出库数量')
      const { name, unit, qty: held } = (await stockAt(change, sku, whId)) ?? refuse('该仓库无此物料库存')
      const warehouse = await warehouseOf(change, whId)
      if (!holdsGoods(warehouse)) refuse('销售只能从成品仓出货')
      if (qtyN > held) refuse(`库存不足：${name} 现有 ${held} ${unit}`)
      const qty = body.qty.trim() || refuse('请填写发货数量')
      const customer = await customerOf(change, party)
      const order = await citedOrder(change, customer, body.order)
      const amount = round(body.amount)
      const overLimit = await overCredit(change, customer, amount, body.order)
      const doubts = [stoppedNote(customer), overLimit].filter(Boolean).join('\n')
      if (doubts && !confirmed)
        return { question: `${doubts}\n\n是否继续${overLimit ? '（记为超额发货）' : ''}？` }

      const [cus, wh] = [customer.name, warehouse.name]
      const { no } = await addShipment(change, {
        party,
        cus,
        order: body.order,
        item: order?.prod ?? '—',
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
      await bookStock(change, [{ sku, wh: whId, qty: -qtyN }], {
        as: 'sale',
        no: monthly('OUT')(await nextCount(change, 'sales issues')),
        loc: `${wh} ${loc}`,
        rel: `销售发货 ${no} · ${cus}`,
      })
      if (order) await orderShipped(change, order, { sku, qty: qtyN, unit })
      await audit(
        change,
        '销售出库',
        `${cus} ${name} ${qtyN}${unit} 从 ${wh}${overLimit ? '（超额发货）' : ''}`,
      )
      // The order is billed in the chain, and anything else among the receivables.
      const isChained = order && (await chainOrderOf(change, order))
      const told = `${cus} ${name} ${qty}${amount ? ` ${roundedYuan(amount)}` : ''}`
      if (!isChained) await notifyThoseWho(change, BOOKKEEPING, '📦 已发货，请登记应收', told, '应收')
      const billers = await namesOfOthers(change, isChained ? SELLING : BOOKKEEPING)
      return { no, name, unit, wh, left: round(held - qtyN, 6), billers }
    },
  },
}

/** Who does what the caller may not. */
async function namesOfOthers(change: Acting, right: Right) {
  if (mayUse(change.session, right)) return undefined
  const others = await whoSeesTo(change, right)
  return (await activeMembers(change)).flatMap(({ id, name }) => (others.includes(id) ? name : []))
}
