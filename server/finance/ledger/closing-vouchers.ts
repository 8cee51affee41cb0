/** The vouchers by which a month is closed, for the accountant to look at and save. */
import type { Asset } from '../../../api/finance/ledger/assets'
import type { ProposedVoucher } from '../../../api/finance/ledger/health'
import { FIXED_ASSET, OVERHEAD, RECEIVABLE, type SubjectCode } from '../../../api/finance/ledger/subjects'
import { sum, toCents, toYuan } from '../../../api/money'
import { foldedName } from '../../../api/names'
import { dayText, lastDayOf, monthBefore, thisMonth } from '../../../api/times'
import type { InCompany } from '../../base/lists'
import { CUSTOMERS } from '../../sales/customers/parties'
import { bearerOf, notInBooks } from './asset-purchases'
import { balancesOf, dayInBooks } from './balances'
import { balancesByParty } from './parties'

const moved = (debit: SubjectCode, credit: SubjectCode, amount: number) => [
  { code: debit, debit: amount, credit: 0 },
  { code: credit, debit: 0, credit: amount },
]

const PAID_AHEAD = '2203'
const BANK = '1002'

const CARRIED_ON = { '5101': '制造费用', '5001': '没有对应订单的领料' }

/**
 * What production has cost for no order in the months before this one, and nobody has carried on yet, in yuan. The voucher makes
 * it a cost of what was sold: one for each month, on its last day, however late somebody closes it.
 */
export async function leftToCarry(reading: InCompany, code: keyof typeof CARRIED_ON) {
  const { sql, session } = reading
  const { company } = session
  const charged =
    code === OVERHEAD
      ? await sql<Charged>`select month, sum(debit) as debit, sum(credit) as credit from (
            select period as month, debit, credit from fin_totals where company = ${company} and code = '5101'
            union all select period, debit, credit from fin_openings where company = ${company} and code = '5101') as charged
          group by month order by month`
      : await sql<Charged>`select period as month, sum(debit) as debit, sum(credit) as credit from fin_lines
          where company = ${company} and code = '5001' and memo = '' group by period order by month`
  const before = charged.filter(({ month }) => month < thisMonth())
  // A month's charge may have been corrected after it was carried on. Its own day takes that back, or the next month would.
  let beyond = 0
  for (const { month, debit, credit } of before) {
    beyond = beyond + Number(credit) - Number(debit)
    if (beyond <= 0) continue
    const summary = `冲减 ${month} 多结转的${CARRIED_ON[code]}`
    const items = moved(code, '6401', toYuan(beyond))
    return { amount: -toYuan(beyond), voucher: { vdate: lastDayOf(month), summary, items } }
  }
  const carried = sum(charged, ({ credit }) => Number(credit))
  const whole = sum(before, ({ debit }) => Number(debit)) - carried
  if (whole <= 0) return { amount: 0 }
  // A voucher of a month's last day has closed that month, any other one the oldest that was open.
  const open = []
  let left = -carried
  for (const { month, debit } of before) {
    const closed = Math.min(Number(debit), month ? await closedOn(reading, code, lastDayOf(month)) : 0)
    open.push({ month, cents: Number(debit) - closed })
    left += closed
  }
  const oldest = open.find(({ cents }) => (left += cents) > 0)!
  // An opening balance of older books names no month.
  const month = oldest.month || monthBefore(thisMonth())
  const items = moved('6401', code, toYuan(Math.min(left, whole)))
  const voucher: ProposedVoucher = {
    vdate: lastDayOf(month),
    summary: `结转 ${month} ${CARRIED_ON[code]}`,
    items,
  }
  return { amount: toYuan(whole), voucher }
}

async function closedOn({ sql, session: { company } }: InCompany, code: SubjectCode, day: string) {
  const [closed] = await sql<{ cents: number | null }>`select sum(credit) as cents from fin_lines
    where company = ${company} and period = ${day.slice(0, 7)} and code = ${code} and (code = ${OVERHEAD} or memo = '')
      and voucher in (select id from fin_vouchers
        where company = ${company} and period = ${day.slice(0, 7)} and vdate = ${day})`
  return Number(closed!.cents ?? 0)
}

