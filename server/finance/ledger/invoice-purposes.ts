/**
 * A received invoice tells two things: what it is for, and whether it is paid. The records propose both, and the accountant may
 * choose otherwise. Its price goes through the seller's account, which thus nets itself, whatever comes first.
 */
import { deductible, type FinanceInvoice } from '../../../api/finance/ledger/invoices'
import { FIXED_ASSET, type SubjectCode } from '../../../api/finance/ledger/subjects'
import { roundedYuan, sum, toCents, toYuan, yuan } from '../../../api/money'
import { groupBy } from '../../../api/groups'
import { foldedName } from '../../../api/names'
import { DAY, instantOf } from '../../../api/times'
import { refuse } from '../../base/endpoints'
import type { Delivery } from '../../warehouse/invoiced'
import type { VoucherLine } from './vouchers'

/** By which share an invoice may differ from its goods because of their price. Whatever is more than that is for other goods. */
const MUCH = 0.2
const LITTLE = 0.1
/** Days between an invoice and what names nobody, but has the same amount. */
const NEAR = 31
/** Days after which hardly an invoice comes for goods. */
const LONG = 93

/** What the books have already, and no invoice has come for: a delivery, or what somebody has entered by hand or claimed. */
export interface Held {
  key: string
  text: string
  day: string
  /** Below 0, the seller has taken it off the price. */
  cents: number
  goods?: Delivery
  /** The purchase order that it belongs to. */
  order?: string
  /** The account on which the price stands, where it isn't that of the goods. */
  on?: VoucherLine
  /** The voucher that holds it, with its tax where that is booked. */
  voucher?: number
  vno?: string
  isTaxed?: boolean
  /** Where it is owed; nowhere if it was paid at once. A delivery is owed on the seller's account. */
  debt?: VoucherLine
  /** Whom 采购付款 has paid, perhaps ahead. */
  to?: string
  isAhead?: boolean
  /** 采购付款 pays it. */
  atHub?: boolean
}

/** How the company stands with a seller, in cents. Goods of an order that names none are owed to nobody by name. */
export interface Account {
  name: string
  ids: readonly string[]
  /** Below 0, more was paid than is owed. */
  owed: number
  /** What was paid ahead by hand, on the account for that. */
  ahead: number
  /** What is owed without an invoice, the oldest first. */
  open: Held[]
  /** The cost of ordered goods that are still to come. */
  toCome: number
}

export interface Known {
  accounts: ReadonlyMap<string, Account>
  /** Expenses and assets that were entered without an invoice. */
  entries: Held[]
  /** What was paid ahead to nobody by name. */
  advances: (VoucherLine & { voucher: number; text: string; day: string; cents: number })[]
  assets: { id: number; code: string; name: string; origin_value: number; buy_date: string }[]
  /** By seller: whether the last invoice was left a debt. */
  onCredit: Map<string, boolean>
  /** Payment orders of 采购付款 that wait for their money. */
  unpaid: ReadonlySet<string>
  /** Where a reimbursement stands that an invoice came with. */
  claims: ReadonlyMap<string, VoucherLine>
  expenseOn(invoice: FinanceInvoice): SubjectCode
}

export interface Purpose {
  key: string
  text: string
  /** As much of it as the invoice is for. */
  held: readonly Held[]
  /** What bears the difference; the goods without it. */
  on?: VoucherLine
  waits?: true
  isPaid?: true
}

/** How an invoice is paid: so much from the bank now, or from what was paid ahead. The rest stays a debt. */
export interface Payment {
  key: string
  text: string
  pays: number
  ahead?: VoucherLine & { cents: number; voucher?: number }
}

/** The tax that its voucher deducts, in cents: none where the books have deducted it with the price. */
export const taxOf = (invoice: FinanceInvoice, { held }: Purpose) =>
  held.some(({ isTaxed }) => isTaxed) ? 0 : deductible(invoice)

export const costOf = (held: readonly Pick<Held, 'cents'>[]) => sum(held, ({ cents }) => cents)
const isForGoods = ({ goods, cents }: Held) => goods !== undefined || cents < 0
const inYuan = (cents: number) => roundedYuan(toYuan(Math.abs(cents)))
const waiting = (key: string, text: string): Purpose => ({ key, text, held: [], waits: true })
const daysTo = (day: string, { idate }: FinanceInvoice) =>
  Math.abs(instantOf(day) - (instantOf(idate) || Date.now())) / DAY

