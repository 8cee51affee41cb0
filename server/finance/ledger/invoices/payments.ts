/** Whether a seller's invoices are paid: now, already or not yet. Their account tells it, and the accountant may choose otherwise. */
import type { Choice } from '../../../../api/finance/ledger/invoices'
import { PAYABLE } from '../../../../api/finance/ledger/subjects'
import { sum, takenInTurn } from '../../../../api/money'
import { dayText } from '../../../../api/times'
import { costOf } from './facts'
import { inYuan, type Proposal, type Taken, without } from './purposes'

/** So much leaves the bank now. The rest stays a debt, or was paid before. */
interface Payment extends Choice {
  pays: number
}

/** All ways to pay one seller's invoices, the likeliest first. Each of them gets its part of the chosen one. */
export function paymentsTo(all: readonly Proposal[], taken: Taken, chosen = '') {
  const [{ seller }] = all as [Proposal]
  const total = sum(all, dueOf)
  // Until somebody pays, their account holds the price of these, and that of goods whose invoice is still to come.
  const others = sum(without(seller.open, taken), ({ cents }) => Math.max(0, cents))
  const unpaid = seller.owed - seller.ahead - others + total - sum(all, onAccount)
  const due = Math.max(0, Math.min(total, unpaid))
  const now = byBank('bank', due || total)
  const later = { key: 'owed', text: '还没付，记应付', pays: 0 }
  const before = { key: 'paid', text: total < 0 ? '冲减应付' : '已付', pays: 0 }
  const isInTerm = ({ invoice }: Proposal) => (invoice.idate || dayText()) > dayText(-seller.days)
  // Those whose voucher was deleted are paid as before.
  const wasOwed = all.every(({ invoice }) => invoice.owed)
  const isOnCredit = wasOwed || (seller.days ? all.some(isInTerm) : unpaid > total)
  const payments: Payment[] = !due ? [before, now] : isOnCredit ? [later, now] : [now, later]
  // The accountant may type another amount, also what is paid before a red invoice lowers it.
  const [, typed] = /^bank (\d+)$/.exec(chosen) ?? []
  const most = sum(all, (each) => Math.max(0, dueOf(each)))
  if (typed) payments.push(byBank(chosen, Math.min(most, Number(typed))))

  const { key, pays } = payments.find((payment) => payment.key === chosen) ?? payments[0]!
  // Whichever costs just that is paid, or nearly.
  const gapOf = (each: Proposal) => Math.abs(dueOf(each) - pays)
  const inTurn = all.toSorted((one, other) => gapOf(one) - gapOf(other))
  const dues = inTurn.map(dueOf)
  const parts = takenInTurn(pays, dues)
  const rests = dues.map((each, at) => each - parts[at]!)
  const ahead = takenInTurn(Math.max(0, Math.min(seller.ahead, total - pays)), rests)
  for (const [at, each] of inTurn.entries()) {
    each.pays = parts[at]!
    each.ahead = ahead[at]!
    const isAtHub = !each.purpose.isPaid && each.purpose.items.some(({ hub }) => hub)
    each.isOwed = isAtHub || (key !== 'paid' && dues[at]! > 0 && !each.pays && !each.ahead)
  }
  return { payments: total ? payments : [], paid: key, pays }
}

const byBank = (key: string, pays: number): Payment => {
  return { key, text: `银行${pays < 0 ? '退款' : '付款'} ${inYuan(pays)}`, pays }
}

/** So much of it is to be paid with this sheet: nothing of what 采购付款 pays, or somebody has paid at once. */
function dueOf({ cents, purpose: { items, isPaid, waits } }: Proposal) {
  const [first] = items
  if (isPaid || waits || first?.hub || (first?.voucher && !first.bookedOn)) return 0
  return first?.voucher && !first.debt ? cents - costOf(items) : cents
}

/** So much of its price stands on the seller's account already. */
const onAccount = ({ seller, purpose: { items, isPaid } }: Proposal) =>
  isPaid || !seller.ids.length
    ? 0
    : costOf(items.filter(({ doc, debt }) => doc || (debt?.code === PAYABLE && debt.who)))
