/** What a received invoice is for, as the records propose it. The accountant may choose otherwise. */
import { type Choice, deductible, type FinanceInvoice } from '../../../api/finance/ledger/invoices'
import { FIXED_ASSET } from '../../../api/finance/ledger/subjects'
import { groupBy } from '../../../api/groups'
import { common, roundedYuan, toCents, toYuan, yuan } from '../../../api/money'
import { foldedName } from '../../../api/names'
import { PAYMENT_STATES } from '../../../api/purchasing/hub/states'
import { DAY, instantOf } from '../../../api/times'
import { type Account, type Advance, costOf, type Held, type Known } from './invoice-facts'
import type { VoucherLine } from './voucher-draft'

/** By which share an invoice may differ from its goods because of their price. Whatever is more than that is for other goods. */
const MUCH = 0.2
/** Days between an invoice and what names nobody, but has the same amount. */
export const NEAR = 31

export interface Purpose extends Choice {
  /** As much of it as the invoice is for. */
  held: readonly Held[]
  /** What bears the difference; the goods without it. */
  on?: VoucherLine
  /** It isn't booked yet. */
  waits?: true
  /** A claim or 采购付款 has paid it. */
  isPaid?: true
}

/** An invoice, with all that it may be for, the likeliest first, and what is chosen. */
export interface Proposed {
  invoice: FinanceInvoice
  cents: number
  own: Account
  purposes: Purpose[]
  purpose: Purpose
  /** What was chosen isn't there any more. */
  isGone: boolean
  /** Its part of what its seller is paid now, or was paid ahead. */
  pays: number
  ahead?: Advance
  /** Nothing of it is paid yet. */
  isOwed?: boolean
}

/** What one invoice takes, the next can't be for, so those with a choice come first, and then those that fit best. */
export function proposalsFor(
  invoices: readonly FinanceInvoice[],
  known: Known,
  uses: Readonly<Record<string, string>> = {},
) {
  const gapOf = (invoice: FinanceInvoice) => {
    const total = toCents(invoice.total)
    return uses[invoice.id] ? -1 : Math.abs(total - costOf(likeliest(accountOf(invoice, known).open, total)))
  }
  const inTurn = invoices.toReversed().map((invoice) => ({ invoice, gap: gapOf(invoice) }))
  const taken: Taken = new Map()
  const found = new Map<FinanceInvoice, Proposed>()
  for (const { invoice } of inTurn.toSorted((one, other) => one.gap - other.gap)) {
    const wanted = uses[invoice.id] ?? (invoice.later ? 'later' : undefined)
    const left = purposesOf(invoice, known, taken, wanted)
    const all = [...left, ...purposesOf(invoice, known, new Map())]
    const purposes = all.filter(({ key }, at) => all.findIndex((each) => each.key === key) === at)
    const chosen = purposes.find((each) => each.key === wanted && (each.waits || left.includes(each)))
    const purpose = chosen ?? left[0]!
    if (!purpose.waits)
      for (const { key, cents } of [{ key: purpose.key, cents: 0 }, ...purpose.held])
        taken.set(key, (taken.get(key) ?? 0) + cents)
    const isGone = Boolean(uses[invoice.id]) && !chosen
    const [own, cents] = [accountOf(invoice, known), toCents(invoice.total)]
    found.set(invoice, { invoice, cents, own, purposes, purpose, isGone, pays: 0 })
  }
  return { all: invoices.map((invoice) => found.get(invoice)!), taken }
}

const accountOf = ({ seller }: FinanceInvoice, { accounts }: Known) => accounts.get(foldedName(seller))!

/** Everything that an invoice may be for, the likeliest first. */
function purposesOf(invoice: FinanceInvoice, known: Known, taken: Taken, ticked = ''): Purpose[] {
  const { category, payment, claim } = invoice
  const own = accountOf(invoice, known)
  const [total, tax] = [toCents(invoice.total), deductible(invoice)]
  const booked = { key: 'booked', text: `随 ${payment ?? claim} 记账`, isPaid: true } as const
  if (claim) return [{ ...booked, held: [], on: known.claims.get(claim)! }]

  const open = goodsFor(total, without(own.open, taken))
  // A payment order names the order whose goods it pays, and mostly its invoice is for them.
  const paidBy = known.payments.get(payment)
  const ordered = open.filter(({ order }) => paidBy && order === paidBy.po)
  const meant = likeliest(isNear(costOf(ordered), total) ? ordered : open, total)
  const [here, more] = [costOf(open), total - costOf(meant)]
  const tooMuch = here > 0 && !own.toCome && more > costOf(meant) * MUCH
  const isTicked = ({ key }: Held) => ticked.split(' ').includes(key)
  const ticks = forGoods(open.filter(isTicked), total)
  const wrong = tooMuch ? [waiting('tooMuch', `等供应商换票：比到货多 ${inYuan(more)}`)] : []
  if (paidBy) {
    // Until then, its goods are owed. Whether they were cheaper, or another invoice follows, only the accountant knows.
    const isOwed = !PAYMENT_STATES[paidBy.st].paid && meant.length > 0 && meant.every(({ atHub }) => atHub)
    if (isOwed) return [...wrong, ...forGoods(meant, total).toReversed(), ...ticks]
    return [...wrong, { ...booked, held: cut(meant, total) }]
  }

  const isForMore = total > 0 && more > 0 && own.toCome > 0 && Math.abs(total - here - own.toCome) < more
  const isPaidAhead = own.ahead > 0 || own.owed < 0
  const awaited = waiting('awaited', `${isPaidAhead ? '已预付，' : ''}等${here ? '其余的' : ''}货入库后入账`)
  const goods = [...(isForMore ? [awaited] : wrong), ...forGoods(meant, total)]
  // Where it names an expense, it is for goods only if they cost just that.
  const code = known.expenseOn(invoice)
  const isExpense = category && code.startsWith('66')
  const isLikely = isExpense ? !more : isForMore || isNear(costOf(meant), total)
  const assets = known.assets
    .filter(({ id }) => !taken.has(`asset ${id}`))
    .filter(({ origin_value }) => [total - tax, total].includes(toCents(origin_value)))
  const expense = { key: 'expense', text: `费用 ${category}`.trim(), held: [], on: { code } }
  return [
    ...(isLikely ? goods : []),
    ...entered(invoice, without([...own.open, ...known.entries], taken)),
    ...assets.map(({ id, code, name, origin_value }) => ({
      key: `asset ${id}`,
      text: `固定资产 ${code} ${name}（原值 ${yuan(origin_value)}）`,
      held: [],
      on: { code: FIXED_ASSET, memo: code },
    })),
    ...(category ? [expense] : []),
    ...goods,
    ...(total > 0 && !category && !here && (isPaidAhead || own.toCome) ? [awaited] : []),
    expense,
    ...ticks,
    waiting('later', '暂不入账'),
  ]
}

