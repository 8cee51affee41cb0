/** Brings rows of older versions up to date. */
import { groupBy } from '../../../api/groups'
import { round, sum, toCents, toYuan } from '../../../api/money'
import { foldedName } from '../../../api/names'
import type { MaterialPick } from '../../../api/production/orders/work-orders'
import type { ChainWorkOrder } from '../../../api/sales/orders/chain'
import { inUnit } from '../../../api/warehouse/units'
import type { InCompany } from '../../base/lists'
import { renewRows, type Upgrade } from '../../base/upgrades'
import { receiptKey } from '../../finance/ledger/automatic'
import { bookInUpgrade } from '../../finance/ledger/old-entries'
import { PICKS, WORKORDERS } from '../../production/orders/records'
import { CUSTOMERS } from '../customers/parties'
import { ORDERS } from './orders'
import { CHAIN_ORDERS, CHAIN_WORK, PAYMENTS } from './records'

/**
 * A work order served all products of its sales order, and production's unit was that of the whole order. Now each product
 * has its own.
 */
export const productsOfWork: Upgrade = async (change) => {
  const single = new Set<string>()
  await renewRows(change, CHAIN_ORDERS, (row) => {
    const { dispatched, ...order } = row as typeof row & { dispatched?: { unit: string; sku?: string } }
    if (order.items.length === 1) single.add(order.order_no)
    if (!dispatched) return undefined
    const items = order.items.map((line) => {
      const each = inUnit(1, dispatched.unit, line.unit) ?? 1
      return { ...line, dispatched: { ...dispatched, each } }
    })
    return { ...order, items }
  })
  await renewRows(change, WORKORDERS, (work) =>
    work.item === undefined && single.has(work.order) ? { ...work, item: 0 } : undefined,
  )
  const orders = new Map((await CHAIN_ORDERS.all(change)).map((order) => [order.order_no, order]))
  await renewRows(change, ORDERS, (row) => {
    const order = orders.get(row.id)
    if (!order || !row.sold) return undefined
    const isOver = [3, 4].includes(order.status)
    const sold = order.items.map(({ product_name, product_code, amount, qty, delivered_qty, unit }) => {
      const prod = product_name || product_code || '—'
      return { prod, amount, qty: isOver ? Math.min(qty, delivered_qty) : qty, unit }
    })
    return { ...row, sold }
  })
}

/** Work orders of the chain didn't tell in what they count. */
export const unitsOfChainWork: Upgrade = async (change) => {
  const orders = new Map((await CHAIN_ORDERS.all(change)).map((order) => [order.id, order]))
  await renewRows(change, CHAIN_WORK, (work) => ({
    ...work,
    unit: orders.get(work.order_id)?.items[work.item]?.unit ?? '件',
  }))
}

/** Nor did they name their order. */
export const ordersOfChainWork: Upgrade = async (change) => {
  const numbers = new Map((await CHAIN_ORDERS.all(change)).map(({ id, order_no }) => [id, order_no]))
  await renewRows(change, CHAIN_WORK, (work) => ({ ...work, order_no: numbers.get(work.order_id) ?? '' }))
}

/** What they were issued stood on them with its cost, and not among the picks. */
export const picksOfChainWork: Upgrade = async (change) => {
  const { sql, session } = change
  const { company } = session
  type Need = ChainWorkOrder['mats'][number] & { issued_qty?: number }
  type Older = Omit<ChainWorkOrder, 'mats'> & { mats: Need[]; matCosts?: number[] }
  type Paper = Record<'no' | 'sku' | 'wh' | 'unit' | 'by' | 'at' | 'rel', string> &
    Record<'id' | 'qty', number>
  const documents = await sql<Paper>`select id, no, sku, wh, qty, unit, handler as by, at, rel from stock_docs
    where company = ${company} and rel like '工单领料 %' order by id desc`
  const papersOf = groupBy(documents, ({ rel }) => rel)
  const picks: MaterialPick[] = []
  for (const { id, wo_no: wo, ps, mats, matCosts = [] } of (await CHAIN_WORK.all(change)) as Older[]) {
    const papers = papersOf.get(`工单领料 ${wo}`) ?? []
    const { no = `PL-${wo}`, by = '', at = ps } = papers[0] ?? {}
    const [items, costs]: [MaterialPick['items'], (number | null)[]] = [[], []]
    for (const [place, { sku, mat_name, issued_qty: qty }] of mats.entries()) {
      if (!qty) continue
      const { unit = '', wh } = papers.find((paper) => paper.sku === sku) ?? {}
      items.push({ sku, name: mat_name || sku, qty, unit, wh })
      costs.push(matCosts[place] || null)
    }
    if (items.length) picks.push({ no, wo, items, costs, by, at, st: '已领料' })
    const own = papers.filter((paper) => paper.no === no)
    // Where the order has ended early, a part has come back by itself, so the whole can't be taken back any more.
    if (round(sum(own, ({ qty }) => qty) - sum(items, ({ qty }) => qty), 3) > 0) continue
    for (const paper of own)
      await sql`update stock_docs set undo = ${`pick ${no}`}
        where company = ${company} and id = ${paper.id} and undo = ${`issue ${id}`}`
  }
  const [first] = await PICKS.putAll(change, picks)
  // They come before the picks of today.
  if (first)
    await sql`update list_rows set place = place - 1000000000
      where company = ${company} and list = 'picks' and place >= ${first.rev}`
  await renewRows(change, CHAIN_WORK, (work) => {
    const { matCosts: _matCosts, ...rest } = work as Older
    const mats = [...groupBy(work.mats, ({ sku }) => sku).values()].map((same) => {
      return { sku: same[0]!.sku, mat_name: same[0]!.mat_name, need_qty: sum(same, (mat) => mat.need_qty) }
    })
    return { ...rest, mats }
  })
}

