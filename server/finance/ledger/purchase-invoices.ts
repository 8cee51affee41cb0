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
import {
  type Bearers,
  correctCost,
  correctedBy,
  type Correction,
  undoCorrection,
} from '../../warehouse/uninvoiced'
import { balancesByParty } from './parties'
import {
  besideKey,
  type Posting,
  postVoucher,
  removeVoucher,
  type VoucherDraft,
  type VoucherLine,
  voucherOf,
} from './vouchers'

/** By which share an invoice may be lower than its order. What is missing beyond it belongs to other goods. */
const LITTLE = 0.05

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
  const costs = (cents: number, bought = total, vids = supplier?.ids ?? []) =>
    costLines(change, { cents, bought, vids, invoiced: true })
  if (taxDue) return costs(-tax)
  const owed = supplier ? -supplier.end : 0
  // A firm may deliver to the warehouse and to the purchase hub.
  const atHub = sum(
    await Promise.all((supplier?.ids ?? []).map((party) => openAtHub(change, party))),
    toCents,
  )
  const settles = (debit: number, who = '', party = '') => ({ code: PAYABLE, debit, party, who })
  const paidBy = supplier && owed < total ? await paidByHand(change, supplier.name, total) : undefined
  async function isPaid() {
    const question = `${supplier!.name} 的货款 ${roundedYuan(invoice.total)} 已付（${paidBy!.vno}）。发票 ${number} 是这笔货款的吗？`
    return isSame(change, { id: `paid ${id}`, question, same: '这笔货款的' })
  }
  async function taxAlone() {
    invoice.taxDue = true
    const rest = (await isWhole(change, invoice, supplier!.name, owed - atHub)) ? owed - atHub : 0
    return [settles(rest, supplier!.name, supplier!.ids[0]), ...(await costs(-tax - rest))]
  }
  // While goods are unpaid, only a payment of this very amount is likelier to be for the invoice than they are.
  const isLikely = paidBy && (owed <= 0 || paidBy.debit === total)
  if (isLikely && (await isPaid())) return taxAlone()
  if (isLikely && owed <= 0) return undefined
  // The goods of an order that names no supplier are owed to nobody by name. An invoice with a category isn't for goods.
  const { name, ids } = owed > 0 ? supplier! : { name: '', ids: [''] }
  const debt = owed > 0 ? owed : invoice.category ? 0 : await unnamedDebt(change)
  if (debt <= 0) return undefined
  const whose = name || '没有写明供应商的采购单'
  const question = `${whose} 已验收的货物还有 ${roundedYuan(toYuan(debt))} 未付。发票 ${number}（${roundedYuan(invoice.total)}）是这些货的吗？`
  if (!(await isSame(change, { id: `invoice ${id}`, question, same: '这些货的' })))
    return paidBy && !isLikely && (await isPaid()) ? taxAlone() : undefined
  const open = debt - (name ? atHub : 0)
  if (name && atHub && total > open)
    refuse(`${name} 的货款在「采购付款」付：请在那里生成付款单并登记这张发票，付款后再来入账税额`)
  const settled = (await isWhole(change, invoice, whose, open - total)) ? open : Math.min(debt, total)
  const isLess = name && (await isSettledBefore(change, invoice, name, total - settled))
  const paid = isLess ? settled : total
  return [settles(settled, name, ids[0]), ...(await costs(paid - settled - tax, settled, ids))]
}

/**
 * Whether what an invoice has more than its goods still cost was settled before, by a deposit or the supplier's credit note.
 * Otherwise their price has risen.
 */
async function isSettledBefore(change: Posting, { id, number }: FinanceInvoice, name: string, more: number) {
  if (more <= 0) return false
  const before = (await debitsByHand(change, name)).find(({ debit }) => debit >= more)
  if (!before) return false
  const question = `发票 ${number} 比 ${name} 的未付货款多 ${roundedYuan(toYuan(more))}。这部分已经付过或折让了（${before.vno}）吗？不是的话，按涨价计入成本。`
  return isSame(change, { id: `settled ${id}`, question, same: '已付过或折让' })
}

/** Whether an invoice is for all that is unpaid, and only its price is a little lower than the order's. */
async function isWhole(change: Posting, { id, number, total }: FinanceInvoice, name: string, rest: number) {
  if (rest <= 0 || rest > toCents(total) * LITTLE) return false
  const question = `${name} 的货款比发票 ${number} 多 ${roundedYuan(toYuan(rest))}。是价格低了（差额不用再付），还是另外的货款？`
  return isSame(change, { id: `price ${id}`, question, same: '价格低了' })
}

/** What is owed for accepted goods whose order names no supplier: the material planning doesn't always know one. */
async function unnamedDebt({ sql, session }: InCompany) {
  const [owed] = await sql<{ cents: number | null }>`
    select sum(case when source = 'manual' then -debit else credit - debit end) as cents from fin_lines as line
    join fin_vouchers as voucher on voucher.company = line.company and voucher.id = line.voucher
    where line.company = ${session.company} and code = ${PAYABLE} and who = ''`
  return Number(owed?.cents ?? 0)
}

/**
 * The voucher by which somebody has paid a supplier this amount, without its tax. One transfer may pay several invoices, and
 * several transfers one.
 */
