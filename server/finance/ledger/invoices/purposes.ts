/** What a received invoice is for, as the records propose it. The accountant may choose otherwise. */
import { type Choice, deductible, type FinanceInvoice } from '../../../../api/finance/ledger/invoices'
import { FIXED_ASSET } from '../../../../api/finance/ledger/subjects'
import { groupBy } from '../../../../api/groups'
import { roundedYuan, takenInTurn, toCents, toYuan, yuan } from '../../../../api/money'
import { foldedName } from '../../../../api/names'
import { PAYMENT_STATES } from '../../../../api/purchasing/hub/states'
import { DAY, instantOf } from '../../../../api/times'
import { type Seller, type Advance, costOf, type OpenItem, type Facts } from './facts'
import type { VoucherLine } from '../voucher-draft'

/** By which share an invoice may differ from its goods because of their price. Whatever is more than that is for other goods. */
const MUCH = 0.2
/** Days between an invoice and what names nobody, but has the same amount. */
export const NEAR = 31

export interface Purpose extends Choice {
  /** As much of them as the invoice is for. */
  items: readonly OpenItem[]
  /** The account that bears the difference; that of the goods without it. */
  bookedOn?: VoucherLine
  /** It isn't booked yet. */
  waits?: true
  /** A claim or 采购付款 has paid it. */
  isPaid?: true
}

/** An invoice, with all that it may be for, the likeliest first, and what is chosen. */
export interface Proposal {
  invoice: FinanceInvoice
  cents: number
  seller: Seller
  purposes: Purpose[]
  purpose: Purpose
  /** What was chosen isn't there any more. */
  isGone: boolean
  /** Its part of what its seller is paid now, or was paid ahead, once `paymentsTo` has shared that out. */
  pays: number
  advance?: Advance
  /** Nothing of it is paid yet. */
  isOwed?: boolean
}

/** By open item or asset: so much of it other invoices of the sheet are for. */
export type Taken = Map<string, number>

type Uses = Readonly<Record<string, string>>

/** What one invoice takes, the next can't be for. `uses` has what the accountant has chosen. */
export function proposalsFor(invoices: readonly FinanceInvoice[], facts: Facts, uses: Uses = {}) {
  const taken: Taken = new Map()
  const found = new Map<FinanceInvoice, Proposal>()
  for (const invoice of inTurn(invoices, facts, uses)) {
    const proposal = proposalFor(invoice, facts, taken, uses[invoice.id])
    found.set(invoice, proposal)
    const { key, items, waits } = proposal.purpose
    for (const each of waits ? [] : [{ key, cents: 0 }, ...items])
      taken.set(each.key, (taken.get(each.key) ?? 0) + each.cents)
  }
  return { all: invoices.map((invoice) => found.get(invoice)!), taken }
}

/** Those with a choice come first, then those that fit best, and the oldest of these. */
function inTurn(invoices: readonly FinanceInvoice[], facts: Facts, uses: Uses) {
  const gapOf = (invoice: FinanceInvoice) => {
    const total = toCents(invoice.total)
    return Math.abs(total - costOf(likeliest(sellerOf(invoice, facts).open, total)))
  }
  const gaps = new Map(invoices.map((invoice) => [invoice, uses[invoice.id] ? -1 : gapOf(invoice)]))
  return invoices.toReversed().toSorted((one, other) => gaps.get(one)! - gaps.get(other)!)
}

function proposalFor(invoice: FinanceInvoice, facts: Facts, taken: Taken, chosen?: string): Proposal {
  const [seller, cents] = [sellerOf(invoice, facts), toCents(invoice.total)]
  const wanted = chosen ?? (invoice.later ? 'later' : undefined)
  const left = purposesOf(invoice, facts, taken, wanted)
  // The accountant also sees what other invoices are for, and may choose it for this one.
  const all = [...left, ...purposesOf(invoice, facts, new Map())]
  const purposes = all.filter(({ key }, at) => all.findIndex((each) => each.key === key) === at)
  const found = purposes.find((each) => each.key === wanted && (each.waits || left.includes(each)))
  const isGone = Boolean(chosen) && !found
  return { invoice, cents, seller, purposes, purpose: found ?? left[0]!, isGone, pays: 0 }
}

const sellerOf = ({ seller }: FinanceInvoice, { sellers }: Facts) => sellers.get(foldedName(seller))!