const waiting = (key: string, text: string): Purpose => ({ key, text, held: [], waits: true })

/** Whether these goods only have another price. */
const isNear = (cents: number, total: number) => Math.abs(total - cents) <= Math.abs(total) * MUCH

/** An invoice is for just these papers, or else for whole orders, whose price may be another one. */
function likeliest(all: readonly Held[], total: number) {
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
function forGoods(held: readonly Held[], total: number): Purpose[] {
  if (!held.length) return []
  const keys = held.map(({ key }) => key).join(' ')
  const text = `${held[0]!.text}${held.length > 1 ? ` 等 ${held.length} 批` : ''}`
  const more = total - costOf(held)
  const rest = Math.abs(costOf(held)) - Math.abs(total)
  const price = more ? `，${more > 0 ? '涨价' : '降价'} ${inYuan(more)}` : ''
  const whole = { key: `goods ${keys}`, text: `${text}${price}`, held }
  const part = { key: `part ${keys}`, text: `${text}，其余 ${inYuan(more)} 另开票`, held: cut(held, total) }
  if (rest <= 0) return [whole]
  return rest > Math.abs(total) * MUCH ? [part, whole] : [whole, part]
}

/** So many cents of it: all that went back, and the first of the goods. */
function cut(held: readonly Held[], total: number) {
  const isBack = ({ cents }: Held) => cents * total < 0
  let left = total - costOf(held.filter(isBack))
  return held.map((each) => {
    if (isBack(each)) return each
    const cents = common(each.cents, left)
    left -= cents
    return { ...each, cents }
  })
}

/** What somebody has entered for this seller, perhaps in parts, or by the same amount for nobody by name. */
function entered(invoice: FinanceInvoice, open: readonly Held[]): Purpose[] {
  const seller = foldedName(invoice.seller)
  const [total, tax] = [toCents(invoice.total), deductible(invoice)]
  const isFor = (cents: number, debt?: VoucherLine) =>
    cents === total || cents === total - tax || (debt && isNear(cents, total))
  const isRecent = ({ day }: Held) => daysTo(day, invoice) <= NEAR
  const all = open.filter((each) => !isForGoods(each))
  const named = all.filter(({ about }) => seller && about?.includes(seller))
  // One payment serves one month: where several bills of this amount were paid without an invoice, an old one isn't this one's.
  const isBill = ({ cents, debt }: Held) => cents === total && !debt
  const isMonthly = named.filter(isBill).length > 1
  const parts = nearest(
    named.filter((each) => !isMonthly || !isBill(each) || isRecent(each)),
    total,
  )
  // What 采购付款 has paid stands on no account of its own, and is for its own supplier.
  const alike = all.filter((each) => (each.on || !seller) && isFor(each.cents) && isRecent(each))
  const found = [...(isFor(costOf(parts), parts[0]?.debt) ? [parts] : []), ...alike.map((each) => [each])]
  return found.map((held) => {
    const [{ on, debt, isAhead, text }] = held as [Held]
    if (isAhead) return waiting('offset', `等「采购付款」冲抵：${text}`)
    const key = `entry ${held.map((each) => each.key).join(' ')}`
    return { key, text: `${debt ? '已挂账' : '已付'}：${held.map((each) => each.text).join('、')}`, held, on }
  })
}

/** By paper: what other invoices of the sheet are for. */
export type Taken = Map<string, number>
export const without = (all: readonly Held[], taken: Taken) =>
  all
    .map((each) => (taken.has(each.key) ? { ...each, cents: each.cents - taken.get(each.key)! } : each))
    .filter(({ cents }) => cents)

const isForGoods = ({ doc, cents }: Held) => doc !== undefined || cents < 0
/** An invoice below 0 is for what went back, or was waived. */
export const goodsFor = (total: number, open: readonly Held[]) =>
  open.filter((each) => isForGoods(each) && (total > 0 || each.cents < 0))
export const inYuan = (cents: number) => roundedYuan(toYuan(Math.abs(cents)))
export const daysTo = (day: string, { idate }: FinanceInvoice) =>
  Math.abs(instantOf(day) - (instantOf(idate) || Date.now())) / DAY
