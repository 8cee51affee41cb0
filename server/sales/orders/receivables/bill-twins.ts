/**
 * Bills and payments come by themselves from deliveries and receipts, and can also be typed into the editor of
 * receivables. Here it is found out whether two entries are the same event, whichever came first.
 */
import { roundedYuan, sum, toCents, toYuan } from '../../../../api/money'
import type { Payment } from '../../../../api/sales/orders/desk'
import { DAY, dayText, shortDay } from '../../../../api/times'
import { timeOfId } from '../../../base/database'
import type { Acting, InCompany } from '../../../base/lists'
import { type Entry, isSame } from '../../../base/twins'
import { READ } from '../../../finance/ledger/requests'
import type { Bill } from './bill-rows'
import { PAYMENTS } from '../records'
import { sentFor } from './unbilled'

/** Days within which the same amount may be the same event. */
const NEAR = 31

type Entering = InCompany & { entry?: Entry }

const label = ({ order_no, amount, bill_date }: Bill) =>
  `应收 ${roundedYuan(toYuan(amount))}（${[order_no, bill_date && `${shortDay(bill_date)} 开单`].filter(Boolean).join('，') || '无单据号'}）`

/** Asks whether a typed bill is the one that a colleague has typed already, or that the order's delivery has made. */
export async function askWhetherBilled(change: Acting & Entering, bill: Bill) {
  const { sql, session } = change
  const others = await sql<Bill>`select * from receivables
    where company = ${session.company} and party = ${bill.party} and (party <> '' or customer = ${bill.customer})
    order by id desc limit 100`
  const isFresh = ({ id }: Bill) => timeOfId(id) > Date.now() - NEAR * DAY
  const alike = others.find((other) => {
    const isOwn = other.typed_by_id === session.user
    if (other.order_no && other.order_no === bill.order_no)
      return !other.typed_by || (!isOwn && other.amount === bill.amount)
    return !isOwn && other.amount === bill.amount && isFresh(other) && !(other.order_no && bill.order_no)
  })
  if (!alike) return
  const how = alike.typed_by ? `${alike.typed_by} 已登记过` : '发货时已生成'
  const question = `${how} ${alike.customer} 的${label(alike)}。是同一笔吗？`
  await isSame(change, { id: `bill ${alike.id}`, question, same: '同一笔', drops: true })
}

/** A bill's typed 已收, in cents, if it is a payment that somebody has entered already; else 0. */
export async function enteredAsPayment(change: Entering, { party, customer }: Bill, typed: number) {
  const since = dayText(-NEAR)
  const payments = typed > 0 ? await PAYMENTS.all(change, { of: party }) : []
  const alike = payments.findLast(
    ({ amount, at, cus }) => toCents(amount) === typed && at >= since && (party || cus === customer),
  )
  if (!alike) return 0
  const { no, by, amount, at } = alike
  const question = `${by} 已登记过 ${customer} 的回款 ${roundedYuan(amount)}（${no}，${shortDay(at)}）。填的「已收」是同一笔吗？`
  return (await isSame(change, { id: `payment ${no}`, question, same: '同一笔' })) ? typed : 0
}

/** The bill on which somebody has typed this payment as received, with the cents that are to be taken off it. */
export async function typedAsReceived(
  change: Entering,
  { party, cus, amount }: Pick<Payment, 'party' | 'cus' | 'amount'>,
) {
  const { sql, session } = change
  const cents = toCents(amount)
  const [bill] = await sql<Bill>`select * from receivables
    where company = ${session.company} and party = ${party} and (party <> '' or customer = ${cus})
      and received - receipted >= ${cents} and paid_cents = ${cents} and paid_at >= ${dayText(-NEAR)}
    order by id desc limit 1`
  if (!bill) return undefined
  const question = `${bill.paid_by} 已在${label(bill)}上填「已收」${roundedYuan(amount)}（${shortDay(bill.paid_at)}）。是同一笔吗？`
  const id = `received ${bill.id} ${bill.paid_at}`
  return (await isSame(change, { id, question, same: '同一笔', right: READ }))
    ? { ...bill, received: bill.received - cents, paid_cents: 0 }
    : undefined
}

/**
 * Bills that were typed for an order before its goods left, and for no other shipment. One of this delivery's amount, or of all that is left of
 * the order, is for these goods, and so are its stages; about any other, the user is asked, and about one of this amount that names no order.
 */
export async function billedAhead(
  change: Entering,
  { party, customer, order_no }: Pick<Bill, 'party' | 'customer' | 'order_no'>,
  cents: number,
  rest: number,
) {
  const { sql, session } = change
  const typed = await sql<Bill>`select * from receivables
    where company = ${session.company} and party = ${party} and (party <> '' or customer = ${customer}) and typed_by <> ''
      and (order_no = ${order_no} or order_no = '' and amount = ${cents}
        and (bill_date = '' or bill_date >= ${dayText(-NEAR)})) order by id`
  const inStages = sum(typed, (bill) => (bill.order_no ? bill.amount : 0)) === rest
  const own = []
  for (const bill of order_no ? typed : []) {
    if ((await sentFor(change, bill)).length) continue
    const question = `${bill.typed_by} 已登记${label(bill)}。是 ${order_no} 这次的货款吗？`
    const isMeant = bill.order_no && (inStages || bill.amount === cents || bill.amount === rest)
    if (
      isMeant ||
      (await isSame(change, { id: `bill ${bill.id}`, question, same: '这次的货款', right: READ }))
    )
      own.push(bill)
  }
  return own
}

/** A bill of the goods that leave now, and what stays billed ahead. What was paid for them goes with them first. */
export function split(bill: Bill, cents: number) {
  const amount = Math.min(bill.amount, cents)
  const receipted = Math.min(bill.receipted, amount)
  const received = receipted + Math.min(bill.received - bill.receipted, amount - receipted)
  const rest = {
    ...bill,
    amount: bill.amount - amount,
    received: bill.received - received,
    receipted: bill.receipted - receipted,
  }
  return { taken: { amount, received, receipted }, rest: rest.amount ? rest : undefined }
}
