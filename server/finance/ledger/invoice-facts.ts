/** What the records know of the purposes of received invoices: deliveries, debts, entries by hand, assets and claims. */
import type { FinanceInvoice } from '../../../api/finance/ledger/invoices'
import {
  CASH_SUBJECTS,
  expenseSubject,
  LENT,
  PAYABLE,
  PREPAID,
  TAX_PAYABLE,
} from '../../../api/finance/ledger/subjects'
import { groupBy } from '../../../api/groups'
import { sum, toCents } from '../../../api/money'
import { foldedName } from '../../../api/names'
import { prepaidBalance } from '../../../api/purchasing/hub/figures'
import { daysOfTerm } from '../../../api/sales/customers/party-rules'
import { dayText } from '../../../api/times'
import { numbersIn } from '../../../api/warehouse/wanted'
import type { InCompany } from '../../base/lists'
import { orderedLines } from '../../purchasing/coming'
import { INBOUND_NOTES, PREPAYMENTS, SUPPLIER_PAYMENTS } from '../../purchasing/hub/records'
import { type Delivery, openDeliveries } from '../../warehouse/costs/invoiced'
import { VENDORS } from '../../warehouse/masters/vendors'
import { ITEMS } from '../expenses/records'
import { assetsToInvoice } from './asset-purchases'
import type { Account, Held, Known } from './invoice-purposes'
import { expenseOf, payersOfRegistered } from './invoice-uses'
import { balancesByParty } from './parties'
import type { VoucherLine } from './voucher-draft'

/**
 * In days, enough for a leap year. It limits both the deliveries and the vouchers that are
 * considered.
 */
const A_YEAR = 366
/** Who never enters invoices has thousands of deliveries without one. */
const MOST = 200
const LONG = 93

/**
 * Gathers all facts before any purpose is chosen. `month` parts the deliveries: those up to its
 * end are listed as open, and later ones are only taken off the debt.
 */
export async function knownOf(
  reading: InCompany,
  invoices: readonly FinanceInvoice[],
  month: string,
): Promise<Known> {
  const claims = new Map<string, VoucherLine>()
  for (const { claim } of invoices) if (claim) claims.set(claim, await expenseOf(reading, claim))
  // Read first, because `accountsOf` puts entries on a named supplier's debt into the account of
  // that supplier. The general list below drops the same entries, so that none is offered twice.
  const { entries, advances } = await enteredWithout(reading)
  const subjects = new Map((await ITEMS.all(reading)).map(({ id, subject }) => [id, subject]))
  return {
    accounts: await accountsOf(reading, invoices, entries, month),
    entries: entries.filter(({ debt }) => debt?.code !== PAYABLE || !debt.who),
    advances,
    assets: await assetsToInvoice(reading),
    unpaid: new Set((await SUPPLIER_PAYMENTS.open(reading)).map(({ no }) => no)),
    claims,
    // The subject of the expense item wins; the category decides when an invoice has no item or an
    // unknown one.
    expenseOn: ({ itemId = 0, category }) => subjects.get(itemId) ?? expenseSubject(category),
  }
}

