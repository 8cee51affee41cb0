/** What the records know of the purposes of received invoices: deliveries, debts, entries by hand, assets and claims. */
import type { FinanceInvoice } from '../../../../api/finance/ledger/invoices'
import {
  CASH_SUBJECTS,
  expenseSubject,
  LENT,
  PAYABLE,
  PREPAID,
  type SubjectCode,
  TAX_PAYABLE,
} from '../../../../api/finance/ledger/subjects'
import { groupBy } from '../../../../api/groups'
import { sum, takenInTurn, toCents } from '../../../../api/money'
import { foldedName } from '../../../../api/names'
import { prepaidBalance } from '../../../../api/purchasing/hub/figures'
import type { Payment } from '../../../../api/purchasing/hub/records'
import { daysOfTerm } from '../../../../api/sales/customers/party-rules'
import { dayText, shortDay } from '../../../../api/times'
import { numbersIn } from '../../../../api/warehouse/wanted'
import type { InCompany } from '../../../base/lists'
import { orderedLines } from '../../../purchasing/goods-to-come'
import { INBOUND_NOTES, PREPAYMENTS, SUPPLIER_PAYMENTS } from '../../../purchasing/hub/records'
import { type Delivery, openDeliveries } from '../../../warehouse/costs/invoiced'
import { VENDORS } from '../../../warehouse/masters/vendors'
import { ITEMS } from '../../expenses/records'
import { assetsToInvoice } from '../assets/purchases'
import { expenseOf, payersOfRegistered } from './uses'
import { balancesByParty } from '../parties'
import type { VoucherLine } from '../voucher-draft'

/**
 * What the books have already, and no invoice has come for: a delivery, or what somebody has entered by hand, claimed or paid. An
 * invoice is for some of these.
 */
export interface OpenItem {
  key: string
  text: string
  day: string
  /** Below 0, the seller has taken it off the price. */
  cents: number
  /** The stock document of a delivery. It is owed on the seller's account. */
  doc?: number
  /** The purchase order that it belongs to. */
  order?: string
  /** 采购付款 pays it. */
  atHub?: boolean
  /** The voucher of anything else, whose tax may be booked by it. */
  voucher?: number
  vno?: string
  isTaxed?: boolean
  /** The account on which its price stands. */
  bookedOn?: VoucherLine
  /** Where it is owed; nowhere if it was paid at once. */
  debt?: VoucherLine
  /** 采购付款 has paid it before the goods come. */
  isAhead?: boolean
  /** Where the seller's name may stand, as names are compared. */
  about?: string
}

/** How the company stands with a seller, in cents. Goods of an order that names none are owed to nobody by name. */
export interface Seller {
  name: string
  ids: readonly string[]
  /** What the company owes; below 0, it has paid more than that. */
  owed: number
  /** What was paid ahead by hand, on the account for that. */
  ahead: number
  /** What is owed without an invoice, the oldest first. */
  open: OpenItem[]
  /** The cost of ordered goods that are still to come, or came after the month that is booked. */
  toCome: number
  /** So many days the seller's record gives the company to pay. */
  days?: number
}

export type Advance = VoucherLine & { cents: number; voucher?: number }

export interface Facts {
  /** By the name on their invoices, as names are compared. */
  sellers: ReadonlyMap<string, Seller>
  /** Expenses and assets that were entered without an invoice. */
  entries: OpenItem[]
  /** What was paid ahead to nobody by name. */
  advances: (Advance & OpenItem)[]
  assets: { id: number; code: string; name: string; origin_value: number; buy_date: string }[]
  /** The payment orders of 采购付款 that use these invoices. */
  payments: ReadonlyMap<string | undefined, Payment>
  /** Where a reimbursement stands that an invoice came with. */
  claims: ReadonlyMap<string, VoucherLine>
  expenseOn(invoice: FinanceInvoice): SubjectCode
}

const A_YEAR = 366
/** Who never enters invoices has thousands of deliveries without one. */
const MOST = 200
const NOBODY = { name: '', ids: [''] }

export const costOf = (items: readonly { cents: number }[]) => sum(items, ({ cents }) => cents)
/** What stands on a seller's account. Other debts are owed to nobody by name, or to whoever has paid. */
export const isPayable = (debt?: VoucherLine) => debt?.code === PAYABLE && Boolean(debt.who)

