/** Whether a seller's invoices are paid: now, already or not yet. Their account tells it, and the accountant may choose otherwise. */
import type { Choice } from '../../../api/finance/ledger/invoices'
import { PREPAID } from '../../../api/finance/ledger/subjects'
import { common, sum } from '../../../api/money'
import { dayText } from '../../../api/times'
import { type Advance, costOf, isPayable, type Known } from './invoice-facts'
import { daysTo, inYuan, NEAR, nearest, type Proposed, type Taken, without } from './invoice-purposes'

/** So much leaves the bank now, or was paid ahead by a voucher. The rest stays a debt. */
interface Payment extends Choice {
  pays: number
  ahead?: Advance
}

/** All ways to pay one seller's invoices, the likeliest first. Each of them gets its part of the chosen one. */
export function paymentsTo(all: readonly Proposed[], { advances }: Known, taken: Taken, chosen = '') {
  const [{ own, invoice }] = all as [Proposed]
  const total = sum(all, dueOf)
  const { unpaid, isOwed } = stillDue(all, total, taken)
  const ahead = advances
    .filter(({ cents, day }) => cents === unpaid && daysTo(day, invoice) <= NEAR)
    .map((each) => ({ key: each.key, text: `已付：${each.text}`, pays: 0, ahead: each }))
  const bank = byBank('bank', unpaid || total)
  const settled = { key: 'paid', text: total < 0 ? '冲减应付' : '已付', pays: 0 }
  const later = unpaid ? { key: 'owed', text: '还没付，记应付', pays: 0 } : settled
  const { days } = own
  const isOnCredit = days === undefined ? isOwed : all.some((each) => daysTo(dayText(), each.invoice) < days)
  const payments: Payment[] = [...ahead, ...(!unpaid || isOnCredit ? [later, bank] : [bank, later])]
  // The accountant may type another amount, also what is paid before a red invoice lowers it.
  const [, typed] = /^bank (\d+)$/.exec(chosen) ?? []
  const most = total < 0 ? total : sum(all, (each) => Math.max(0, dueOf(each)))
  if (typed) payments.push(byBank(chosen, Math.min(most, Number(typed))))

  const payment = payments.find(({ key }) => key === chosen) ?? payments[0]!
  shareOut(all, payment, total, unpaid)
  const { key: paid, pays } = payment
  return { payments: total ? payments : [], paid, pays, isSure: paid === 'owed' || pays === total }
}

/** Goods without an invoice are owed, but for what was paid before. Unless that fits the other goods better, it was for these. */
function stillDue(all: readonly Proposed[], total: number, taken: Taken) {
  const [{ own }] = all as [Proposed]
  const others = sum(without(own.open, taken), ({ cents }) => Math.max(0, cents))
  const before = sum(all, onAccount) + others + own.ahead - own.owed
  const rest = before - others
  const isForOthers = rest >= 0 && rest < Math.abs(total - before)
  const unpaid = Math.max(0, Math.min(total, total - (isForOthers ? rest : before)))
  // Where earlier invoices are unpaid, or somebody has noted the debt, these aren't paid either.
  return { unpaid, isOwed: before < 0 || all.some(({ purpose }) => purpose.held[0]?.debt) }
}

const byBank = (key: string, pays: number): Payment => {
  return { key, text: `银行${pays < 0 ? '退款' : '付款'} ${inYuan(pays)}`, pays }
}

/** Each invoice gets its part of what is paid now, and of what was paid ahead. */
function shareOut(all: readonly Proposed[], { key, pays, ahead }: Payment, total: number, unpaid: number) {
  const [{ own }] = all as [Proposed]
  const left = total - pays
  const room = Math.max(0, Math.min(own.ahead, left, left + own.owed - sum(all, onAccount)))
  const from = ahead ?? { code: PREPAID, party: own.ids[0], who: own.name, cents: room }
  let [money, advance] = [pays, from.cents]
  // First those that cost just what is paid now, or by now, then what is paid whole: only goods are paid in parts.
  const paid = total - unpaid + pays
  const parts = all
    .toSorted((one, other) => one.purpose.held.length - other.purpose.held.length)
    .map((each) => ({ each, cents: dueOf(each) }))
  const exact = [pays, paid].map((cents) => ({ cents, some: nearest(parts, cents) }))
  const just = exact.flatMap(({ cents, some }) => (costOf(some) === cents ? some : []))
  const likely = parts.filter(({ each, cents }) => cents <= pays || each.purpose.held.length)
  for (const { each, cents: due } of new Set([...just, ...likely, ...parts])) {
    const isAtHub = !each.purpose.isPaid && each.purpose.held.some(({ atHub }) => atHub)
    each.pays = common(money, due)
    const cents = common(advance, due - each.pays)
    if (cents) each.ahead = { ...from, cents }
    each.isOwed = isAtHub || (key !== 'paid' && due > 0 && !each.pays && !cents)
    money -= each.pays
    advance -= cents
  }
}

/** So much of it is to be paid with this sheet, unless it is paid already: nothing of what 采购付款 pays, or somebody has paid at once. */
function dueOf({ cents, purpose: { held, isPaid, waits } }: Proposed) {
  const [first] = held
  if (isPaid || waits || first?.atHub) return 0
  return first && !first.doc && !first.debt ? cents - costOf(held) : cents
}

/** So much of its price stands on the seller's account already. */
const onAccount = ({ purpose: { held, isPaid } }: Proposed) =>
  isPaid ? 0 : costOf(held.filter(({ doc, debt }) => doc || isPayable(debt)))
