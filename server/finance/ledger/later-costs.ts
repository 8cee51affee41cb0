/**
 * Books what goods turn out to have cost: their price was mistyped, or their invoice has come. Whoever has used them by now bears the
 * difference, as if that had been known from the first day.
 */
import { IN_WORK, MATERIAL, PAYABLE, SOLD_COST } from '../../../api/finance/ledger/subjects'
import { sum, toCents } from '../../../api/money'
import { numbersIn } from '../../../api/warehouse/wanted'
import { workOrdersNamed } from '../../production/orders/chained'
import { correctPicked } from '../../production/orders/given-back'
import { SHIPMENTS } from '../../sales/orders/records'
import { costingPapers, type Paper, papersOf } from '../../warehouse/papers'
import { type More, reprice, type Taken } from '../../warehouse/repriced'
import { correctLast, noteUnbooked, type Unbooked, unbookedSince } from '../../warehouse/values'
import { heldInWork, soldCostOf } from './automatic'
import { type Posting, postVoucher, type VoucherDraft, type VoucherLine } from './vouchers'

type Head = Pick<VoucherDraft, 'date' | 'summary' | 'party'>

interface Mistyped extends Head {
  sku: string
  /** What brought the goods in. */
  papers: readonly Paper[]
  /** The right price, as a multiple of the wrong one. */
  times: number
}

/** Without a `party` that is owed for them, the opening balances hold the goods at the right price already. */
export async function correctCosts(change: Posting, { sku, papers, times, ...head }: Mistyped) {
  const [first] = papers
  if (!first) return
  const more = new Map(papers.map(({ id, cost }) => [id, Math.round(toCents(cost) * (times - 1))]))
  const owed = head.party ? sum([...more.values()], (cents) => cents) : 0
  await change.sql`update stock_docs set owed = round(owed * ${times})
    where company = ${change.session.company} and sku = ${sku} and id >= ${first.id} and owed > 0`
  await correctLast(change, sku, toCents(first.cost) / first.qty, times)
  await bookLater(change, sku, more, head, [
    { code: MATERIAL, debit: owed },
    { code: PAYABLE, credit: owed },
  ])
}

/**
 * The goods of these documents have cost so much more, or what `never` came has cost nobody anything. 原材料 has that already, or gets
 * it by these `lines`, and hands on what isn't in the stock any more.
 */
export async function bookLater(
  change: Posting,
  sku: string,
  more: More,
  head: Head,
  lines: VoucherLine[] = [],
  never?: number,
) {
  const { taken } = await reprice(change, sku, more, never)
  const numbers = taken.flatMap(({ rel }) => numbersIn(rel))
  const works = await workOrdersNamed(change, numbers)
  const borne = new Map<string, number>()
  for (const paper of taken) {
    const { no, kind, rel, undo, at, cents } = paper
    const named = numbersIn(rel)
    const work = works.find((each) => named.includes(each.no))
    const order = work?.order ?? works.find((each) => !no && named.includes(each.order))?.order
    const cause = kind === '盘亏' ? 'count' : UNBOOKED[undo.split(' ')[0]!]
    if (work) await correctPicked(change, { wo: work.no, paper: no, sku, cents })
    if (order !== undefined) borne.set(order, (borne.get(order) ?? 0) + cents)
    else if (cause) await noteUnbooked(change, cause, -cents, await openMonth(change, cause, at))
    else await costProduct(change, paper, head)
  }
  const used = [...lines]
  for (const [order, cents] of borne) used.push(...(await bearersOf(change, order, cents, head)))
  used.push({ code: MATERIAL, credit: sum([...borne.values()], (cents) => cents) })
  if (used.some(({ debit, credit }) => debit || credit))
    await postVoucher(change, { ...head, source: 'purchase', lines: used, undoes: true })
}

/** An order has cost so much more. What it has taken is in production, was sold, or has gone to orders that got its goods. */
async function bearersOf(change: Posting, order: string, cents: number, head: Head): Promise<VoucherLine[]> {
  const sold = order ? await soldCostOf(change, order) : 0
  const others = order ? await goneTo(change, order) : []
  const all = sold + sum(others, (other) => other.cents) + (await heldInWork(change, order))
  const part = (of: number) => of && Math.round((cents * of) / all)
  const lines: VoucherLine[] = [{ code: SOLD_COST, debit: part(sold), memo: order }]
  for (const other of others) lines.push(...(await bearersOf(change, other.order, part(other.cents), head)))
  if (sold) await costReturned(change, order, part(sold) / sold, head)
  return [{ code: IN_WORK, debit: cents - sum(lines, ({ debit = 0 }) => debit), memo: order }, ...lines]
}

const goneTo = ({ sql, session }: Posting, order: string) => sql<{ order: string; cents: number }>`
  select other.memo as "order", cast(sum(other.debit) as bigint) as cents from fin_lines as own join fin_lines as other
    on other.company = own.company and other.voucher = own.voucher and other.code = '5001' and other.memo <> own.memo
  where own.company = ${session.company} and own.code = '5001' and own.memo = ${order} and own.credit > 0
    and other.debit > 0 group by other.memo`

/** What left the stock for no work order waits for the month's voucher, by what its papers are taken back as. */
const UNBOOKED: Record<string, Unbooked | undefined> = { shipment: 'sale', delivery: 'sale', return: 'sale' }

/** The month that bears it: that of the paper as long as its cost isn't booked, and then this one. */
async function openMonth(reading: Posting, cause: Unbooked, at: string) {
  const month = at.slice(0, 7)
  return (await unbookedSince(reading, month)).some((each) => each.cause === cause && each.month === month)
    ? month
    : undefined
}

/** What was put together of the goods has cost as much more. */
async function costProduct(change: Posting, { undo, at, cents }: Taken, head: Head) {
  const papers = undo.startsWith('assembled') ? await papersOf(change, undo, at.slice(0, 10)) : undefined
  const product = papers?.find(({ kind }) => kind === '入库')
  if (product) await bookLater(change, product.sku, new Map([[product.id, cents]]), head)
}

/** What customers gave back of an order has cost as much more as the order's sales, for each cent. */
async function costReturned(change: Posting, order: string, share: number, head: Head) {
  for (const { no, sku = '', back } of await SHIPMENTS.all(change, { of: order }))
    for (const { id, undo, at, cost } of back ? await costingPapers(change, sku) : []) {
      const cents = Math.round(toCents(cost) * share)
      if (undo !== `return ${no}` || !cents) continue
      await noteUnbooked(change, 'sale', cents, await openMonth(change, 'sale', at))
      await bookLater(change, sku, new Map([[id, cents]]), head)
    }
}