/** Neighbours whose sum comes nearest to the total. */
function nearest(all: readonly (readonly Held[])[], total: number) {
  const costs = all.map(costOf)
  let best = { gap: Infinity, start: 0, end: 0 }
  for (const start of all.keys()) {
    let gap = -total
    for (let end = start + 1; end <= all.length; end++) {
      gap += costs[end - 1]!
      if (Math.abs(gap) < best.gap) best = { gap: Math.abs(gap), start, end }
    }
  }
  return all.slice(best.start, best.end).flat()
}

/** An invoice is for just these deliveries, or else for whole orders, whose price may be another one. */
function likeliest(all: readonly Held[], total: number) {
  const exact = nearest(
    all.map((each) => [each]),
    total,
  )
  const orders = [...groupBy(all, ({ order, key }) => order ?? key).values()]
  const whole = nearest(orders, total)
  const isNear = Math.abs(total - costOf(whole)) <= Math.abs(total) * LITTLE
  return costOf(exact) !== total && isNear ? whole : exact
}

/** The first so many cents of it. */
const cut = (held: readonly Held[], cents: number) =>
  held.map((each) => {
    const part = Math.min(each.cents, cents)
    cents -= part
    return { ...each, cents: part }
  })

/** Everything that an invoice may be for, the likeliest first. */
function purposesOf(invoice: FinanceInvoice, known: Known, own: Account, wanted = ''): Purpose[] {
  const { category, payment, claim } = invoice
  const [total, tax] = [toCents(invoice.total), deductible(invoice)]
  const booked = { key: 'booked', text: `随 ${payment ?? claim} 记账`, isPaid: true } as const
  if (claim) return [{ ...booked, held: [], on: known.claims.get(claim)! }]
  // An invoice below 0 is for what went back, or was waived.
  const deliveries = own.open.filter((each) => isForGoods(each) && (total > 0 || each.cents < 0))
  // Where another one fits as well, it isn't for what came long ago.
  const isOld = ({ day }: Held) => daysTo(day, invoice) > LONG
  const meant = likeliest([...deliveries.filter((each) => !isOld(each)), ...deliveries.filter(isOld)], total)
  const [here, more] = [costOf(deliveries), total - costOf(meant)]
  const isForMore = more > 0 && own.toCome > 0 && Math.abs(total - here - own.toCome) < more
  const tooMuch = here > 0 && !own.toCome && more > costOf(meant) * MUCH
  const wrong = tooMuch ? [waiting('tooMuch', `等供应商换票：比到货多 ${inYuan(more)}`)] : []
  if (payment) {
    // Until then, the price that it tells is a debt.
    const isOwed = known.unpaid.has(payment) && meant.length > 0 && meant.every(({ atHub }) => atHub)
    const isPaid = isOwed ? undefined : true
    return [...wrong, { ...booked, isPaid, held: cut(meant, total) }]
  }

  const assets = known.assets.filter(({ origin_value }) =>
    [total - tax, total].includes(toCents(origin_value)),
  )
  const expense = {
    key: 'expense',
    text: `费用 ${category}`.trim(),
    held: [],
    on: { code: known.expenseOn(invoice) },
  }
  const isPaidAhead = own.ahead > 0 || own.owed < 0
  const awaited = waiting('awaited', `${isPaidAhead ? '已预付，' : ''}等${here ? '其余的' : ''}货入库后入账`)
  const chosen = deliveries.filter(({ key }) => wanted.split(' ').includes(key))
  const goods = [...(isForMore ? [awaited] : wrong), ...forGoods(meant, total)]
  const all = [
    ...(isForMore || Math.abs(more) <= Math.abs(total) * MUCH ? goods : []),
    ...entered(invoice, known, own),
    ...assets.map(({ id, code, name, origin_value }) => ({
      key: `asset ${id}`,
      text: `固定资产 ${code} ${name}（原值 ${yuan(origin_value)}）`,
      held: [],
      on: { code: FIXED_ASSET, memo: code },
    })),
    ...(category ? [expense] : []),
    ...goods,
    ...(!category && !here && (isPaidAhead || own.toCome) ? [awaited] : []),
    expense,
    ...forGoods(chosen, total),
    waiting('later', '暂不入账'),
  ]
  return all.filter(({ key }, at) => all.findIndex((each) => each.key === key) === at)
}

/** An invoice may tell another price than the order, or be for a part of the goods. */
function forGoods(held: readonly Held[], total: number): Purpose[] {
  if (!held.length) return []
  const keys = held.map(({ key }) => key).join(' ')
  const text = `${held[0]!.text}${held.length > 1 ? ` 等 ${held.length} 批` : ''}`
  const more = total - costOf(held)
  const price = more && `，${more > 0 ? '涨价' : '降价'} ${inYuan(more)}`
  const whole = { key: `goods ${keys}`, text: `${text}${price || ''}`, held }
  const part = { key: `part ${keys}`, text: `${text}，其余 ${inYuan(more)} 另开票`, held: cut(held, total) }
  if (more >= 0 || total < 0) return [whole]
  return -more > total * MUCH ? [part, whole] : [whole, part]
}

