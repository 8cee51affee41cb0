/** What customers have paid, and the bills that it settles. Only money for an order in hand waits while other bills are open. */
import { LOSS, RECEIVABLE } from '../../../../api/finance/ledger/subjects'
import { round, roundedYuan, sum, toCents, toYuan, yuan } from '../../../../api/money'
import { BOOKKEEPING } from '../../../../api/finance/duties'
import { exceeds, rest } from '../../../../api/purchasing/amounts'
import type { ChainOrder } from '../../../../api/sales/orders/chain'
import type { Payment } from '../../../../api/sales/orders/desk'
import { AGAINST_DEBT, WITH_BILL, WRITTEN_OFF } from '../../../../api/sales/orders/rules'
import { RECEIVING } from '../../../../api/sales/orders/duties'
import { mayUse } from '../../../base/caller'
import { refuse, audit } from '../../../base/endpoints'
import type { Acting, InCompany } from '../../../base/lists'
import { dayInBooks } from '../../../finance/ledger/balances'
import {
  lossOf,
  postReceipt,
  postRecovered,
  postRefund,
  receiptKey,
} from '../../../finance/ledger/receipt-vouchers'
import type { Posting, VoucherDraft } from '../../../finance/ledger/voucher-draft'
import { reverseVouchers } from '../../../finance/ledger/vouchers'
import { notifyThoseWho } from '../../../messaging/notices'
import { type Subject, tellSubject } from '../../../base/corrections'
import { dayOf, type Entering, isMeant } from '../../../base/same-event'
import { addToTotals, isPaid, PAYMENTS } from '../records'
import { type Bill, billOf, receivableRows, replaceBill } from './bill-rows'
import { billedOn, names, payBills, wouldSettle } from './settling'

/**
 * Records a payment, and settles bills with it: its `own` one, or those that it is for. What is left over stays as an advance. In the
 * place of one that was only typed on its bill, the same that is entered already stands.
 */
export async function bookPayment(
  change: Acting & Entering,
  received: Omit<Payment, 'no' | 'by' | 'advance'>,
  own?: Bill,
) {
  const { party, cus, amount, way, at: date } = received
  const no = await newNumber(change)
  tellSubject(change, subjectOf(received))
  const entered = { ...received, no, by: change.session.name, advance: amount, bill: own?.id }
  const recovered = entered.bill ? 0 : toYuan(await recoveredBy(change, entered))
  const isLoss = !isPaid(received)
  if (isLoss) await lose(change, entered)
  else await PAYMENTS.put(change, { ...entered, advance: round(amount - recovered) })
  await addToTotals(change, party, { back: isLoss ? 0 : amount })
  // What settles a bill that is younger than the payment is an advance until that bill's day.
  const atOnce = await payBills(change, received, date, undefined, no)
  const posted = await postReceipt(change, {
    key: receiptKey(no),
    amount,
    advance: isLoss ? 0 : round(amount - recovered - atOnce),
    way,
    date,
    summary: `收款 ${no} ${cus}`,
    party: partyOf(received),
    joins: way === WITH_BILL || undefined,
    ...(own && { names: { bill: own.id } }),
  })
  const payment = await paymentOf(change, no)
  if (posted?.joined) {
    await removePayment(change, payment)
    await payBills(change, received, date)
    return payment
  }
  await postRecovered(change, entered, { date, amount: recovered })
  await audit(change, '登记回款', `${cus} ${roundedYuan(amount)}`)
  return payment
}

/** Bills that nobody pays any more: the one that the loss names, or else those that as much money would have settled. Answers which. */
async function lose(change: InCompany, loss: Payment) {
  const { left, settled } = await wouldSettle(change, loss)
  const parts = []
  for (const [id, cents = 0] of Object.entries(settled)) {
    const bill = await billOf(change, Number(id))
    await payBill(change, bill, cents)
    parts.push(`${loss.cus} ${bill.order_no} ${yuan(toYuan(cents))}`)
  }
  const amount = round(loss.amount - toYuan(left))
  if (amount) await PAYMENTS.put(change, { ...loss, amount, advance: 0, settled })
  return parts
}

const newNumber = (change: InCompany) => PAYMENTS.newKey(change, (count) => `R-${1088 + count}`)

/**
 * How many cents of a payment are for what had been written off, if the user says so: what no bill takes, or what was lost of the
 * orders that its note names.
 */
