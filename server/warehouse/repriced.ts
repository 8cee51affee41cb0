/**
 * Goods turn out to have cost something else: their price was mistyped, their invoice tells another one, or a tax that is deducted, or
 * they never came. Each paper since then has taken its share of that, so the papers tell who has got it: they are gone through once
 * more, beside what was reckoned then.
 */
import { sum } from '../../api/money'
import type { InCompany } from '../base/lists'
import { type Costing, costingSince, gainOf, gotBefore, setCost } from './papers'
import { lastPriceBefore, storeValue, type Value, valueAfter, valueOf } from './values'

/** By the id of a paper: how much more its goods have cost, in cents. */
export type More = ReadonlyMap<number, number>

/** So much more has left the stock by a later paper, in cents; below 0, has come back. */
export type Taken = Costing & { cents: number }

/**
 * The stock is worth as much as if that had been known then. What `never` came or left still has to be moved back by somebody, at its
 * cost.
 */
export async function reprice(
  change: InCompany,
  sku: string,
  more: More = new Map(),
  never: readonly number[] = [],
): Promise<Taken[]> {
  const first = Math.min(...more.keys(), ...never)
  const papers = await costingSince(change, sku, first)
  const present = await valueOf(change, sku)
  const begin: Value = {
    qty: present.qty - sum(papers, ({ moved }) => moved),
    cents: Math.round(present.cents - sum(papers, gainOf)),
    last: await lastPriceBefore(change, sku, first),
  }
  let [was, now, left] = [begin, begin, 0]
  const taken: Taken[] = []
  // By record: what it has got, and how much more that has cost.
  const records = new Map<string, { cost: number; more: number; isWhole?: true }>()
  for (const paper of papers) {
    const { id, moved, priced, reason, record } = paper
    const [gain, isOwn] = [gainOf(paper), more.has(id) || never.includes(id)]
    const got = records.get(record) ?? { cost: 0, more: 0 }
    let own = more.get(id) ?? 0
    if (!isOwn && !priced) own = Math.round(gainBy(now, moved) - gainBy(was, moved))
    else if (!isOwn && moved > 0 && record && reason !== 'purchase') {
      // What comes back from a record brings back its share of what that has got.
      if (!got.isWhole) got.cost += await gotBefore(change, sku, record, first)
      got.isWhole = true
      if (got.cost > 0) own = Math.round((gain * got.more) / got.cost)
    }
    records.set(record, { ...got, cost: got.cost - gain, more: got.more - own })

    if (own && !never.includes(id)) taken.push({ ...paper, cents: -own })
    if (own) await setCost(change, paper, Math.abs(gain + own) / 100)
    const [before, after] = [gain, gain + own].map((cents) => (priced ? cents : undefined))
    was = { ...valueAfter(was, moved, before), cents: was.cents + gain }
    if (never.includes(id)) left += gain + own
    else now = { ...valueAfter(now, moved, after), cents: now.cents + gain + own }
  }
  const cents = present.cents + Math.round(now.cents + left - was.cents)
  await storeValue(change, sku, { ...present, cents, last: now.last })
  return taken
}

const gainBy = (value: Value, moved: number) => valueAfter(value, moved).cents - value.cents
