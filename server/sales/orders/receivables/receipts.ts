/** What customers have paid, and the bills that it settles. Only money for an order in hand waits while other bills are open. */
import { LOSS, RECEIVABLE } from '../../../../api/finance/ledger/subjects'
import { round, roundedYuan, sum, toCents, toYuan, yuan } from '../../../../api/money'
import { BOOKKEEPING } from '../../../../api/finance/duties'
import type { ChainOrder } from '../../../../api/sales/orders/chain'
import type { Payment } from '../../../../api/sales/orders/desk'
import { AGAINST_DEBT, WRITTEN_OFF } from '../../../../api/sales/orders/rules'
import { SO_STATES } from '../../../../api/sales/orders/states'
import { dayText } from '../../../../api/times'
import { refuse, audit } from '../../../base/endpoints'
import type { Acting, InCompany } from '../../../base/lists'
import {
  postNewAdvance,
  lossOf,
  postReceipt,
  postRecovered,
  postUsedAdvance,
  receiptKey,
} from '../../../finance/ledger/receipt-vouchers'
import { dayInBooks } from '../../../finance/ledger/balances'
import type { Posting, VoucherDraft } from '../../../finance/ledger/voucher-draft'
import { reverseVouchers } from '../../../finance/ledger/vouchers'
import { notifyThoseWho } from '../../../messaging/notices'
import { dayOf, isSame } from '../../../base/twins'
import { typedAsReceived } from './bill-twins'
import { addToTotals, CHAIN_ORDERS, isPaid, PAYMENTS } from '../records'
import { type Bill, billOf, openReceivables, receivableRows, replaceBill } from './bill-rows'

/** Records a payment, and settles bills with it: its `own` one, or those that it is for. What is left over stays as an advance. */
export async function bookPayment(
  change: Acting,
  received: Omit<Payment, 'no' | 'by' | 'advance'>,
  own?: Bill,
) {
  const { cus, amount, way, at: date } = received
  const typed = await typedAsReceived(change, received)
  if (typed) await replaceBill(change, await billOf(change, typed.id), typed)
  const meant = typed ?? own
  const no = await newNumber(change)
  const entered = { ...received, no, by: change.session.name, advance: amount, bill: own?.id }
  const bills = meant ? [meant] : paidBy(entered, await awaitingMoney(change, entered))
  const recovered = toYuan(own ? 0 : await recoveredBy(change, entered, bills))
  const rest = { ...entered, advance: round(amount - recovered) }
  const { payment, settled } = await settle(change, rest, bills, date)
  await addToTotals(change, payment.party, { back: isPaid(payment) ? amount : 0 })
  await audit(change, '登记回款', `${cus} ${roundedYuan(amount)}`)
  // What settles a bill that is younger than the payment is an advance until that bill's day.
  const ahead = settled.filter((part) => part.date > date)
  await postReceipt(change, {
    key: receiptKey(no),
    amount,
    advance: sum([payment.advance, ...ahead.map((part) => part.amount)]),
    way,
    date,
    summary: `收款 ${no} ${cus}`,
    party: partyOf(payment),
    ...(own && { names: { bill: own.id } }),
  })
  for (const part of ahead) await postUsedAdvance(change, payment, part)
  await postRecovered(change, payment, { date, amount: recovered })
  return PAYMENTS.put(change, payment)
}

export const newNumber = (change: InCompany) => PAYMENTS.newKey(change, (count) => `R-${1088 + count}`)

/** What a customer's money may be for: their open bills in the order in which they are due, and the numbers of their open orders. */
const awaitingMoney = async (reading: InCompany, { party, cus }: Pick<Payment, 'party' | 'cus'>) => ({
  bills: (await openReceivables(reading, party)).filter(({ customer }) => party || customer === cus),
  orders: (await CHAIN_ORDERS.all(reading, { of: party }))
    .filter(({ status }) => SO_STATES[status].open)
    .map(({ order_no }) => order_no),
})
type Awaiting = Awaited<ReturnType<typeof awaitingMoney>>

/**
 * The open bills that a payment settles, in their order. One whose note names orders is for these, and for nothing else while
 * the customer still waits for one of them.
 */
function paidBy({ note }: Pick<Payment, 'note'>, { bills, orders }: Awaiting) {
  const isNamed = ({ order_no }: Pick<Bill, 'order_no'>) => names(note, order_no)
  const isKept = orders.some((order) => names(note, order))
  return [...bills.filter(isNamed), ...bills.filter((bill) => !isKept && !isNamed(bill))]
}