/**
 * Everything that an invoice may be for, the likeliest first, and some of it twice. One of ¥440 may be for a delivery of ¥400 that was
 * dearer, for a bill of ¥440 that somebody has paid by hand, for an asset that has cost that, or for an expense.
 */
function purposesOf(invoice: FinanceInvoice, facts: Facts, taken: Taken, ticked = ''): Purpose[] {
  const { category, payment, claim } = invoice
  const booked = { key: 'booked', text: `随 ${payment ?? claim} 记账`, isPaid: true } as const
  if (claim) return [{ ...booked, items: [], bookedOn: facts.claims.get(claim)! }]

  const seller = sellerOf(invoice, facts)
  const total = toCents(invoice.total)
  const open = goodsFor(total, without(seller.open, taken))
  // Which goods it is meant for: a payment order names the order whose goods it pays, and mostly its invoice is for them.
  const paidBy = facts.payments.get(payment)
  const ordered = open.filter(({ order }) => paidBy && order === paidBy.po)
  const meant = likeliest(isNear(costOf(ordered), total) ? ordered : open, total)
  const [came, more] = [costOf(open), total - costOf(meant)]
  const isTooMuch = came > 0 && !seller.toCome && more > costOf(meant) * MUCH
  const wrong = isTooMuch ? [waiting('tooMuch', `等供应商换票：比到货多 ${inYuan(more)}`)] : []
  const isTicked = ({ key }: OpenItem) => ticked.split(' ').includes(key)
  const ticks = forGoods(open.filter(isTicked), total)
  if (paidBy) {
    // Until then, its goods are owed. Whether they were cheaper, or another invoice follows, only the accountant knows.
    const isOwed = !PAYMENT_STATES[paidBy.st].paid && meant.length > 0 && meant.every(({ atHub }) => atHub)
    if (isOwed) return [...wrong, ...forGoods(meant, total).toReversed(), ...ticks]
    return [...wrong, { ...booked, items: cut(meant, total) }]
  }

  // Its total is nearer to all that was ordered than to what has come.
  const isForMore = total > 0 && seller.toCome > 0 && Math.abs(total - came - seller.toCome) < more
  const isPaidAhead = seller.ahead > 0 || seller.owed < 0
  const awaited = waiting('awaited', `${isPaidAhead ? '已预付，' : ''}等${came ? '其余的' : ''}货入库后入账`)
  const isAwaited = total > 0 && !category && !came && (isPaidAhead || seller.toCome)
  const goods = [...(isForMore ? [awaited] : wrong), ...forGoods(meant, total)]
  // Where it names an expense, it is for goods only if they cost just that.
  const code = facts.expenseOn(invoice)
  const isExpense = category && code.startsWith('66')
  const isLikely = isExpense ? !more : isForMore || isNear(costOf(meant), total)
  const expense = { key: 'expense', text: `费用 ${category}`.trim(), items: [], bookedOn: { code } }
  return [
    ...(isLikely ? goods : []),
    ...entered(invoice, without([...seller.open, ...facts.entries], taken)),
    ...assetsFor(invoice, facts, taken),
    ...(category ? [expense] : []),
    ...goods,
    ...(isAwaited ? [awaited] : []),
    expense,
    ...ticks,
    waiting('later', '暂不入账'),
  ]
}

/** An asset that has cost just that, with its tax or without. */
function assetsFor(invoice: FinanceInvoice, { assets }: Facts, taken: Taken): Purpose[] {
  const total = toCents(invoice.total)
  const costs = [total, total - deductible(invoice)]
  return assets
    .map((asset) => ({ ...asset, key: `asset ${asset.id}` }))
    .filter(({ key, origin_value }) => !taken.has(key) && costs.includes(toCents(origin_value)))
    .map(({ key, code, name, origin_value }) => ({
      key,
      text: `固定资产 ${code} ${name}（原值 ${yuan(origin_value)}）`,
      items: [],
      bookedOn: { code: FIXED_ASSET, memo: code },
    }))
}

const waiting = (key: string, text: string): Purpose => ({ key, text, items: [], waits: true })

/** Whether these goods only have another price. */
const isNear = (cents: number, total: number) => Math.abs(total - cents) <= Math.abs(total) * MUCH

/** An invoice is for just these papers, or else for whole orders, whose price may be another one. */
function likeliest(all: readonly OpenItem[], total: number) {
  const exact = nearest(all, total)
  if (costOf(exact) === total) return exact
  // What the seller has waived is no part of a price that isn't just that.
  const goods = all.filter(({ doc }) => doc)
  const whole = [...groupBy(goods, ({ order, key }) => order ?? key).values()]
  const orders = nearest(
    whole.map((own) => ({ own, cents: costOf(own) })),
    total,
  ).flatMap(({ own }) => own)
  return isNear(costOf(orders), total) ? orders : nearest(goods, total)
}

