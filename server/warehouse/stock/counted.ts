/** What stock counts have found of some goods, for whoever enters only later what had come before. */
import { figureText } from '../../../api/money'
import { instantOf, monthBefore, shortDay, thisMonth } from '../../../api/times'
import type { StockCount } from '../../../api/warehouse/counts'
import { COUNT_STATES, DOCUMENT_KINDS } from '../../../api/warehouse/states'
import { firstIdAt, ROOM, states } from '../../base/database'
import { type InCompany, list } from '../../base/lists'
import { FOUND, isSame } from '../../base/same-event'
import { demoCounts } from '../demo'
import { isOwnEvent } from './moved-lately'
import type { Booker, Movement, StockLine } from './movement'
import { stockAt } from './rows'
import { inStockUnit } from './units'

export const STOCK_COUNTS = list('counts', {
  key: 'no',
  read: { module: 'wms' },
  open: ({ st }) => COUNT_STATES[st].undecided === true,
  demo: demoCounts,
})

export const COUNTED = states(DOCUMENT_KINDS, 'counted')

export const countedAt = ({ since, at }: StockCount) => since ?? instantOf(at)

type Goods = Pick<StockLine, 'sku' | 'wh'>

export const isOf = (diff: Goods, { sku, wh }: Goods) => diff.sku === sku && diff.wh === wh

interface Counted extends Pick<StockCount, 'no'> {
  /** How many more of the goods it has found than there should have been; below 0, how many fewer. */
  more: number
  /** Its first document of these goods; 0 while nobody has decided about it. */
  id: number
}

/** The counts that differed for these goods and were decided after that document, the oldest first, and the one that waits for it. */
export async function countsOf(reading: InCompany, goods: Goods, since: number) {
  const { sql, session } = reading
  // What a company's first count has taken in was there before.
  const counts = await sql<Counted>`
    select no, min(id) as id, sum(case when reason <> 'count' then 0 when kind = '盘亏' then -qty else qty end) as more
    from stock_docs where company = ${session.company} and sku = ${goods.sku} and wh = ${goods.wh} and id > ${since}
      and kind in ${COUNTED} and qty > 0 group by no order by min(id)`
  const waiting = (await STOCK_COUNTS.open(reading)).flatMap(({ no, diffs }) => {
    const found = diffs.find((diff) => isOf(diff, goods))
    return found ? { no, more: found.diff, id: 0 } : []
  })
  return [...counts, ...waiting]
}

/** Whether so many can't have left that store. What a count has missed may have done so before it. */
export const isLacking = async (reading: InCompany, row: Goods & { qty: number }, wanted: number) =>
  wanted > row.qty && !(await countsOf(reading, row, 0)).some(({ more }) => more < 0)

/**
 * Which of these goods have moved earlier than others, and in which place: all where a paper is entered anew. Where it comes late, a
 * count may have found its goods already, or missed them. Only who enters them knows, and is asked once.
 */
export async function movedBefore(
  change: Booker,
  entered: readonly StockLine[],
  movement: Movement,
): Promise<{ place?: number; before: readonly StockLine[] }> {
  const { entry } = change
  // Of those that `findMissed` has found, the count knows.
  const lines = entered.filter(({ sku }) => !entry?.own.has(`${FOUND} ${sku}`))
  if (entry?.paper) return { place: entry.paper, before: lines }
  const since = firstIdAt(instantOf(`${monthBefore(thisMonth())}-01`))
  const found = []
  for (const line of entry && movement.serves?.kind !== 'count' ? lines : []) {
    const row = line.qty && isOwnEvent(line, lines, movement) && (await stockAt(change, line.sku, line.wh))
    const last = row && (await countsOf(change, row, since)).at(-1)
    // A few pieces too many are no delivery.
    if (!last || last.more / (await inStockUnit(change, line, row)) < 0.5) continue
    const { no, more } = last
    const count = (await STOCK_COUNTS.get(change, no))!
    const goods = `${more > 0 ? '多盘出' : '少了'}「${row.name}」${figureText(Math.abs(more))} ${row.unit}`
    found.push({ line, count, goods, id: `${no} ${row.sku}` })
  }
  if (!found.length) return { before: [] }
  const counts = new Set(found.map(({ count: { no, at } }) => `${no}（${shortDay(at)}）`))
  const isThis = await isSame(change, {
    id: `${FOUND} ${found.map(({ id }) => id).join(' ')}`,
    question: `盘点单 ${[...counts].join('、')}${found.map(({ goods }) => goods).join('、')}。现在登记的就是这批货吗？`,
    same: '是，在盘点之前',
    other: '不是，是另外的货',
  })
  const place = firstIdAt(Math.min(...found.map(({ count }) => countedAt(count)))) - ROOM
  return isThis ? { place, before: found.map(({ line }) => line) } : { before: [] }
}
