/**
 * Books what goods turn out to have cost: their price was mistyped, their invoice has come, or they never were there. Whoever has got
 * them by now bears the difference, as if that had been known from the first day.
 */
import { IN_WORK, MATERIAL, PAYABLE, SOLD_COST, type SubjectCode } from '../../../api/finance/ledger/subjects'
import { groupBy } from '../../../api/groups'
import { nextVersion } from '../../base/lists'
import { costOfMade } from '../../production/orders/made-goods'
import { correctPicked } from '../../production/orders/pick-costs'
import { type Costing, type Figure, papersOf } from '../../warehouse/costs/document-costs'
import { type More, reprice, type Repriced } from '../../warehouse/costs/repriced'
import { isSettled, isUnbooked, noteUnbooked, type Unbooked } from '../../warehouse/costs/values'
import { postRestOf } from './sale-vouchers'
import { dayInBooks } from './balances'
import { linesOf, postVoucher, removeVoucher, replaceVoucher, voucherOf } from './vouchers'
import type { Posting, VoucherDraft, VoucherLine } from './voucher-draft'

export interface Correction extends Pick<VoucherDraft, 'summary' | 'party'>, Omit<Repriced, 'of'> {
  /** What their papers have cost more. It is owed to the `party`; without one, 原材料 has it already. */
  more?: More
  /** By how much more the work on them has cost. */
  work?: More
  /** All of it counts on that day. Without it, each part counts on the day of its paper. */
  date?: string
  /** The record that tells of it, such as an invoice. Once it is deleted, nothing is left of what it had changed. */
  key?: string
  /** The work orders that have led to it. Those that make something of each other's goods would pass on their costs for ever. */
  by?: string[]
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

/**
 * What a work order has made costs what that has drawn by now, and whoever has got its goods bears the difference: on that day, if any. `of`
 * names the goods that it has drawn and that have got another cost.
 */
export async function costMade(change: Posting, no: string, date?: string, by: string[] = [], of = '') {
  const made = await costOfMade(change, no)
  // What mends goods of its own kind follows only the papers before it, so that ends.
  if (by.includes(no) && made.sku !== of) return
  await correctCosts(change, { ...made, summary: `${no} 的材料成本`, date, by: [...by, no] })
}

/** So does what others have done for an order. */
export async function costOrders(change: Posting, lines: readonly VoucherLine[], date?: string) {
  for (const order of new Set(lines.map(({ code, memo }) => (code === IN_WORK && memo) || ''))) {
    if (!order) continue
    const works = await change.sql<{ record: string }>`select distinct record from stock_docs
      where company = ${change.session.company} and order_no = ${order} and order_no <> '' and reason = 'made'`
    for (const { record } of works) await costMade(change, record, date)
    await postRestOf(change, order, date)
    // Its profit is reckoned again.
    await nextVersion(change, 'stock')
  }
}

export async function correctCosts(
  change: Posting,
  { party, summary, date, key, by, work, ...goods }: Correction,
) {
  const drawn = new Set<string>()
  const parts = await borneBy(change, goods, drawn, Boolean(party))
  // Wages are booked by the month, so the books hear nothing of these.
  await borneBy(change, { sku: goods.sku, more: work, of: 'work' }, drawn)
  for (const own of groupBy(parts, ({ at }) => (date ?? at).slice(0, 7)).values()) {
    const day = date ?? (await dayInBooks(change, own.at(-1)!.at.slice(0, 10)))
    await book(change, { party, summary, date: day, key, source: 'purchase', undoes: true }, own)
  }
  for (const no of drawn) await costMade(change, no, date, by, goods.never ? '' : goods.sku)
  for (const order of new Set(parts.map(({ to }) => (typeof to === 'string' ? '' : to.memo))))
    if (order) await postRestOf(change, order, date)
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
  goods: Repriced,
  drawn: Set<string>,
  isOwed = false,
): Promise<Part[]> {
  const { sku, more, of } = goods
  const parts: Part[] = []
  for (const paper of await reprice(change, goods)) {
    const { id, reason, order_no: memo, record, at, cents } = paper
    if (reason === 'issue' || reason === 'line') {
      await correctPicked(change, { ...paper, sku }, of)
      if (record) drawn.add(record)
    }
    if (memo || ['issue', 'line', 'made'].includes(reason))
      parts.push({ at, cents, to: { code: reason === 'sold' ? SOLD_COST : IN_WORK, memo }, from: STORED })
    else if (isOwed && more?.has(id)) parts.push({ at, cents: -cents, to: STORED, from: { code: PAYABLE } })
    else if (isUnbooked(reason)) parts.push({ at, cents, to: reason, from: STORED })
    else if (reason === 'other' && !more?.has(id)) parts.push(...(await assembled(change, paper, drawn, of)))
  }
  return parts
}

/** What was put together of the goods has cost as much more. */
async function assembled(
  change: Posting,
  { no, undo, at, cents }: Costing & { cents: number },
  drawn: Set<string>,
  of?: Figure,
) {
  const papers = undo && (await papersOf(change, undo, at.slice(0, 10)))
  const product = papers && papers.find((paper) => paper.no === no && paper.moved > 0)
  return product ? borneBy(change, { sku: product.sku, more: new Map([[product.id, cents]]), of }, drawn) : []
}