/** What somebody has entered for this seller, or by the same amount for nobody by name. */
function entered(invoice: FinanceInvoice, { entries }: Known, { open }: Account): Purpose[] {
  const [total, tax] = [toCents(invoice.total), deductible(invoice)]
  const { seller } = invoice
  const isFor = ({ cents, debt }: Pick<Held, 'cents' | 'debt'>) =>
    cents === total || cents === total - tax || (debt && Math.abs(total - cents) <= total * MUCH)
  const all = [...open.filter((each) => !isForGoods(each)), ...entries]
  const named = all.filter(({ text, debt }) => seller && (text.includes(seller) || debt?.who === seller))
  // One payment serves one month: where several bills of this amount were paid without an invoice, an old one isn't this one's.
  const isBill = ({ cents, debt }: Held) => cents === total && !debt
  const isMonthly = named.filter(isBill).length > 1
  const parts = likeliest(
    named.filter((each) => !isMonthly || !isBill(each) || daysTo(each.day, invoice) <= NEAR),
    total,
  )
  const alike = all.filter(
    (each) =>
      isFor({ cents: each.cents }) &&
      daysTo(each.day, invoice) <= NEAR &&
      (!each.to || !seller || foldedName(each.to) === foldedName(seller)),
  )
  return [
    ...(isFor({ cents: costOf(parts), debt: parts[0]?.debt }) ? [parts] : []),
    ...alike.map((each) => [each]),
  ].map((held) => {
    const [{ on, debt, isAhead, text }] = held as [Held]
    if (isAhead) return waiting('offset', `等「采购付款」冲抵：${text}`)
    const key = `entry ${held.map((each) => each.key).join(' ')}`
    return { key, text: `${debt ? '已挂账' : '已付'}：${held.map(({ text }) => text).join('、')}`, held, on }
  })
}

/** How much of this is unpaid. What is owed are the deliveries that come nearest to that sum, the newest first. */
function unpaidOf(held: readonly Held[], { owed, open }: Account) {
  const newest = open.toReversed()
  let left = Math.max(0, owed)
  return sum([...new Set([...likeliest(newest, owed), ...newest])], ({ key, cents }) => {
    const part = Math.min(left, cents)
    left -= part
    return held.some((each) => each.key === key) ? part : 0
  })
}

/** An accrual may be owed to nobody by name, or to whoever has paid it. */
const isOwedTo = ({ name }: Account, { held: [first] }: Purpose) =>
  !first || first.goods !== undefined || first.debt?.who === name

/** Whether an invoice is paid, the likeliest first. The accountant may type another amount than the one that the bank pays. */
function paymentsOf(
  invoice: FinanceInvoice,
  purpose: Purpose,
  known: Known,
  own: Account,
  wanted = '',
): Payment[] {
  const { held, isPaid, waits } = purpose
  const total = toCents(invoice.total)
  const [first] = held
  const isOwnDebt = isOwedTo(own, purpose)
  const whole = own.open.filter(({ key }) => held.some((each) => each.key === key))
  const paid = isOwnDebt
    ? costOf(whole) - unpaidOf(held, own) + Math.max(0, -own.owed)
    : first?.debt
      ? 0
      : costOf(held)
  const owedThen = isOwnDebt ? own.owed + total - costOf(held) : total
  const rest = Math.max(0, Math.min(total - paid, owedThen))
  if (isPaid || waits) return [{ key: 'paid', text: '已付', pays: 0 }]
  if (held.some(({ atHub }) => atHub)) return [{ key: 'owed', text: '由「采购付款」付款', pays: 0 }]
  const before = known.advances.filter((each) => each.cents === rest && daysTo(each.day, invoice) <= NEAR)
  const { name: who, ids } = own
  const [, typed] = /^bank (\d+)$/.exec(wanted) ?? []
  const paying = (pays: number): Pick<Payment, 'pays' | 'ahead'> => {
    const cents = isOwnDebt ? Math.min(own.ahead, Math.min(total, owedThen) - pays) : 0
    return { pays, ahead: cents > 0 ? { code: '1123', party: ids[0], who, cents } : undefined }
  }
  const left = rest - (isOwnDebt ? Math.min(rest, Math.max(0, own.ahead)) : 0)
  const now = typed ? Math.min(total, Number(typed)) : left || total
  const bank = {
    key: typed ? wanted : 'bank',
    text: `银行${total < 0 ? '退款' : '付款'} ${inYuan(now)}`,
    ...paying(now),
  }
  const owed = {
    ...(left
      ? { key: 'owed', text: '还没付，记应付' }
      : { key: 'paid', text: total < 0 ? '冲减应付' : '已付' }),
    ...paying(0),
  }
  // A little that is left may be the price of other goods.
  const isOfOthers = isOwnDebt && rest < total * MUCH && own.open.length > whole.length
  const isOnCredit = known.onCredit.get(foldedName(invoice.seller)) ?? Boolean(first?.debt)
  return [
    ...before.map((each) => ({
      key: `ahead ${each.voucher}`,
      text: `已付：${each.text}`,
      pays: 0,
      ahead: each,
    })),
    ...(!left || isOfOthers || isOnCredit ? [owed, bank] : [bank, owed]),
  ]
}

