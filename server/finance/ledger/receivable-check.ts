/** Whether the books hold what customers owe by their bills. Where they don't, a voucher is proposed. */
import { type Finding, movedTo, type ProposedVoucher } from '../../../api/finance/ledger/health'
import { LOSS, RECEIVABLE, RECEIVED_AHEAD, SALES } from '../../../api/finance/ledger/subjects'
import { sum, toCents, toYuan } from '../../../api/money'
import { foldedName } from '../../../api/names'
import { dayText, thisMonth } from '../../../api/times'
import type { InCompany } from '../../base/lists'
import type { Check } from '../../base/subsystem'
import { CUSTOMERS } from '../../sales/customers/parties'
import { type Bill, unbookedBills } from '../../sales/orders/receivables/bill-rows'
import { owedInAll } from '../../sales/orders/receivables/owed'
import { lossOf } from './receipt-vouchers'
import { balancesOf, dayInBooks, openedIn } from './balances'
import { unbilledOpenings } from './opening-bills'
import { balancesByParty } from './parties'

const BANK = '1002'

export const receivableCheck: Check = async (reading) => ({ 应收账款: await receivables(reading) })

async function receivables(reading: InCompany): Promise<Finding> {
  const owed = await owedInAll(reading)
  const booked = toYuan((await balancesOf(reading, thisMonth())).get(RECEIVABLE)!.end)
  if (owed === booked) return owed ? ['ok', '应收台账等于应收账款科目余额'] : ['na', '没有应收余额']
  const opened = owed < booked ? await unbilledOpenings(reading) : []
  if (opened.length) {
    const debts = opened.map(({ who, missing }) => `${who} ${toYuan(missing).toFixed(2)}`).join('、')
    return ['part', `期初欠款 ${debts} 还没有登记应收`, { action: 'openingBills', actionName: '登记应收' }]
  }
  const sums = `应收台账 ${owed.toFixed(2)}，应收账款科目 ${booked.toFixed(2)}`
  const missing = toCents(owed) - toCents(booked)
  // Nothing is proposed where more than one customer may be meant.
  const [debtor, another] = await whoDiffersBy(reading, missing)
  if (!debtor || another) return ['part', `${sums}；${TYPED}`]
  const typed = missing > 0 ? await oldestTyped(reading, debtor) : undefined
  if (!typed && (await isWrittenOff(reading, debtor, missing))) {
    if (debtor.hasPaid) {
      const vdate = await dayInBooks(reading, dayText())
      const items = movedTo(RECEIVABLE, LOSS, toYuan(missing))
      const voucher = { vdate, summary: `收回坏账 ${debtor.name}`, items }
      return ['part', `${sums}；${debtor.name} 付了已核销的坏账，请冲回损失`, { voucher }]
    }
    const advice = `${debtor.name} 的坏账已记账，请把应收金额改为已收的部分，或删除这笔应收`
    return ['part', `${sums}；${advice}`, { action: 'vAR', actionName: '去处理' }]
  }
  return ['part', `${sums}；${TYPED}`, { voucher: await proposed(reading, debtor, missing, typed) }]
}

const TYPED = '手工新增的应收不会自动记账'

/** So much of what the customer owes has left the books as a loss. */
const isWrittenOff = async (reading: InCompany, { party: id, name }: Debtor, cents: number) =>
  cents > 0 && cents <= (await lossOf(reading, { id, name }))

interface Debtor {
  /** Empty where the name belongs to no record. */
  party: string
  name: string
  /** That of the newest bill. */
  day: string
  /** No bill is open. */
  hasPaid?: true
}

