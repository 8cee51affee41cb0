/** What customers have paid, and the bills that it settles. A customer never has an open bill and an advance at once. */
import { RECEIVABLE } from '../../../../api/finance/ledger/subjects'
import { round, roundedYuan, sum, toCents, toYuan, yuan } from '../../../../api/money'
import { foldedName } from '../../../../api/names'
import { exceeds } from '../../../../api/purchasing/amounts'
import type { Payment } from '../../../../api/sales/orders/desk'
import { AGAINST_DEBT } from '../../../../api/sales/orders/rules'
import { dayText } from '../../../../api/times'
import { refuse, audit } from '../../../base/endpoints'
import type { Acting, InCompany } from '../../../base/lists'
import {
  postNewAdvance,
  lossOf,
  postReceipt,
  postRecovered,
  postRefund,
  postUsedAdvance,
  receiptKey,
  takeBackReceipt,
} from '../../../finance/ledger/receipt-vouchers'
import { dayInBooks } from '../../../finance/ledger/balances'
import { balancesByParty } from '../../../finance/ledger/parties'
import { dayOf, isSame } from '../../../base/twins'
import { typedAsReceived } from './bill-twins'
import { addToTotals, PAYMENTS } from '../records'
import { type Bill, billOf, openReceivables, receivableRows, replaceBill } from './bill-rows'

/** Records a payment, and settles the bills with it in their order. What is left over stays as an advance. */
export async function bookPayment(
  change: Acting,
  payment: Omit<Payment, 'no' | 'by' | 'advance'>,
  bills: Bill[],
) {
  const typed = await typedAsReceived(change, payment)
  if (typed) await replaceBill(change, await billOf(change, typed.id), typed)
  const open = typed ? [typed, ...bills.filter(({ id }) => id !== typed.id)] : bills
  const { left: over, settled } = await settle(change, open, toCents(payment.amount), payment.at)
  const { recovered, left } = await writtenOff(change, payment, over)
  await addToTotals(change, payment.party, { back: payment.amount })
  await audit(change, '登记回款', `${payment.cus} ${roundedYuan(payment.amount)}`)
  const no = await PAYMENTS.newKey(change, (count) => `R-${1088 + count}`)
  const { amount, way, at: date, cus } = payment
  const advance = toYuan(left)
  // What settles a bill that is younger than the payment is an advance until that bill's day.
  const ahead = settled.filter((part) => part.date > date)
  await postReceipt(change, {
    key: receiptKey(no),
    amount,
    advance: sum([advance, ...ahead.map((each) => each.amount)]),
    way,
    date,
    summary: `收款 ${no} ${cus}`,
    party: partyOf(payment),
    ...(payment.bill && { names: { bill: payment.bill } }),
  })
  for (const part of ahead) await postUsedAdvance(change, { ...part, ...usedAdvance(payment, no) })
  await postRecovered(change, { no, date, amount: toYuan(recovered), party: partyOf(payment) })
  const own = { ...payment, ...(over > left && { recovered: toYuan(over - left) }) }
  return PAYMENTS.put(change, { ...own, no, by: change.session.name, advance })
}

/**
 * What the customer had owed until it was written off, in cents, if the user says that this money pays it: what no bill takes, and
 * what a bill takes that is still open though the books don't hold its debt any more. Answers what is `left` as an advance, too.
 */
async function writtenOff(
  change: Acting,
  { party, cus, amount }: Pick<Payment, 'party' | 'cus' | 'amount'>,
  over: number,
) {
  const lost = await lossOf(change, { id: party, name: cus })
  const none = { recovered: 0, left: over }
  if (lost <= 0) return none
  const owed = (await balancesByParty(change, RECEIVABLE)).get(foldedName(cus))?.end ?? 0
  const most = over + Math.max(0, toCents(amount) - over - owed)
  if (!most) return none
  const isRecovered = await isSame(change, {
    id: `loss ${party || cus}`,
    question: `${cus} 有已核销的坏账 ${yuan(toYuan(lost))}。这笔是收回它吗？`,
    same: '收回坏账',
    other: over ? '预收款' : '其他货款',
    again: true,
  })
  const recovered = isRecovered ? Math.min(lost, most) : 0
  return { recovered, left: Math.min(over, most - recovered) }
}