async function recoveredBy(change: Acting, payment: Payment) {
  const { party, cus, amount, way, note } = payment
  const lost = isPaid({ way }) ? await lossOf(change, { id: party, name: cus }) : 0
  if (lost <= 0) return 0
  const named = (await receivableRows(change, party)).filter(({ order_no }) => names(note, order_no))
  const losses = (await PAYMENTS.all(change, { of: party })).filter((each) => !isPaid(each))
  const meant = sum(losses, ({ settled }) => sum(named, ({ id }) => settled?.[id] ?? 0))
  const { left: over } = await wouldSettle(change, payment)
  const most = Math.min(lost, toCents(amount), Math.max(meant, over))
  const question = `${cus} 有已核销的坏账 ${yuan(toYuan(lost))}。这笔是收回它吗？`
  const answers: [string, string] = ['收回坏账', over ? '预收款' : '其他货款']
  return most > 0 && (await isMeant(change, `loss ${party || cus}`, question, answers)) ? most : 0
}

/**
 * A voucher by hand has written off what customers owed: the bills of the orders that its summary names, or else what was due
 * first. Answers which.
 */
export async function writeOff(change: Posting, voucher: number, { date, summary, lines }: ByHand) {
  const before = await lossesBy(change, voucher)
  for (const payment of before) await removePayment(change, payment)
  const isLoss = lines.some(({ code }) => code === LOSS)
  const lost: string[] = []
  for (const { code, credit = 0, party = '', who: cus = '' } of lines) {
    if (!isLoss || code !== RECEIVABLE || !cus) continue
    const [no, amount, by = ''] = [await newNumber(change), toYuan(credit), change.session.name]
    const paid = { no, party, cus, amount, advance: amount, at: date, way: WRITTEN_OFF }
    lost.push(...(await lose(change, { ...paid, by, note: summary, voucher })))
  }
  for (const payment of before) await payBills(change, payment, payment.at)
  return lost
}
type ByHand = Pick<VoucherDraft, 'summary' | 'lines'> & { date: string }

const lostByHand = PAYMENTS.derived((payment) => (payment.voucher ? payment : undefined))
const lossesBy = async (reading: InCompany, voucher: number) =>
  (await lostByHand(reading)).filter((payment) => payment.voucher === voucher)

/** The voucher is out of the books, so the customers owe that again. */
export async function collectAgain(change: InCompany, voucher: number) {
  for (const payment of await lossesBy(change, voucher)) {
    await removePayment(change, payment)
    await payBills(change, payment, payment.at)
  }
}

/** Some of what no receivable has taken of a payment goes back to its customer. */
export async function payBack(
  change: Acting & Entering,
  payment: Payment,
  { amount, way, at }: Pick<Payment, 'amount' | 'way' | 'at'>,
) {
  const { no: refunds, party, cus, advance, goesBack = 0 } = payment
  const waits = rest(goesBack, amount)
  await PAYMENTS.put(change, {
    ...payment,
    advance: round(advance - amount),
    goesBack: waits || undefined,
  })
  const refund = {
    no: await newNumber(change),
    party,
    cus,
    amount: -amount,
    advance: 0,
    way,
    at,
    by: change.session.name,
    note: `退款 ${refunds}`,
    refunds,
    goesBack: round(goesBack - waits) || undefined,
  }
  tellSubject(change, subjectOf(refund))
  await PAYMENTS.put(change, refund)
  await addToTotals(change, party, { back: -amount })
  const head = { key: receiptKey(refund.no), summary: `退款 ${refund.no} ${cus}`, party: partyOf(payment) }
  await postRefund(change, { ...head, amount, way, date: await dayInBooks(change, at) })
}

/** What a payment has in common with the one that is entered in its place: its customer, or the amount. */
function subjectOf({ party, cus, amount }: Pick<Payment, 'party' | 'cus' | 'amount'>): Subject {
  const whose = `${amount < 0 ? 'refund' : 'payment'} of ${party || cus}`
  return { names: [whose, `payment of ${amount}`], parts: { [whose]: Math.abs(amount) } }
}

/**
 * Takes back a payment that never came: what it has settled is open again, and other advances of the customer settle that.
 * What has settled a debt to them comes back only together with that (`isWithDebt`). A refund that never left is their advance again; where
 * more or less was paid back, it is put right on its day, and what has paid later goods since doesn't keep it.
 */
