/** What customers owed when the books began belongs among the receivables, too: there it is collected. */
import { groupBy } from '../../../api/groups'
import { sum, toCents, toYuan, yuan } from '../../../api/money'
import { foldedName } from '../../../api/names'
import { RECEIVABLE, RECEIVED_AHEAD } from '../../../api/finance/ledger/subjects'
import { daysOfTerm, USUAL_TERM } from '../../../api/sales/customers/party-rules'
import { WITH_BILL } from '../../../api/sales/orders/rules'
import { dayText, instantOf } from '../../../api/times'
import { audit, refuse } from '../../base/endpoints'
import type { Acting, InCompany } from '../../base/lists'
import { isMeant } from '../../base/same-event'
import { customerNamed } from '../../sales/customers/typed-names'
import { newBill, unbookedBills } from '../../sales/orders/receivables/bill-rows'
import { changeBill } from '../../sales/orders/receivables/bills'
import { PAYMENTS } from '../../sales/orders/records'
import { receiptKey } from './receipt-vouchers'
import { openedIn } from './balances'
import { whoIsOn } from './names'
import { differencesByCustomer } from './parties'
import { bookedBy, OPENED } from './typed-bills'

/** By how many cents customers owe more by the books than by their bills. Bills that the books lack don't count. */
async function unbilledDebts(reading: InCompany) {
  const unbilled = new Map(
    (await differencesByCustomer(reading)).map(({ name, missing }) => [foldedName(name), -missing]),
  )
  const whoIs = await whoIsOn(reading, RECEIVABLE)
  for (const { party, customer, amount } of [
    ...(await unbookedBills(reading)),
    ...(await settledBefore(reading)),
  ]) {
    const who = foldedName(whoIs.named(customer, party).name)
    unbilled.set(who, (unbilled.get(who) ?? 0) + amount)
  }
  return unbilled
}

/** Customers who owe more by the opening balances than by their bills, and how many cents. */
export async function unbilledOpenings(reading: InCompany) {
  const { sql, session } = reading
  const opened = await sql<{ who: string; cents: number }>`
    select who, debit - credit as cents from fin_opening_parties
    where company = ${session.company} and code = ${RECEIVABLE} and debit > credit`
  if (!opened.length) return []
  const unbilled = await unbilledDebts(reading)
  const whoIs = await whoIsOn(reading, RECEIVABLE)
  return [...groupBy(opened, ({ who }) => whoIs.named(who).name)].flatMap(([who, own]) => {
    const owed = sum(own, ({ cents }) => Number(cents))
    const missing = Math.min(owed, unbilled.get(foldedName(who)) ?? 0)
    return missing > 0 ? [{ who, missing }] : []
  })
}

/** What advances from before the books have settled without a voucher, below 0: those bills were there, too. */
async function settledBefore(reading: InCompany) {
  const { sql, session } = reading
  const opened = await openedIn(reading)
  const payments = (await PAYMENTS.all(reading)).filter(
    ({ at, way }) => at.slice(0, 7) < opened && way !== WITH_BILL,
  )
  const settled = []
  for (const { no, party, cus: customer, amount, advance } of payments) {
    const [booked] = await sql<{ cents: number | null }>`
      select sum(debit - credit) as cents from fin_lines as line join fin_vouchers as voucher
        on voucher.company = line.company and voucher.id = line.voucher
      where line.company = ${session.company} and code = ${RECEIVED_AHEAD} and source_key like ${`${receiptKey(no)} %`}`
    settled.push({ party, customer, amount: toCents(advance) + Number(booked?.cents ?? 0) - toCents(amount) })
  }
  return settled
}

export async function billOpenings(change: Acting) {
  const whoIs = await whoIsOn(change, RECEIVABLE)
  const bills = await unbookedBills(change)
  const typed = groupBy(bills, ({ customer, party }) => whoIs.named(customer, party).name)
  const opened = await unbilledOpenings(change)
  if (!opened.length) refuse('期初欠款都已登记应收')
  for (const { who } of opened) {
    const own = typed.get(who) ?? []
    const question = `${who} 有手工登记的应收还没有记账。是期初欠款吗？`
    if (own.length && (await isMeant(change, `opening ${who}`, question, ['是', '不是'])))
      await bookedBy(change, own, OPENED)
  }
  const debts = await unbilledOpenings(change)
  const bill_date = dayText(-1, instantOf(`${await openedIn(change)}-01`))
  for (const { who, missing: amount } of debts) {
    const customer = await customerNamed(change, who)
    const { user, name } = change.session
    const due_date = dayText(daysOfTerm(customer?.term ?? USUAL_TERM), instantOf(bill_date))
    const bill = newBill({
      party: customer?.id ?? '',
      customer: customer?.name ?? who,
      amount,
      bill_date,
      due_date,
      typed_by: name,
      typed_by_id: user,
    })
    await changeBill(change, undefined, bill)
  }
  const billed = yuan(toYuan(sum(debts, ({ missing }) => missing)))
  await audit(change, '期初欠款登记应收', `${debts.length} 家 ${billed}`)
  return { billed: opened.length }
}