/**
 * Takes back a payment that never came: what it has settled is open again, and other advances of the customer settle
 * that. The bill that it was entered for is opened first, then the newest. What has settled a
 * debt to them comes back only together with that (`isWithDebt`).
 */
export async function takeBackPayment(change: Acting, no: string, isWithDebt = false) {
  const payment = await paymentOf(change, no)
  const { party, cus, amount, advance, recovered = 0, way, note, bill: own = 0 } = payment
  if (way === AGAINST_DEBT && !isWithDebt) refuse(`这笔回款${note}，请在「采购付款」撤回该付款`)
  if (payment.refunds) return takeBackRefund(change, payment)
  const back = (await PAYMENTS.all(change, { of: party })).find(({ refunds }) => refunds === no)
  if (back) refuse(`这笔回款已退款，请先撤销退款 ${back.no}`)
  const settled = await change.sql<Bill>`select * from receivables
    where company = ${change.session.company} and party = ${party} and receipted > 0
    order by case when id = ${own} then 0 else 1 end, bill_date desc, id desc`
  let left = toCents(amount) - toCents(advance) - toCents(recovered)
  for (const bill of settled) {
    const part = party || bill.customer === cus ? Math.min(left, bill.receipted) : 0
    if (!part) continue
    left -= part
    await replaceBill(change, bill, {
      ...bill,
      received: bill.received - part,
      receipted: bill.receipted - part,
    })
  }
  await PAYMENTS.remove(change, no)
  await addToTotals(change, party, { back: -amount })
  await takeBackReceipt(change, { no, advance, summary: `撤销收款 ${no} ${cus}`, party: partyOf(payment) })
  await useAdvances(change, party)
  await audit(change, '撤销回款', `${no} ${cus} ${roundedYuan(amount)}`)
}

/** What no bill has taken of a payment goes back to the customer, as for goods that came back. */
export async function refundPayment(
  change: Acting,
  { no, amount, way }: Pick<Payment, 'no' | 'amount' | 'way'>,
) {
  const payment = await paymentOf(change, no)
  const { party, cus, advance } = payment
  if (!advance) refuse('这笔回款没有多出的款项可退。退货的，请先在「应收账款」里调低应收金额')
  if (exceeds(amount, advance)) refuse(`这笔回款只多收了 ${yuan(advance)}，退款不能更多`)
  const refund = await PAYMENTS.newKey(change, (count) => `R-${1088 + count}`)
  await PAYMENTS.put(change, { ...payment, advance: round(advance - amount) })
  await PAYMENTS.put(change, {
    no: refund,
    party,
    cus,
    amount: -amount,
    advance: 0,
    way,
    at: dayOf(change),
    by: change.session.name,
    note: `退款 ${no}`,
    refunds: no,
  })
  await addToTotals(change, party, { back: -amount })
  const summary = `退款 ${refund} ${cus}`
  await postRefund(change, {
    key: receiptKey(refund),
    amount,
    way,
    summary,
    party: partyOf(payment),
  })
  await audit(change, '退款', `${refund} ${cus} ${roundedYuan(amount)}`)
}

export async function paymentOf(reading: InCompany, no: string) {
  return (await PAYMENTS.get(reading, no)) ?? refuse('该回款不存在，可能已被撤销')
}

async function takeBackRefund(change: Acting, { no, refunds = '', party, cus, amount, at: day }: Payment) {
  const payment = await paymentOf(change, refunds)
  await PAYMENTS.remove(change, no)
  await PAYMENTS.put(change, { ...payment, advance: round(payment.advance - amount) })
  await addToTotals(change, party, { back: -amount })
  await takeBackReceipt(change, {
    no,
    advance: amount,
    summary: `撤销退款 ${no} ${cus}`,
    party: partyOf(payment),
  })
  await useAdvances(change, party)
  await audit(change, '撤销退款', `${no} ${cus} ${roundedYuan(-amount)}`, { day })
}

