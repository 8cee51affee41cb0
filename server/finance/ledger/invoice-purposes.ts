/**
 * What a received invoice is for: goods, an asset, an expense, or a payment that the books have already. The records
 * propose it, the accountant may choose another, and the choice says what is booked.
 */
import { deductible, type FinanceInvoice } from '../../../api/finance/ledger/invoices'
import { CASH_SUBJECTS, FIXED_ASSET, PAYABLE, TAX_PAYABLE } from '../../../api/finance/ledger/subjects'
import { roundedYuan, sum, toCents, toYuan, yuan } from '../../../api/money'
import { foldedName } from '../../../api/names'
import { DAY, dayText, instantOf } from '../../../api/times'
import { refuse } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'
import { openAtHub } from '../../purchasing/hub/records'
import { assetsToInvoice } from './asset-purchases'
import { expenseOf } from './invoice-uses'
import { balancesByParty } from './parties'
import type { VoucherLine } from './vouchers'

/** By which share an invoice may be lower than its order. What is missing beyond it belongs to other goods. */
const LITTLE = 0.05

/** Days between an invoice and the payment or the asset that it is for; where nothing but the amount is alike, fewer. */
const NEAR = 93
const VERY_NEAR = 31

/** What is owed for accepted goods, in cents. Those of an order that names no supplier are owed to nobody by name. */
interface Debt {
  name: string
  ids: readonly string[]
  owed: number
  /** A part of it, which 采购付款 pays. */
  atHub: number
}

/** What the books have paid, or taken off a debt, and no invoice has claimed yet. */
export interface Paid extends Required<Pick<VoucherLine, 'code' | 'dept' | 'memo' | 'who'>> {
  voucher: number
  vno: string
  vdate: string
  summary: string
  source: string
  cents: number
  /** Its tax was booked with it. */
  taxed: number
}

export interface Known {
  debts: ReadonlyMap<string, Debt>
  paid: Paid[]
  assets: { id: number; code: string; name: string; origin_value: number; buy_date: string }[]
  /** Where a reimbursement stands that an invoice came with. */
  claims: ReadonlyMap<string, VoucherLine>
  expenseOn(invoice: FinanceInvoice): string
}

/** Of the price, in cents, `settles` lowers a debt and `pays` leaves the bank. The tax and the account `on` bear the rest. */
export interface Purpose {
  key: string
  text: string
  settles: number
  pays: number
  tax: number
  /** Whoever holds the goods bears it, where no account does. */
  on?: VoucherLine
  debt?: Debt
  paid?: Paid
  /** It is booked later. */
  waits?: true
}