async function paidByHand(change: InCompany, name: string, cents: number) {
  const paid = (await debitsByHand(change, name)).filter(({ taxed }) => !taxed)
  if (sum(paid, ({ debit }) => debit) < cents) return undefined
  return paid.find(({ debit }) => debit === cents) ?? paid[0]
}

/** What somebody has lately written off a debt to a supplier, newest first. `taxed` vouchers book tax as well. */
async function debitsByHand({ sql, session }: InCompany, name: string) {
  const since = dayText(-93)
  const rows = await sql<{ vno: string; debit: number; taxed: number }>`
    select vno, debit, case when exists (
        select 1 from fin_lines as tax where tax.company = line.company and tax.voucher = line.voucher
          and tax.code = ${TAX_PAYABLE}) then 1 else 0 end as taxed
    from fin_lines as line
    join fin_vouchers as voucher on voucher.company = line.company and voucher.id = line.voucher
    where line.company = ${session.company} and code = ${PAYABLE} and who = ${name} and debit > 0
      and source = 'manual' and undone = 0 and vdate >= ${since}
    order by voucher.id desc`
  return rows.map((row) => ({ ...row, debit: Number(row.debit) }))
}

/** Books the difference where goods have cost more in the end than their order said, or less (below 0). */
export async function postPriceGap(
  change: Posting,
  gap: { dearer: number; bought: number; summary: string; party: { id: string; name: string } },
) {
  const { dearer, bought, summary, party } = gap
  const price = { cents: toCents(dearer), bought: toCents(bought), vids: [party.id], priced: true }
  const cost = await costLines(change, price)
  const { id } = await postVoucher(change, {
    source: 'purchase',
    summary,
    party,
    lines: [...cost, { code: PAYABLE, credit: toCents(dearer) }],
  })
  await correctedBy(change, id)
}

/** A voucher by hand doesn't say what the goods had cost with their tax; nearly all pay this rate. */
const USUAL_TAX = 0.13

/**
 * Whoever books the tax within purchases by hand takes it off the stock's account, so the goods have cost that much
 * less. This takes it off the goods in production as well, by a voucher beside that one; the part of what was sold
 * follows at the month's end. `before` are the lines that the voucher had until now.
 */
export async function taxOffStock(
  change: Posting,
  { id, date = dayText(), summary }: Pick<VoucherDraft, 'date' | 'summary'> & { id: number },
  lines: readonly VoucherLine[],
  before: readonly VoucherLine[] = [],
) {
  const grown = (...codes: string[]) => balanceOn(lines, ...codes) - balanceOn(before, ...codes)
  const [tax, off] = [grown(TAX_PAYABLE), -grown('1403', '1405')]
  if (tax * off <= 0) return
  const within = Math.sign(tax) * Math.min(Math.abs(tax), Math.abs(off))
  const month = date.slice(0, 7)
  // An edit adds to what the voucher had corrected, or takes some of it back.
  const cents = (await undoCorrection(change, id, month)) - within
  await removeBeside(change, id)
  if (!cents) return
  const text = [summary, ...lines.map(({ who }) => who)].join(' ')
  const suppliers = [...(await balancesByParty(change, PAYABLE)).values()]
  const ids = suppliers.filter(({ name }) => text.includes(name)).flatMap((supplier) => supplier.ids)
  const bought = Math.abs(cents) * (1 + 1 / USUAL_TAX)
  const vids = ids.length ? ids : undefined
  const { stock, orders } = await correctCost(change, { cents, bought, vids, invoiced: cents < 0 })
  const working = await inProduction(change, orders)
  const inWork = balanceOn(working, '5001')
  await correctedBy(change, id, month, cents - stock - inWork)
  if (!inWork) return
  const head = {
    source: 'purchase',
    key: besideKey(id),
    date,
    summary: `${summary} 在产品的进项税额`.trim(),
  } as const
  await postVoucher(change, { ...head, lines: [{ code: '1403', debit: -inWork }, ...working] })
}

export async function removeBeside(change: Posting, voucher: number) {
  const beside = await voucherOf(change, besideKey(voucher))
  if (beside) await removeVoucher(change, beside.id)
}

const balanceOn = (lines: readonly VoucherLine[], ...codes: string[]) =>
  sum(lines, ({ code, debit = 0, credit = 0 }) => (codes.includes(code) ? debit - credit : 0))

/** The lines that add a correction to the cost of goods: of those in stock, in production, and sold or used. */
async function costLines(change: Posting, correction: Correction) {
  const { stock, orders } = await correctCost(change, correction)
  const working = await inProduction(change, orders)
  return [
    stock > 0 ? { code: '1403', debit: stock } : { code: '1403', credit: -stock },
    ...working,
    { code: '6401', debit: correction.cents - stock - balanceOn(working, '5001') },
  ]
}

/** An order can't give back more than production still holds for it: somebody may have carried it over by hand. */
async function inProduction({ sql, session }: Posting, orders: Bearers['orders']) {
  const lines = []
  for (const { order, cents } of orders) {
    const [held] = await sql<{ cents: number | null }>`select sum(debit - credit) as cents from fin_lines
      where company = ${session.company} and code = '5001' and memo = ${order}`
    lines.push({ code: '5001', debit: Math.max(cents, -Math.max(0, Number(held?.cents ?? 0))), memo: order })
  }
  return lines
}
