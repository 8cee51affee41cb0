/**
 * A received invoice tells two things: what it is for, and whether it is paid. The records propose both, and the accountant may
 * choose otherwise. Its price goes through the seller's account, which thus nets itself, whatever comes first.
 */
import { type Choice, deductible, type FinanceInvoice } from '../../../api/finance/ledger/invoices'
import { FIXED_ASSET, PREPAID, type SubjectCode } from '../../../api/finance/ledger/subjects'
import { common, roundedYuan, sum, toCents, toYuan, yuan } from '../../../api/money'
import { groupBy } from '../../../api/groups'
import { foldedName } from '../../../api/names'
import { DAY, dayText, instantOf } from '../../../api/times'
import type { Delivery } from '../../warehouse/costs/invoiced'
import type { VoucherLine } from './voucher-draft'

/** By which share an invoice may differ from its goods because of their price. Whatever is more than that is for other goods. */
const MUCH = 0.2
/** Days between an invoice and what names nobody, but has the same amount. */
const NEAR = 31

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
  /** So many days the seller's record gives the company to pay. */
  days?: number
}

type Advance = VoucherLine & { cents: number; voucher?: number }

export interface Known {
  /** By seller. */
  accounts: ReadonlyMap<string, Account>
  /** Expenses and assets that were entered without an invoice. */
  entries: Held[]
  /** What was paid ahead to nobody by name. */
  advances: (Advance & Pick<Held, 'text' | 'day'>)[]
  assets: { id: number; code: string; name: string; origin_value: number; buy_date: string }[]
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

/** How a seller's invoices are paid: so much from the bank now, or from what was paid ahead. The rest stays a debt. */
interface Payment extends Choice {
  pays: number
  ahead?: Advance
}

/** An invoice, with all that it may be for, the likeliest first, and its part of what its seller is paid. */
export interface Proposed {
  invoice: FinanceInvoice
  cents: number
  own: Account
  purposes: Purpose[]
  purpose: Purpose
  /** What was chosen isn't there any more. */
  isGone: boolean
  due: number
  pays: number
  ahead?: Advance
  /** Nothing of it is paid yet. */
  isOwed?: boolean
}

/** The tax that its voucher deducts, in cents: none where the books have deducted it with the price. */
export const taxOf = (invoice: FinanceInvoice, { held }: Purpose) =>
  held.some(({ isTaxed }) => isTaxed) ? 0 : deductible(invoice)

export const costOf = (held: readonly { cents: number }[]) => sum(held, ({ cents }) => cents)
export const isForGoods = ({ goods, cents }: Held) => goods !== undefined || cents < 0
const inYuan = (cents: number) => roundedYuan(toYuan(Math.abs(cents)))
const waiting = (key: string, text: string): Purpose => ({ key, text, held: [], waits: true })
const daysTo = (day: string, { idate }: FinanceInvoice) =>
  Math.abs(instantOf(day) - (instantOf(idate) || Date.now())) / DAY

/** Neighbours whose sum comes nearest to the total. */
function nearest<Of extends { cents: number }>(all: readonly Of[], total: number) {
  let best = { gap: Infinity, start: 0, end: 0 }
  for (const start of all.keys()) {
    let left = total
    for (let end = start + 1; end <= all.length; end++) {
      left -= all[end - 1]!.cents
      if (Math.abs(left) < best.gap) best = { gap: Math.abs(left), start, end }
    }
  }
  return all.slice(best.start, best.end)
}

/** An invoice is for just these papers, or else for whole orders, whose price may be another one. */
function likeliest(all: readonly Held[], total: number) {
  const exact = nearest(all, total)
  if (costOf(exact) === total) return exact
  // What the seller has waived is no part of a price that isn't just that.
  const goods = all.filter((one) => one.goods)
  const whole = [...groupBy(goods, ({ order, key }) => order ?? key).values()]
  const orders = nearest(
    whole.map((own) => ({ own, cents: costOf(own) })),
    total,
  ).flatMap(({ own }) => own)
  const isNear = Math.abs(total - costOf(orders)) <= Math.abs(total) * MUCH
  return isNear ? orders : nearest(goods, total)
}

/** The first so many cents of it. */
const cut = (held: readonly Held[], cents: number) =>
  held.map((each) => {
    const part = Math.min(each.cents, cents)
    cents -= part
    return { ...each, cents: part }
  })

/** By paper: what other invoices of the sheet are for. */
type Taken = Map<string, number>
const without = (all: readonly Held[], taken: Taken) =>
  all
    .map((each) => ({ ...each, cents: each.cents - (taken.get(each.key) ?? 0) }))
    .filter(({ cents }) => cents)

/** Everything that an invoice may be for, the likeliest first. */
function purposesOf(invoice: FinanceInvoice, known: Known, taken: Taken, wanted = ''): Purpose[] {
  const { category, payment, claim } = invoice
  const own = accountOf(invoice, known)
  const [total, tax] = [toCents(invoice.total), deductible(invoice)]
  const booked = { key: 'booked', text: `随 ${payment ?? claim} 记账`, isPaid: true } as const
  if (claim) return [{ ...booked, held: [], on: known.claims.get(claim)! }]
  // An invoice below 0 is for what went back, or was waived.
  const open = without(own.open, taken).filter((each) => isForGoods(each) && (total > 0 || each.cents < 0))
  const meant = likeliest(open, total)
  const [here, more] = [costOf(open), total - costOf(meant)]
  const isForMore = more > 0 && own.toCome > 0 && Math.abs(total - here - own.toCome) < more
  const tooMuch = here > 0 && !own.toCome && more > costOf(meant) * MUCH
  const wrong = tooMuch ? [waiting('tooMuch', `等供应商换票：比到货多 ${inYuan(more)}`)] : []
  if (payment) {
    // Until then, its goods are owed. Whether they were cheaper, or another invoice follows, only the accountant knows.
    const isOwed = known.unpaid.has(payment) && meant.length > 0 && meant.every(({ atHub }) => atHub)
    if (isOwed) return [...wrong, ...forGoods(meant, total).toReversed()]
    return [...wrong, { ...booked, held: cut(meant, total) }]
  }

  const isPaidAhead = own.ahead > 0 || own.owed < 0
  const awaited = waiting('awaited', `${isPaidAhead ? '已预付，' : ''}等${here ? '其余的' : ''}货入库后入账`)
  const goods = [...(isForMore ? [awaited] : wrong), ...forGoods(meant, total)]
  const assets = known.assets.filter(
    ({ id, origin_value }) =>
      !taken.has(`asset ${id}`) && [total - tax, total].includes(toCents(origin_value)),
  )
  const expense = {
    key: 'expense',
    text: `费用 ${category}`.trim(),
    held: [],
    on: { code: known.expenseOn(invoice) },
  }
  const all = [
    ...(isForMore || Math.abs(more) <= Math.abs(total) * MUCH ? goods : []),
    ...entered(invoice, without([...own.open, ...known.entries], taken)),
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
    ...forGoods(
      open.filter(({ key }) => wanted.split(' ').includes(key)),
      total,
    ),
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
function entered(invoice: FinanceInvoice, open: readonly Held[]): Purpose[] {
  const { seller } = invoice
  const [total, tax] = [toCents(invoice.total), deductible(invoice)]
  const isFor = ({ cents, debt }: Pick<Held, 'cents' | 'debt'>) =>
    cents === total || cents === total - tax || (debt && Math.abs(total - cents) <= total * MUCH)
  const all = open.filter((each) => !isForGoods(each))
  const named = all.filter(({ text, debt }) => seller && (text.includes(seller) || debt?.who === seller))
  // One payment serves one month: where several bills of this amount were paid without an invoice, an old one isn't this one's.
  const isBill = ({ cents, debt }: Held) => cents === total && !debt
  const isMonthly = named.filter(isBill).length > 1
  const own = named.filter((each) => !isMonthly || !isBill(each) || daysTo(each.day, invoice) <= NEAR)
  const parts = nearest(own, total)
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

/** What was chosen: by an invoice's id, what it is for, and by a seller's name, how it is paid. */
export interface Choices {
  uses?: Readonly<Record<string, string>>
  paid?: Readonly<Record<string, string>>
}

/** What one invoice takes, the next can't be for, so those with a choice come first, and then those that fit best. */
export function proposalsFor(
  invoices: readonly FinanceInvoice[],
  known: Known,
  { uses = {}, paid = {} }: Choices,
) {
  const gapOf = (invoice: FinanceInvoice) => {
    const total = toCents(invoice.total)
    return uses[invoice.id] ? -1 : Math.abs(total - costOf(likeliest(accountOf(invoice, known).open, total)))
  }
  const taken: Taken = new Map()
  const found = new Map<FinanceInvoice, Proposed>()
  const inTurn = invoices.toReversed().map((invoice) => ({ invoice, gap: gapOf(invoice) }))
  for (const { invoice } of inTurn.toSorted((one, other) => one.gap - other.gap)) {
    const use = uses[invoice.id] ?? (invoice.later ? 'later' : undefined)
    const left = purposesOf(invoice, known, taken, use)
    const others = purposesOf(invoice, known, new Map())
    const purposes = [...left, ...others.filter(({ key }) => left.every((each) => each.key !== key))]
    const wanted = purposes.find((each) => each.key === use && (each.waits || left.includes(each)))
    const purpose = wanted ?? left[0]!
    if (!purpose.waits)
      for (const each of [{ key: purpose.key, cents: 0 }, ...purpose.held])
        taken.set(each.key, (taken.get(each.key) ?? 0) + each.cents)
    const isGone = Boolean(uses[invoice.id]) && !wanted
    const [own, cents] = [accountOf(invoice, known), toCents(invoice.total)]
    const due = dueOf(cents, purpose)
    found.set(invoice, { invoice, cents, own, purposes, purpose, isGone, due, pays: 0 })
  }
  const sellers = [...groupBy([...found.values()], ({ invoice }) => foldedName(invoice.seller))]
  return {
    all: invoices.map((invoice) => found.get(invoice)!),
    payments: sellers.map(([seller, all]) => ({ seller, ...paymentsTo(all, known, taken, paid[seller]) })),
  }
}

const accountOf = ({ seller }: FinanceInvoice, { accounts }: Known) => accounts.get(foldedName(seller))!

/** So much of it is to be paid with this sheet, unless it is paid already: nothing of what 采购付款 pays, or somebody has paid at once. */
function dueOf(cents: number, { held, isPaid, waits }: Purpose) {
  const [first] = held
  if (isPaid || waits || first?.atHub) return 0
  return first && !first.goods && !first.debt ? cents - costOf(held) : cents
}

/** What goods have cost whose invoice is still to come. */
const openAt = ({ open }: Account, taken: Taken = new Map()) =>
  sum(without(open, taken), ({ cents }) => Math.max(0, cents))

/** How one seller's invoices are paid, the likeliest first. Each of them gets its part of what is chosen. */
function paymentsTo(all: readonly Proposed[], known: Known, taken: Taken, chosen = '') {
  const [{ own, invoice }] = all as [Proposed]
  // Where earlier invoices are unpaid, or somebody has noted the debt, this one isn't paid either.
  const isOwed = own.owed > openAt(own) || all.some(({ purpose }) => purpose.held[0]?.debt)
  const total = sum(all, ({ due }) => due)
  const booked = all.filter(
    ({ purpose: { held, waits, isPaid } }) =>
      !waits &&
      !isPaid &&
      // An accrual may be owed to nobody by name, or to whoever has paid it.
      held.every(({ goods, debt }) => goods ?? debt?.who === own.name),
  )
  own.owed += sum(booked, ({ cents, purpose }) => cents - costOf(purpose.held))
  // They are paid before goods without an invoice, unless those have cost just what was paid.
  const [left, due] = [own.owed - own.ahead, sum(booked, (each) => each.due)]
  const rest = costOf(booked) - due + openAt(own, taken)
  const isRestPaid = left <= due && due - left < Math.abs(left - rest)
  const unpaid = Math.max(0, isRestPaid ? left : Math.min(due, left - rest)) + total - due
  const byBank = (key: string, pays: number) => {
    return { key, text: `银行${total < 0 ? '退款' : '付款'} ${inYuan(pays)}`, pays }
  }
  const bank = byBank('bank', unpaid || total)
  // The accountant may type another amount, also what is paid before a red invoice lowers it.
  const [, typed] = /^bank (\d+)$/.exec(chosen) ?? []
  const most = total < 0 ? total : sum(all, (each) => Math.max(0, each.due))
  const settled = { key: 'paid', text: total < 0 ? '冲减应付' : '已付', pays: 0 }
  const later = unpaid ? { key: 'owed', text: '还没付，记应付', pays: 0 } : settled
  const { days } = own
  const isOnCredit = days === undefined ? isOwed : all.some((each) => daysTo(dayText(), each.invoice) < days)
  const advances = known.advances.filter(({ cents, day }) => cents === unpaid && daysTo(day, invoice) <= NEAR)
  const payments: Payment[] = [
    ...advances.map((ahead) => {
      return { key: `ahead ${ahead.voucher}`, text: `已付：${ahead.text}`, pays: 0, ahead }
    }),
    ...(!unpaid || isOnCredit ? [later, bank] : [bank, later]),
    ...(typed ? [byBank(chosen, Math.min(most, Number(typed)))] : []),
  ]
  const payment = payments.find(({ key }) => key === chosen) ?? payments[0]!

  const room = Math.max(0, Math.min(own.ahead, own.owed - payment.pays, total - payment.pays))
  const from = payment.ahead ?? { code: PREPAID, party: own.ids[0], who: own.name, cents: room }
  let [money, advance] = [payment.pays, from.cents]
  // Just those whose sum is paid, or else first the expenses: what was paid before was for goods.
  const inTurn = all
    .toSorted((one, other) => one.purpose.held.length - other.purpose.held.length)
    .map((each) => ({ each, cents: each.due }))
  const cost = total - unpaid + money
  const paid = nearest(inTurn, cost)
  for (const { each } of new Set([...(costOf(paid) === cost ? paid : []), ...inTurn])) {
    each.pays = common(money, each.due)
    const cents = common(advance, each.due - each.pays)
    if (cents) each.ahead = { ...from, cents }
    const isAtHub = !each.purpose.isPaid && each.purpose.held.some(({ atHub }) => atHub)
    each.isOwed = isAtHub || (payment.key !== 'paid' && each.due > 0 && !each.pays && !cents)
    money -= each.pays
    advance -= cents
  }
  own.owed -= payment.pays + from.cents
  const isSure = payment.key === 'owed' || payment.pays === total
  return { payments: total ? payments : [], paid: payment.key, pays: payment.pays, isSure }
}
