/** Raising an order of the hub, and reading orders. */
import { MOST_IN_WINDOW } from '../../../api/lists'
import { round } from '../../../api/money'
import { EXCEEDS_BY } from '../../../api/purchasing/amounts'
import { BUYING, ORDERING } from '../../../api/purchasing/duties'
import { orderFault } from '../../../api/purchasing/hub/faults'
import { orderLines } from '../../../api/purchasing/hub/figures'
import { type HubApi, NewOrder } from '../../../api/purchasing/hub/hub'
import type { Figures, Order } from '../../../api/purchasing/hub/records'
import { pickerNames } from '../../../api/sales/customers/party-rules'
import { SupplierFile } from '../../../api/sales/customers/archive'
import { dayText, timeText } from '../../../api/times'
import { checkedDay } from '../../base/days'
import { declared } from '../../base/edits'
import { type Endpoints, refuse, refuseFor } from '../../base/endpoints'
import { limitOf } from '../../base/input'
import type { InCompany } from '../../base/lists'
import { monthly, nextCount, padded } from '../../base/numbers'
import { theOneNamed } from '../../base/references'
import { checkedName } from '../../org/people'
import { awaitedByStore } from '../orders/orders'
import { goodsOrdered } from '../requested'
import { askIfOrdered } from '../ordered-twice'
import { SUPPLIERS } from '../suppliers'
import { codesNamed, stockRowOf } from '../../warehouse/stock/rows'
import { inStockUnit } from '../../warehouse/stock/units'
import {
  countOrders,
  creditsBeside,
  fileOf,
  INBOUND_NOTES,
  orderByNumber,
  overpaidBeside,
  saveOrder,
  unsettled,
} from './records'

type Own = Extract<keyof HubApi, `GET /pur/po/${string}` | 'POST /pur/po/save'>

export const hubOrders: Endpoints<Pick<HubApi, Own>> = {
  'POST /pur/po/save': {
    right: BUYING,
    body: NewOrder,
    stands: twinOf,
    async run(change, body) {
      const { supId, qty, price, contractNo, payTerm, terms } = body
      const expectDate = checkedDay(body.expectDate, '预计到货时间')
      refuseFor(orderFault(body))
      const supplier = await SUPPLIERS.get(change, supId)
      // Only a company without any supplier in its archive orders from nobody.
      if (!supplier && (supId || (await SUPPLIERS.count(change)))) refuse('请选择供应商')
      const { sku = '', unit } = await goodsMeant(change, body)
      const name = checkedName(body.name, '物料名称')
      await askIfOrdered(change, { sku: sku || undefined, name, qty, unit }, await awaitedByStore(change))
      const count = await nextCount(change, 'hub orders', async () => (await countOrders(change)) + 1)
      const date = dayText()
      const order: Order = {
        no: monthly('PO')(count),
        supId,
        sup: supplier?.name ?? '',
        date,
        createdAt: timeText().slice(0, 16),
        expectDate,
        by: change.session.name,
        st: '待验收',
        items: [{ sku, name, qty, unit, price }],
        shipments: [],
        contract: {
          no: contractNo.trim() || `HT-${date.slice(0, 4)}-${padded(count - 1, 2)}`,
          signDate: date,
          price: round(qty * price),
          payTerm: payTerm.trim(),
          terms: terms.trim(),
        },
        pays: [],
      }
      await saveOrder(change, { order, receipts: [], payments: [] })
      await goodsOrdered(change, [name])
      return { no: order.no }
    },
  },

  // The newest, and all older ones that still await goods or money.
  'GET /pur/po/list': {
    right: 'prices',
    async run(reading, { newest }) {
      const { company } = reading.session
      const found = await reading.sql<Omit<Figures, 'isFull' | 'settled'> & { isFull: number; data: string }>`
        select amount, payable, paid, is_full as "isFull", transit_qty as "transitQty",
          transit_amt as "transitAmt", unshipped, data
        from hub_orders where company = ${company} and place in (
          select place from hub_orders
          where company = ${company} and (is_full = 0 or payable - paid > ${EXCEEDS_BY}) union all
          select place from (select place from hub_orders where company = ${company}
            order by place desc limit ${limitOf(newest, MOST_IN_WINDOW, 50)}) newest)
        order by place desc`
      const waiting = await unsettled(reading)
      const rows = found.map(({ data, isFull, ...figures }) => {
        const order: Order = JSON.parse(data)
        const settled = round(figures.paid - (waiting.get(order.no) ?? 0))
        return { ...order, ...figures, settled, isFull: isFull === 1 }
      })
      return { rows, more: rows.length < (await countOrders(reading)) }
    },
  },

  'GET /pur/po/detail': {
    right: 'prices',
    async run(reading, { no }) {
      const order = await orderByNumber(reading, no ?? '')
      if (!order) return null
      const notes = (await INBOUND_NOTES.all(reading, { of: order.no })).toReversed()
      const overpaid = [...(await overpaidBeside(reading, order)), ...(await creditsBeside(reading, order))]
      const supplier = await supplierOf(reading, order)
      return { ...(await fileOf(reading, order.no)), notes, overpaid, supplier }
    },
  },

  'GET /pur/po/arrival': {
    right: ORDERING,
    async run(reading, { no = '' }) {
      if (!(await orderByNumber(reading, no))) return null
      const file = await fileOf(reading, no)
      const { sup, expectDate } = file.order
      const lines = orderLines(file).map((line) => {
        const { price: _, ...unpriced } = line
        return unpriced
      })
      return { no, sup, expectDate, lines, receipts: file.receipts.length }
    },
  },

  'GET /pur/po/numbers': {
    right: 'prices',
    run: ({ json, session }) => json<{ no: string; supId: string; sup: string }>`
      select no, sup_id as "supId", sup from hub_orders where company = ${session.company} order by place desc`,
  },

  'GET /pur/po/suppliers': {
    right: 'prices',
    async run(reading) {
      const names = pickerNames(await SUPPLIERS.all(reading))
      return [...names].map(([{ id }, name]) => ({ id, name }))
    },
  },
}

/** What the stock knows of the goods that were chosen or typed. It has to take them in the unit in which they are ordered. */
async function goodsMeant(change: InCompany, { sku, name, unit: typed, qty }: NewOrder) {
  const known = sku
    ? ((await stockRowOf(change, sku)) ?? refuse('没有这种物料'))
    : theOneNamed(await codesNamed(change, name.trim()), name, '种物料')
  const unit = typed.trim() || known?.unit || refuse('请填写单位（如 件、张、箱）')
  if (known) await inStockUnit(change, { qty, unit }, known)
  return { sku: known?.sku, unit }
}

/** Of the orders that the form's user hasn't seen, one like this is told. */
async function twinOf(change: InCompany & { body: NewOrder }) {
  const { supId, name, qty, price, seen } = change.body
  const orders = await countOrders(change)
  const unseen = await change.sql<{ data: string }>`
    select data from hub_orders where company = ${change.session.company}
    order by place desc limit ${Math.min(Math.max(0, orders - seen.orders), 100)}`
  for (const { data } of unseen) {
    const { no, by, items, ...other }: Order = JSON.parse(data)
    const isAlike = items.some(
      (line) => line.name === name.trim() && line.qty === qty && line.price === price,
    )
    if (isAlike && other.supId === supId) return { orders, why: `${by}刚提交了相同的采购单 ${no}` }
  }
  return seen
}

/** Who works with an order sees how to reach its supplier, also without being on that record's team. */
async function supplierOf(reading: InCompany, { supId }: Order) {
  const found = await SUPPLIERS.get(reading, supId)
  return found && declared(SupplierFile, found)
}
