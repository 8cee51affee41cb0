/** Invoices for goods that the company has taken in. The stock and the debt were booked with the goods, tax included. */
import { deductible, type FinanceInvoice } from '../../../../api/finance/ledger/invoices'
import { MATERIAL, PAYABLE, PREPAID, SOLD_COST, TAX_PAYABLE } from '../../../../api/finance/ledger/subjects'
import { sum, toYuan, yuan } from '../../../../api/money'
import { foldedName } from '../../../../api/names'
import { closingDay } from '../../../../api/times'
import { refuse } from '../../../base/endpoints'
import { dayOf, isMeant } from '../../../base/same-event'
import { invoiceGone } from '../../../purchasing/hub/prices'
import {
  expectedSince,
  forgetInvoice,
  noteFee,
  noteInvoice,
  openDeliveries,
  type Told,
} from '../../../warehouse/costs/invoiced'
import { postPurchase } from '../automatic'
import { costOf, type Purpose } from './facts'
import type { Proposal } from './proposals'
import { chosen } from './invoices'
import { correctCosts } from '../later-costs'
import { balancesByParty } from '../parties'
import type { Posting, VoucherLine } from '../voucher-draft'

/**
 * The lines of an invoice. What the books don't hold of its price yet, or too much of it, is borne by what it is for, and owed to
 * the seller, whose account it leaves as far as it is paid.
 */
export async function linesFor(change: Posting, proposal: Proposal): Promise<VoucherLine[]> {
  const { invoice, cents: total, seller, purpose, pays, ahead } = proposal
  const { items, bookedOn, isPaid } = purpose
  const [more, tax] = [isPaid ? 0 : total - costOf(items), taxOf(invoice, purpose)]
  const [cost, settled] = [more - tax, pays + ahead]
  const told = await toldBy(change, proposal, cost)
  const summary = `发票 ${invoice.number} 已领用物料的成本`
  if (told) await bear(change, invoice.id, told, { date: dayOf(change), summary })
  // The money for goods goes to their seller, also where they are dearer than ordered and only their tax is left to be borne.
  const owed = bookedOn ? [more - settled] : [more, -settled]
  const party = { party: seller.ids[0], who: seller.name }
  const debt = items[0]?.debt ?? { code: PAYABLE, ...party }
  // Goods that nobody finds any more have been sold.
  const on = bookedOn ?? { code: items.some(({ doc }) => doc) ? MATERIAL : SOLD_COST }
  const lines: VoucherLine[] = [
    { ...debt, debit: sum(owed, (cents) => Math.max(0, -cents)) },
    bookedOn ? { ...on, debit: cost } : { ...on, debit: Math.max(0, cost), credit: Math.max(0, -cost) },
    { code: TAX_PAYABLE, debit: tax, memo: '进项税额' },
    { ...debt, credit: sum(owed, (cents) => Math.max(0, cents)) },
    { code: PREPAID, credit: ahead, ...party },
    { code: '1002', credit: pays },
  ]
  const own = lines.filter(({ debit, credit }) => debit || credit)
  // Also where it changes nothing, the voucher shows that this has its invoice.
  if (!own.length) own.push({ ...on, debit: total }, { ...on, debit: -total })
  return own.map((line) => ({ ...line, invoice: invoice.id }))
}

/** The tax that its voucher deducts, in cents: none where the books have deducted it with the price. */
export const taxOf = (invoice: FinanceInvoice, { items }: Purpose) =>
  items.some(({ isTaxed }) => isTaxed) ? 0 : deductible(invoice)

/** By its invoice, goods have cost so many cents more, or what somebody has done with them. */
async function toldBy(change: Posting, { invoice, cents: total, purpose }: Proposal, cents: number) {
  const { items, worked, bookedOn, isPaid } = purpose
  const voucher = invoice.id
  if (worked) return noteFee(change, { voucher, cents, seller: invoice.seller }, worked)
  if (bookedOn) return undefined
  const goods = items.filter(({ doc }) => doc)
  const [docs, bought] = [goods.map(({ doc }) => doc!), costOf(goods)]
  const more = isPaid ? 0 : total - bought
  const { seller } = invoice
  return noteInvoice(change, { voucher, cents, more, bought, seller, isOther: bought !== total, docs })
}

/**
 * A voucher by hand may lower the price of goods whose invoice is still to come. Only its author knows whether that will be lower, too.
 * Then each delivery costs so much less.
 */
export async function noteWaived(
  change: Posting,
  voucher: number,
  { lines, ...head }: { lines: readonly VoucherLine[]; date: string; summary: string },
) {
  const cents = sum(lines, ({ code, credit = 0 }) => (code === MATERIAL ? credit : 0))
  const { who } = lines.find(({ code, debit = 0 }) => code === PAYABLE && debit > 0) ?? {}
  if (!cents || !who) return
  const { ids = [] } = (await balancesByParty(change, PAYABLE)).get(foldedName(who)) ?? {}
  const open = await openDeliveries(change)
  const goods = open.filter(({ vid, owed, at }) => ids.includes(vid) && owed > 0 && at > expectedSince())
  if (sum(goods, ({ owed }) => owed) <= cents) return
  const question = `${who} 还有没开票的货。他们的发票会少开这 ${yuan(toYuan(cents))} 吗？`
  if (!(await isMeant(change, `waived ${who}`, question, ['会少开', '照原价开']))) return
  if (lines.some(({ code, credit }) => code === TAX_PAYABLE && credit))
    refuse('发票少开的，税额也会少开，现在不用转出：请把折让全部记入原材料')
  const docs = goods.map(({ id }) => id)
  const waived = { voucher, bought: cents, cents: -cents, more: -cents, isOther: true, docs }
  await bear(change, voucher, await noteInvoice(change, waived), head)
}

/** Goods have their cost of before that voucher again, and what an invoice was for may have another. */
export async function uncorrect(change: Posting, voucher: number, month: string) {
  await change.sql`delete from fin_invoiced where company = ${change.session.company} and invoice = ${voucher}`
  const { corrections, less, vid, purchases } = await forgetInvoice(change, voucher)
  const head = { date: closingDay(month), summary: '冲回已领用物料的进项税额' }
  await bear(change, voucher, corrections, head)
  // The order's price was put right after the invoice had told it. Only now does the debt follow.
  if (less) {
    const suppliers = [...(await balancesByParty(change, PAYABLE)).values()]
    const party = { id: vid, name: suppliers.find(({ ids }) => ids.includes(vid))?.name }
    await postPurchase(change, { ...head, summary: '更正单价', party, gained: -less, undoes: true })
  }
  const [invoice] = purchases.size ? await chosen(change, [voucher]) : []
  for (const [no, more] of purchases) if (invoice) await invoiceGone(change, no, invoice.number, more)
}

/**
 * Whoever has the goods by now bears what an invoice tells of their cost. That counts on the day of its voucher, as its tax does: the
 * months before it have been reported without it.
 */
async function bear(change: Posting, voucher: number, told: Told, head: { date: string; summary: string }) {
  for (const [sku, more] of told)
    await correctCosts(change, { sku, more, key: `cost of ${voucher}`, ...head })
}
