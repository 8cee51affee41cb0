/** Invoices for goods that the company has taken in. The stock and the debt were booked with the goods, tax included. */
import { deductible, type FinanceInvoice } from '../../../../api/finance/ledger/invoices'
import { MATERIAL, PAYABLE, PREPAID, TAX_PAYABLE } from '../../../../api/finance/ledger/subjects'
import { sum } from '../../../../api/money'
import { closingDay } from '../../../../api/times'
import { dayOf } from '../../../base/twins'
import { invoiceGone } from '../../../purchasing/hub/prices'
import { forgetInvoice, noteFee, noteInvoice, type Told } from '../../../warehouse/costs/invoiced'
import { noteUnbooked } from '../../../warehouse/costs/values'
import { postPurchase } from '../automatic'
import { costOf } from './facts'
import type { Proposal, Purpose } from './purposes'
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
  if (!bookedOn) await noteGoods(change, proposal, cost)
  if (purpose.worked) {
    const told = await noteFee(change, { voucher: invoice.id, cents: cost, ...purpose.worked })
    await bear(change, invoice.id, told, { date: dayOf(change), summary: `发票 ${invoice.number} 加工费` })
  }
  // The money for goods goes to their seller, also where they are dearer than ordered and only their tax is left to be borne.
  const owed = bookedOn ? [more - settled] : [more, -settled]
  const party = { party: seller.ids[0], who: seller.name }
  const debt = items[0]?.debt ?? { code: PAYABLE, ...party }
  const lines: VoucherLine[] = [
    { ...debt, debit: sum(owed, (cents) => Math.max(0, -cents)) },
    bookedOn
      ? { ...bookedOn, debit: cost }
      : { code: MATERIAL, debit: Math.max(0, cost), credit: Math.max(0, -cost) },
    { code: TAX_PAYABLE, debit: tax, memo: '进项税额' },
    { ...debt, credit: sum(owed, (cents) => Math.max(0, cents)) },
    { code: PREPAID, credit: ahead, ...party },
    { code: '1002', credit: pays },
  ]
  const own = lines.filter(({ debit, credit }) => debit || credit)
  // Also where it changes nothing, the voucher shows that the goods have their invoice.
  if (!own.length && !bookedOn) own.push({ code: MATERIAL, debit: total }, { code: MATERIAL, credit: total })
  return own.map((line) => ({ ...line, invoice: invoice.id }))
}

/** The tax that its voucher deducts, in cents: none where the books have deducted it with the price. */
export const taxOf = (invoice: FinanceInvoice, { items }: Purpose) =>
  items.some(({ isTaxed }) => isTaxed) ? 0 : deductible(invoice)

/** By its invoice, goods have cost so many cents more. */
async function noteGoods(change: Posting, { invoice, cents: total, purpose }: Proposal, cents: number) {
  const { id: voucher, number } = invoice
  const goods = purpose.items.filter(({ doc }) => doc)
  const [docs, bought] = [goods.map(({ doc }) => doc!), costOf(goods)]
  const more = purpose.isPaid ? 0 : total - bought
  const own = { voucher, cents, more, bought, isOther: bought !== total, docs }
  const summary = `发票 ${number} 已领用物料的成本`
  await bear(change, voucher, await noteInvoice(change, own), { date: dayOf(change), summary })
}

/** Goods have their cost of before that voucher again. */
export async function uncorrect(change: Posting, voucher: number, month: string) {
  const { less, vid, purchases, ...told } = await forgetInvoice(change, voucher)
  const head = { date: closingDay(month), summary: '冲回已领用物料的进项税额' }
  await bear(change, voucher, told, head)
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
export async function bear(
  change: Posting,
  voucher: number,
  { corrections, rest }: Told,
  head: { date: string; summary: string },
) {
  for (const [sku, more] of corrections)
    await correctCosts(change, { sku, more, key: `cost of ${voucher}`, ...head })
  if (rest) await noteUnbooked(change, 'tax', -rest, head.date.slice(0, 7))
}
