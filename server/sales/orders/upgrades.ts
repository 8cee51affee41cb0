/** Brings rows of older versions up to date. */
import { inUnit } from '../../../api/warehouse/units'
import { renewRows, type Upgrade } from '../../base/upgrades'
import { receiptKey } from '../../finance/ledger/automatic'
import { WORKORDERS } from '../../production/orders/records'
import { CUSTOMERS } from '../customers/parties'
import { takeOverBills } from './bills'
import { soldOf } from './chain-store'
import { ORDERS } from './orders'
import { CHAIN_ORDERS } from './records'

/**
 * A work order served all products of its sales order, and production's unit was that of the whole order. Now each product
 * has its own.
 */
export const productsOfWork: Upgrade = async (change) => {
  const single = new Set<string>()
  await renewRows(change, CHAIN_ORDERS, (row) => {
    const { dispatched, ...order } = row as typeof row & { dispatched?: { unit: string; sku?: string } }
    if (order.items.length === 1) single.add(order.order_no)
    if (!dispatched) return undefined
    const items = order.items.map((line) => {
      const each = inUnit(1, dispatched.unit, line.unit) ?? 1
      return { ...line, dispatched: { ...dispatched, each } }
    })
    return { ...order, items }
  })
  await renewRows(change, WORKORDERS, (work) =>
    work.item === undefined && single.has(work.order) ? { ...work, item: 0 } : undefined,
  )
  const orders = new Map((await CHAIN_ORDERS.all(change)).map((order) => [order.order_no, order]))
  await renewRows(change, ORDERS, (row) => {
    const order = orders.get(row.id)
    return order && row.sold ? { ...row, sold: soldOf(order) } : undefined
  })
}

/** The voucher of a receipt didn't name it. */
export const nameBookedReceipts: Upgrade = async ({ sql, session: { company } }) => {
  const receipts = await sql<{ id: number; summary: string }>`select id, summary from fin_vouchers
    where company = ${company} and source = 'receipt' and source_key is null and summary like '收款 R-%'`
  for (const { id, summary } of receipts)
    await sql`update fin_vouchers set source_key = ${receiptKey(summary.split(' ')[1]!)}
      where company = ${company} and id = ${id}`
}

/** Bills that were typed before their customer had a record belonged to nobody. */
export const linkBills: Upgrade = async (change) => {
  for (const customer of await CUSTOMERS.all(change)) await takeOverBills(change, customer)
}
