/**
 * What a received invoice is for, as far as the records tell, and whether its seller is paid: now, already or not yet. The accountant
 * chooses the rest.
 */
import { deductible, type FinanceInvoice } from '../../../../api/finance/ledger/invoices'
import {
  expenseSubject,
  MATERIAL,
  OVERHEAD,
  PAYABLE,
  SUBJECTS,
} from '../../../../api/finance/ledger/subjects'
import { groupBy } from '../../../../api/groups'
import { roundedYuan, sum, takenInTurn, toCents, toYuan } from '../../../../api/money'
import { foldedName } from '../../../../api/names'
import { dayText, shortDay } from '../../../../api/times'
import { expectedSince } from '../../../warehouse/costs/invoiced'
import { costOf, type Facts, type OpenItem, type Purpose, type Seller, type Work } from './facts'

/** By which share an invoice may differ from its goods because of their price. */
const MUCH = 0.2
/** Categories of expenses: 办公费 or 宽带, but no 材料费. */
const EXPENSE = /^[^料]*([费租]|宽带|电话|水电|快递|办公|差旅|招待|加油|保险|培训|广告)/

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
type Taken = Map<string, number>

const LATER: Purpose = { key: 'later', text: '暂不入账', items: [], waits: true, isSure: true }
const AWAITED: Purpose = { key: 'awaited', text: '等货入库后入账', items: [], waits: true, isLikely: true }
const ASK: Purpose = { key: 'ask', text: '请选择用途', items: [], waits: true }

/** What one invoice takes, the next can't be for. `uses` has what the accountant has chosen. */
export function proposalsFor(invoices: FinanceInvoice[], facts: Facts, uses: Record<string, string> = {}) {
  const taken: Taken = new Map()
  const found = new Map<FinanceInvoice, Proposal>()
  // Those with a choice come first, and the oldest of these.
  const isChosen = ({ id }: FinanceInvoice) => Number(Boolean(uses[id]))
  for (const invoice of invoices.toReversed().toSorted((one, other) => isChosen(other) - isChosen(one))) {
    const proposal = proposalFor(invoice, facts, taken, uses[invoice.id])
    found.set(invoice, proposal)
    for (const { key, cents } of proposal.purpose.items) taken.set(key, (taken.get(key) ?? 0) + cents)
    for (const { id } of proposal.purpose.worked ?? []) taken.set(`worked ${id}`, 0)
  }
  return { all: invoices.map((invoice) => found.get(invoice)!), taken }
}

function proposalFor(invoice: FinanceInvoice, facts: Facts, taken: Taken, chosen = ''): Proposal {
  const [seller, cents] = [facts.sellers.get(foldedName(invoice.seller))!, toCents(invoice.total)]
  const purposes = purposesOf(invoice, facts, taken, chosen.split(' '))
  const free = purposes.filter(({ items }) => items.every(({ doc, key }) => doc || !taken.has(key)))
  const likely = free.find(({ isLikely }) => isLikely)
  // What was left for later may be for goods that have come since, and is asked about anew.
  const hasMore = seller.offered.some(({ doc = 0 }) => doc > Number(invoice.later))
  const proposed = invoice.later && (likely?.bookedOn || !hasMore) ? LATER : likely
  const found = chosen ? free.find(({ key }) => key === chosen) : proposed
  if (!found) purposes.unshift(ASK)
  const isGone = Boolean(chosen) && chosen !== ASK.key && !found
  return { invoice, cents, seller, purposes, purpose: found ?? ASK, isGone, pays: 0, ahead: 0 }
}

