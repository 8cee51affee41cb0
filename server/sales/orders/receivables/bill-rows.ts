/**
 * Who owes what. A customer owes the bills of this table, and each is one of three kinds:
 * - a delivery's own, which is raised and booked as the goods leave: nobody has typed it;
 * - a stage that somebody has typed for an order, such as its deposit. Deliveries book it, and what leaves first is for the stage that is
 *   due first. So much as is `unsold` is for goods that are still to leave;
 * - what somebody has typed beside the orders, and an accountant books: its `unsold` is null.
 *
 * What customers pay stands in `PAYMENTS`. Each payment says how much of it which bill has taken, and the rest is an advance (`settling.ts`).
 * Whatever changes a bill goes through `changeBill`, so that the payments and the totals on the customer's record follow.
 */
import { roundedYuan, toYuan } from '../../../../api/money'
import type { Receivable } from '../../../../api/sales/orders/receivables'
import { daysOverdue } from '../../../../api/sales/orders/rules'
import { refuse } from '../../../base/endpoints'
import { newId } from '../../../base/database'
import type { InCompany } from '../../../base/lists'
import { madeIn } from '../../../base/made-in'
import { openedIn } from '../../../finance/ledger/balances'
import { settleNoticesOf } from '../../../messaging/notices'
import { addToTotals } from '../records'

export const receivableTables = [
  ...madeIn(
    7,
    // By who typed a bill, and when, the same entry on another screen is recognised.
    `create table receivables (
    company bigint not null, id bigint not null, party text not null, customer text not null,
    amount bigint not null check (amount > 0), received bigint not null check (received >= 0 and received <= amount),
    order_no text not null, invoice_no text not null, bill_date text not null, due_date text not null,
    typed_by text not null default '', typed_by_id bigint not null default 0, voucher bigint not null default 0,
    unsold bigint, typed bigint not null default 0, primary key (company, id));
  create index receivables_by_due_date on receivables (company, due_date, amount, received);
  create index receivables_by_customer on receivables (company, party, id)`,
    // The ages are read from this index alone, however many bills are settled.
    `create index receivables_open on receivables (company, party, bill_date, due_date, amount, received, unsold)
    where received < amount`,
    // The workbench counts by this index alone what is overdue.
    `create index receivables_overdue on receivables (company, due_date, received, amount) where received < amount`,
  ),
  `create index receivables_unbooked on receivables (company, bill_date) where voucher = 0 and unsold is null`,
]

/** A row of the table. Amounts are cents. */
export interface Bill extends Omit<Receivable, 'bal' | 'overdue' | 'overdue_days'> {
  /** The customer's id, or empty when the typed name belongs to no record. `customer` is the name of that day. */
  party: string
  /** Who typed it; empty for the bill of a delivery. */
  typed_by: string
  typed_by_id: number
  /** The voucher that books what somebody typed; 0 while the books lack it, and `OPENED` where their opening balances hold it. */
  voucher: number
  /** So much of what deliveries book is for goods of its order that are still to leave. Null for what somebody typed beside them. */
  unsold: number | null
}

/** Nobody has paid anything of it yet, and nobody has typed it unless the fields say so. */
export function newBill(fields: Partial<Bill>): Bill {
  const unnamed = { party: '', customer: '', order_no: '', invoice_no: '', bill_date: '', due_date: '' }
  const unpaid = { amount: 0, received: 0, typed_by: '', typed_by_id: 0, voucher: 0, unsold: null }
  return { id: newId(), ...unpaid, ...unnamed, ...fields }
}

export const openCents = ({ amount, received }: Pick<Bill, 'amount' | 'received'>) => amount - received

/** What of a bill is for goods that have left. */
export const soldCents = ({ amount, unsold }: Bill) => amount - (unsold ?? 0)

/** Once an order is paid, nobody has to read any more that it is to be collected. */
async function endReminders(change: InCompany, { party, order_no }: Bill) {
  const { sql, session } = change
  const [open] = await sql`select 1 as one from receivables
    where company = ${session.company} and party = ${party} and received < amount and order_no = ${order_no} limit 1`
  if (!open) await settleNoticesOf(change, '应收', order_no)
}

/** Stores a bill in the place of another. */
export async function replaceBill(change: InCompany, before: Bill | undefined, after: Bill | undefined) {
  const { sql, session } = change
  if (before) await sql`delete from receivables where company = ${session.company} and id = ${before.id}`
  if (after)
    await sql`insert into receivables
      (company, id, party, customer, amount, received, order_no, invoice_no, bill_date, due_date,
        typed_by, typed_by_id, voucher, unsold)
      values (${session.company}, ${after.id}, ${after.party}, ${after.customer}, ${after.amount}, ${after.received},
        ${after.order_no}, ${after.invoice_no}, ${after.bill_date}, ${after.due_date},
        ${after.typed_by}, ${after.typed_by_id}, ${after.voucher}, ${after.unsold})`
  if (after?.order_no && after.received === after.amount) await endReminders(change, after)
  for (const party of new Set([before?.party, after?.party])) {
    const due = (bill?: Bill) => (bill && bill.party === party ? openCents(bill) : 0)
    if (party) await addToTotals(change, party, { due: toYuan(due(after) - due(before)) })
  }
}

export async function billOf({ sql, session }: InCompany, id: number) {
  const [bill] = await sql<Bill>`select * from receivables where company = ${session.company} and id = ${id}`
  return bill ?? refuse('这笔应收不存在，可能已被删除')
}

/** In the order in which they are due. One without such a day is due at once. */
export function openReceivables({ sql, session }: InCompany, party: string) {
  return sql<Bill>`select * from receivables
    where company = ${session.company} and party = ${party} and received < amount
    order by coalesce(nullif(due_date, ''), bill_date), bill_date, id`
}

/** Newest first. */
export const receivablesOf = async (reading: InCompany, party: string) =>
  (await receivableRows(reading, party)).map(shownBill)

export const receivableRows = ({ sql, session }: InCompany, party: string) =>
  sql<Bill>`select * from receivables where company = ${session.company} and party = ${party} order by id desc`

/** What an order's deliveries book, in the order in which it is due. */
export const billsOfOrder = (
  { sql, session }: InCompany,
  { party, order_no }: Pick<Bill, 'party' | 'order_no'>,
) => sql<Bill & { unsold: number }>`select * from receivables
  where company = ${session.company} and party = ${party} and order_no = ${order_no} and unsold is not null
  order by coalesce(nullif(due_date, ''), bill_date), id`

/** Typed bills that no voucher books, the oldest first. What is older than the books stands in their opening balances. */
export async function unbookedBills(reading: InCompany) {
  const { sql, session } = reading
  return sql<Bill>`select * from receivables where company = ${session.company} and unsold is null and voucher = 0
    and bill_date >= ${await openedIn(reading)} order by bill_date, id`
}

export const billLabel = ({ customer, order_no, amount }: Bill) =>
  `${customer} ${order_no} ${roundedYuan(toYuan(amount))}`

export function shownBill(bill: Bill): Receivable {
  const { id, customer, amount, received, order_no, invoice_no, bill_date, due_date } = bill
  const overdue_days = received < amount ? daysOverdue(due_date) : 0
  const amounts = { amount: toYuan(amount), received: toYuan(received), bal: toYuan(amount - received) }
  const overdue = overdue_days > 0
  return { id, customer, ...amounts, order_no, invoice_no, bill_date, due_date, overdue, overdue_days }
}
