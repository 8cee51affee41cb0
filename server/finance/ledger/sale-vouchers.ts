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
import { dayOf } from '../../base/twins'
import { ORDERS } from '../../sales/orders/orders'
import { type Event, transfer, postUnlessEmpty } from './automatic'
import type { Posting, VoucherDraft, VoucherLine } from './voucher-draft'

/** An order was delivered. What the books hold in production for that order becomes the cost of the sale. */
export async function postSale(
  change: Posting,
  { order, share = 1, ...sale }: Event & { order: string; share?: number },
) {
  await postTurnover(change, sale)
  await postCostOf(change, order, share)
}

/** A customer owes for what was sold; by a negative amount, less than was booked. */
export const postTurnover = (change: Posting, sale: Event) =>
  transfer(change, 'sale', RECEIVABLE, SALES, sale)

/**
 * What the books hold in production for an order becomes a cost: it was delivered, or nothing of it will be any more. Today
 * without a `date`.
 */
export async function postCostOf(change: Posting, order: string, share = 1, date?: string) {
  const cost = Math.round((await heldInWork(change, order)) * share)
  await postSoldCost(change, order, cost, { date, summary: `结转 ${order} 的材料成本` })
}

/** A share of an order's goods never left after all, so production holds their cost again. */
export async function takeBackCostOf(change: Posting, order: string, share: number, date: string) {
  const cost = Math.round((await soldCostOf(change, order)) * share)
  await postSoldCost(change, order, -cost, { date, summary: `撤回发货，转回 ${order} 的材料成本` })
}

const postSoldCost = (
  change: Posting,
  order: string,
  cents: number,
  head: Pick<VoucherDraft, 'date' | 'summary'>,
  bearer: Pick<VoucherLine, 'code' | 'memo'> = { code: SOLD_COST, memo: order },
) =>
  postUnlessEmpty(change, {
    ...head,
    source: 'sale_cost',
    lines: [
      { ...bearer, debit: cents },
      { code: IN_WORK, credit: cents, memo: order },
    ],
  })

/**
 * Goods that were made for an order have gone to another one, or were sold without any, and so does what they have cost. Below 0, that
 * was a mistake. Answers the voucher, if any.
 */
export async function postCostOfLost(
  change: Posting,
  order: string,
  cents: number,
  { to, date }: Partial<Record<'to' | 'date', string>>,
) {
  const what = `${order} 的货${to ? `改发 ${to}` : '另行出库'}`
  const summary = `${what}，${cents < 0 ? '已撤回，转回' : '结转'}材料成本`
  const bearer = to ? { code: IN_WORK, memo: to } : { code: SOLD_COST }
  const posted = await postSoldCost(change, order, cents, { date, summary }, bearer)
  if (to) await postLateCost(change, to, date)
  return posted?.id
}

/** What the books hold in production for an order, in cents. */
export const heldInWork = (reading: InCompany, order: string) => costOf(reading, IN_WORK, order)

/** What of an order's cost in production its deliveries have taken, in cents. */
export const soldCostOf = (reading: InCompany, order: string) => costOf(reading, SOLD_COST, order)

async function costOf({ sql, session }: InCompany, code: SubjectCode, order: string) {
  const lines = await sql<{ cents: number }>`select debit - credit as cents from fin_lines
    where company = ${session.company} and code = ${code} and memo = ${order}`
  return sum(lines, ({ cents }) => cents)
}

/**
 * What production takes or gives back for an order that has left already belongs to the cost of that sale. `since` is the day
 * of the movement, or of the one that it takes back.
 */
export async function postLateCost(change: Posting, order: string, since = dayOf(change)) {
  const sold = await ORDERS.get(change, order)
  if (!sold || ORDER_STATES[sold.st].open) return
  const { sql, session } = change
  const [sale] = await sql<{ day: string | null }>`select max(vdate) as day from fin_vouchers
    where source = 'sale_cost' and company = ${session.company} and id in (
      select voucher from fin_lines where company = ${session.company} and code = '5001' and memo = ${order})`
  await postCostOf(change, order, 1, since > (sale!.day ?? '') ? since : sale!.day!)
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
