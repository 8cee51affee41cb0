/** Invoices for goods that the company has taken in. The stock and the debt were booked with the goods, tax included. */
import type { FinanceInvoice } from '../../../api/finance/ledger/invoices'
import {
  IN_WORK,
  MATERIAL,
  PAYABLE,
  SOLD_COST,
  type SubjectCode,
  TAX_PAYABLE,
} from '../../../api/finance/ledger/subjects'
import { common, sum, toCents } from '../../../api/money'
import { closingDay, dayText } from '../../../api/times'
import { correctCost, correctedBy, type Correction, undoCorrection } from '../../warehouse/invoiced'
import { heldInWork } from './automatic'
import type { Purpose } from './invoice-purposes'
import { balancesByParty } from './parties'
import {
  besideKey,
  onVoucherGone,
  type Posting,
  postVoucher,
  removeVoucher,
  type VoucherDraft,
  type VoucherLine,
  voucherOf,
} from './vouchers'

/** The lines of an invoice for what it is for. What no earlier payment bears is paid now. */
export async function linesFor(
  change: Posting,
  { id, total }: FinanceInvoice,
  { settles, pays, tax, ahead, on, account }: Purpose,
): Promise<VoucherLine[]> {
  const cents = pays - settles - tax
  const { name = '', ids = [] } = account ?? {}
  const bought = pays ? settles : toCents(total)
  const prepaid = ahead?.cents ?? 0
  const lines: VoucherLine[] = [
    { code: PAYABLE, debit: settles, party: ids[0], who: name },
    ...(on
      ? [{ ...on, debit: cents }]
      : await costLines(change, { cents, bought, vids: ids, invoiced: true })),
    { code: TAX_PAYABLE, debit: tax, memo: '进项税额' },
    ...(ahead ? [{ code: ahead.code, credit: prepaid, party: ahead.party, who: ahead.who }] : []),
    { code: '1002', credit: pays - prepaid },
  ]
  return lines.filter(({ debit, credit }) => debit || credit).map((line) => ({ ...line, invoice: id }))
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
  const grown = (...codes: SubjectCode[]) => balanceOn(lines, ...codes) - balanceOn(before, ...codes)
  const within = common(grown(TAX_PAYABLE), -grown(MATERIAL, '1405'))
  if (!within) return
  const month = date.slice(0, 7)
  // An edit adds to what the voucher had corrected, or takes some of it back.
  const cents = (await uncorrect(change, id, month)) - within
  await removeBeside(change, id)
  if (!cents) return
  const text = [summary, ...lines.map(({ who }) => who)].join(' ')
  const suppliers = [...(await balancesByParty(change, PAYABLE)).values()]
  const ids = suppliers.filter(({ name }) => text.includes(name)).flatMap((supplier) => supplier.ids)
  const bought = Math.abs(cents) * (1 + 1 / USUAL_TAX)
  const vids = ids.length ? ids : undefined
  const { stock, working, inWork } = await corrected(change, { cents, bought, vids, invoiced: cents < 0 })
  await correctedBy(change, id, month, cents - stock - inWork)
  if (!inWork) return
  const head = { source: 'purchase', key: besideKey(id), date } as const
  const beside: VoucherLine[] = [{ code: MATERIAL, debit: -inWork }, ...working]
  await postVoucher(change, { ...head, summary: `${summary} 在产品的进项税额`.trim(), lines: beside })
}

/** Goods have their cost of before that voucher again, also those that have come back since. Answers the cents that it had corrected. */
async function uncorrect(change: Posting, voucher: number, month: string) {
  const { cents, returned } = await undoCorrection(change, voucher, month)
  const lines = returned.flatMap(({ order, cents }): VoucherLine[] => [
    { code: MATERIAL, debit: cents },
    { code: order === undefined ? SOLD_COST : IN_WORK, debit: -cents, memo: order },
  ])
  const head = { source: 'purchase', date: closingDay(month), summary: '退回的物料转回进项税额' } as const
  if (lines.length) await postVoucher(change, { ...head, lines, undoes: true })
  return cents
}
onVoucherGone(uncorrect)

export async function removeBeside(change: Posting, voucher: number) {
  const beside = await voucherOf(change, besideKey(voucher))
  if (beside) await removeVoucher(change, beside.id)
}

const balanceOn = (lines: readonly VoucherLine[], ...codes: SubjectCode[]) =>
  sum(lines, ({ code, debit = 0, credit = 0 }) => (codes.includes(code) ? debit - credit : 0))

/** The lines that add a correction to the cost of goods: of those in stock, in production, and sold or used. */
async function costLines(change: Posting, correction: Correction): Promise<VoucherLine[]> {
  const { stock, working, inWork, sold } = await corrected(change, correction)
  const others = correction.cents - stock - inWork - sum([...sold.values()], (cents) => cents)
  return [
    stock > 0 ? { code: MATERIAL, debit: stock } : { code: MATERIAL, credit: -stock },
    ...working,
    // Whatever of it comes back has cost as much less.
    ...[...sold].map(([order, debit]) => ({ code: SOLD_COST, debit, memo: order }) as const),
    { code: SOLD_COST, debit: others },
  ]
}

/** Corrects the cost of goods. Answers what those in stock bear, and those in production with their lines. */
async function corrected(change: Posting, correction: Correction) {
  const { stock, orders, sold } = await correctCost(change, correction)
  const working: VoucherLine[] = []
  for (const [order, cents] of orders) {
    // An order can't give back more than production still holds for it: somebody may have carried it over by hand.
    const held = Math.max(0, await heldInWork(change, order))
    working.push({ code: IN_WORK, debit: Math.max(cents, -held), memo: order })
  }
  return { stock, working, inWork: balanceOn(working, IN_WORK), sold }
}
