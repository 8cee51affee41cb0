/** What a received invoice is for, as far as the records tell. The accountant chooses the rest. */
import { type Choice, deductible, type FinanceInvoice } from '../../../../api/finance/ledger/invoices'
import { MATERIAL, OVERHEAD, SUBJECTS } from '../../../../api/finance/ledger/subjects'
import { roundedYuan, takenInTurn, toCents, toYuan } from '../../../../api/money'
import { foldedName } from '../../../../api/names'
import { costOf, type Facts, type OpenItem, type Seller, type Uses, type Work } from './facts'
import type { VoucherLine } from '../voucher-draft'

/** By which share an invoice may differ from its goods because of their price. */
const MUCH = 0.2
/** Categories of expenses: 办公费 or 宽带, but no 材料费. */
const EXPENSE = /^[^料]*([费租]|宽带|电话|水电|快递|办公|差旅|招待|加油|保险|培训|广告)/

export interface Purpose extends Choice {
  /** As much of them as the invoice is for. */
  items: readonly OpenItem[]
  /** The account that bears the difference; that of the goods without it. */
  bookedOn?: VoucherLine
  /** The records tell that it is for this, unless something before it is likely, too. */
  isLikely?: boolean
  /** Nothing else costs just that. */
  isSure?: boolean
  worked?: Work['worked']
  /** It isn't booked yet. */
  waits?: true
  /** A claim or 采购付款 has paid it. */
  isPaid?: true
}

/** An invoice, with all that it may be for, and what is chosen. */
export interface Proposal {
  invoice: FinanceInvoice
  cents: number
  seller: Seller
  purposes: Purpose[]
  purpose: Purpose
  /** What was chosen isn't there any more. */
  isGone: boolean
  /** Its part of what its seller is paid now, and was paid ahead, once `paymentsTo` has shared that out. */
  pays: number
  ahead: number
  /** Nothing of it is paid yet. */
  isOwed?: boolean
}

/** By open item: so much of it other invoices of the sheet are for. */
export type Taken = Map<string, number>

const LATER: Purpose = { key: 'later', text: '暂不入账', items: [], waits: true }
const AWAITED: Purpose = { key: 'awaited', text: '等货入库后入账', items: [], waits: true, isLikely: true }
const ASK: Purpose = { key: 'ask', text: '请选择用途', items: [], waits: true }

/** What one invoice takes, the next can't be for. `uses` has what the accountant has chosen. */
export function proposalsFor(invoices: readonly FinanceInvoice[], facts: Facts, uses: Uses = {}) {
  const taken: Taken = new Map()
  const found = new Map<FinanceInvoice, Proposal>()
  // Those with a choice come first, and the oldest of these.
  const isChosen = ({ id }: FinanceInvoice) => Number(Boolean(uses[id]))
  for (const invoice of invoices.toReversed().toSorted((one, other) => isChosen(other) - isChosen(one))) {
    const proposal = proposalFor(invoice, facts, taken, uses[invoice.id])
    found.set(invoice, proposal)
    for (const { key, cents } of proposal.purpose.items) taken.set(key, (taken.get(key) ?? 0) + cents)
  }
  return { all: invoices.map((invoice) => found.get(invoice)!), taken }
}

const sellerOf = ({ seller }: FinanceInvoice, { sellers }: Facts) => sellers.get(foldedName(seller))!

function proposalFor(invoice: FinanceInvoice, facts: Facts, taken: Taken, chosen?: string): Proposal {
  const [seller, cents] = [sellerOf(invoice, facts), toCents(invoice.total)]
  // What was left for later is asked about anew once more goods have come.
  const { later } = invoice
  const isLeft = later && !seller.open.some(({ doc = 0 }) => doc > Number(later))
  const wanted = chosen || (isLeft ? LATER.key : '')
  const purposes = purposesOf(invoice, facts, taken, wanted.split(' '))
  const free = purposes.filter(({ items }) => items.every(({ doc, key }) => doc || !taken.has(key)))
  const found = free.find(({ key, isLikely }) => (wanted ? key === wanted : isLikely))
  if (!found) purposes.unshift(ASK)
  const isGone = Boolean(wanted) && wanted !== ASK.key && !found
  return { invoice, cents, seller, purposes, purpose: found ?? ASK, isGone, pays: 0, ahead: 0 }
}

