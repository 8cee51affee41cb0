/** Invoices for goods that the company has taken in. The stock and the debt were booked with the goods, tax included. */
import type { FinanceInvoice } from '../../../api/finance/ledger/invoices'
import { PAYABLE, TAX_PAYABLE } from '../../../api/finance/ledger/subjects'
import { roundedYuan, sum, toCents, toYuan } from '../../../api/money'
import { foldedName } from '../../../api/names'
import { refuse } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'
import { dayText } from '../../../api/times'
import { isSame } from '../../base/twins'
import { openAtHub } from '../../purchasing/hub/records'
import { ARRIVAL_INSPECTIONS } from '../../purchasing/orders/arrivals'
import { atWork, correctCost, noteCorrection } from '../../warehouse/values'
import { balancesByParty } from './parties'
import { type Posting, postVoucher, type VoucherLine } from './vouchers'

const delivered = ARRIVAL_INSPECTIONS.derived(({ vid, sku }) => ({ vid, sku }))

/**
 * The lines against 银行存款 and 进项税额 for an invoice of such goods; nothing for any other. Where its seller has unpaid
 * goods, or was paid as much by hand, the user is asked whether it is for them. What was paid has only its tax left to book.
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
  if (!seller || !supplier) return undefined
  const debt = -supplier.end
  const paidBy = debt < total ? await paidByHand(change, supplier.name, total) : undefined
  if (paidBy) {
    const question = `${supplier.name} 的货款 ${roundedYuan(invoice.total)} 已付（${paidBy}）。发票 ${number} 是这笔货款的吗？`
    if (!(await isSame(change, { id: `invoice ${id}`, question, same: '这笔货款的' }))) return undefined
    invoice.taxDue = true
    return costLines(change, -tax, total, supplier.ids)
  }
  if (debt <= 0) return undefined
  const question = `${supplier.name} 已验收的货物还有 ${roundedYuan(toYuan(debt))} 未付。发票 ${number}（${roundedYuan(invoice.total)}）是这些货的吗？`
  if (!(await isSame(change, { id: `invoice ${id}`, question, same: '这些货的' }))) return undefined
  // A firm may deliver to the warehouse and to the purchase hub.
  const atHub = sum(await Promise.all(supplier.ids.map((party) => openAtHub(change, party))), toCents)
  if (atHub && total > debt - atHub)
    refuse(`${supplier.name} 的货款在「采购付款」付：请在那里生成付款单并登记这张发票，付款后再来入账税额`)
  const settled = Math.min(debt, total)
  const [party = ''] = supplier.ids
  return [
    { code: PAYABLE, debit: settled, party, who: supplier.name },
    ...(await costLines(change, total - settled - tax, settled, supplier.ids)),
  ]
}

/**
 * The voucher by which somebody has paid a supplier this amount, without its tax. One transfer may pay several invoices, and
 * several transfers one.
 */
async function paidByHand({ sql, session }: InCompany, name: string, cents: number) {
  const since = dayText(-93)
  const paid = await sql<{ vno: string; debit: number }>`
    select vno, debit from fin_lines as line
    join fin_vouchers as voucher on voucher.company = line.company and voucher.id = line.voucher
    where line.company = ${session.company} and code = ${PAYABLE} and who = ${name} and debit > 0
      and source = 'manual' and undone = 0 and vdate >= ${since} and not exists (
        select 1 from fin_lines as taxed where taxed.company = line.company and taxed.voucher = line.voucher
          and taxed.code = ${TAX_PAYABLE})
    order by voucher.id desc`
  if (sum(paid, ({ debit }) => Number(debit)) < cents) return undefined
  return (paid.find(({ debit }) => Number(debit) === cents) ?? paid[0])?.vno
}

/** What was paid for goods in the end is so many yuan more than their order said, or less below 0. */
export async function postPriceGap(
  change: Posting,
  gap: { dearer: number; bought: number; summary: string; party: { id: string; name: string } },
) {
  const { dearer, bought, summary, party } = gap
  const cost = await costLines(change, toCents(dearer), toCents(bought), [party.id])
  const { id } = await postVoucher(change, {
    source: 'purchase',
    summary,
    party,
    lines: [...cost, { code: PAYABLE, credit: toCents(dearer) }],
  })
  await noteCorrection(change, id, onStock(cost))
}

/**
 * Whoever books the tax within purchases by hand takes it off the stock's account: then the goods have cost that much less.
 * What has left the stock of them passes on its part at the month's end. `before` stood in the voucher until now.
 */
export async function taxOffStock(
  change: InCompany,
  voucher: number,
  lines: readonly VoucherLine[],
  before: readonly VoucherLine[] = [],
) {
  const grown = (...codes: string[]) => balanceOn(lines, ...codes) - balanceOn(before, ...codes)
  const [tax, off] = [grown(TAX_PAYABLE), -grown('1403', '1405')]
  if (tax * off <= 0) return
  const within = Math.sign(tax) * Math.min(Math.abs(tax), Math.abs(off))
  const skus = (await delivered(change)).map(({ sku }) => sku)
  const inStock = await correctCost(change, -within, { skus })
  await noteCorrection(change, voucher, inStock, -within - inStock)
}

/** How much more the goods in stock cost by these lines of a purchase. */
export const onStock = (lines: readonly VoucherLine[]) => balanceOn(lines, '1403')

const balanceOn = (lines: readonly VoucherLine[], ...codes: string[]) =>
  sum(lines, ({ code, debit = 0, credit = 0 }) => (codes.includes(code) ? debit - credit : 0))

/**
 * The goods cost so much more than was booked with them, and so does what has left the stock of them: for the orders that
 * are still in production, or sold and used.
 */
async function costLines(change: Posting, cents: number, bought: number, ids: readonly string[] = []) {
  const skus = (await delivered(change)).filter(({ vid = '' }) => ids.includes(vid)).map(({ sku }) => sku)
  const inStock = await correctCost(change, cents, { skus, bought })
  const working = cents === inStock ? [] : await atWork(change, skus)
  const worth = sum(working, (held) => held.cents)
  const inWork = Math.round(cents * Math.min(1 - inStock / cents, worth / bought))
  let left = cents - inStock
  const orders = working.map(({ order, cents: own }) => {
    const part = Math.round(inWork * (own / worth))
    left -= part
    return { code: '5001', debit: part, memo: order }
  })
  return [
    inStock > 0 ? { code: '1403', debit: inStock } : { code: '1403', credit: -inStock },
    ...orders,
    { code: '6401', debit: left },
  ]
}
