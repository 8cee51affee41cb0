/** What was asked for a sales order, and isn't needed once it is closed: planned purchases and invoices. */
import { groupBy } from '../../../api/groups'
import { round, figureText, sum } from '../../../api/money'
import { exceeds } from '../../../api/purchasing/amounts'
import type { Purchase } from '../../../api/purchasing/orders/orders'
import { PURCHASE_STATES } from '../../../api/purchasing/orders/states'
import { INVOICING } from '../../../api/sales/orders/duties'
import { deliveredWorth } from '../../../api/sales/orders/rules'
import type { InCompany } from '../../base/lists'
import { dependOn } from '../../org/endings'
import { whoSeesTo } from '../../org/people'
import { PURCHASES } from '../../purchasing/orders/orders'
import { openDemand } from './materials/demand'
import { reckon } from './materials/mrp'
import { add } from './materials/product-bills'
import { invoicedByOrder } from './receivables/invoices'
import { CHAIN_ORDERS, INVOICES } from './records'

/** Purchases that were planned from the sales orders, wait for their approval, and that the other orders don't need. */
export const purchasesOfOrder = dependOn('salesOrder', {
  async find(reading, no) {
    const waiting = await plannedAndWaiting(reading)
    if (!waiting.length) return []
    const { materials, ...demand } = await openDemand(reading, ({ order_no }) => order_no !== no)
    for (const { sku } of waiting) add(materials, sku, 0)
    const { rows } = await reckon(reading, { ...demand, materials }, { safe: true, transit: true })
    const spare = new Map(
      rows.map(({ sku, stock_qty, in_transit, gross_qty, safe_qty }) => [
        sku,
        stock_qty + in_transit - gross_qty - safe_qty,
      ]),
    )
    const idle = waiting.filter(({ sku, qty }) => {
      const left = round(spare.get(sku)! - qty, 4)
      if (left >= 0) spare.set(sku, left)
      return left >= 0
    })
    return [...groupBy(idle, ({ no }) => no)].map(([no, lines]) => ({
      lines,
      label: `采购单 ${no}（待审批）${lines.map(({ mat, qty, unit }) => `${mat} ${figureText(qty)}${unit}`).join('、')}`,
      people: lines.slice(0, 1).map(({ byId }) => byId),
      notice: waiting.every((line) => line.no !== no || lines.includes(line))
        ? (['采购', no] as ['采购', string])
        : undefined,
    }))
  },
  async end(change, { lines }) {
    for (const line of lines) await PURCHASES.put(change, { ...line, st: '已驳回' })
  },
})

async function plannedAndWaiting(reading: InCompany): Promise<Purchase[]> {
  const waiting = (await PURCHASES.open(reading)).filter(({ st }) => PURCHASE_STATES[st].undecided)
  if (!waiting.length) return []
  const plans = await reading.sql<{ po_no: string }>`select po_no from material_plans
    where company = ${reading.session.company} and of_orders = 1 and po_no <> ''`
  const planned = new Set(plans.flatMap(({ po_no }) => po_no.split('、')))
  return waiting.filter(({ no }) => planned.has(no))
}

/**
 * An invoice that was asked for. Where nothing was made for the order, there is nothing to invoice. One that was issued ahead is for
 * more than the customer gets.
 */
export const invoicesOfOrder = dependOn('salesOrder', {
  async find(reading, no) {
    const asked = (await INVOICES.open(reading)).filter(({ order }) => order === no)
    const order = (await CHAIN_ORDERS.open(reading)).find(({ order_no }) => order_no === no)
    const issued = ((await invoicedByOrder(reading)).get(no) ?? 0) - sum(asked, ({ total }) => total)
    const isAhead = order && exceeds(issued, sum(order.items, deliveredWorth))
    if (!asked.length && !isAhead) return []
    const people = await whoSeesTo(reading, INVOICING)
    const isIdle = order?.items.every((line) => !line.produced_qty && !line.delivered_qty)
    const waiting = asked.map(({ id }) => ({
      id,
      isIdle,
      label: isIdle ? `开票申请 ${id}` : `开票申请 ${id}：请按实际发货的金额开票`,
      people,
      notice: isIdle ? (['财务', id] as ['财务', string]) : undefined,
    }))
    const ahead = { id: '', isIdle: false, label: '已开的发票多于实际发货：请红冲后重开', people }
    return isAhead ? [...waiting, ahead] : waiting
  },
  async end(change, { id, isIdle }) {
    if (isIdle) await INVOICES.remove(change, id)
  },
})