/** Everything that an invoice may be for: goods first, whatever its category says. */
function purposesOf(invoice: FinanceInvoice, facts: Facts, taken: Taken, ticked: string[]): Purpose[] {
  const { category, itemId, payment, claim, idate } = invoice
  const booked = { key: 'booked', text: `随 ${payment ?? claim} 记账`, isPaid: true, isLikely: true } as const
  if (claim) return [{ ...booked, items: [], bookedOn: facts.claims.get(claim)! }]

  const total = toCents(invoice.total)
  const { open, offered, expenses, awaits } = sellerOf(invoice, facts)
  const paidBy = facts.payments.get(payment)
  const left = without(paidBy ? paidBy.items : offered, taken)
  const chosen = left.filter(({ key }) => ticked.includes(key))
  // What goes back after an invoice has one of its own.
  const isMeant = ({ doc, cents, day }: OpenItem) =>
    doc && (total < 0 ? cents < 0 : cents > 0 || day <= (idate || day))
  const came = paidBy || open.length ? left.filter(isMeant) : []
  const found = nearest(came, total)
  const goods = goodsFor(chosen.length ? chosen : found.items, total, found.isOnly)
  if (paidBy?.isPaid || (paidBy && !goods.length)) {
    const { items = [], isLikely = true } = goods.find((each) => each.isLikely) ?? goods[0] ?? {}
    return [{ ...booked, items, isLikely }, LATER]
  }

  const code = facts.expenseOn(invoice)
  const entered = facts.entries
    .filter(({ cents }) => cents === total || cents === total - deductible(invoice))
    .map((item) => ({
      key: `entry ${item.key}`,
      text: item.text,
      // What was only paid ahead, or registered, has no cost in the books yet.
      items: [item.voucher && item.bookedOn ? item : { ...item, cents: 0 }],
      bookedOn: item.bookedOn ?? { code },
      isLikely: true,
    }))
  const isExpense = itemId ? code !== MATERIAL : EXPENSE.test(category) || expenses.includes(category)
  const name = category || SUBJECTS.get(code)!.name
  const expense = { key: 'expense', text: `费用 ${name}`, items: [], bookedOn: { code } }
  // A supplier's bill for something else may cost just as much as a delivery.
  const whole = goods.slice(0, 1).map((each) => ({ ...each, isSure: each.isSure && !isExpense }))
  const part = goods.slice(1)
  const works = code === OVERHEAD ? facts.works.map((work) => ({ ...work, items: [] })) : []
  return [
    ...whole,
    ...entered,
    { ...expense, isLikely: isExpense },
    ...works,
    ...part,
    ...(awaits ? [AWAITED] : []),
    LATER,
  ]
}

/** Neighbours whose sum comes nearest to the total, and whether no others come as near. */
function nearest(all: readonly OpenItem[], total: number) {
  let best = { gap: Infinity, start: 0, end: 0, isOnly: true }
  for (const start of all.keys()) {
    let left = total
    for (let end = start + 1; end <= all.length; end++) {
      left -= all[end - 1]!.cents
      const gap = Math.abs(left)
      if (gap < best.gap) best = { gap, start, end, isOnly: true }
      else if (gap === best.gap) best.isOnly = false
    }
  }
  return { ...best, items: all.slice(best.start, best.end) }
}

/** An invoice may tell another price than the order, or be for a part of the goods. */
function goodsFor(items: readonly OpenItem[], total: number, isOnly = true): Purpose[] {
  if (!items.length) return []
  const keys = items.map(({ key }) => key).join(' ')
  const [{ text: first, bookedOn }] = items as [OpenItem]
  const text = `${first}${items.length > 1 ? ` 等 ${items.length} 批` : ''}`
  const more = total - costOf(items)
  const price = more ? `，${more > 0 ? '涨价' : '降价'} ${inYuan(more)}` : ''
  const isLikely = Math.abs(more) <= Math.abs(total) * MUCH
  const whole = {
    key: `goods ${keys}`,
    text: text + price,
    items,
    isLikely,
    isSure: isOnly && !more,
    bookedOn,
  }
  if (more * total >= 0) return [whole]
  const costs = takenInTurn(
    total,
    items.map(({ cents }) => cents),
  )
  const cut = items.map((item, at) => ({ ...item, cents: costs[at]! }))
  const rest = `${text}，其余 ${inYuan(more)} 另开票`
  return [whole, { key: `part ${keys}`, text: rest, items: cut, isLikely: true, bookedOn }]
}

/** What other invoices of the sheet have left. */
export const without = (all: readonly OpenItem[], taken: Taken) =>
  all
    .map((item) => ({ ...item, cents: item.cents - (taken.get(item.key) ?? 0) }))
    .filter(({ cents }) => cents)

export const inYuan = (cents: number) => roundedYuan(toYuan(Math.abs(cents)))
