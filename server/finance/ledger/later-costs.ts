/**
 * Books what goods turn out to have cost: their price was mistyped, their invoice has come, or they never were there. Whoever has got
 * them by now bears the difference, as if that had been known from the first day.
 */
import { IN_WORK, MATERIAL, PAYABLE, type SubjectCode } from '../../../api/finance/ledger/subjects'
import { groupBy } from '../../../api/groups'
import { sum, toYuan } from '../../../api/money'
import { pricedPieces } from '../../../api/production/orders/cost-rules'
import { eitherWorkOrder } from '../../production/orders/chained'
import { correctStored } from '../../production/orders/own-goods'
import { correctLost, correctPicked } from '../../production/orders/pick-costs'
import { type Costing, costingOf, papersOf, returnedTo } from '../../warehouse/costs/document-costs'
import { type More, type Never, reprice } from '../../warehouse/costs/repriced'
import { isSettled, isUnbooked, noteUnbooked, type Unbooked } from '../../warehouse/costs/values'
import { postLateCost } from './sale-vouchers'
import { dayInBooks } from './balances'
import { linesOf, postVoucher, removeVoucher, replaceVoucher, voucherOf } from './vouchers'
import type { Posting, VoucherDraft, VoucherLine } from './voucher-draft'

export interface Correction extends Pick<VoucherDraft, 'summary' | 'party'> {
  sku: string
  /** What their papers have cost more. It is owed to the `party`; without one, 原材料 has it already. */
  more?: More
  /** What of their papers was a mistake. Whoever calls this moves these goods back. */
  never?: Never
  /** Which of their papers were entered later, in the place of a mistake. */
  late?: ReadonlySet<number>
  /** All of it counts on that day. Without it, each part counts on the day of its paper. */
  date?: string
  /** The record that tells of it, such as an invoice. Once it is deleted, nothing is left of what it had changed. */
  key?: string
}

/** So much moves between two accounts, or waits for the month's voucher. */
interface Part {
  at: string
  cents: number
  to: Account | Unbooked
  from: Account
}
type Account = { code: SubjectCode; memo?: string }

const STORED: Account = { code: MATERIAL }

export async function correctCosts(change: Posting, { party, summary, date, key, ...goods }: Correction) {
  if (!goods.more?.size && !goods.never?.size && !goods.late?.size) return
  const parts = await borneBy(change, { ...goods, isOwed: Boolean(party) })
  for (const own of groupBy(parts, ({ at }) => (date ?? at).slice(0, 7)).values()) {
    const day = date ?? (await dayInBooks(change, own.at(-1)!.at.slice(0, 10)))
    await book(change, { party, summary, date: day, key, source: 'purchase', undoes: true }, own)
  }
  // An order that has left without any cost has one now.
  for (const order of new Set(parts.map(({ to }) => (typeof to === 'string' ? '' : to.memo)))) {
    if (order) await postLateCost(change, order, date)
  }
}

/** What a record has changed so far stands in the voucher of its `key`, and there is none once that is nothing. */
async function book(change: Posting, head: Omit<VoucherDraft, 'lines'>, parts: readonly Part[]) {
  const month = head.date!.slice(0, 7)
  const before = head.key ? await voucherOf(change, head.key) : undefined
  const sums = new Map<string, Account & { cents: number }>()
  const add = ({ code, memo = '' }: Account, cents: number) =>
    sums.set(`${code} ${memo}`, { code, memo, cents: (sums.get(`${code} ${memo}`)?.cents ?? 0) + cents })
  for (const line of before ? await linesOf(change, before.id) : []) add(line, line.debit - line.credit)
  const unbooked = new Map<Unbooked, number>()
  for (const { to, from, cents } of parts)
    if (typeof to === 'string') unbooked.set(to, (unbooked.get(to) ?? 0) - cents)
    else {
      add(to, cents)
      add(from, -cents)
    }
  // A month whose costs are settled stays as it is: this one bears the difference.
  const open = unbooked.size && (await isSettled(change, month)) ? undefined : month
  for (const [cause, cents] of unbooked) await noteUnbooked(change, cause, cents, open)
  const lines = [...sums.values()]
    .filter(({ cents }) => cents)
    .map(({ cents, ...account }): VoucherLine =>
      // A debt that grows is credited.
      account.code === PAYABLE ? { ...account, credit: -cents } : { ...account, debit: cents },
    )
  const draft = { ...head, lines }
  if (before && lines.length) await replaceVoucher(change, { ...before, period: month }, draft)
  else if (before) await removeVoucher(change, before.id)
  else if (lines.length) await postVoucher(change, draft)
}