async function accountsOf(
  reading: InCompany,
  invoices: readonly FinanceInvoice[],
  entries: readonly Held[],
  month: string,
) {
  const [owed, ahead] = [await balancesByParty(reading, PAYABLE), await balancesByParty(reading, PREPAID)]
  const ordered = (await orderedLines(reading)).filter(({ placed }) => placed)
  const vendors = await VENDORS.all(reading)
  const prepaid = await PREPAYMENTS.open(reading)
  // After a year, nobody expects an invoice any more.
  const all = (await openDeliveries(reading)).filter(({ at }) => at >= dayText(-A_YEAR))
  const deliveries = all.filter(({ at }) => at.slice(0, 7) <= month)
  // Deliveries without a supplier have an empty `vid`, so the empty id collects them.
  const nobody: Account = {
    name: '',
    ids: [''],
    owed: await unnamedDebt(reading),
    ahead: 0,
    open: await deliveriesOf(reading, deliveries, [''], '（没有写明供应商）'),
    toCome: 0,
  }
  const accounts = new Map<string, Account>()
  for (const [seller, own] of groupBy(invoices, (invoice) => foldedName(invoice.seller))) {
    const isOwn = (who = '') => foldedName(who) === seller
    // A seller with no balance on either account gets no ids, so no delivery or prepayment can
    // match it. Its orders, its term and entries by hand are still found by name.
    const { name, ids } = owed.get(seller) ?? ahead.get(seller) ?? { name: seller, ids: [] as string[] }
    const later = all.filter(({ at, vid }) => at.slice(0, 7) > month && ids.includes(vid))
    const paidByHub = prepaidBalance(prepaid.filter(({ supId }) => ids.includes(supId)))
    const term = vendors.find((vendor) => isOwn(vendor.name))?.term
    // The balance of a payable is negative while something is owed, hence the minus. An end of
    // -5000.00 with 1200.00 delivered after `month` leaves 3800.00 owed. What the hub has as
    // prepaid is taken off `ahead`, which keeps just the rest.
    const account: Account = {
      name,
      ids,
      owed: -(owed.get(seller)?.end ?? 0) - sum(later, (each) => each.owed),
      ahead: (ahead.get(seller)?.end ?? 0) - toCents(paidByHub),
      open: [
        ...(await deliveriesOf(reading, deliveries, ids)),
        ...entries.filter(({ debt }) => debt?.code === PAYABLE && isOwn(debt.who)),
      ],
      toCome: toCents(sum(ordered, ({ vendor, toCome, price }) => (isOwn(vendor) ? toCome * price : 0))),
      days: term ? daysOfTerm(term) : undefined,
    }
    // An invoice with a category isn't for goods of nobody.
    const isOfNobody = !ids.length && nobody.open.length > 0 && own.every(({ category }) => !category)
    // Several sellers may get the same `nobody` object here, not copies of it.
    accounts.set(seller, isOfNobody ? nobody : account)
  }
  return accounts
}

async function deliveriesOf(
  reading: InCompany,
  deliveries: readonly Delivery[],
  ids: readonly string[],
  ofNobody = '',
) {
  const all: Held[] = []
  const own = deliveries.filter(({ vid }) => ids.includes(vid))
  // Ids ascend, so the slice from the end keeps the newest deliveries.
  for (const goods of own.toSorted((one, other) => one.id - other.id).slice(-MOST)) {
    const { id, no, at, mat, rel, owed: cents } = goods
    const day = at.slice(0, 10)
    const note = await INBOUND_NOTES.get(reading, no)
    all.push({
      key: `${id}`,
      text: `${day.slice(5)} ${mat} 的货款${ofNobody}`,
      day,
      cents,
      goods,
      order: note?.po ?? numbersIn(rel)[0],
      atHub: note !== undefined,
    })
  }
  // The deliveries and returns of an order stand together. What came long ago hardly gets an invoice any more.
  const place = ({ day, order = '' }: Held) => `${day < dayText(-LONG) ? 1 : 0} ${order}`
  // `0` sorts before `1`, so deliveries older than `LONG` days come last. The sort is stable:
  // within an order, ids still ascend.
  return all.toSorted((one, other) => place(one).localeCompare(place(other)))
}

/** The material planning doesn't always know a supplier. */
async function unnamedDebt({ sql, session }: InCompany) {
  // Manual vouchers count with their debits only, because a manual credit can come up as an entry
  // of its own in `enteredWithout`. Credits of 900.00 from other sources and a manual debit of
  // 200.00 give 700.00.
  const [owed] = await sql<{ cents: number | null }>`
    select sum(case when source = 'manual' then -debit else credit - debit end) as cents from fin_lines as line
    join fin_vouchers as voucher on voucher.company = line.company and voucher.id = line.voucher
    where line.company = ${session.company} and code = '2202' and who = ''`
  return Number(owed?.cents ?? 0)
}

/** Accounts on which the price of what was bought may stand, and those that say how it was paid, or to whom it is owed. */
const BEARERS = /^(1[4678]..|5...|6[467]..)$/
const PRICES = /^(14..|5...|6...)$/
const ADVANCES: string[] = [PREPAID, LENT, PAYABLE]
/**
 * `LENT` is also among `ADVANCES`: a debit there hands money out, and a credit settles an expense
 * with it.
 */
