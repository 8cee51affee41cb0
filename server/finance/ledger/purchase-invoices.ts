/** Invoices for goods that the company has taken in. The stock and the debt were booked with the goods, tax included. */
import type { FinanceInvoice } from '../../../api/finance/ledger/invoices'
import { PAYABLE, TAX_PAYABLE } from '../../../api/finance/ledger/subjects'
import { roundedYuan, sum, toCents, toYuan } from '../../../api/money'
import { foldedName } from '../../../api/names'
import { exceeds } from '../../../api/purchasing/amounts'
import { PAYMENT_STATES } from '../../../api/purchasing/hub/states'
import { refuse } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'
import { isSame } from '../../base/twins'
import { SUPPLIER_PAYMENTS } from '../../purchasing/hub/records'
import { ARRIVAL_INSPECTIONS } from '../../purchasing/orders/arrivals'
import { correctCost, forgetUsed, noteUsed } from '../../warehouse/values'
import { balancesByParty } from './parties'
import { type Posting, postVoucher, type VoucherLine } from './vouchers'

const delivered = ARRIVAL_INSPECTIONS.telling(({ vid, sku }) => ({ vid, sku }))

/**
 * The lines against 银行存款 and 进项税额 for an invoice of such goods; nothing for any other. Where its seller has unpaid
 * goods, the user is asked whether it is for them.
 */
export async function linesForGoods(
  change: Posting,
  invoice: FinanceInvoice,
  tax: number,
): Promise<VoucherLine[] | undefined> {
  const { id, number, seller, taxDue } = invoice
  const total = toCents(invoice.total)
  const supplier = (await balancesByParty(change, PAYABLE)).get(foldedName(seller))
  if (taxDue) return costLines(change, -tax, total, supplier?.ids)
  const debt = -(supplier?.end ?? 0)
  if (!seller || !supplier || debt <= 0) return undefined
  const question = `${supplier.name} 已验收的货物还有 ${roundedYuan(toYuan(debt))} 未付。发票 ${number}（${roundedYuan(invoice.total)}）是这些货的吗？`
  if (!(await isSame(change, { id: `invoice ${id}`, question, same: '这些货的' }))) return undefined
  for (const party of supplier.ids)
    if (await awaitsPayment(change, party))
      refuse(`${supplier.name} 的货款在「采购付款」付：请在那里生成付款单并登记这张发票，付款后再来入账税额`)
  const settled = Math.min(debt, total)
  const [party = ''] = supplier.ids
  return [
    { code: PAYABLE, debit: settled, party, who: supplier.name },
    ...(await costLines(change, total - settled - tax, total, supplier.ids)),
  ]
}

/** Whether the purchase hub has accepted goods of this supplier that aren't paid yet. */
async function awaitsPayment(reading: InCompany, supplier: string) {
  const [accepted] = await reading.sql<{ amount: number }>`
    select coalesce(sum(payable), 0) as amount from hub_orders
    where company = ${reading.session.company} and sup_id = ${supplier}`
  const payments = await SUPPLIER_PAYMENTS.all(reading, { of: supplier })
  const paid = payments.filter(({ st }) => PAYMENT_STATES[st].paid)
  return exceeds(
    accepted!.amount,
    sum(paid, ({ amt }) => amt),
  )
}

/** What was paid for goods in the end is so many yuan more than their order said, or less below 0. */
export async function postPriceGap(
  change: Posting,
  gap: { dearer: number; bought: number; summary: string; party: { id: string; name: string } },
) {
  const { dearer, bought, summary, party } = gap
  const cost = await costLines(change, toCents(dearer), toCents(bought), [party.id])
  await postVoucher(change, {
    source: 'purchase',
    summary,
    party,
    lines: [...cost, { code: PAYABLE, credit: toCents(dearer) }],
  })
}

/**
 * Whoever books the tax within purchases by hand takes it off the stock's account: then the goods have cost that much less.
 * What has left the stock of them passes on its part at the month's end.
 */
export async function taxOffStock(change: InCompany, voucher: number, lines: readonly VoucherLine[]) {
  const tax = taxWithin(lines)
  if (!tax) return
  const skus = (await delivered(change)).map(({ sku }) => sku)
  const taken = await correctCost(change, -tax, { skus })
  await noteUsed(change, voucher, tax + taken)
}

/** That voucher goes. */
export async function taxBackOnStock(change: InCompany, voucher: number, lines: readonly VoucherLine[]) {
  const used = await forgetUsed(change, voucher)
  if (used !== undefined) await correctCost(change, taxWithin(lines) - used)
}

function taxWithin(lines: readonly VoucherLine[]) {
  const on = (...codes: string[]) =>
    sum(lines, ({ code, debit = 0, credit = 0 }) => (codes.includes(code) ? debit - credit : 0))
  return Math.max(0, Math.min(on(TAX_PAYABLE), -on('1403', '1405')))
}

/** The goods cost so much more than was booked with them. What has been sold or used of them was dearer, too. */
async function costLines(change: Posting, cents: number, bought: number, ids: readonly string[] = []) {
  const skus = (await delivered(change)).filter(({ vid = '' }) => ids.includes(vid)).map(({ sku }) => sku)
  const inStock = await correctCost(change, cents, { skus, bought })
  return [
    inStock > 0 ? { code: '1403', debit: inStock } : { code: '1403', credit: -inStock },
    { code: '6401', debit: cents - inStock },
  ]
}
