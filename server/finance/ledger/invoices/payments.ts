/** Whether a seller's invoices are paid: now, already or not yet. Their account tells it, and the accountant may choose otherwise. */
import type { Choice } from '../../../../api/finance/ledger/invoices'
import { PREPAID } from '../../../../api/finance/ledger/subjects'
import { sum, takenInTurn } from '../../../../api/money'
import { dayText } from '../../../../api/times'
import { type Advance, costOf, isPayable, type Facts } from './facts'
import { daysTo, inYuan, NEAR, nearest, type Proposal, type Taken, without } from './purposes'

/** So much leaves the bank now, or was paid ahead by a voucher. The rest stays a debt. */
interface Payment extends Choice {
  pays: number
  advance?: Advance
}

/** All ways to pay one seller's invoices, the likeliest first. Each of them gets its part of the chosen one. */
export function paymentsTo(all: readonly Proposal[], { advances }: Facts, taken: Taken, chosen = '') {
  const [{ seller, invoice }] = all as [Proposal]
  const total = sum(all, dueOf)
  const { unpaid, isOwed } = unpaidOf(all, total, taken)
  const byHand = advances
    .filter(({ cents, day }) => cents === unpaid && daysTo(day, invoice) <= NEAR)
    .map((advance) => ({ key: advance.key, text: `已付：${advance.text}`, pays: 0, advance }))
  const now = byBank('bank', unpaid || total)
  const later = { key: 'owed', text: '还没付，记应付', pays: 0 }
  const before = { key: 'paid', text: total < 0 ? '冲减应付' : '已付', pays: 0 }
  const { days } = seller
  const isOnCredit = days === undefined ? isOwed : all.some((each) => daysTo(dayText(), each.invoice) < days)
  const usual = !unpaid ? [before, now] : isOnCredit ? [later, now] : [now, later]
  const payments: Payment[] = [...byHand, ...usual]
  // The accountant may type another amount, also what is paid before a red invoice lowers it.
  const [, typed] = /^bank (\d+)$/.exec(chosen) ?? []
  const most = total < 0 ? total : sum(all, (each) => Math.max(0, dueOf(each)))
  if (typed) payments.push(byBank(chosen, Math.min(most, Number(typed))))

  const payment = payments.find(({ key }) => key === chosen) ?? payments[0]!
  shareOut(all, payment, total, unpaid)
  const { key: paid, pays } = payment
  return { payments: total ? payments : [], paid, pays, isSure: paid === 'owed' || pays === total }
}

/**
 * Had nobody paid, the seller's account would hold the price of these invoices' goods, and of all others that have come. What it lacks
 * was paid: for these, unless that fits the others better.
 */
function unpaidOf(all: readonly Proposal[], total: number, taken: Taken) {
  const [{ seller }] = all as [Proposal]
  const others = sum(without(seller.open, taken), ({ cents }) => Math.max(0, cents))
  const paid = sum(all, onAccount) + others + seller.ahead - seller.owed
  const beyondOthers = paid - others
  const isForOthers = beyondOthers >= 0 && beyondOthers < Math.abs(total - paid)
  const unpaid = Math.max(0, Math.min(total, total - (isForOthers ? beyondOthers : paid)))
  // Where earlier invoices are unpaid, or somebody has noted the debt, these aren't paid either.
  return { unpaid, isOwed: paid < 0 || all.some(({ purpose }) => purpose.items[0]?.debt) }
}

const byBank = (key: string, pays: number): Payment => {
  return { key, text: `银行${pays < 0 ? '退款' : '付款'} ${inYuan(pays)}`, pays }
}

/** Each invoice gets its part of what is paid now, and of what was paid ahead. */
function shareOut(all: readonly Proposal[], { key, pays, advance }: Payment, total: number, unpaid: number) {
  const inTurn = paidFirst(all, [pays, total - unpaid + pays])
  const dues = inTurn.map(dueOf)
  const paid = takenInTurn(pays, dues)
  const ahead = advance ?? paidAhead(all, total - pays)
  const covered = takenInTurn(
    ahead.cents,
    dues.map((due, at) => due - paid[at]!),
  )
  for (const [at, each] of inTurn.entries()) {
    const [due, cents] = [dues[at]!, covered[at]!]
    const isAtHub = !each.purpose.isPaid && each.purpose.items.some(({ atHub }) => atHub)
    each.pays = paid[at]!
    if (cents) each.advance = { ...ahead, cents }
    each.isOwed = isAtHub || (key !== 'paid' && due > 0 && !each.pays && !cents)
  }
}

/** Those that cost just what is paid now, or by now, then what is paid whole: only goods are paid in parts. */
function paidFirst(all: readonly Proposal[], amounts: readonly [now: number, byNow: number]) {
  const parts = all
    .toSorted((one, other) => one.purpose.items.length - other.purpose.items.length)
    .map((each) => ({ each, cents: dueOf(each) }))
  const exact = amounts.flatMap((amount) => {
    const some = nearest(parts, amount)
    return costOf(some) === amount ? some : []
  })
  const likely = parts.filter(({ each, cents }) => cents <= amounts[0] || each.purpose.items.length)
  return [...new Set([...exact, ...likely, ...parts])].map(({ each }) => each)
}

/** What the seller was paid ahead covers the `rest` of these invoices, as far as their account owes it then. */
function paidAhead(all: readonly Proposal[], rest: number): Advance {
  const [{ seller }] = all as [Proposal]
  const owed = seller.owed - sum(all, onAccount) + rest
  const cents = Math.max(0, Math.min(seller.ahead, rest, owed))
  return { code: PREPAID, party: seller.ids[0], who: seller.name, cents }
}

/** So much of it is to be paid with this sheet: nothing of what 采购付款 pays, or somebody has paid at once. */
function dueOf({ cents, purpose: { items, isPaid, waits } }: Proposal) {
  const [first] = items
  if (isPaid || waits || first?.atHub) return 0
  return first && !first.doc && !first.debt ? cents - costOf(items) : cents
}

/** So much of its price stands on the seller's account already. */
const onAccount = ({ purpose: { items, isPaid } }: Proposal) =>
  isPaid ? 0 : costOf(items.filter(({ doc, debt }) => doc || isPayable(debt)))
