/** What the sale of an order books: the customer's debt, its tax, and what the goods have cost. */
import {
  IN_WORK,
  RECEIVABLE,
  RECEIVED_AHEAD,
  SALES,
  SOLD_COST,
  type SubjectCode,
  TAX_PAYABLE,
} from '../../../api/finance/ledger/subjects'
import { sum, toCents } from '../../../api/money'
import { ORDER_STATES } from '../../../api/sales/orders/states'
import type { InCompany } from '../../base/lists'
import { heldByWork } from '../../production/orders/made-goods'
import { ORDERS } from '../../sales/orders/orders'
import { type Costing, gainOf } from '../../warehouse/costs/document-costs'
import { type Event, transfer, postUnlessEmpty } from './automatic'
import type { Posting, VoucherLine } from './voucher-draft'

/** A customer owes for what was sold; by a negative amount, less than was booked. */
export const postTurnover = (change: Posting, sale: Event) =>
  transfer(change, 'sale', RECEIVABLE, SALES, sale)

/** What has left for an order is billed, and becomes the cost of the sale: just what its papers say. */
export async function postCostOfBilled(change: Posting, order: string) {
  const papers = await change.sql<Costing>`update stock_docs set reason = 'sold'
    where company = ${change.session.company} and order_no = ${order} and order_no <> '' and reason = 'sale' returning *`
  await postCost(change, order, -Math.round(sum(papers, (paper) => (paper.moved ? gainOf(paper) : 0))))
}

/** An order has ended: what production holds for it and no work order needs is a cost of its sale, too. */
export async function postRestOf(change: Posting, order: string, date?: string) {
  const sold = await ORDERS.get(change, order)
  if (!sold || ORDER_STATES[sold.st].open) return
  const held = await heldInWork(change, order)
  if (held) await postCost(change, order, held - (await heldByWork(change, order)), date)
}

/** An order that had ended goes on: what no goods have taken of its cost is in production again. */
export async function takeBackRestOf(change: Posting, order: string) {
  const sold = await change.sql<Costing>`select * from stock_docs
    where company = ${change.session.company} and order_no = ${order} and order_no <> '' and reason = 'sold'
      and moved <> 0`
  await takeBackCostOf(
    change,
    order,
    (await costOf(change, SOLD_COST, order)) + Math.round(sum(sold, (paper) => gainOf(paper))),
  )
}

/** So much of what its sales had cost, or all, is in production again. */
export const takeBackCostOf = async (change: Posting, order: string, cents?: number, date?: string) =>
  postCost(change, order, -(cents ?? (await costOf(change, SOLD_COST, order))), date)

const postCost = (change: Posting, order: string, cents: number, date?: string) =>
  postUnlessEmpty(change, {
    date,
    source: 'sale_cost',
    summary: `结转 ${order} 的材料成本`,
    lines: [
      { code: SOLD_COST, debit: cents, memo: order },
      { code: IN_WORK, credit: cents, memo: order },
    ],
  })

/** What the books hold in production for an order, in cents. */
export const heldInWork = (reading: InCompany, order: string) => costOf(reading, IN_WORK, order)

async function costOf({ sql, session }: InCompany, code: SubjectCode, memo: string) {
  const lines = await sql<{ cents: number }>`select debit - credit as cents from fin_lines
    where company = ${session.company} and code = ${code} and code <> '2221' and memo = ${memo} and memo <> ''`
  return sum(lines, ({ cents }) => cents)
}

/**
 * Sales are booked by their whole price. The invoice tells how much of it is tax; one that is reversed takes it back by
 * a negative amount.
 */
export function postSalesTax(change: Posting, { amount, summary }: Event) {
  const lines: VoucherLine[] = [
    { code: SALES, credit: -toCents(amount) },
    { code: TAX_PAYABLE, credit: toCents(amount), memo: '销项税额' },
  ]
  return postUnlessEmpty(change, { source: 'sale', summary, lines })
}

/**
 * So much tax of an order's invoices is for goods that are still to come. It isn't taken off the sales before they are booked,
 * and waits among what the customer pays ahead.
 */
export async function postTaxAhead(
  change: Posting,
  { amount, date, party }: Omit<Event, 'summary'>,
  order: string,
) {
  const cents = toCents(amount) - (await costOf(change, RECEIVED_AHEAD, order))
  await postUnlessEmpty(change, {
    source: 'sale',
    date,
    party,
    summary: `${order} ${cents > 0 ? '先开票后发货，税额待冲减收入' : '发货，冲减收入的税额'}`,
    seen: true,
    lines: [
      { code: RECEIVED_AHEAD, debit: cents, memo: order },
      { code: SALES, credit: cents },
    ],
  })
}