/** Whether the text names the order by its whole number. One or two digits may be anything, such as the month in 12月货款. */
const names = (text: string, order: string) =>
  text.includes(order) &&
  !/^\d{0,2}$/.test(order) &&
  text.split(order).some((after, at, parts) => {
    return at > 0 && !/^[\da-z]/i.test(after) && !/[\da-z]$/i.test(parts[at - 1]!)
  })

/**
 * How many cents of a payment are for what had been written off, if the user says so: what no bill takes, or what was lost of the
 * orders that its note names.
 */
async function recoveredBy(
  change: Acting,
  { party, cus, amount, way, note }: Payment,
  bills: readonly Bill[],
) {
  const lost = isPaid({ way }) ? await lossOf(change, { id: party, name: cus }) : 0
  if (lost <= 0) return 0
  const named = (await receivableRows(change, party)).filter(({ order_no }) => names(note, order_no))
  const losses = (await PAYMENTS.all(change, { of: party })).filter((each) => !isPaid(each))
  const meant = sum(losses, ({ settled }) => sum(named, ({ id }) => settled?.[id] ?? 0))
  const over = toCents(amount) - sum(bills, openCents)
  const most = Math.min(lost, toCents(amount), Math.max(meant, over))
  const isRecovered =
    most > 0 &&
    (await isSame(change, {
      id: `loss ${party || cus}`,
      question: `${cus} 有已核销的坏账 ${yuan(toYuan(lost))}。这笔是收回它吗？`,
      same: '收回坏账',
      other: over > 0 ? '预收款' : '其他货款',
      again: true,
    }))
  return isRecovered ? most : 0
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
    const own = {
      party,
      cus,
      at: date,
      way: WRITTEN_OFF,
      by: change.session.name ?? '',
      note: summary,
      voucher,
    }
    const bills = paidBy(own, await awaitingMoney(change, own))
    const amount = toYuan(Math.min(credit, sum(bills, openCents)))
    if (amount <= 0) continue
    const entered = { ...own, no: await newNumber(change), amount, advance: amount }
    const { payment, settled } = await settle(change, entered, bills, date)
    await PAYMENTS.put(change, payment)
    lost.push(...settled.map((part) => `${cus} ${part.order_no} ${yuan(part.amount)}`))
  }
  for (const payment of before) await payAnew(change, payment)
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
    await payAnew(change, payment)
  }
}

/**
 * Takes back a payment that never came: what it has settled is open again, and other advances of the customer settle that.
 * What has settled a debt to them comes back only together with that (`isWithDebt`).
 */
export async function takeBackPayment(change: Acting, no: string, isWithDebt = false) {
  const payment = await paymentOf(change, no)
  const { party, cus, amount, way, note } = payment
  if (way === AGAINST_DEBT && !isWithDebt) refuse(`这笔回款${note}，请在「采购付款」撤回该付款`)
  if (payment.voucher) refuse(`这笔坏账由凭证「${note}」核销，请改那张凭证`)
  if (payment.refunds) return takeBackRefund(change, payment)
  const back = (await PAYMENTS.all(change, { of: party })).find(({ refunds }) => refunds === no)
  if (back) refuse(`这笔回款已退款，请先撤销退款 ${back.no}`)
  await removePayment(change, payment)
  await payAnew(change, payment)
  await audit(change, '撤销回款', `${no} ${cus} ${roundedYuan(amount)}`)
}

async function removePayment(change: InCompany, payment: Payment) {
  const { no, party, cus, amount, settled = {} } = payment
  for (const [id, cents = 0] of Object.entries(settled))
    await payBill(change, await billOf(change, Number(id)), -cents)
  await PAYMENTS.remove(change, no)
  await addToTotals(change, party, { back: isPaid(payment) ? -amount : 0 })
  await reverseVouchers(change, receiptKey(no), `撤销收款 ${no} ${cus}`)
}

/**
 * What was `settled` is open again. Advances pay that, and so does money that has paid another bill and is for this one first. What was
 * there first pays it, as it would have.
 */
