/** Goods that customers have got without an order, or beyond what they had ordered. A receivable that somebody types says which of them it is for. */
import { closableMonths, type Finding } from '../../../../api/finance/ledger/health'
import { groupBy } from '../../../../api/groups'
import { round, sum, toYuan, yuan } from '../../../../api/money'
import { rest } from '../../../../api/purchasing/amounts'
import type { Unbilled } from '../../../../api/sales/orders/desk'
import { leftAfter } from '../../../../api/sales/orders/rules'
import { refuse } from '../../../base/endpoints'
import { sortedOut } from '../../../base/list-memory'
import type { Acting, InCompany } from '../../../base/lists'
import type { Check } from '../../../base/subsystem'
import { isMeant } from '../../../base/same-event'
import { openedIn } from '../../../finance/ledger/balances'
import { settleNoticesOf } from '../../../messaging/notices'
import { stockRowOf } from '../../../warehouse/stock/rows'
import { namesOfCustomers } from '../../customers/parties'
import { CHAIN_ORDERS, SHIPMENTS } from '../records'
import type { Bill } from './bill-rows'

const sent = SHIPMENTS.derived(({ no, party = '', cus, item, sku = '', qty, at, ...shipment }) => {
  const { order, served, amount, qtyN, back = 0, bill, billed } = shipment
  // What came back needn't be paid.
  const worth = back && qtyN ? rest(amount, (amount * back) / qtyN) : amount
  return { no, party, cus, item, sku, qty, at, order, served, worth, billed: { [bill ?? 0]: 0, ...billed } }
})

/** How much has left for an order's lines beyond what was ordered: that is billed by itself. */
const beyond = CHAIN_ORDERS.derived(({ order_no, items }) => {
  const lines = items.flatMap(({ qty, delivered_qty, price }, line) => {
    const over = leftAfter(delivered_qty, qty)
    return over ? [[`${order_no} ${line}`, { over, price }] as const] : []
  })
  return lines.length ? lines : undefined
})

/** The shipments that the bill `but` is for, or of which their order doesn't bill all: the last ones were beyond it. */
async function sentBeside(reading: InCompany, but: number) {
  const left = new Map<string, { over: number; price: number }>((await beyond(reading)).flat())
  const found = (await sent(reading)).toReversed().flatMap((shipment) => {
    const { over = 0, price = 0 } = left.get(`${shipment.order} ${shipment.served?.line}`) ?? {}
    // Nearly all are billed by their order.
    if (shipment.order && !over && !shipment.billed[but]) return []
    const { order, served, worth, ...goods } = shipment
    if (!order) return { ...goods, owed: worth }
    const part = Math.min(served?.qty ?? 0, over)
    if (part) left.set(`${order} ${served?.line}`, { over: over - part, price })
    return { ...goods, qty: `${goods.qty}，超出订单的部分`, owed: round(part * price) }
  })
  return found.toReversed()
}

const onBill = sortedOut(({ billed }: Awaited<ReturnType<typeof sent>>[0]) => Object.keys(billed))

/** The numbers of the shipments that a receivable is for. */
export const sentFor = async (reading: InCompany, { id }: Pick<Bill, 'id'>) =>
  onBill(await sent(reading), `${id}`).map(({ no }) => no)

/**
 * What of them no receivable is for, as if there weren't the one `but`. Whoever closes late still hears of it; what left before the
 * books began stands in the opening balances.
 */
export async function unbilledGoods(reading: InCompany, but = 0): Promise<Unbilled[]> {
  const [since = ''] = [closableMonths()[0]!, await openedIn(reading)].toSorted().toReversed()
  const names = await namesOfCustomers(reading)
  const open = (await sentBeside(reading, but)).flatMap(({ billed, owed, cus, ...goods }) => {
    const { [but]: own, ...others } = billed
    const amount = round(owed - sum(Object.values(others), (part = 0) => part))
    const isOpen = own || (amount > 0 && goods.at >= since)
    return isOpen ? { ...goods, cus: names.get(goods.party) ?? cus, amount } : []
  })
  const named = async ({ sku, item, ...goods }: (typeof open)[number]) => {
    return { ...goods, item: (await stockRowOf(reading, sku))?.name ?? item }
  }
  return Promise.all(open.map(named))
}

/** A typed receivable is for these shipments. Where they are worth more, only the user knows whether the rest is billed later. */
export async function billGoods(change: Acting, { id, party, amount }: Bill, meant: readonly string[] = []) {
  const open = await unbilledGoods(change, id)
  const own = open.filter(({ no }) => meant.includes(no))
  if (own.length < meant.length) refuse('所选的发货刚登记过应收，请重新打开表单核对')
  let left = toYuan(amount)
  const worth = round(sum(own, (each) => each.amount))
  const question = `所选的发货共 ${yuan(worth)}，这笔应收 ${yuan(left)}。余下的以后再登记吗？`
  const isInParts =
    worth > left && (await isMeant(change, `rest ${meant[0]}`, question, ['以后再登记', '不再收']))
  for (const each of open) {
    const shipment = (await SHIPMENTS.get(change, each.no))!
    const part = own.includes(each) ? Math.min(each.amount, isInParts ? left : Infinity) : 0
    left = round(left - part)
    if (part !== (shipment.billed?.[id] ?? 0))
      await SHIPMENTS.put(change, { ...shipment, billed: { ...shipment.billed, [id]: part || undefined } })
  }
  // Whoever was told of goods that wait for their bill has done with them.
  if (!(await unbilledGoods(change)).some((other) => other.party === party))
    await settleNoticesOf(change, '应收', party)
}

export const unbilledCheck: Check = async (reading) => {
  const customers = groupBy(await unbilledGoods(reading), ({ cus }) => cus)
  const names = [...customers].map(([cus, own]) => `${cus} ${sum(own, ({ amount }) => amount).toFixed(2)}`)
  const open: Finding = ['part', `${names.join('、')} 已发货，还没有登记应收`]
  return { 无订单发货: names.length ? open : ['na', '没有漏登记的应收'] }
}