interface Charged {
  month: string
  debit: number
  credit: number
}

/**
 * An asset that was bought or given up, where the books don't say so yet. They lack `missing` yuan of the register's cost, or
 * hold so much too much of it below 0.
 */
export async function unbookedAsset(
  reading: InCompany,
  assets: readonly Asset[],
  missing: number,
  begin: string,
): Promise<ProposedVoucher | undefined> {
  const corrected = await otherCost(reading, assets, missing)
  if (corrected) return corrected
  const bought = assets.filter(({ buy_date }) => buy_date.slice(0, 7) >= begin)
  const found =
    missing > 0
      ? (await notInBooks(reading, bought)).findLast(
          ({ disposed, origin_value }) => !disposed && origin_value <= missing,
        )
      : assets.findLast(({ disposed, origin_value }) => disposed && origin_value && origin_value <= -missing)
  if (!found) return undefined
  const { name, buy_date, disposed, origin_value, acc_dep, net_value } = found
  if (!disposed) {
    const bearer = await bearerOf(reading, found)
    if (!bearer)
      return {
        vdate: buy_date,
        summary: `${BOUGHT} ${name}`,
        items: moved(FIXED_ASSET, '1002', origin_value),
      }
    const from = [bearer.vno, bearer.summary, bearer.who].filter(Boolean).join(' ')
    const summary = `购入 ${name}（转自 ${from}）`.slice(0, 200)
    return { vdate: bearer.vdate, summary, items: moved(FIXED_ASSET, bearer.code, origin_value) }
  }
  const items: ProposedVoucher['items'] = [
    { code: '1602', debit: acc_dep, credit: 0 },
    { code: '6711', debit: net_value, credit: 0 },
    { code: FIXED_ASSET, debit: 0, credit: origin_value },
  ]
  return {
    vdate: disposed,
    summary: `清理 ${name}`,
    items: items.filter(({ debit, credit }) => debit || credit),
  }
}

const BOUGHT = '购入'

/** An asset's cost was mistyped, and corrected after such a voucher had booked it. */
async function otherCost(
  { sql, session }: InCompany,
  assets: readonly Asset[],
  missing: number,
): Promise<ProposedVoucher | undefined> {
  const booked = await sql<{ summary: string; vdate: string; debit: number }>`
    select summary, vdate, debit from fin_lines as line
    join fin_vouchers as voucher on voucher.company = line.company and voucher.id = line.voucher
    where line.company = ${session.company} and code = ${FIXED_ASSET} and debit > 0 and undone = 0
      and line.period in (select period from fin_totals where company = ${session.company} and code = ${FIXED_ASSET})`
  for (const { name, origin_value, disposed } of assets) {
    const was = toCents(origin_value) - toCents(missing)
    const own = booked.find(({ summary, debit }) => summary === `${BOUGHT} ${name}` && Number(debit) === was)
    if (disposed || !own) continue
    const items = missing > 0 ? moved(FIXED_ASSET, BANK, missing) : moved(BANK, FIXED_ASSET, -missing)
    return { vdate: own.vdate, summary: `更正 ${name} 的原值`, items }
  }
  return undefined
}

/**
 * Receivables that were typed in, or changed by hand, are no voucher yet. `missing` is what the books lack of them, in
 * yuan. Nothing where more than one customer may be meant.
 */
