/** What the records know of the purposes of received invoices: debts, payments, assets and claims, read once for all. */
import type { FinanceInvoice } from '../../../api/finance/ledger/invoices'
import { CASH_SUBJECTS, LENT, PAYABLE, PREPAID, TAX_PAYABLE } from '../../../api/finance/ledger/subjects'
import { groupBy } from '../../../api/groups'
import { sum, toCents } from '../../../api/money'
import { foldedName } from '../../../api/names'
import { rest } from '../../../api/purchasing/amounts'
import { prepaidBalance } from '../../../api/purchasing/hub/figures'
import { PURCHASE_STATES } from '../../../api/purchasing/orders/states'
import { dayText } from '../../../api/times'
import type { InCompany } from '../../base/lists'
import { awaitedByHub, openAtHub, PREPAYMENTS } from '../../purchasing/hub/records'
import { purchased } from '../../purchasing/orders/orders'
import { uninvoicedGoods } from '../../warehouse/invoiced'
import { assetsToInvoice } from './asset-purchases'
import { type Account, draw, type Known, NEAR, type Paid } from './invoice-purposes'
import { expenseOf, invoicePayers, leftByPurchases } from './invoice-uses'
import { balancesByParty } from './parties'
import type { VoucherLine } from './vouchers'

export async function knownOf(
  reading: InCompany,
  invoices: readonly FinanceInvoice[],
  expenseOn: Known['expenseOn'],
): Promise<Known> {
  const claims = new Map<string, VoucherLine>()
  for (const { claim } of invoices) if (claim) claims.set(claim, await expenseOf(reading, claim))
  const unpaid = new Map<string, number>()
  for (const { payment, number } of invoices)
    if (payment) unpaid.set(number, await leftByPurchases(reading, number))
  const prepaid = groupBy(await PREPAYMENTS.open(reading), ({ supId }) => supId)
  const prepaidAtHub = (id: string) => toCents(prepaidBalance(prepaid.get(id) ?? []))
  return {
    accounts: await accountsOf(reading, invoices, prepaidAtHub),
    ...(await paymentsSoFar(reading, prepaidAtHub)),
    assets: await assetsToInvoice(reading),
    awaited: await awaitedGoods(reading),
    givenUp: await givenUpGoods(reading),
    claims,
    unpaid,
    expenseOn,
  }
}

async function awaitedGoods(reading: InCompany) {
  const ofStore = (await purchased(reading))
    .filter(({ st }) => PURCHASE_STATES[st].awaited)
    .map(({ vendor, qty, got, price = 0 }) => ({ who: vendor, worth: rest(qty, got) * price }))
  const ofHub = (await awaitedByHub(reading))
    .filter(({ placed }) => placed)
    .map(({ sup, qty, price }) => ({ who: sup, worth: qty * price }))
  return bySupplier([...ofStore, ...ofHub])
}

/** What was ordered lately, but isn't to come any more. */
const givenUpGoods = async (reading: InCompany) =>
  bySupplier(
    (await purchased(reading))
      .filter(({ at }) => at >= dayText(-NEAR))
      .map(({ vendor, ordered = 0, qty, price = 0 }) => ({ who: vendor, worth: rest(ordered, qty) * price })),
  )

function bySupplier(goods: readonly { who: string; worth: number }[]) {
  const suppliers = groupBy(goods, ({ who }) => foldedName(who))
  return new Map([...suppliers].map(([who, own]) => [who, toCents(sum(own, ({ worth }) => worth))]))
}

async function accountsOf(
  reading: InCompany,
  invoices: readonly FinanceInvoice[],
  prepaidAtHub: (id: string) => number,
) {
  const accounts = new Map<string, Account>()
  const [owed, ahead] = [await balancesByParty(reading, PAYABLE), await balancesByParty(reading, PREPAID)]
  const uninvoiced = await uninvoicedGoods(reading)
  const delivered = await reading.sql<{ party: string; cents: number }>`
    select party, credit as cents from fin_lines where company = ${reading.session.company} and code = ${PAYABLE}
      and who <> '' and credit > 0 and period >= ${dayText(-NEAR).slice(0, 7)} order by voucher, place`
  const deliveries = groupBy(delivered, ({ party }) => party)
  for (const seller of new Set(invoices.map((invoice) => foldedName(invoice.seller)))) {
    const { name, ids } = owed.get(seller) ?? ahead.get(seller) ?? { name: '', ids: [] }
    if (!name) continue
    accounts.set(seller, {
      name,
      ids,
      owed: -(owed.get(seller)?.end ?? 0),
      // A firm may deliver to the warehouse and to the purchase hub.
      atHub: sum(await Promise.all(ids.map((id) => openAtHub(reading, id))), toCents),
      ahead: (ahead.get(seller)?.end ?? 0) - sum(ids, prepaidAtHub),
      arrived: sum(ids, (id) => uninvoiced.get(id) ?? 0),
      deliveries: ids.flatMap((id) => deliveries.get(id) ?? []).map(({ cents }) => Number(cents)),
    })
  }
  // Without a name: what the company owes nobody knows whom.
  const nothing = { atHub: 0, ahead: 0, arrived: 0, deliveries: [] }
  return accounts.set('', { name: '', ids: [''], owed: await unnamedDebt(reading), ...nothing })
}