/** Everything that an invoice may be for, the likeliest first. */
function purposesOf(invoice: FinanceInvoice, known: Known): Purpose[] {
  const { seller, category, payment, claim, idate } = invoice
  const [total, tax] = [toCents(invoice.total), deductible(invoice)]
  const own = known.debts.get(foldedName(seller))
  const taxOnly = { settles: 0, pays: 0, tax }
  if (payment || claim)
    return [
      {
        ...taxOnly,
        key: 'booked',
        text: `随 ${payment ?? claim} 记账`,
        on: known.claims.get(claim ?? ''),
        debt: own,
      },
    ]

  const daysTo = (day: string) => Math.abs(instantOf(day) - (instantOf(idate) || Date.now())) / DAY
  const isToSeller = ({ who }: Paid) => foldedName(who) === foldedName(seller)
  const open = own ? own.owed - own.atHub : 0
  const paidBy = (paid: Paid): Purpose[] => {
    const { voucher, vno, summary, code, dept, memo, source, taxed, cents } = paid
    const waits = code === '1123' && source === 'payment' && { waits: true as const }
    const text = `${waits ? '等「采购付款」冲抵' : '已付'}：${summary || '凭证'} ${vno}`
    const on = code === PAYABLE ? undefined : { code, dept, memo }
    const pays = code === FIXED_ASSET ? total - cents : 0
    const parts = { settles: 0, pays, tax: taxed ? 0 : tax }
    const purpose = { ...parts, key: `paid ${voucher}`, text, on, debt: own, paid, ...waits }
    if (code !== PAYABLE || open <= 0 || open > total * LITTLE) return [purpose]
    const lower = `${text}，差额 ${roundedYuan(toYuan(open))} 不用再付`
    return [{ ...purpose, key: `whole ${voucher}`, text: lower, settles: open }, purpose]
  }
  const cost = total - tax
  // 数据体检 proposes an asset's voucher without knowing of its tax.
  const same = known.paid.filter(
    ({ code, cents }) => cents === total || (code === FIXED_ASSET && cents === cost),
  )
  const toSeller = known.paid.filter((paid) => paid.code === PAYABLE && paid.who && isToSeller(paid))
  const isCovered = sum(toSeller, ({ cents }) => cents) >= total
  const atHub = own && own.atHub > 0 && total > own.owed - own.atHub
  const assets = known.assets.filter(
    ({ origin_value, buy_date }) =>
      [cost, total].includes(toCents(origin_value)) && !(daysTo(buy_date) > NEAR),
  )
  const spent = { settles: 0, pays: total, tax }
  const all = [
    ...same.filter((paid) => paid.who && isToSeller(paid)).flatMap(paidBy),
    ...(atHub ? [{ ...taxOnly, key: 'hub', text: '等「采购付款」付款后入账', waits: true as const }] : []),
    ...(own && !atHub ? forGoods(total, tax, own, toSeller) : []),
    ...(isCovered ? [toSeller.find(({ cents }) => cents >= total) ?? toSeller[0]!].flatMap(paidBy) : []),
    ...same.filter(({ who, vdate }) => (!who || !seller) && daysTo(vdate) <= VERY_NEAR).flatMap(paidBy),
    ...assets.map(({ id, code, name, origin_value }) => ({
      ...spent,
      key: `asset ${id}`,
      text: `固定资产 ${code} ${name}（原值 ${yuan(origin_value)}）`,
      on: { code: FIXED_ASSET, memo: code },
    })),
    // An invoice with a category isn't for goods of nobody.
    ...(category ? [] : forGoods(total, tax, known.debts.get('')!, [])),
    { ...spent, key: 'expense', text: `费用 ${category}`.trim(), on: { code: known.expenseOn(invoice) } },
  ]
  return all.filter(({ key }, at) => all.findIndex((each) => each.key === key) === at)
}

/** What is unpaid may be a little more than the invoice, or less: the price was another one, or a part is settled by itself. */
function forGoods(total: number, tax: number, debt: Debt, before: readonly Paid[]): Purpose[] {
  const open = debt.owed - debt.atHub
  if (open <= 0) return []
  const more = total - open
  const difference = roundedYuan(toYuan(Math.abs(more)))
  const goods = (key: string, how: string, settles: number, pays: number) => {
    const text = `${debt.name || '没有写明供应商'} 的货款${how}`
    return { key, text, settles, pays, tax, debt }
  }
  const dearer = goods('goods', `，涨价 ${difference}`, open, total)
  const settled = before.find(({ cents }) => cents === more) ?? before.find(({ cents }) => cents > more)
  if (more > 0 && settled) {
    const known = goods('rest', `，其余 ${difference} 已付过或折让（${settled.vno}）`, open, open)
    return settled.cents === more ? [known, dearer] : [dearer, known]
  }
  if (more > 0) return [dearer]
  const part = goods('goods', more ? `，其余 ${difference} 另付` : '', total, total)
  const isLittle = more && -more <= total * LITTLE
  return isLittle ? [goods('whole', `，差额 ${difference} 不用再付`, open, total), part] : [part]
}

/** The purposes of each invoice, and the one that is chosen or proposed. What one takes, the next can't be for. */
export function withPurposes(
  invoices: readonly FinanceInvoice[],
  known: Known,
  chosen: Record<string, string> = {},
) {
  const all = invoices.map((invoice) => purposesOf(invoice, known))
  return invoices.map((invoice, at) => {
    const left = purposesOf(invoice, known)
    const taken = all[at]!.filter(({ key }) => left.every((each) => each.key !== key))
    const wanted = chosen[invoice.id]
    const purpose = wanted ? left.find(({ key }) => key === wanted) : left[0]
    if (!purpose) return refuse(`发票 ${invoice.number} 所选的用途已由另一张发票占用，请另选`)
    const { debt, settles, paid, key } = purpose
    if (debt) debt.owed -= settles
    if (paid) draw(known.paid, paid, toCents(invoice.total))
    known.assets = known.assets.filter(({ id }) => key !== `asset ${id}`)
    return { invoice, purposes: [...left, ...taken], purpose }
  })
}