/** What was chosen for each invoice, by its id. */
export interface Choices {
  uses?: Readonly<Record<string, string>>
  paid?: Readonly<Record<string, string>>
}

/** What one invoice takes, the next can't be for, so those with a choice come first, and then those that fit best. */
export function withPurposes(
  invoices: readonly FinanceInvoice[],
  known: Known,
  { uses = {}, paid = {} }: Choices,
) {
  const first = new Map(
    invoices.map((invoice) => {
      const [own, total] = [accountOf(invoice, known), toCents(invoice.total)]
      const isChosen = uses[invoice.id] ?? paid[invoice.id]
      const gap = isChosen ? -1 : Math.abs(total - costOf(likeliest(own.open, total)))
      return [invoice, { gap, deliveries: own.open.filter(isForGoods), all: purposesOf(invoice, known, own) }]
    }),
  )
  const inTurn = invoices.toReversed().toSorted((one, other) => first.get(one)!.gap - first.get(other)!.gap)
  const found = inTurn.map((invoice) => {
    const own = accountOf(invoice, known)
    const { deliveries, all } = first.get(invoice)!
    const [use, how] = [uses[invoice.id], paid[invoice.id]]
    const left = purposesOf(invoice, known, own, use)
    const purposes = [...left, ...all.filter(({ key }) => left.every((each) => each.key !== key))]
    const wanted = left.find(({ key }) => key === use)
    const purpose = wanted ?? left[0]!
    const payments = paymentsOf(invoice, purpose, known, own, how)
    const payment = payments.find(({ key }) => key === how) ?? payments[0]!
    if (!purpose.waits) take(invoice, purpose, payment, known, own, how !== undefined)
    return { invoice, own, deliveries, purposes, purpose, payments, payment, isGone: Boolean(use) && !wanted }
  })
  return found.toSorted((one, other) => invoices.indexOf(one.invoice) - invoices.indexOf(other.invoice))
}

export type Proposed = ReturnType<typeof withPurposes>[number]

/** Two people may have chosen one delivery for two invoices, or somebody has deleted an entry since. */
export function refuseGone(found: readonly Proposed[]) {
  const gone = found.find(({ isGone }) => isGone)
  if (gone) refuse(`发票 ${gone.invoice.number} 所选的用途已由另一张发票占用，请另选`)
}

function accountOf({ seller, category }: FinanceInvoice, { accounts }: Known): Account {
  const nobody = accounts.get('')!
  const unknown = { name: seller, ids: [], owed: 0, ahead: 0, open: [], toCome: 0 }
  // An invoice with a category isn't for goods of nobody.
  return (seller && accounts.get(foldedName(seller))) || (category || !nobody.open.length ? unknown : nobody)
}

function take(
  { total, seller }: FinanceInvoice,
  purpose: Purpose,
  { pays, ahead }: Payment,
  known: Known,
  own: Account,
  isChosen: boolean,
) {
  const { held, key, isPaid } = purpose
  if (!isPaid && (pays || isChosen)) known.onCredit.set(foldedName(seller), !pays)
  const taken = new Map(held.map((each) => [each.key, each.cents]))
  const left = (all: readonly Held[]) =>
    all
      .map((each) => ({ ...each, cents: each.cents - (taken.get(each.key) ?? 0) }))
      .filter(({ cents }) => cents)
  if (!isPaid && isOwedTo(own, purpose))
    own.owed += toCents(total) - costOf(held) - pays - (ahead?.cents ?? 0)
  own.open = left(own.open)
  known.entries = left(known.entries)
  if (ahead?.voucher) known.advances = known.advances.filter(({ voucher }) => voucher !== ahead.voucher)
  else own.ahead -= ahead?.cents ?? 0
  known.assets = known.assets.filter(({ id }) => key !== `asset ${id}`)
}
