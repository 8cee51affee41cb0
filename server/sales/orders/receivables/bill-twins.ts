/**
 * Bills and payments come by themselves from deliveries and receipts, and can also be typed into the editor of
 * receivables. Here it is found out whether two entries are the same event, whichever came first.
 */
import { roundedYuan, toYuan } from '../../../../api/money'
import { DAY, dayText, shortDay } from '../../../../api/times'
import { timeOfId } from '../../../base/database'
import type { Acting, InCompany } from '../../../base/lists'
import { type Entry, isMeant, isSame } from '../../../base/same-event'
import { READ } from '../../../finance/ledger/requests'
import { type Bill, billsOfOrder, replaceBill, soldCents } from './bill-rows'
import { sentFor } from './unbilled'

/** Days within which the same amount may be the same event. */
const NEAR = 31

type Entering = InCompany & { entry?: Entry }

const label = ({ order_no, amount, bill_date }: Bill) =>
  `应收 ${roundedYuan(toYuan(amount))}（${[order_no, bill_date && `${shortDay(bill_date)} 开单`].filter(Boolean).join('，') || '无单据号'}）`

/**
 * Asks whether a typed bill is the one that a colleague has typed already, or for goods that the order's deliveries have billed. Answers
 * such a bill.
 */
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
  if (!alike) return undefined
  const { typed_by } = alike
  const how = typed_by ? `${typed_by} 已登记过` : '发货时已生成'
  const same = typed_by ? '同一笔' : '已发货物的货款'
  const question = `${how} ${alike.customer} 的${label(alike)}。是${same}吗？`
  const isSent = await isSame(change, {
    id: `bill ${alike.id}`,
    question,
    same,
    ...(typed_by ? { drops: true } : { again: true }),
  })
  return isSent ? alike : undefined
}

/**
 * Asks whether only a stage of goods that have left was mistyped, and not what their customer owes in all. Answers by how much it is
 * lower, in cents.
 */
export async function askWhetherShared(change: Entering, before: Bill, after: Bill) {
  const more = after.amount - before.amount
  const less = more > 0 ? -more : soldCents(before) - soldCents(after)
  if (!less || !before.typed_by || before.unsold === null || before.party !== after.party) return 0
  const hasRest = (await billsOfOrder(change, before)).some(({ typed_by }) => !typed_by)
  if (!before.voucher || (less < 0 && !hasRest)) return 0
  const moved = `${less < 0 ? '多' : '少'}了 ${roundedYuan(toYuan(Math.abs(less)))}`
  const question = `这笔应收${moved}。是分期填错了，${before.order_no} 的货款总额不变吗？`
  return (await isMeant(change, `stage ${before.id}`, question, ['总额不变', '总额也变'])) ? less : 0
}

/**
 * Asks whether a bill that was typed for the same order in spite of that is for the goods that leave now: one of their amount that names
 * no order, or one that nobody knew to be an order's. Then it is one of its stages.
 */
export async function askWhetherTyped(
  change: Entering,
  { party, customer, order_no, amount }: Pick<Bill, 'party' | 'customer' | 'order_no' | 'amount'>,
) {
  const { sql, session } = change
  const typed = await sql<Bill>`select * from receivables
    where company = ${session.company} and party = ${party} and (party <> '' or customer = ${customer}) and typed_by <> ''
      and voucher = 0 and unsold is null and order_no in ('', ${order_no}) and (order_no <> '' or amount = ${amount}
        and (bill_date = '' or bill_date >= ${dayText(-NEAR)})) order by id`
  for (const bill of order_no ? typed : []) {
    if ((await sentFor(change, bill)).length) continue
    const question = `${bill.typed_by} 已登记${label(bill)}。是 ${order_no} 这次的货款吗？`
    if (await isSame(change, { id: `bill ${bill.id}`, question, same: '这次的货款', right: READ }))
      await replaceBill(change, bill, { ...bill, order_no, unsold: bill.amount })
  }
}