/** The material planning doesn't always know a supplier. */
async function unnamedDebt({ sql, session }: InCompany) {
  const [owed] = await sql<{ cents: number | null }>`
    select sum(case when source = 'manual' then -debit else credit - debit end) as cents from fin_lines as line
    join fin_vouchers as voucher on voucher.company = line.company and voucher.id = line.voucher
    where line.company = ${session.company} and code = '2202' and who = ''`
  return Number(owed?.cents ?? 0)
}

/** Accounts on which the price of what was bought may stand, or on which it was paid ahead. */
const BEARERS = new RegExp(`^(${PAYABLE}|${PREPAID}|${LENT}|1[4678]..|5...|6[467]..)$`)

interface Row extends Omit<Paid, 'taxed' | 'isOthers' | 'atHub'> {
  source: string
  names: string
  taxed: number
  /** What left the cash accounts by this voucher. */
  money: number | null
  /** Whom the voucher makes the company owe something. */
  creditor: string | null
}

/** What vouchers have lately charged to such accounts, newest first. */
async function chargedLately({ sql, session }: InCompany) {
  const since = dayText(-NEAR)
  const [cash, bank, other] = CASH_SUBJECTS as [string, string, string]
  const rows = await sql<Row>`
    select voucher.id as voucher, vno, vdate, summary, source, names, code, dept, memo, party, who, debit as cents,
      (select sum(credit) from fin_lines as own where own.company = line.company and own.voucher = line.voucher
        and own.code in (${cash}, ${bank}, ${other})) as money,
      (select max(who) from fin_lines as own where own.company = line.company and own.voucher = line.voucher
        and own.code = ${PAYABLE} and own.credit > 0) as creditor,
      case when exists (select 1 from fin_lines as own where own.company = line.company and own.voucher = line.voucher
        and own.code = ${TAX_PAYABLE}) then 1 else 0 end as taxed
    from fin_lines as line join fin_vouchers as voucher
      on voucher.company = line.company and voucher.id = line.voucher
    where line.company = ${session.company} and line.period >= ${since.slice(0, 7)} and vdate >= ${since}
      and debit > 0 and undone = 0 and source in ('manual', 'payment', 'expense') and names not like '%"invoice"%'
      and code not in (${cash}, ${bank}, ${other}, ${TAX_PAYABLE})
    order by voucher.id desc, place`
  return rows.filter(({ code }) => BEARERS.test(code))
}

/** The payment order or the reimbursement that a voucher has paid. */
function payerIn({ names }: Pick<Row, 'names'>) {
  const { payment, reimbursement = '' } = JSON.parse(names) as Record<string, string | undefined>
  return payment ?? reimbursement
}

/** A voucher by hand may hold several payments; one with tax is known by the money that it took. */
async function paymentsSoFar(reading: InCompany, prepaidAtHub: (id: string) => number) {
  const charged = await chargedLately(reading)
  const payers = await invoicePayers(reading, new Set(charged.map(payerIn)))
  const paid: Paid[] = []
  const noted: Known['noted'] = []
  for (const { money, creditor, names, source, ...row } of charged) {
    const own = { ...row, cents: Number(row.cents), taxed: Boolean(row.taxed) }
    const moved = Number(money)
    const isOnlyOwed = !moved && creditor && own.code !== PAYABLE && !own.taxed
    if (isOnlyOwed) {
      const { code, dept, memo, cents } = own
      noted.push({ code, dept, memo, cents, to: creditor })
    }
    // A credit note lowers a debt without money.
    const isPaid = moved !== 0 || (own.code === PAYABLE && source === 'manual')
    const payer = payers.get(payerIn({ names }))
    const atHub = own.code === PREPAID && source === 'payment'
    // A prepayment that has settled goods belongs to their invoice.
    const isUsed = payer?.isRegistered || (atHub && prepaidAtHub(own.party) < own.cents)
    if (!isPaid || isUsed) continue
    const cents = own.taxed && moved ? moved : own.cents
    paid.push({ ...own, cents, atHub, isOthers: payer !== undefined })
  }
  await drawClaimed(reading, paid)
  return { paid: paid.filter(({ cents }) => cents > 0), noted }
}

/** Takes off the payments what booked invoices have claimed of them. */
async function drawClaimed({ sql, session }: InCompany, paid: Paid[]) {
  const claimed = await sql<{ voucher: number; cents: number; data: string }>`
    select paid_by as voucher, paid_cents as cents, data from fin_invoices
    where company = ${session.company} and paid_by <> 0`
  const paidBy = groupBy(paid, ({ voucher }) => voucher)
  for (const { voucher, cents, data } of claimed) {
    const own = paidBy.get(voucher) ?? []
    const first = own.find((each) => each.cents === Number(cents)) ?? own[0]
    if (first) draw(paid, first, Number(cents), JSON.parse(data).seller)
  }
}