/** Neighbours whose sum comes nearest to the total. */
export function nearest<Of extends { cents: number }>(all: readonly Of[], total: number) {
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

/** An invoice may tell another price than the order, or be for a part of the goods. */
function forGoods(items: readonly OpenItem[], total: number): Purpose[] {
  if (!items.length) return []
  const keys = items.map(({ key }) => key).join(' ')
  const text = `${items[0]!.text}${items.length > 1 ? ` 等 ${items.length} 批` : ''}`
  const more = total - costOf(items)
  const price = more ? `，${more > 0 ? '涨价' : '降价'} ${inYuan(more)}` : ''
  const whole = { key: `goods ${keys}`, text: `${text}${price}`, items }
  const part = { key: `part ${keys}`, text: `${text}，其余 ${inYuan(more)} 另开票`, items: cut(items, total) }
  const rest = Math.abs(costOf(items)) - Math.abs(total)
  if (rest <= 0) return [whole]
  return rest > Math.abs(total) * MUCH ? [part, whole] : [whole, part]
}

/** So many cents of them: all that went back, and the first of the goods. */
function cut(items: readonly OpenItem[], total: number) {
  const isBack = ({ cents }: OpenItem) => cents * total < 0
  const parts = takenInTurn(
    total - costOf(items.filter(isBack)),
    items.map((item) => (isBack(item) ? 0 : item.cents)),
  )
  return items.map((item, at) => (isBack(item) ? item : { ...item, cents: parts[at]! }))
}

/** What somebody has entered for this seller, perhaps in parts, or by the same amount for nobody by name. */
function entered(invoice: FinanceInvoice, open: readonly OpenItem[]): Purpose[] {
  const seller = foldedName(invoice.seller)
  const [total, tax] = [toCents(invoice.total), deductible(invoice)]
  const isFor = (cents: number, debt?: VoucherLine) =>
    cents === total || cents === total - tax || (debt && isNear(cents, total))
  const isRecent = ({ day }: OpenItem) => daysTo(day, invoice) <= NEAR
  const all = open.filter((item) => !isForGoods(item))
  const named = all.filter(({ about }) => seller && about?.includes(seller))
  // One payment serves one month: where several bills of this amount were paid without an invoice, an old one isn't this one's.
  const isBill = ({ cents, debt }: OpenItem) => cents === total && !debt
  const isMonthly = named.filter(isBill).length > 1
  const own = isMonthly ? named.filter((item) => !isBill(item) || isRecent(item)) : named
  const parts = nearest(own, total)
  // What 采购付款 has paid stands on no account of its own, and is for its own supplier.
  const alike = all.filter((item) => (item.bookedOn || !seller) && isFor(item.cents) && isRecent(item))
  const found = [...(isFor(costOf(parts), parts[0]?.debt) ? [parts] : []), ...alike.map((item) => [item])]
  return found.map((items) => {
    const [{ bookedOn, debt, isAhead, text }] = items as [OpenItem]
    if (isAhead) return waiting('offset', `等「采购付款」冲抵：${text}`)
    const key = `entry ${items.map((item) => item.key).join(' ')}`
    // Two lines of one voucher have the same text.
    const texts = new Set(items.map((item) => item.text))
    return { key, text: `${debt ? '已挂账' : '已付'}：${[...texts].join('、')}`, items, bookedOn }
  })
}

/** What other invoices of the sheet have left. */
export const without = (all: readonly OpenItem[], taken: Taken) =>
  all
    .map((item) => (taken.has(item.key) ? { ...item, cents: item.cents - taken.get(item.key)! } : item))
    .filter(({ cents }) => cents)

const isForGoods = ({ doc, cents }: OpenItem) => doc !== undefined || cents < 0
/** An invoice below 0 is for what went back, or was waived. */
export const goodsFor = (total: number, open: readonly OpenItem[]) =>
  open.filter((each) => isForGoods(each) && (total > 0 || each.cents < 0))
export const inYuan = (cents: number) => roundedYuan(toYuan(Math.abs(cents)))
export const daysTo = (day: string, { idate }: FinanceInvoice) =>
  Math.abs(instantOf(day) - (instantOf(idate) || Date.now())) / DAY