/** Everything that an invoice may be for: goods first, whatever its category says. */
function purposesOf(invoice: FinanceInvoice, facts: Facts, taken: Taken, ticked: string[]): Purpose[] {
  const { category, payment, claim = payment, idate } = invoice
  const total = toCents(invoice.total)
  const seller = facts.sellers.get(foldedName(invoice.seller))!
  const { open, offered, unclear, expenses, awaits } = seller
  const paidBy = facts.paidBy.get(claim)
  const left = without(paidBy ? paidBy.items : offered, taken)
  const chosen = left.filter(({ key }) => ticked.includes(key))
  // What goes back later has an invoice of its own. Some sellers have thousands of deliveries without one.
  const isMeant = ({ doc, cents, day }: OpenItem) =>
    doc && (total < 0 ? cents < 0 : cents > 0 || day <= (idate || day))
  const came = paidBy || open.length ? left.filter(isMeant).slice(0, 1000) : []
  const waiting = came.filter(({ hasInvoice }) => !hasInvoice)
  const found = nearest(waiting.length ? waiting : came, total)
  const goods = goodsFor(chosen.length ? chosen : found.items, total, found.isOnly)
  if (paidBy && goods.length && !paidBy.isPaid) return [...goods, LATER]
  if (paidBy) {
    const { items = [], isLikely = true } = goods.find((each) => each.isLikely) ?? goods[0] ?? {}
    const booked = { key: 'booked', text: `随 ${claim} 记账`, items, bookedOn: paidBy.bookedOn } as const
    return [{ ...booked, isLikely, isPaid: true, isSure: true }, LATER]
  }

  const item = facts.items.get(category)
  const code = item?.subject ?? expenseSubject(category)
  const isExpense = item ? code !== MATERIAL : EXPENSE.test(category) || expenses.includes(category)
  // Somebody's goods may have come from a seller who has never sent an invoice under this name.
  const mayBeGoods = left.some(({ doc }) => doc) && !expenses.includes(category)
  // What was paid ahead for a supplier's goods is chosen among the payments.
  const entered = facts.entries
    .filter(({ bookedOn }) => bookedOn || !open.length)
    .filter(({ cents }) => cents === total || cents === total - deductible(invoice))
    .map((item) => ({
      key: `entry ${item.key}`,
      text: item.text,
      // What was only paid ahead, or registered, has no cost in the books yet.
      items: [item.voucher && item.bookedOn ? item : { ...item, cents: 0 }],
      bookedOn: item.bookedOn ?? { code },
      isLikely: Boolean(item.bookedOn) || isExpense || !mayBeGoods,
    }))
  const name = category || SUBJECTS.get(code)!.name
  const expense = { key: 'expense', text: `费用 ${name}`, items: [], bookedOn: { code } }
  // A supplier's bill for something else may cost just as much as a delivery, and somebody may have paid it.
  const isDoubtful = isExpense || unclear.some(({ cents }) => cents === total)
  const whole = goods.slice(0, 1).map((each) => ({ ...each, isSure: each.isSure && !isDoubtful }))
  // What a firm has worked on is its bill's, whether that says 加工费, 电镀费 or nothing.
  const isWorkshops = code === OVERHEAD
  const works = [
    ...seller.works.flatMap((each) => (isWorkshops || each.isOwn ? worksOf(each, invoice, taken) : [])),
    ...(isWorkshops ? facts.orders : []),
  ]
  const isWork = works.some(({ isLikely }) => isLikely)
  return [
    ...whole,
    ...entered,
    {
      ...expense,
      isLikely: isExpense && !isWork,
      isSure: !(mayBeGoods || entered.length || works.length || awaits),
    },
    ...works,
    ...goods.slice(1),
    ...(awaits ? [AWAITED] : []),
    LATER,
  ]
}

/**
 * What a firm has worked on and its bill may be for: all until then, or until the end of a month before. One that is written early in a
 * month is mostly for the month before it.
 */
function worksOf({ by, isOwn, goods }: Work, { idate }: FinanceInvoice, taken: Taken): Purpose[] {
  const open = goods.filter(({ id, at }) => !taken.has(`worked ${id}`) && at.slice(0, 10) <= (idate || at))
  const months = [...groupBy(open, ({ at }) => at.slice(0, 7)).keys()]
  const isLate = months.length > 1 && idate.slice(0, 7) === months.at(-1) && idate.slice(8) < '16'
  const found = months.map((month): Purpose => {
    const worked = open.filter(({ at }) => at.slice(0, 7) <= month)
    const [first, last] = [worked[0]!, worked.at(-1)!]
    const more = worked.length > 1 ? ` 等 ${worked.length} 批` : ''
    const text = `${shortDay(first.at.slice(0, 10))} 入库的 ${first.mat}${more} 的加工（${by}）`
    const key = `worked ${first.id} ${last.id}`
    const isLikely = isOwn && month === months.at(isLate ? -2 : -1)
    return { key, text, items: [], bookedOn: { code: MATERIAL }, worked, isLikely }
  })
  return found.toReversed()
}

/** Neighbours whose sum comes nearest to the total, and whether it can be no others. */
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
  const items = all.slice(best.start, best.end)
  // What went back before an invoice may have lowered it, though it costs just as much as what came.
  const isWhole = total < 0 || all.every((item) => item.cents > 0 || items.includes(item))
  return { items, isOnly: best.isOnly && isWhole }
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
  const isSure = isOnly && !more && !items.some(({ hasInvoice }) => hasInvoice)
  const whole = { key: `goods ${keys}`, text: text + price, items, isLikely, isSure, bookedOn }
  if (more * total >= 0) return [whole]
  const prices = items.map(({ cents }) => cents)
  const costs = takenInTurn(total, prices)
  const cut = items.map((item, at) => ({ ...item, cents: costs[at]! }))
  const rest = `${text}，其余 ${inYuan(more)} 另开票`
  return [whole, { key: `part ${keys}`, text: rest, items: cut, isLikely: true, bookedOn }]
}

