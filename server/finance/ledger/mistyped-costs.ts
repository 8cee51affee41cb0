/** Books what a mistyped price has changed: whoever has the goods by now bears the difference, as if the right one had been typed. */
import { IN_WORK, MATERIAL, PAYABLE, SOLD_COST } from '../../../api/finance/ledger/subjects'
import { sum } from '../../../api/money'
import { numbersIn } from '../../../api/warehouse/wanted'
import { workOrdersNamed } from '../../production/orders/chained'
import { correctPicked } from '../../production/orders/given-back'
import { reprice } from '../../warehouse/repriced'
import type { Paper } from '../../warehouse/undoing'
import { repriceUninvoiced } from '../../warehouse/uninvoiced'
import { noteUnbooked, type Unbooked } from '../../warehouse/values'
import { heldInWork, soldCostOf } from './automatic'
import { type Posting, postVoucher, type VoucherDraft, type VoucherLine } from './vouchers'

interface Mistyped extends Pick<VoucherDraft, 'date' | 'summary' | 'party'> {
  sku: string
  /** What brought the goods in. */
  papers: readonly Paper[]
  /** The right price, as a multiple of the wrong one. */
  times: number
}

/** Without a `party` that is owed for them, the opening balances hold the goods at the right price already. */
export async function correctCosts(change: Posting, { sku, papers, times, ...head }: Mistyped) {
  if (!papers.length) return
  const { party } = head
  const { stock, taken } = await reprice(change, sku, papers, times)
  const works = await workOrdersNamed(
    change,
    taken.flatMap(({ rel }) => numbersIn(rel)),
  )
  const borne = new Map<string, number>()
  for (const { no: paper, kind, rel, undo, at, cents } of taken) {
    const work = works.find(({ no }) => numbersIn(rel).includes(no))
    const cause = kind === '盘亏' ? 'count' : UNBOOKED[undo.split(' ')[0]!]
    if (work) {
      await correctPicked(change, { wo: work.no, paper, sku, cents })
      borne.set(work.order, (borne.get(work.order) ?? 0) + cents)
    } else if (cause) await noteUnbooked(change, cause, -cents, at.slice(0, 7))
  }
  const lines: VoucherLine[] = []
  for (const [order, cents] of borne) {
    const sold = Math.round(cents * (await soldShare(change, order)))
    lines.push({ code: SOLD_COST, debit: sold, memo: order })
    lines.push({ code: IN_WORK, debit: cents - sold, memo: order })
  }
  const owed = party ? stock + sum(taken, ({ cents }) => cents) : 0
  if (party) await repriceUninvoiced(change, party.id ?? '', sku, owed)
  lines.push({ code: MATERIAL, debit: owed - sum(lines, ({ debit = 0 }) => debit) })
  lines.push({ code: PAYABLE, credit: owed })
  if (lines.some(({ debit, credit }) => debit || credit))
    await postVoucher(change, { ...head, source: 'purchase', lines, undoes: true })
}

/** What left the stock for no work order waits for the month's voucher, by what its papers are taken back as. */
const UNBOOKED: Record<string, Unbooked | undefined> = { shipment: 'sale', delivery: 'sale', return: 'sale' }

/** How much of an order's cost has left with its deliveries. */
async function soldShare(reading: Posting, order: string) {
  const sold = order ? await soldCostOf(reading, order) : 0
  return sold && sold / (sold + (await heldInWork(reading, order)))
}