/** `month` is the one into which they are booked. */
export async function factsFor(
  reading: InCompany,
  invoices: readonly FinanceInvoice[],
  month: string,
): Promise<Facts> {
  const claims = new Map<string, VoucherLine>()
  const payments = new Map<string, Payment>()
  for (const { claim, payment } of invoices) {
    if (claim) claims.set(claim, await expenseOf(reading, claim))
    if (payment) payments.set(payment, (await SUPPLIER_PAYMENTS.get(reading, payment))!)
  }
  const { entries, advances } = await enteredWithoutInvoice(reading)
  const subjects = new Map((await ITEMS.all(reading)).map(({ id, subject }) => [id, subject]))
  return {
    sellers: await sellersOf(reading, invoices, entries, month),
    entries: entries.filter(({ debt }) => !isPayable(debt)),
    advances,
    assets: await assetsToInvoice(reading),
    payments,
    claims,
    expenseOn: ({ itemId = 0, category }) => subjects.get(itemId) ?? expenseSubject(category),
  }
}

async function sellersOf(
  reading: InCompany,
  invoices: readonly FinanceInvoice[],
  entries: readonly OpenItem[],
  month: string,
) {
  const [owed, ahead] = [await balancesByParty(reading, PAYABLE), await balancesByParty(reading, PREPAID)]
  const ordered = (await orderedLines(reading)).filter(({ placed }) => placed)
  const vendors = await VENDORS.all(reading)
  const prepaid = await PREPAYMENTS.open(reading)
  // After a year, nobody expects an invoice any more.
  const deliveries = (await openDeliveries(reading)).filter(({ at }) => at >= dayText(-A_YEAR))
  const came = deliveries.filter(({ at }) => at.slice(0, 7) <= month)
  const cameLater = deliveries.filter(({ at }) => at.slice(0, 7) > month)
  const sellers = new Map<string, Seller>()
  for (const [seller, own] of groupBy(invoices, (invoice) => foldedName(invoice.seller))) {
    const nameInBooks = nameIn([...owed.keys(), ...ahead.keys()], seller)
    const isSeller = (who = '') => foldedName(who) === nameInBooks
    const balance = owed.get(nameInBooks) ?? ahead.get(nameInBooks)
    // The material planning doesn't always know a supplier. An invoice with a category isn't for goods of nobody.
    const isOfNobody =
      !balance?.ids.length && came.some(({ vid }) => !vid) && own.every(({ category }) => !category)
    const { name, ids } = isOfNobody ? NOBODY : (balance ?? { name: own[0]!.seller, ids: [] })
    const isOwn = ({ vid }: Delivery) => ids.includes(vid)
    const goods = await itemsOf(reading, came.filter(isOwn))
    const later = sum(cameLater.filter(isOwn), (each) => each.owed)
    const toCome = ordered.filter(({ vendor }) => isSeller(vendor))
    const paidByHub = prepaidBalance(prepaid.filter(({ supId }) => ids.includes(supId)))
    const term = vendors.find((vendor) => isSeller(vendor.name))?.term
    sellers.set(seller, {
      name,
      ids,
      owed: isOfNobody ? costOf(goods) : -(owed.get(nameInBooks)?.end ?? 0) - later,
      ahead: isOfNobody ? 0 : (ahead.get(nameInBooks)?.end ?? 0) - toCents(paidByHub),
      open: [...goods, ...entries.filter(({ debt }) => isPayable(debt) && isSeller(debt?.who))],
      toCome: later + toCents(sum(toCome, (line) => line.toCome * line.price)),
      days: term ? daysOfTerm(term) : undefined,
    })
  }
  return sellers
}

/** The books often have a seller's short name: 金桥钢材 for 上海金桥钢材有限公司. */
const nameIn = (names: readonly string[], seller: string) =>
  names
    .filter((name) => name && seller.includes(name))
    .toSorted((one, other) => other.length - one.length)[0] ?? seller

/** The newest of a seller's deliveries. */
async function itemsOf(reading: InCompany, deliveries: readonly Delivery[]) {
  const oldest = deliveries.map(({ id }) => id).toSorted((one, other) => other - one)[MOST - 1] ?? 0
  const items: OpenItem[] = []
  for (const { id: doc, no, at, mat, rel, vid, owed: cents } of deliveries.filter(({ id }) => id >= oldest)) {
    const day = at.slice(0, 10)
    const text = `${shortDay(day)} ${mat} 的货款${vid ? '' : '（没有写明供应商）'}`
    const note = await INBOUND_NOTES.get(reading, no)
    const order = note?.po ?? numbersIn(rel)[0]
    items.push({ key: `${doc}`, text, day, cents, doc, order, atHub: note !== undefined })
  }
  return items
}