/** The voucher of a receipt didn't name it. */
export const nameBookedReceipts: Upgrade = async ({ sql, session: { company } }) => {
  const receipts = await sql<{ id: number; summary: string }>`select id, summary from fin_vouchers
    where company = ${company} and source = 'receipt' and source_key is null and summary like '收款 R-%'`
  for (const { id, summary } of receipts)
    await sql`update fin_vouchers set source_key = ${receiptKey(summary.split(' ')[1]!)}
      where company = ${company} and id = ${id}`
}

/** What was taken off an order's bills, as for goods that came back, still counted as earned. */
export const unearned: Upgrade = async (change) => {
  const lowered = (await CHAIN_ORDERS.all(change)).flatMap(({ order_no, party, amount, credited = 0 }) =>
    credited ? [{ order_no, party, credited, part: amount ? Math.max(0, 1 - credited / amount) : 1 }] : [],
  )
  await renewRows(change, ORDERS, (row) => {
    const { part } = lowered.find(({ order_no }) => order_no === row.id) ?? {}
    if (part === undefined) return undefined
    const less = <Earning extends { amount?: number }>(earning: Earning) => ({
      ...earning,
      amount: round((earning.amount ?? 0) * part),
    })
    return { ...less(row), sold: row.sold?.map(less) }
  })
  await renewRows(change, CUSTOMERS, (customer) => {
    const own = lowered.filter(({ party }) => party === customer.id)
    return own.length
      ? { ...customer, amt: Math.max(0, round(customer.amt - sum(own, ({ credited }) => credited))) }
      : undefined
  })
}

type Bill = Record<'id' | 'amount' | 'received' | 'receipted', number> & { customer: string }

/**
 * Bills and payments that were typed before their customer had a record belonged to nobody. What had been paid in advance
 * settles the customer's oldest bills.
 */
export const linkBills: Upgrade = async (change) => {
  const { sql, session } = change
  const { company } = session
  const unlinked = await sql<Bill>`select * from receivables where company = ${company} and party = ''`
  const customers = groupBy(await CUSTOMERS.all(change), ({ name }) => foldedName(name))
  for (const [name, bills] of groupBy(unlinked, ({ customer }) => foldedName(customer))) {
    const [customer, namesake] = customers.get(name) ?? []
    if (!customer || namesake) continue
    const { id } = customer
    for (const bill of bills)
      await sql`update receivables set party = ${id} where company = ${company} and id = ${bill.id}`
    const payments = (await PAYMENTS.all(change, { of: '' })).filter(({ cus }) => foldedName(cus) === name)
    await PAYMENTS.putAll(
      change,
      payments.map((payment) => ({ ...payment, party: id })),
    )
    const settled = await settleByAdvances(change, id)
    const due = sum(bills, ({ amount, received }) => amount - received) - settled
    const typed = sum(bills, ({ received, receipted }) => received - receipted)
    const before = customer.realDue ?? Math.max(0, customer.amt - customer.back)
    await CUSTOMERS.put(change, {
      ...customer,
      back: round(customer.back + toYuan(typed) + sum(payments, ({ amount }) => amount)),
      realDue: Math.max(0, round(before + toYuan(due))),
    })
  }
}

/** Answers how much it has settled, in cents. */
async function settleByAdvances(change: InCompany, party: string) {
  const { sql, session } = change
  const open = await sql<Bill>`select * from receivables
    where company = ${session.company} and party = ${party} and received < amount order by bill_date, id`
  let all = 0
  for (const payment of (await PAYMENTS.all(change, { of: party })).filter(({ advance }) => advance)) {
    let left = toCents(payment.advance)
    for (const bill of open) {
      const part = Math.min(left, bill.amount - bill.received)
      if (!part) continue
      left -= part
      bill.received += part
      await sql`update receivables set received = received + ${part}, receipted = receipted + ${part}
        where company = ${session.company} and id = ${bill.id}`
    }
    const used = toCents(payment.advance) - left
    if (!used) continue
    all += used
    await PAYMENTS.put(change, { ...payment, advance: toYuan(left) })
    const summary = `预收款 ${payment.no} ${payment.cus} 抵应收`
    await bookInUpgrade(change, { source: 'receipt', summary, debit: '2203', credit: '1122', cents: used })
  }
  return all
}
