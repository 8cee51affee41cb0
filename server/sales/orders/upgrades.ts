/** Brings rows of older versions up to date. */
import { groupBy } from '../../../api/groups'
import { sum } from '../../../api/money'
import { unmadeOf } from '../../../api/sales/orders/rules'
import { SO_STATES } from '../../../api/sales/orders/states'
import { asTyped, inUnit } from '../../../api/warehouse/units'
import { byOwnName } from '../../base/references'
import { renewRows, type Upgrade } from '../../base/upgrades'
import { postNewAdvance, receiptKey } from '../../finance/ledger/automatic'
import { WORKORDERS } from '../../production/orders/records'
import { CUSTOMERS } from '../customers/parties'
import { type Bill, saleKey, takeOverBills, useAdvances } from './bills'
import { goodsOf, soldOf, storeOrder } from './chain-store'
import { withDelivered } from './dispatch'
import { ORDERS } from './orders'
import { CHAIN_ORDERS, PAYMENTS, SHIPMENTS } from './records'

/** Some orders named their customer without its id. What has been counted for the customer stays as it is. */
export const linkOrders: Upgrade = async (change) => {
  const customers = byOwnName((await CUSTOMERS.all(change)).map(({ id, name }) => ({ id, name })))
  function linked<Row extends { party?: string }>(row: Row, name: string) {
    const party = customers.get(name.trim())?.id
    return row.party || !party ? undefined : { ...row, party }
  }
  await renewRows(change, ORDERS, (order) => linked(order, order.cus))
  await renewRows(change, CHAIN_ORDERS, (order) => linked(order, order.customer_name))
}

/** What the sales desk had shipped didn't count in its order. */
export const countShipments: Upgrade = async (change) => {
  for (const { id, order_no, status } of await CHAIN_ORDERS.all(change)) {
    if (!SO_STATES[status].open) continue
    for (const { sku = '', qtyN: qty = 0, unit = '' } of await SHIPMENTS.all(change, { of: order_no })) {
      const order = (await CHAIN_ORDERS.get(change, id))!
      const { items } = order
      const item = items.length > 1 ? items.findIndex((_, at) => goodsOf(order, at).sku === sku) : 0
      const line = order.items[item]
      // Nobody was asked for a unit that fits, so some figures can only be taken as they stand.
      const converted = line && (inUnit(qty, unit, line.unit) ?? asTyped(qty))
      if (converted) await storeOrder(change, withDelivered(order, item, converted))
    }
  }
}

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

/**
 * Among all orders, none told how much of it is still to be made, and those that were closed before anything was made stood
 * among the finished ones.
 */
export const tellUnmade: Upgrade = async (change) => {
  for (const order of await CHAIN_ORDERS.all(change))
    if (order.items.some(unmadeOf)) await storeOrder(change, order)
}

/** The ledger held advances among the receivables. */
export const bookAdvances: Upgrade = async (change) => {
  const amount = sum(await PAYMENTS.all(change), ({ advance }) => advance)
  await postNewAdvance(change, { amount, summary: '应收账款中的预收款转入预收账款' })
}

/** The voucher of a delivery didn't name its receivable. */
export const nameBilledSales: Upgrade = async ({ sql, session: { company } }) => {
  const bills = groupBy(
    await sql<Bill>`select * from receivables where company = ${company}`,
    ({ order_no, bill_date, amount }) => `${order_no} ${bill_date} ${amount}`,
  )
  const sales = await sql<{ id: number; summary: string; day: string; cents: number }>`
    select voucher.id, voucher.summary, voucher.vdate as day, line.debit as cents from fin_vouchers as voucher
    join fin_lines as line on line.company = voucher.company and line.voucher = voucher.id and line.code = '1122'
    where voucher.company = ${company} and voucher.source = 'sale' and voucher.source_key is null`
  for (const { id, summary, day, cents } of sales) {
    const [, order] = summary.split(' ')
    const bill = bills.get(`${order} ${day} ${cents}`)?.pop()
    if (!bill) continue
    await sql`update fin_vouchers set source_key = ${saleKey(bill.id)} where company = ${company} and id = ${id}`
  }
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

/** Bills that were typed in had left advances lying. */
export const settleAdvances: Upgrade = async (change) => {
  const paid = (await PAYMENTS.all(change)).filter(({ advance }) => advance)
  for (const party of new Set(paid.map((payment) => payment.party))) await useAdvances(change, party)
}