export async function unbookedBills(
  reading: InCompany,
  missing: number,
): Promise<ProposedVoucher | undefined> {
  const { sql, session } = reading
  const bills = await sql<{ party: string; customer: string; cents: number; day: string }>`
    select party, '' as customer, sum(amount - received) as cents, max(bill_date) as day from receivables
      where company = ${session.company} and received < amount and party <> '' group by party
    union all
    select '', customer, sum(amount - received), max(bill_date) from receivables
      where company = ${session.company} and received < amount and party = '' group by customer`
  const debtors = await balancesByParty(reading, RECEIVABLE)
  const found = []
  const owing = new Set<string>()
  for (const { party, customer, cents, day } of bills) {
    const name = (party && (await CUSTOMERS.get(reading, party))?.name) || customer
    owing.add(foldedName(name))
    const lacking = Number(cents) - (debtors.get(foldedName(name))?.end ?? 0)
    if (lacking === toCents(missing)) found.push({ name, party, customer, day })
  }
  // Whoever has paid all bills may still owe something in the books.
  for (const [folded, { name, ids, end }] of debtors) {
    if (owing.has(folded) || -end !== toCents(missing)) continue
    for (const id of ids.length ? ids : ['']) {
      const [last] = await sql<{ day: string | null }>`select max(bill_date) as day from receivables
        where company = ${session.company} and party = ${id} and (party <> '' or customer = ${name})`
      const day = last?.day ?? (await dayAdded(reading, name))
      if (day !== undefined) found.push({ name, party: id, customer: name, day })
    }
  }
  const [one] = found
  if (!one || found.length > 1) return undefined
  const whole = { day: one.day, cents: Math.abs(toCents(missing)), paid: 0 }
  const { day, cents, paid } = (missing > 0 && (await oldestTyped(reading, one, whole.cents))) || whole
  const vdate = await dayInBooks(reading, day || dayText())
  const summary = `${missing > 0 ? ADDED : '冲减应收'} ${one.name}`
  if (missing > 0) {
    const items: ProposedVoucher['items'] = [
      { code: RECEIVABLE, debit: toYuan(cents), credit: 0 },
      { code: BANK, debit: toYuan(paid), credit: 0 },
      { code: '6001', debit: 0, credit: toYuan(cents + paid) },
    ]
    return { vdate, summary, items: items.filter(({ debit, credit }) => debit || credit) }
  }
  const isAhead = (await heldAhead(reading, one.name)) >= cents
  const from = isAhead ? PAID_AHEAD : (await isTypedAsPaid(reading, one, cents)) ? BANK : '6001'
  return { vdate, summary, items: moved(from, RECEIVABLE, toYuan(cents)) }
}

const ADDED = '补记应收'

/** When the customer's bills were last added to the books by such a voucher. All of them may have been deleted since. */
async function dayAdded({ sql, session }: InCompany, name: string) {
  const [added] = await sql<{ day: string | null }>`select max(vdate) as day from fin_vouchers
    where company = ${session.company} and undone = 0 and summary = ${`${ADDED} ${name}`}`
  return added?.day ?? undefined
}

type Debtor = { party: string; customer: string }

/** Somebody has typed so much as received on one of the customer's bills. */
async function isTypedAsPaid({ sql, session }: InCompany, { party, customer }: Debtor, cents: number) {
  const [bill] = await sql`select id from receivables
    where company = ${session.company} and party = ${party} and (party <> '' or customer = ${customer})
      and paid_cents = ${cents} and received - receipted >= ${cents} limit 1`
  return bill !== undefined
}

/** What the customer has paid in advance, by the books. Opening balances may hold it without a name. */
async function heldAhead(reading: InCompany, name: string) {
  const held = [...(await balancesByParty(reading, PAID_AHEAD)).values()]
  const ofOthers = held.filter((each) => foldedName(each.name) !== foldedName(name))
  const { end } = (await balancesOf(reading, thisMonth())).get(PAID_AHEAD)!
  return sum(ofOthers, (each) => each.end) - end
}

/**
 * Of so much that the books lack of a customer's typed bills, which are the newest ones, the part of the oldest month. `paid` was
 * typed on these as received, so the books lack that, too.
 */
async function oldestTyped({ sql, session }: InCompany, { party, customer }: Debtor, missing: number) {
  const bills = await sql<{ day: string; open: number; paid: number }>`
    select bill_date as day, amount - received as open, received - receipted as paid from receivables
    where company = ${session.company} and party = ${party} and (party <> '' or customer = ${customer})
      and typed_by <> '' and received < amount
    order by bill_date desc, id desc`
  let left = missing
  let oldest = { day: '', cents: 0, paid: 0 }
  for (const { day, open, paid } of bills) {
    if (day.slice(0, 7) !== oldest.day.slice(0, 7)) oldest = { day, cents: 0, paid: 0 }
    oldest.cents += Math.min(open, left)
    // Where the books hold a part of the bill, they hold what was paid for it.
    if (open <= left) oldest.paid += paid
    left -= open
    if (left <= 0) return oldest
  }
  return undefined
}