/** Accounts on which the price of what was bought may stand, and those that say how it was paid, or to whom it is owed. */
const BEARERS = /^(1[4678]..|5...|6[13467]..)$/
const ADVANCES: string[] = [PREPAID, LENT, PAYABLE]
const PAYERS: string[] = [...CASH_SUBJECTS, PAYABLE, '2241', LENT]

type Line = Required<Pick<VoucherLine, 'code' | 'dept' | 'memo' | 'party' | 'who' | 'debit' | 'credit'>> &
  Record<'vno' | 'day' | 'summary' | 'names' | 'source', string> &
  Record<'voucher' | 'invoiced', number>

/** What somebody has entered or claimed within a year, and no invoice is for. */
async function enteredWithoutInvoice(reading: InCompany) {
  const { sql, session } = reading
  const since = dayText(-A_YEAR)
  const lines = await sql<Line>`
    select voucher.id as voucher, vno, vdate as day, summary, names, source, code, dept, memo, party, who, debit, credit,
      (select sum(cents) from fin_invoiced where company = ${session.company} and record = voucher.id) as invoiced
    from fin_lines as line join fin_vouchers as voucher
      on voucher.company = line.company and voucher.id = line.voucher
    where voucher.company = ${session.company} and voucher.period >= ${since.slice(0, 7)} and vdate >= ${since} and undone = 0
      and source in ('manual', 'expense', 'payment') and names not like '%"invoice"%' order by voucher.id desc, place`
  const registered = await payersOfRegistered(reading)
  const entries: OpenItem[] = []
  const advances: Facts['advances'] = []
  for (const own of groupBy(lines, (line) => line.voucher).values()) {
    const [{ voucher, vno, day, summary, source, names, invoiced }] = own as [Line]
    const item = { key: `${voucher}`, text: `${summary} ${vno}`.trim(), day, voucher, vno }
    const tax = sum(own, ({ code, debit, credit }) => (code === TAX_PAYABLE ? debit || credit : 0))
    const payer = own.find(({ code, credit }) => credit > 0 && PAYERS.includes(code))
    if (!payer) {
      const waived = own.find((line) => line.debit > 0 && isPayable(line))
      if (waived && !tax && !invoiced && own.every(({ code, credit }) => !credit || BEARERS.test(code)))
        entries.push({ ...item, debt: debtOn(waived), cents: -waived.debit })
      continue
    }
    const { payment, reimbursement = '' }: Record<string, string | undefined> = JSON.parse(names)
    // Its invoice is in the register.
    if (registered.has(payment ?? reimbursement)) continue

    const debt = CASH_SUBJECTS.includes(payer.code) ? undefined : debtOn(payer)
    const about = foldedName(`${summary}|${debt?.who ?? ''}`)
    const isAdvance = ({ code, who }: Line) =>
      source === 'payment' || (!debt && ADVANCES.includes(code) && (!who || code === LENT))
    const paid = own.filter((line) => line.debit > 0 && (BEARERS.test(line.code) || isAdvance(line)))
    // One tax is for all that was bought, and counts once.
    const taxed = paid.find(({ code }) => BEARERS.test(code))
    const prices = paid.map((line) => line.debit + (line === taxed ? tax : 0))
    const withInvoice = takenInTurn(Number(invoiced), prices)
    for (const [at, { code, dept, memo, party, who }] of paid.entries()) {
      const cents = prices[at]! - withInvoice[at]!
      if (!cents) continue
      const open = { ...item, about, key: at ? `${voucher}.${at}` : item.key, cents }
      if (source === 'payment') entries.push({ ...open, isAhead: code === PREPAID })
      else if (!BEARERS.test(code)) advances.push({ ...open, code, party, who })
      else {
        const bookedOn = { code, dept, memo }
        entries.push({ ...open, isTaxed: tax > 0, debt, bookedOn })
      }
    }
  }
  return { entries, advances }
}

const debtOn = ({ code, party, who }: Line) => ({ code, party, who })