export async function payAnew(
  change: InCompany,
  { party, settled = {} }: Pick<Payment, 'party' | 'settled'>,
  since?: string,
) {
  const { bills, orders } = await awaitingMoney(change, { party, cus: '' })
  const open = party ? bills.filter(({ id }) => settled[id]) : []
  const paid = open.length ? (await receivableRows(change, party)).filter((bill) => bill.receipted) : []
  for (const bill of open) {
    let left = openCents(bill)
    for (const other of paid.filter(({ id }) => id !== bill.id).toSorted((a, b) => byDueDay(b, a)))
      for (const { payment, part } of left ? (await paidWith(change, other)).toReversed() : []) {
        const cents = Math.min(left, part)
        const [first] = paidBy(payment, { bills: [bill, other].toSorted(byDueDay), orders })
        if (!cents || payment.bill || first !== bill || !isPaid(payment)) continue
        left -= cents
        await setFree(change, payment.no, other.id, cents)
      }
  }
  await useAdvances(change, party, since)
}

/** So many cents of a payment are an advance again since the day on which they had settled a bill. */
async function setFree(change: InCompany, no: string, id: number, cents: number) {
  const [payment, bill] = [await paymentOf(change, no), await billOf(change, id)]
  await payBill(change, bill, -cents)
  await PAYMENTS.put(change, taken(payment, id, -cents))
  const date = await dayInBooks(change, latest(payment.at, bill.bill_date))
  await postNewAdvance(change, payment, { amount: toYuan(cents), date })
}

/** Bills that were paid with later money are paid with what was free before, as they would have been. */
export async function payEarlier(change: InCompany, party: string) {
  const { orders } = await awaitingMoney(change, { party, cus: '' })
  const numbers = (await PAYMENTS.all(change, { of: party })).map(({ no }) => no)
  for (const [at, no] of numbers.entries()) {
    const early = await paymentOf(change, no)
    let left = isFree(early) ? toCents(early.advance) : 0
    for (const later of left ? numbers.slice(at + 1) : []) {
      const { settled = {}, bill, ...payment } = await paymentOf(change, later)
      if (bill || !isPaid(payment)) continue
      for (const [id, part = 0] of Object.entries(settled)) {
        const cents = Math.min(left, part)
        if (!cents || !paidBy(early, { bills: [await billOf(change, Number(id))], orders }).length) continue
        left -= cents
        await setFree(change, later, Number(id), cents)
      }
    }
  }
}

const dueDay = ({ due_date, bill_date }: Bill) => due_date || bill_date
const byDueDay = (one: Bill, other: Bill) =>
  dueDay(one).localeCompare(dueDay(other)) ||
  one.bill_date.localeCompare(other.bill_date) ||
  one.id - other.id

export async function paymentOf(reading: InCompany, no: string) {
  return (await PAYMENTS.get(reading, no)) ?? refuse('该回款不存在，可能已被撤销')
}

async function takeBackRefund(change: Acting, refund: Payment) {
  const { no, refunds = '', party, cus, amount, at: day, goesBack } = refund
  const payment = await paymentOf(change, refunds)
  await PAYMENTS.remove(change, no)
  await PAYMENTS.put(change, { ...payment, advance: round(payment.advance - amount), goesBack })
  await addToTotals(change, party, { back: -amount })
  await reverseVouchers(change, receiptKey(no), `撤销退款 ${no} ${cus}`)
  await useAdvances(change, party)
  await audit(change, '撤销退款', `${no} ${cus} ${roundedYuan(-amount)}`, { day })
}

/** Under whose name the ledger holds it. */
export const partyOf = ({ party: id, cus: name }: Pick<Payment, 'party' | 'cus'>) => ({ id, name })

/** Of which payments so many cents of a bill are, the newest first. */
async function paidWith(reading: InCompany, { id, party, receipted }: Bill, cents = receipted) {
  let left = cents
  return (await PAYMENTS.all(reading, { of: party })).toReversed().flatMap((payment) => {
    const part = Math.min(left, payment.settled?.[id] ?? 0)
    left -= part
    return part ? { payment, part } : []
  })
}

/** What a bill was paid with, newest first. */
export const receiptsOf = async (reading: InCompany, bill: Bill) =>
  (await paidWith(reading, bill)).map(({ payment }) => {
    const { no, amount, advance, way, at, note } = payment
    return { no, amount, advance, way, at, note }
  })