/** Who has got the goods, and how much more that has cost. */
async function borneBy(
  change: Posting,
  {
    sku,
    more,
    never,
    late,
    isOwed,
  }: Pick<Correction, 'sku' | 'more' | 'never' | 'late'> & { isOwed?: boolean },
): Promise<Part[]> {
  const parts: Part[] = []
  const orders = new Map<string, Map<number, number>>()
  for (const paper of await reprice(change, sku, more, never, late)) {
    const { id, reason, order_no: memo, at, cents } = paper
    if (reason === 'issue' || reason === 'line') {
      parts.push({ at, cents, to: { code: IN_WORK, memo }, from: STORED })
      if (memo) orders.set(memo, (orders.get(memo) ?? new Map<number, number>()).set(id, cents))
      await correctPicked(change, { ...paper, sku })
      parts.push(...(await storedOf(change, paper)))
    } else if (isOwed && more?.has(id)) parts.push({ at, cents: -cents, to: STORED, from: { code: PAYABLE } })
    else if (isUnbooked(reason)) parts.push({ at, cents, to: reason, from: STORED })
    else if (reason === 'other' && !more?.has(id)) parts.push(...(await assembled(change, paper)))
  }
  for (const [order, own] of orders) parts.push(...(await passedOn(change, order, own)))
  return parts
}

/** What was put together of the goods has cost as much more. */
async function assembled(change: Posting, { undo, at, cents }: Costing & { cents: number }) {
  const papers = undo && (await papersOf(change, undo, at.slice(0, 10)))
  const product = papers && papers.find(({ moved }) => moved > 0)
  return product ? borneBy(change, { sku: product.sku, more: new Map([[product.id, cents]]) }) : []
}

/** So have the parts that a work order had made of them for the own stores since. What production holds for it is less by that. */
async function storedOf(change: Posting, { id, record, moved, cents }: Costing & { cents: number }) {
  const work = moved < 0 && record ? await eitherWorkOrder(change, record) : undefined
  if (!work?.stored) return []
  const { sku, qty } = work.stored
  const papers = (await costingOf(change, sku, { record })).filter((each) => each.id > id && each.moved > 0)
  const each = (cents * Math.min(1, qty / pricedPieces(work))) / sum(papers, (paper) => paper.moved)
  const more = new Map(papers.map((paper) => [paper.id, Math.round(each * paper.moved)]))
  if (!more.size) return []
  await correctStored(change, work.no, toYuan(sum([...more.values()])))
  return borneBy(change, { sku, more })
}

interface Held {
  voucher: number
  at: string
  source: string
  code: SubjectCode
  memo: string
  cents: number
}

/**
 * Production has got so much more for an order since these papers. Each of its deliveries has taken its share of that, and so have the
 * orders that got its goods.
 */
async function passedOn(change: Posting, order: string, since: More): Promise<Part[]> {
  const { sql, session } = change
  const lines = await sql<Held>`
    select voucher, vdate as at, source, code, memo, debit - credit as cents from fin_lines as line
    join fin_vouchers as own on own.company = line.company and own.id = line.voucher
    where line.company = ${session.company} and voucher in (
      select voucher from fin_lines where company = ${session.company} and code = '5001' and memo = ${order})
    order by voucher, place`
  const parts: Part[] = []
  const here: Account = { code: IN_WORK, memo: order }
  const isHere = ({ code, memo }: Account) => code === here.code && memo === order
  const [held, sold] = [
    { cents: 0, more: 0 },
    { cents: 0, more: 0 },
  ]
  const left = new Map(since)
  // How much more the sales have cost, since that voucher.
  const dearer: [since: number, cents: number][] = []
  for (const [voucher, own] of groupBy(lines, (line) => line.voucher)) {
    for (const [id, cents] of left) if (id < voucher && left.delete(id)) held.more += cents
    for (const { at, code, memo, cents } of own[0]!.source === 'sale_cost'
      ? own.filter((line) => !isHere(line))
      : []) {
      // What other orders have handed on is told by theirs. What comes back from the sales is on its way in the other direction.
      const from = cents * held.cents > 0 ? held : sold
      if (!from.cents || (cents < 0 && code === IN_WORK)) continue
      const part = Math.round((from.more * cents) / from.cents)
      held.more -= part
      parts.push({ at, cents: part, to: { code, memo }, from: here })
      await correctLost(change, order, voucher, part)
      if (code !== IN_WORK) {
        sold.more += part
        sold.cents += cents
        dearer.push([voucher, sold.more])
      }
      // Two orders of which one has given the other's goods back would pass on nothing for ever.
      else if (part) parts.push(...(await passedOn(change, memo, new Map([[voucher, part]]))))
    }
    held.cents += sum(own, (line) => (isHere(line) ? line.cents : 0))
  }
  // Customers have given back their share of that.
  for (const { sku, id, undo = '', share } of sold.more ? await returnedTo(change, order) : []) {
    const [, more = 0] = dearer.findLast(([voucher]) => voucher < id) ?? []
    const own = Math.round(more * share)
    await correctLost(change, order, undo.split(' ')[1]!, own)
    parts.push(...(await borneBy(change, { sku, more: new Map([[id, own]]) })))
  }
  return parts
}
