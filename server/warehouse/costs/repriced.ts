/**
 * Goods turn out to have cost something else: their price was mistyped, their invoice tells another one, or a tax that is deducted, or
 * they never came. Each paper since then has taken its share of that, so the papers tell who has got it: they are gone through once
 * more, beside what was reckoned then. Of 10 at ¥20 and 10 at ¥200, an order took 5 for ¥550. Had the second price been ¥20, too, these
 * were ¥100: of the ¥1,800 less, the order gets ¥450, and the stock the rest.
 */
import { sum } from '../../../api/money'
import type { InCompany } from '../../base/lists'
import { type Costing, costingOf, gainOf, setCost } from './document-costs'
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
  const papers = await costingOf(change, sku, { since: first })
  const present = await valueOf(change, sku)
  const begin: Value = {
    qty: present.qty - sum(papers, ({ moved }) => moved),
    cents: Math.round(present.cents - sum(papers, gainOf)),
    last: await lastPriceBefore(change, sku, first),
  }
  let [was, now, left] = [begin, begin, 0]
  const taken: Taken[] = []
  // By record: how much more the goods have cost that it has got.
  const dearer = new Map<string, number>()
  for (const paper of papers) {
    const { id, moved, priced, reason, record } = paper
    const [gain, isNever, before] = [gainOf(paper), never.includes(id), dearer.get(record) ?? 0]
    const isTold = isNever || more.has(id)
    let own = more.get(id) ?? 0
    if (!isTold && !priced) {
      // What was used before anything else had come was of these goods, which are entered anew.
      const isUnknown = never.length > 0 && now.cents <= 0 && !now.last
      own = isUnknown ? 0 : Math.round(gainBy(now, moved) - gainBy(was, moved))
    } else if (!isTold && moved > 0 && before && record && reason !== 'purchase') {
      // What comes back from a record brings back its share of what that has got.
      const got = (await costingOf(change, sku, { record })).filter((each) => each.id < id)
      const cost = -sum(got, gainOf) - before
      if (cost > 0) own = Math.round((gain * before) / cost)
    }
    dearer.set(record, before - own)

    if (own && !isNever) taken.push({ ...paper, cents: -own })
    if (own) await setCost(change, paper, Math.abs(gain + own) / 100)
    const [then, since] = [gain, gain + own].map((cents) => (priced ? cents : undefined))
    was = { ...valueAfter(was, moved, then), cents: was.cents + gain }
    if (isNever) left += gain + own
    else now = { ...valueAfter(now, moved, since), cents: now.cents + gain + own }
  }
  const cents = present.cents + Math.round(now.cents + left - was.cents)
  await storeValue(change, sku, { ...present, cents, last: now.last })
  return taken
}

const gainBy = (value: Value, moved: number) => valueAfter(value, moved).cents - value.cents