/** Receivables that were typed in, or changed by hand, are no voucher yet. `missing` is what the books lack of them, in cents. */
async function proposed(
  reading: InCompany,
  debtor: Debtor,
  missing: number,
  { day, cents, paid } = { day: debtor.day, cents: missing, paid: 0 },
): Promise<ProposedVoucher> {
  const { name } = debtor
  if (missing < 0) {
    const vdate = await dayInBooks(reading, debtor.day || dayText())
    const from = await whatLowered(reading, debtor, -missing)
    return { vdate, summary: `冲减应收 ${name}`, items: movedTo(from, RECEIVABLE, toYuan(-missing)) }
  }
  const items: ProposedVoucher['items'] = [
    { code: RECEIVABLE, debit: toYuan(cents), credit: 0 },
    { code: BANK, debit: toYuan(paid), credit: 0 },
    { code: SALES, debit: 0, credit: toYuan(cents + paid) },
  ]
  return {
    vdate: await dayInBooks(reading, day || dayText()),
    summary: `${ADDED} ${name}`,
    items: items.filter(({ debit, credit }) => debit || credit),
  }
}

const ADDED = '补记应收'

/** The customers whose open bills come to just so much more than what they owe by the books. */
async function whoDiffersBy(reading: InCompany, missing: number) {
  const { sql, session } = reading
  // Apart, since an index alone answers for those who have a record.
  const bills = await sql<{ party: string; customer: string; cents: number; day: string }>`
    select party, '' as customer, sum(amount - received) as cents, max(bill_date) as day
    from receivables where company = ${session.company} and received < amount and party <> '' group by party
    union all select '', customer, sum(amount - received), max(bill_date)
    from receivables where company = ${session.company} and received < amount and party = '' group by customer`
  const debtors = await balancesByParty(reading, RECEIVABLE)
  const found: Debtor[] = []
  const owing = new Set<string>()
  for (const { party, customer, cents, day } of bills) {
    const name = (party && (await CUSTOMERS.get(reading, party))?.name) || customer
    owing.add(foldedName(name))
    const booked = debtors.get(foldedName(name))?.end ?? 0
    if (Number(cents) - booked === missing) found.push({ party, name, day })
  }
  // Whoever has paid all bills may still owe something in the books. Even the bills may have been deleted since.
  for (const [folded, { name, ids, end }] of debtors) {
    if (owing.has(folded) || -end !== missing) continue
    for (const party of ids.length ? ids : ['']) {
      const [last] = await sql<{ day: string | null }>`select coalesce(
        (select max(bill_date) from receivables
          where company = ${session.company} and party = ${party} and (party <> '' or customer = ${name})),
        (select max(vdate) from fin_vouchers
          where company = ${session.company} and undone = 0 and summary = ${`${ADDED} ${name}`})) as day`
      const debtor = { party, name, day: last!.day ?? '', hasPaid: true } as const
      if (last!.day !== null || (await isWrittenOff(reading, debtor, missing))) found.push(debtor)
    }
  }
  return found
}

/** The account that bears what a customer owes less: an advance, money that somebody has typed as received, or the sale. */
async function whatLowered(reading: InCompany, { party, name }: Debtor, cents: number) {
  const { sql, session } = reading
  // Opening balances may hold an advance without a name.
  const advances = [...(await balancesByParty(reading, RECEIVED_AHEAD)).values()]
  const ofOthers = advances.filter((each) => foldedName(each.name) !== foldedName(name))
  const { end } = (await balancesOf(reading, thisMonth())).get(RECEIVED_AHEAD)!
  if (sum(ofOthers, (each) => each.end) - end >= cents) return RECEIVED_AHEAD
  const [typed] = await sql`select id from receivables
    where company = ${session.company} and party = ${party} and (party <> '' or customer = ${name})
      and paid_cents = ${cents} and received - receipted >= ${cents} limit 1`
  return typed ? BANK : SALES
}

/** The typed bills of the oldest month that the books lack. What was only typed as `paid` on them is missing there, too. */
async function oldestTyped(reading: InCompany, { party, name: customer }: Debtor) {
  const opened = await openedIn(reading)
  const monthOf = ({ bill_date }: Bill) => bill_date.slice(0, 7)
  const typed = (await unbookedBills(reading, { party, customer })).filter(
    (bill) => monthOf(bill) >= opened && bill.received - bill.receipted < bill.amount,
  )
  const own = typed.filter((bill) => monthOf(bill) === monthOf(typed[0]!))
  const paid = sum(own, ({ received, receipted }) => received - receipted)
  const last = own.at(-1)
  return last && { day: last.bill_date, cents: sum(own, ({ amount }) => amount) - paid, paid }
}