/** The payment once a bill has taken so many more cents of it, or fewer. */
const taken = (payment: Payment, bill: number, cents: number): Payment => ({
  ...payment,
  advance: round(payment.advance - toYuan(cents)),
  settled: { ...payment.settled, [bill]: (payment.settled?.[bill] ?? 0) + cents || undefined },
})

/** So many cents that have paid a bill are an advance again, or no loss if they had been written off. */
export async function giveBack(change: InCompany, bill: Bill, cents: number, day = dayText()) {
  for (const { payment, part } of await paidWith(change, bill, cents)) {
    const free = latest(payment.at, day)
    const [amount, rest] = [toYuan(part), taken(payment, bill.id, -part)]
    const isLoss = !isPaid(payment)
    await PAYMENTS.put(
      change,
      isLoss ? { ...rest, amount: round(payment.amount - amount), advance: 0 } : { ...rest, free },
    )
    await (isLoss ? postRecovered : postNewAdvance)(change, payment, { amount, date: free })
  }
}

/** So many cents that have paid a bill have paid another one in its place. */
export async function payInstead(change: InCompany, bill: Bill, other: number, cents: number) {
  for (const { payment, part } of await paidWith(change, bill, cents))
    await PAYMENTS.put(change, taken(taken(payment, bill.id, -part), other, part))
}

/**
 * Settles a customer's open bills with what they have paid in advance: on the first day on which both were there, and not
 * before `since`.
 */
export async function useAdvances(change: InCompany, party: string, since = '') {
  const paid = party ? (await PAYMENTS.all(change, { of: party })).filter(isFree) : []
  if (!paid.length) return
  let awaiting = await awaitingMoney(change, { party, cus: '' })
  for (const each of paid) {
    if (!awaiting.bills.length) return
    const from = latest(each.free ?? each.at, since)
    const { payment, settled } = await settle(change, each, paidBy(each, awaiting), from)
    if (!settled.length) continue
    await PAYMENTS.put(change, payment)
    awaiting = { ...awaiting, bills: await openReceivables(change, party) }
    for (const { amount, date } of settled)
      await postUsedAdvance(change, payment, { amount, date: await dayInBooks(change, date) })
  }
}

const isFree = ({ advance, goesBack }: Payment) => advance > 0 && !goesBack

/**
 * An order has ended, so what was paid for it alone, and more than it has cost, is free for the customer's other bills. Where it
 * ended early, that may also go back to them.
 */
export async function useRest(
  change: Acting,
  { order_no, party, customer_name }: ChainOrder,
  isShort: boolean | undefined,
) {
  const own = (await PAYMENTS.all(change, { of: party })).filter(
    (payment) => isFree(payment) && names(payment.note, order_no),
  )
  const amount = yuan(sum(own, ({ advance }) => advance))
  const goesBack =
    isShort &&
    own.length &&
    (await isSame(change, {
      id: `rest ${order_no}`,
      question: `${customer_name} 为 ${order_no} 付的钱还多 ${amount}。退给客户吗？`,
      same: '退给客户',
      other: '抵其他货款',
      again: true,
    }))
  for (const payment of goesBack ? own : []) {
    await PAYMENTS.put(change, { ...payment, goesBack: true })
    const text = `${customer_name} ${order_no} 已结单，请退 ${yuan(payment.advance)}`
    await notifyThoseWho(change, BOOKKEEPING, '💸 预收款待退', text, '应收', payment.no)
  }
  await useAdvances(change, party, dayOf(change))
}

const openCents = ({ amount, received }: Bill) => amount - received

const latest = (...days: string[]) => days.toSorted().at(-1)!

/** Pays the bills in their order with a payment that is there since that day. Answers what was settled on which day, too. */
async function settle(change: InCompany, paid: Payment, bills: readonly Bill[], since: string) {
  let payment = paid
  const settled = []
  for (const bill of bills) {
    const part = Math.min(toCents(payment.advance), openCents(bill))
    if (!part) continue
    payment = taken(payment, bill.id, part)
    await payBill(change, bill, part)
    const billed = bill.bill_date < dayText() ? bill.bill_date : dayText()
    settled.push({ order_no: bill.order_no, date: latest(since, billed), amount: toYuan(part) })
  }
  return { payment, settled }
}

const payBill = (change: InCompany, bill: Bill, cents: number) =>
  replaceBill(change, bill, { ...bill, received: bill.received + cents, receipted: bill.receipted + cents })
