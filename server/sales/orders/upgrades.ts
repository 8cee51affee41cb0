/** Brings the payments, bills and shipments of older versions up to date: they say what they belong to. */
import { groupBy } from '../../../api/groups'
import { round, sum, toCents } from '../../../api/money'
import type { Payment } from '../../../api/sales/orders/desk'
import type { Upgrade } from '../../base/upgrades'
import type { Bill } from './receivables/bill-rows'
import { CHAIN_ORDERS, PAYMENTS, SHIPMENTS } from './records'

/** Payments say which bills have taken them: the one that they were entered for, or else the oldest. */
export const billsOfPayments: Upgrade = async (change) => {
  const { sql, session } = change
  const paid = await sql<Bill>`select * from receivables
    where company = ${session.company} and receipted > 0 order by bill_date, id`
  const bills = groupBy(paid, ({ party, customer }) => party || customer)
  const payments: (Payment & { bill?: number; recovered?: number })[] = await PAYMENTS.all(change)
  const refunds = groupBy(payments, ({ refunds: no }) => no)
  for (const { bill: meant, ...payment } of payments.toSorted((a, b) => Number(!a.bill) - Number(!b.bill))) {
    const { no, party, cus, amount, advance, recovered = 0 } = payment
    let left = toCents(amount - advance - recovered + sum(refunds.get(no) ?? [], (refund) => refund.amount))
    const settled: Payment['settled'] = {}
    const own = bills.get(party || cus) ?? []
    for (const bill of [...own.filter(({ id }) => id === meant), ...own]) {
      const part = Math.max(0, Math.min(left, bill.receipted))
      settled[bill.id] = (settled[bill.id] ?? 0) + part || undefined
      bill.receipted -= part
      left -= part
    }
    await PAYMENTS.put(change, { ...payment, settled })
  }
}

/** Typed bills say which voucher books them: the first one by hand that has added to their customer's debt in their month since. */
export const vouchersOfBills: Upgrade = async ({ sql, session }) => {
  await sql`update receivables set voucher = coalesce((
      select min(entry.id) from fin_lines as line join fin_vouchers as entry
        on entry.company = line.company and entry.id = line.voucher
      where line.company = receivables.company and code = '1122' and debit > 0 and entry.id > receivables.id and undone = 0
        and (source = 'manual' and line.period = substr(bill_date, 1, 7)
            and (who = customer or line.party = receivables.party and line.party <> '')
          or source_key like 'receivable ' || receivables.id || ' %')), 0)
    where company = ${session.company} and typed_by <> ''`
}

/** Shipments say by which bill they are billed: the first one of their order since. What was taken off an order is for what came back first. */
export const billsOfShipments: Upgrade = async (change) => {
  const { sql, session } = change
  const bills = await sql<Bill>`select * from receivables
    where company = ${session.company} and order_no <> '' and typed_by = '' order by id`
  const own = groupBy(bills, ({ order_no }) => order_no)
  const orders = new Map((await CHAIN_ORDERS.all(change)).map((order) => [order.order_no, order]))
  const taken = new Map<string, number>()
  for (const shipment of await SHIPMENTS.all(change)) {
    const { order: no, at, served, qtyN = 0, back = 0, unbilledBack = 0 } = shipment
    const bill = own.get(no)?.find(({ bill_date }) => bill_date >= at)?.id
    const { items = [], credited = 0 } = orders.get(no) ?? {}
    const each = served && qtyN ? (served.qty * (items[served.line]?.price ?? 0)) / qtyN : 0
    const amount = round(Math.min(credited - (taken.get(no) ?? 0), each * (back - unbilledBack)))
    taken.set(no, (taken.get(no) ?? 0) + Math.max(0, amount))
    if (bill || amount > 0)
      await SHIPMENTS.put(change, { ...shipment, bill, ...(amount > 0 && { credited: { amount, day: at } }) })
  }
}