const PAYERS: string[] = [...CASH_SUBJECTS, PAYABLE, '2241', LENT]

type Line = Required<Pick<VoucherLine, 'code' | 'dept' | 'memo' | 'party' | 'who' | 'debit' | 'credit'>> &
  Record<'vno' | 'day' | 'summary' | 'names' | 'source', string> &
  Record<'voucher' | 'invoiced', number>

const debtOn = ({ code, party, who }: Line) => ({ code, party, who })

/** What somebody has entered or claimed within a year, and no invoice is for. */
async function enteredWithout(reading: InCompany) {
  const { sql, session } = reading
  const since = dayText(-A_YEAR)
  // Vouchers that name an invoice are left out, as they have theirs. The newest voucher comes
  // first, and its lines keep their order.
  const lines = await sql<Line>`
    select voucher.id as voucher, vno, vdate as day, summary, names, source, code, dept, memo, party, who, debit, credit,
      (select sum(cents) from fin_invoiced where company = ${session.company} and record = voucher.id) as invoiced
    from fin_lines as line join fin_vouchers as voucher
      on voucher.company = line.company and voucher.id = line.voucher
    where line.company = ${session.company} and line.period >= ${since.slice(0, 7)} and vdate >= ${since} and undone = 0
      and source in ('manual', 'expense', 'payment') and names not like '%"invoice"%' order by voucher.id desc, place`
  const vouchers = groupBy(lines, ({ voucher }) => voucher)
  const registered = await payersOfRegistered(reading)
  const entries: Held[] = []
  const advances: Known['advances'] = []
  for (const [voucher, own] of vouchers) {
    const [{ vno, day, summary, source, names, invoiced }] = own as [Line]
    const { payment, reimbursement = '' }: Record<string, string | undefined> = JSON.parse(names)
    const entry = { key: `${voucher}`, text: `${summary} ${vno}`.trim(), day, voucher, vno }
    // An invoice includes its tax, so the tax is added to the price: 1000.00 on an expense and
    // 130.00 of tax make an entry of 1130.00.
    const tax = sum(own, (line) => (line.code === TAX_PAYABLE ? line.debit || line.credit : 0))
    const payer = own.find(({ code, credit }) => credit > 0 && PAYERS.includes(code))
    const waived = own.find(({ code, who, debit }) => code === PAYABLE && who && debit > 0)
    // A debt that was lowered against the price, without tax or invoice. Goods of 300.00 sent
    // back, debited to the supplier and credited to 1403, become an entry of -300.00.
    if (waived && !tax && !invoiced && own.every(({ code, credit }) => !credit || PRICES.test(code)))
      entries.push({ ...entry, debt: debtOn(waived), cents: -waived.debit })
    // Its invoice is in the register.
    if (!payer || registered.has(payment ?? reimbursement)) continue
    // Paid in cash, nothing is owed any more; otherwise the credited line tells to whom the debt
    // belongs.
    const debt = CASH_SUBJECTS.includes(payer.code) ? undefined : debtOn(payer)
    let left = Number(invoiced)
    for (const { code, dept, memo, party, who, debit } of own) {
      // Only the part without an invoice remains: a debit of 1000.00 with 400.00 invoiced leaves
      // 600.00. Credit lines have no debit and drop out below.
      const cents = debit - Math.min(left, debit)
      const isPrice = BEARERS.test(code)
      if (cents <= 0) continue
      if (source === 'payment') entries.push({ ...entry, cents, to: who, isAhead: code === PREPAID })
      else if (isPrice || (!debt && ADVANCES.includes(code) && (!who || code === LENT))) {
        left -= debit - cents
        // Keys must differ within a voucher. The first entry of voucher 57 has the key `57`; if
        // the list then holds four entries, the next one gets `57.4`.
        const key = entries.at(-1)?.voucher === voucher ? `${voucher}.${entries.length}` : entry.key
        const price = { key, debt, cents: cents + tax, isTaxed: tax > 0, on: { code, dept, memo } }
        if (isPrice) entries.push({ ...entry, ...price })
        else advances.push({ ...entry, code, party, who, cents })
      }
    }
  }
  return { entries, advances }
}