/** What other invoices of the sheet have left. */
const without = (all: readonly OpenItem[], taken: Taken) =>
  all
    .map((item) => ({ ...item, cents: item.cents - (taken.get(item.key) ?? 0) }))
    .filter(({ cents }) => cents)

const inYuan = (cents: number) => roundedYuan(toYuan(Math.abs(cents)))

/**
 * All ways to pay one seller's invoices, the likeliest first. So much as one `pays` leaves the bank now; the rest stays a debt, or was
 * paid before. Each invoice gets its part of the chosen one.
 */
export function paymentsTo(all: readonly Proposal[], taken: Taken, chosen = '') {
  const [{ seller }] = all as [Proposal]
  const total = sum(all, dueOf)
  const rest = seller.owed - seller.ahead - sum(all, onAccount)
  // Until somebody pays, their account also holds the price of goods whose invoice is still expected, less what went back of them.
  const expected = without(seller.open, taken).filter(({ day }) => day >= expectedSince())
  const open = [...groupBy(expected, ({ purchase }) => purchase).values()]
    .map((own) => ({ doc: own[0]!.doc!, cents: costOf(own) }))
    .filter(({ cents }) => cents > 0)
  const ours = Math.min(...all.flatMap(({ purpose }) => purpose.items.map(({ doc = Infinity }) => doc)))
  const newer = costOf(open.filter(({ doc }) => doc > ours))
  // Where it holds just that of the newer ones, somebody has paid the older ones.
  const unpaid = rest === newer ? total : total + rest - costOf(open)
  const due = Math.max(0, Math.min(total, unpaid))
  const now = byBank('bank', due || total)
  const later = { key: 'owed', text: '还没付，记应付', pays: 0 }
  const unclear = seller.ids.length ? seller.unclear.find(({ cents }) => cents === due) : undefined
  const before = { key: 'paid', text: total < 0 ? '冲减应付' : (unclear?.text ?? '已付'), pays: 0 }
  const isInTerm = ({ invoice }: Proposal) => (invoice.idate || dayText()) > dayText(-seller.days)
  // Those whose voucher was deleted are paid as before.
  const wasOwed = all.every(({ invoice }) => invoice.owed)
  const isOnCredit = wasOwed || (seller.days ? all.some(isInTerm) : unpaid > total)
  const payments = !due || unclear ? [before, now] : isOnCredit ? [later, now] : [now, later]
  // The accountant may type another amount, also what is paid before a red invoice lowers it.
  const [, typed] = /^bank (\d+)$/.exec(chosen) ?? []
  const most = sum(all, (each) => Math.max(0, dueOf(each)))
  if (typed) payments.push(byBank(chosen, Math.min(most, Number(typed))))

  const { key, pays } = payments.find((payment) => payment.key === chosen) ?? payments[0]!
  // Whichever costs just that is paid, or else the oldest.
  const isJust = (each: Proposal) => Number(dueOf(each) === pays)
  const inTurn = all.toReversed().toSorted((one, other) => isJust(other) - isJust(one))
  const dues = inTurn.map(dueOf)
  const parts = takenInTurn(pays, dues)
  const rests = dues.map((each, at) => each - parts[at]!)
  const ahead = takenInTurn(Math.max(0, Math.min(seller.ahead, total - pays)), rests)
  for (const [at, each] of inTurn.entries()) {
    each.pays = parts[at]!
    each.ahead = ahead[at]!
    const isAtHub = !each.purpose.isPaid && each.purpose.items.some((item) => item.isAtHub)
    each.isOwed = isAtHub || (key !== 'paid' && dues[at]! > 0 && !each.pays && !each.ahead)
  }
  // That payment has its invoice now, and is proposed for no other one.
  const paid = all.find((each) => dueOf(each) > 0)
  if (unclear && paid && key === 'paid')
    paid.purpose = { ...paid.purpose, items: [...paid.purpose.items, { ...unclear, cents: 0 }] }
  return { payments: total ? payments : [], paid: key, pays }
}

const byBank = (key: string, pays: number) => {
  return { key, text: `银行${pays < 0 ? '退款' : '付款'} ${inYuan(pays)}`, pays }
}

/** So much of it is to be paid with this sheet: nothing of what 采购付款 pays, or somebody has paid at once. */
function dueOf({ cents, purpose: { items, isPaid, waits } }: Proposal) {
  const [first] = items
  if (isPaid || waits || first?.isAtHub || (first?.voucher && !first.bookedOn)) return 0
  return first?.voucher && !first.debt ? cents - costOf(items) : cents
}

/** So much of its price stands on the seller's account already. */
const onAccount = ({ seller, purpose: { items, isPaid } }: Proposal) =>
  isPaid || !seller.ids.length
    ? 0
    : costOf(items.filter(({ doc, debt }) => doc || (debt?.code === PAYABLE && debt.who)))