/** One transfer may have paid several invoices, and several transfers one. */
function draw(all: Paid[], first: Paid, cents: number) {
  const others = all.filter(
    (each) => each !== first && each.who && each.who === first.who && each.code === first.code,
  )
  for (const each of [first, ...others]) {
    const taken = Math.min(each.cents, cents)
    each.cents -= taken
    cents -= taken
  }
}

/** What the records know of these invoices. */
export async function knownOf(
  reading: InCompany,
  invoices: readonly FinanceInvoice[],
  expenseOn: Known['expenseOn'],
): Promise<Known> {
  const debts = new Map<string, Debt>()
  const balances = await balancesByParty(reading, PAYABLE)
  for (const seller of new Set(invoices.map((invoice) => foldedName(invoice.seller)))) {
    const { name, ids, end } = balances.get(seller) ?? { name: '', ids: [], end: 0 }
    // A firm may deliver to the warehouse and to the purchase hub.
    const atHub = sum(await Promise.all(ids.map((id) => openAtHub(reading, id))), toCents)
    if (name) debts.set(seller, { name, ids, owed: -end, atHub })
  }
  debts.set('', { name: '', ids: [''], owed: await unnamedDebt(reading), atHub: 0 })
  const claims = new Map<string, VoucherLine>()
  for (const { claim } of invoices) if (claim) claims.set(claim, await expenseOf(reading, claim))
  return { debts, claims, expenseOn, paid: await paidSoFar(reading), assets: await assetsToInvoice(reading) }
}

/** The material planning doesn't always know a supplier. */
async function unnamedDebt({ sql, session }: InCompany) {
  const [owed] = await sql<{ cents: number | null }>`
    select sum(case when source = 'manual' then -debit else credit - debit end) as cents from fin_lines as line
    join fin_vouchers as voucher on voucher.company = line.company and voucher.id = line.voucher
    where line.company = ${session.company} and code = ${PAYABLE} and who = ''`
  return Number(owed?.cents ?? 0)
}

/** Newest first. A voucher by hand may hold several payments; one with tax is known by the money that it took. */
async function paidSoFar({ sql, session }: InCompany) {
  const since = dayText(-NEAR)
  const [cash, bank, other] = CASH_SUBJECTS as [string, string, string]
  const rows = await sql<Paid & { money: number | null }>`
    select voucher.id as voucher, vno, vdate, summary, source, code, dept, memo, who, debit as cents,
      (select sum(credit) from fin_lines as own where own.company = line.company and own.voucher = line.voucher
        and own.code in (${cash}, ${bank}, ${other})) as money,
      case when exists (select 1 from fin_lines as own where own.company = line.company and own.voucher = line.voucher
        and own.code = ${TAX_PAYABLE}) then 1 else 0 end as taxed
    from fin_lines as line join fin_vouchers as voucher
      on voucher.company = line.company and voucher.id = line.voucher
    where line.company = ${session.company} and line.period >= ${since.slice(0, 7)} and vdate >= ${since}
      and debit > 0 and undone = 0 and source in ('manual', 'payment', 'expense') and names not like '%"invoice"%'
      and code not in (${cash}, ${bank}, ${other}, ${TAX_PAYABLE})
    order by voucher.id desc, place`
  const paid = rows
    .map(({ money, ...row }) => ({ ...row, money: Number(money), cents: Number(row.cents) }))
    .filter(({ money, code }) => money > 0 || code === PAYABLE)
    .map(({ money, ...row }): Paid => ({ ...row, cents: row.taxed && money > 0 ? money : row.cents }))
  const claimed = await sql<{
    voucher: number
    cents: number
  }>`select paid_by as voucher, total_cents as cents
    from fin_invoices where company = ${session.company} and paid_by <> 0`
  for (const { voucher, cents } of claimed) {
    const own = paid.filter((each) => each.voucher === voucher)
    const first = own.find((each) => each.cents === Number(cents)) ?? own[0]
    if (first) draw(paid, first, Number(cents))
  }
  return paid.filter(({ cents }) => cents > 0)
}
