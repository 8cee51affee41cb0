/**
 * Goods turn out to have cost something else: their price was mistyped, their invoice tells another one, or a tax that is deducted, or
 * they never came. Each paper since then has taken its share of that, so the papers tell who has got it: they are gone through once
 * more, beside what was reckoned then. Of 10 at ¥20 and 10 at ¥200, an order took 5 for ¥550. Had the second price been ¥20, too, these
 * were ¥100: of the ¥1,800 less, the order gets ¥450, and the stock the rest.
 */
import { round, sum } from '../../../api/money'
import { type InCompany, nextVersion } from '../../base/lists'
import { type Costing, costingOf, type Figure, gainOf, placeAfter, setCost } from './document-costs'
import { isKnown, lastPriceBefore, storeValue, type Value, valueAfter, valueOf } from './values'

/** By the id of a paper: how much more its goods have cost, in cents. */
export type More = ReadonlyMap<number, number>

/** So much more has left the stock by a later paper, in cents; below 0, has come back. */
export type Taken = Costing & { cents: number }

/** By the id of a paper: how much of its goods never moved, and the cents that they have added to the stock's value. */
type Never = ReadonlyMap<number, { moved: number; cents: number }>

export interface Repriced {
  sku: string
  more?: More
  /** What of their papers was a mistake. Whoever calls this moves these goods back, at their cost. */
  never?: Never
  /** Which papers were entered later, in the place of a mistake. They have moved their goods at the cost of that place. */
  late?: ReadonlySet<number>
  of?: Figure
}

const NOTHING = { moved: 0, cents: 0 }

/** The stock is worth as much as if that had been known then. Answers who has got the difference. */
export async function reprice(
  change: InCompany,
  { sku, more = new Map(), never = new Map(), late = new Set(), of = 'cost' }: Repriced,
): Promise<Taken[]> {
  const first = Math.min(...more.keys(), ...never.keys(), ...late)
  if (first === Infinity) return []
  const { papers, held, begin } = await valueBefore(change, sku, first, of)
  const gainIn = (paper: Costing) => gainOf(paper, of)
  /** What each paper had moved and added then, and what it should have. */
  const [then, now] = [new Map<number, typeof NOTHING>(), new Map<number, typeof NOTHING>()]
  /** The records of which a paper has changed. */
  const changed = new Set<string>()
  // What the stock was worth after each paper: as it was reckoned then, and as it should have been.
  let [reckoned, right] = [begin, begin]
  let toMoveBack = 0
  const taken: Taken[] = []

  /** How much more a paper adds to the stock's value, where nobody has told that of itself. So much of its goods `stays`. */
  async function followingFor(paper: Costing, stays: number, back: number) {
    const { id, moved, priced, reason, record } = paper
    if (!priced) {
      // What was used before anything else had come was of these goods, which are entered anew.
      if (!stays || late.has(id) || (never.size && right.qty <= 0 && !isKnown(right))) return 0
      const gain = isKnown(reckoned) ? gainBy(reckoned, moved) : gainIn(paper)
      return Math.round(gainBy(right, stays) + back - gain)
    }
    if (moved <= 0 || !record || reason === 'purchase' || reason === 'made') return 0
    if (!late.has(id) && !changed.has(record)) return 0
    // What comes back from a record brings back its share of what that has got.
    const own = await costingOf(change, sku, { record })
    const got = own.filter((each) => each.id < id && each.reason !== 'made')
    const shareOf = (known: typeof now) => {
      const all = got.map((each) => known.get(each.id) ?? { moved: each.moved, cents: gainIn(each) })
      const qty = sum(all, (each) => each.moved)
      return qty < 0 ? Math.round((moved * sum(all, ({ cents }) => cents)) / qty) : undefined
    }
    const [share, was] = [shareOf(now), late.has(id) ? gainIn(paper) : shareOf(then)]
    return share === undefined || was === undefined ? 0 : share - was
  }

  for (const paper of papers) {
    const { id, moved } = paper
    const mistake = never.get(id) ?? NOTHING
    const stays = round(moved - mistake.moved, 6)
    const extra = more.get(id) ?? (await followingFor(paper, stays, mistake.cents))
    const gain = gainIn(paper)
    const rightGain = gain + extra - mistake.cents
    // What the invoice of a mistake has told is in the books.
    if (extra && !(more.has(id) && (never.has(id) || late.has(id)))) taken.push({ ...paper, cents: -extra })
    const cost = (moved < 0 ? -rightGain : rightGain) / 100
    if (extra || never.has(id)) await setCost(change, { ...paper, [of]: cost })
    if (extra || never.has(id) || late.has(id)) changed.add(paper.record)
    then.set(id, late.has(id) ? NOTHING : { moved, cents: gain })
    now.set(id, { moved: stays, cents: rightGain })
    if (!late.has(id)) reckoned = afterPaper(reckoned, paper, gain, of)
    toMoveBack += mistake.cents
    if (stays || !moved) right = afterPaper(right, { ...paper, moved: stays }, rightGain, of)
  }
  const cents = Math.round(right.cents + toMoveBack)
  const worth = of === 'cost' ? { cents, last: right.last } : { work: cents }
  await storeValue(change, sku, { ...held, ...worth })
  // Reports on what goods have cost are reckoned again.
  await nextVersion(change, 'stock')
  return taken
}

/** What these goods were worth after that paper. Answers nothing where so many of them came only later. */
export async function valueThen(change: InCompany, sku: string, paper: number, moved: number) {
  const { papers, begin } = await valueBefore(change, sku, await placeAfter(change, paper), 'cost')
  let left = round(begin.qty + moved, 6)
  const isThere = left >= 0 && papers.every((each) => (left = round(left + each.moved, 6)) >= 0)
  return moved > 0 || isThere ? begin : undefined
}

/** What these goods were worth before that paper, and what has moved them since. */
async function valueBefore(change: InCompany, sku: string, paper: number, of: Figure) {
  const papers = await costingOf(change, sku, { since: paper })
  const held = await valueOf(change, sku)
  const present = of === 'cost' ? held : { ...held, cents: held.work, last: 0 }
  const begin: Value = {
    qty: round(present.qty - sum(papers, ({ moved }) => moved), 6),
    cents: round(present.cents - sum(papers, (each) => gainOf(each, of))),
    last: of === 'cost' ? await lastPriceBefore(change, sku, paper) : 0,
  }
  return { papers, held, begin }
}

const gainBy = (value: Value, moved: number) => valueAfter(value, moved).cents - value.cents

/** An empty shelf remembers what its goods had cost, but not the work on them. */
const afterPaper = (value: Value, { moved, priced }: Costing, gain: number, of: Figure): Value => ({
  ...valueAfter(value, moved, priced || of === 'work' ? gain : undefined),
  cents: value.cents + gain,
})