/** Under whose name the ledger holds it. */
const partyOf = ({ party: id, cus: name }: Pick<Payment, 'party' | 'cus'>) => ({ id, name })

/** Makes advances of receipts again. Any of the customer's payments will do, but those that had come by that day go first. */
export async function giveBack(change: InCompany, party: string, cents: number, day = dayText()) {
  let left = cents
  const payments = (await PAYMENTS.all(change, { of: party })).toReversed()
  for (const payment of payments.toSorted((a, b) => Number(a.at > day) - Number(b.at > day))) {
    const refunded = sum(payments, ({ refunds, amount }) => (refunds === payment.no ? -amount : 0))
    const part = Math.min(
      left,
      toCents(payment.amount) -
        toCents(payment.advance) -
        toCents(refunded) -
        toCents(payment.recovered ?? 0),
    )
    if (part <= 0) continue
    const { no, cus, at } = payment
    const free = latest(at, day)
    await PAYMENTS.put(change, { ...payment, advance: round(payment.advance + toYuan(part)), free })
    await postNewAdvance(change, {
      no,
      date: free,
      amount: toYuan(part),
      summary: `${no} ${cus} 转为预收款`,
      party: partyOf(payment),
    })
    left -= part
  }
}

/**
 * Settles a customer's open bills, the oldest first, with what they have paid in advance: on the first day on which both were
 * there, and not before `since`.
 */
export async function useAdvances(change: InCompany, party: string, since = '') {
  const paid = party ? (await PAYMENTS.all(change, { of: party })).filter(({ advance }) => advance) : []
  const bills = paid.length ? await openReceivables(change, party) : []
  if (!bills.length) return
  for (const payment of paid) {
    const from = latest(payment.free ?? payment.at, since)
    const { left, settled } = await settle(change, bills, toCents(payment.advance), from)
    await PAYMENTS.put(change, { ...payment, advance: toYuan(left) })
    for (const { amount, date } of settled) {
      const own = { amount, date: await dayInBooks(change, date) }
      await postUsedAdvance(change, { ...own, ...usedAdvance(payment, payment.no) })
    }
  }
}

const usedAdvance = (payment: Pick<Payment, 'party' | 'cus'>, no: string) => {
  return { no, summary: `预收款 ${no} ${payment.cus} 抵应收`, party: partyOf(payment) }
}

const latest = (...days: string[]) => days.toSorted().at(-1)!

/**
 * Pays the bills in their order with what is there since that day. Answers the cents that are left over, and what was settled on
 * which day. The array keeps what the bills become.
 */
async function settle(change: InCompany, bills: Bill[], cents: number, since: string) {
  let left = cents
  const settled = []
  for (const [at, bill] of bills.entries()) {
    const part = Math.min(left, bill.amount - bill.received)
    if (!part) continue
    left -= part
    bills[at] = { ...bill, received: bill.received + part, receipted: bill.receipted + part }
    await replaceBill(change, bill, bills[at])
    const billed = bill.bill_date < dayText() ? bill.bill_date : dayText()
    settled.push({ date: latest(since, billed), amount: toYuan(part) })
  }
  return { left, settled }
}

/**
 * What a bill may have been paid with, oldest first: what was entered for it, and whatever else of its customer's money no other
 * bill has taken whole. Without a record, customers are told apart by their name.
 */
export async function receiptsOf(reading: InCompany, { id, party, customer, receipted }: Bill) {
  const receipts = (await PAYMENTS.all(reading, { of: party })).filter(({ cus }) => party || cus === customer)
  const own = receipts.filter(({ bill }) => bill === id)
  if (toCents(sum(own, ({ amount }) => amount)) >= receipted) return own
  const others = new Map((await receivableRows(reading, party)).map((bill) => [bill.id, bill]))
  return receipts.filter(({ amount, advance, bill = 0 }) => {
    const isElsewhere = bill !== id && (others.get(bill)?.receipted ?? 0) >= toCents(amount)
    return bill === id || (amount > advance && !isElsewhere)
  })
}