export async function takeBackPayment(
  change: Acting & Entering,
  no: string,
  { isWithDebt, paidBack }: { isWithDebt?: true; paidBack?: number } = {},
) {
  const payment = await paymentOf(change, no)
  const { party, cus, amount, way, note, at: day, refunds, goesBack = 0 } = payment
  if (way === AGAINST_DEBT && !isWithDebt) refuse(`这笔回款${note}，请在「采购付款」撤回该付款`)
  if (payment.voucher) refuse(`这笔坏账由凭证「${note}」核销，请改那张凭证`)
  const back = (await PAYMENTS.all(change, { of: party })).find(({ refunds }) => refunds === no)
  if (back) refuse(`这笔回款已退款，请先撤销退款 ${back.no}`)
  if (paidBack && !refunds) refuse(`${no} 不是退款`)
  await removePayment(change, payment)
  if (refunds) {
    const paid = await paymentOf(change, refunds)
    const pending = round((paid.goesBack ?? 0) + goesBack) || undefined
    const right = { ...paid, advance: round(paid.advance - amount), goesBack: pending }
    const free = paidBack ? await freeOn(change, right, day) : 0
    if (paidBack && exceeds(paidBack, free)) refuse(`这笔回款当时最多可退 ${yuan(free)}`)
    await (paidBack
      ? payBack(change, right, { amount: paidBack, way, at: day })
      : PAYMENTS.put(change, right))
  }
  await payBills(change, payment, day)
  const what = `${no} ${cus} ${roundedYuan(Math.abs(amount))}`
  const mistake = { day, about: isWithDebt ? undefined : subjectOf(payment) }
  if (paidBack) await audit(change, '更正退款', `${what} → ${roundedYuan(paidBack)}`)
  else await audit(change, refunds ? '撤销退款' : '撤销回款', what, mistake)
}

/** How much of a payment no bill had taken on that day. */
async function freeOn(reading: InCompany, { advance, party, settled = {} }: Payment, day: string) {
  const later = (await receivableRows(reading, party)).filter((bill) => billedOn(bill) >= day)
  return round(advance + toYuan(sum(later, ({ id }) => settled[id] ?? 0)))
}

async function removePayment(change: InCompany, payment: Payment) {
  const { no, party, cus, amount, settled = {} } = payment
  for (const [id, cents = 0] of Object.entries(settled))
    await payBill(change, await billOf(change, Number(id)), -cents)
  await PAYMENTS.remove(change, no)
  await addToTotals(change, party, { back: isPaid(payment) ? -amount : 0 })
  await reverseVouchers(change, receiptKey(no), `撤销${payment.refunds ? '退款' : '收款'} ${no} ${cus}`)
}

export async function paymentOf(reading: InCompany, no: string) {
  return (await PAYMENTS.get(reading, no)) ?? refuse('该回款不存在，可能已被撤销')
}

/** Under whose name the ledger holds it. */
const partyOf = ({ party: id, cus: name }: Pick<Payment, 'party' | 'cus'>) => ({ id, name })

/** What a bill was paid with, newest first. */
export const receiptsOf = async (reading: InCompany, { id, party }: Bill) =>
  (await PAYMENTS.all(reading, { of: party })).toReversed().flatMap((payment) => {
    const { no, amount, advance, way, at, note, settled } = payment
    return settled?.[id] ? { no, amount, advance, way, at, note } : []
  })

/**
 * An order has ended, so what was paid for it alone, and more than it has cost, is free for the customer's other bills. Where it
 * ended early, that may also go back to them.
 */
export async function useRest(
  change: Acting,
  { order_no, party, customer_name: cus }: ChainOrder,
  isShort: boolean | undefined,
) {
  const own = (await PAYMENTS.all(change, { of: party })).filter(
    ({ advance, goesBack = 0, note }) => advance > goesBack && names(note, order_no),
  )
  // Whoever sends goods needn't see what their customer pays.
  const over = sum(own, ({ advance, goesBack = 0 }) => advance - goesBack)
  const amount = mayUse(change.session, RECEIVING) ? ` ${yuan(over)}` : ''
  const question = `${cus} 为 ${order_no} 付的钱还多${amount}。退给客户吗？`
  const isBack =
    isShort && own.length && (await isMeant(change, `rest ${order_no}`, question, ['退给客户', '抵其他货款']))
  for (const payment of isBack ? own : []) {
    await PAYMENTS.put(change, { ...payment, goesBack: payment.advance })
    const text = `${cus} ${order_no} 已结单，请退 ${yuan(payment.advance)}`
    await notifyThoseWho(change, BOOKKEEPING, '💸 预收款待退', text, '应收', payment.no)
  }
  await payBills(change, { party, cus }, dayOf(change))
}

/**
 * Of what had paid a bill, so many cents are for nothing any more. What was written off is no loss then, and goes first; the rest is free for
 * other bills.
 */
export async function loseLess(change: InCompany, { id, party }: Bill, cents: number, date: string) {
  let left = cents
  for (const loss of (await PAYMENTS.all(change, { of: party })).filter((each) => !isPaid(each))) {
    const part = Math.min(left, loss.settled?.[id] ?? 0)
    if (part <= 0) continue
    left -= part
    const settled = { ...loss.settled, [id]: loss.settled![id]! - part || undefined }
    await PAYMENTS.put(change, { ...loss, amount: round(loss.amount - toYuan(part)), settled })
    await postRecovered(change, loss, { amount: toYuan(part), date })
  }
}

const payBill = (change: InCompany, bill: Bill, cents: number) =>
  replaceBill(change, bill, { ...bill, received: bill.received + cents })
