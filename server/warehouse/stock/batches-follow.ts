/** The batches and the origins of goods follow what `bookStock` has moved. */
import { sum } from '../../../api/money'
import { rest } from '../../../api/purchasing/amounts'
import { LINE_STORE } from '../../../api/warehouse/rules'
import type { InCompany } from '../../base/lists'
import {
  broughtBy,
  drawBatches,
  type Leaving,
  moveBatches,
  receiveBatch,
  returnToBatches,
  takeOffBatch,
} from './batches'
import { UNKNOWN_ORIGIN, moveOrigins, noteArrival, noteLeaving, noteUndone } from './origins'
import { shelvesOf } from './shelves'
import { rowsOf } from './rows'
import type { Booker, Movement, StockLine } from './movement'

/** What a line has moved, in the unit in which its batches are kept. */
interface Moved extends Pick<Leaving, 'held' | 'usable' | 'bad'> {
  name: string
  qty: number
  /** How much of them the store still has. */
  left: number
  /** The goods stay the company's. */
  stays?: true
}

/** Answers the number of the batch that came in, if any, and the batches to which goods have returned. */
export async function batchesFollow(
  change: Booker,
  { sku, wh, batch, batched }: StockLine,
  { name, qty, left, stays, ...condition }: Moved,
  movement: Movement,
) {
  const { as, no = '', rel: why, serves, shipment, undoes, back } = movement
  const rel = `${no} ${why}`.trim()
  const record = shipment ?? serves?.no ?? ''
  // What is bought is for nobody yet.
  const cause = { rel, record: as === 'purchase' ? '' : record }
  const own = typeof batch === 'number' ? batch : undefined
  // What a count misses, or has found before its paper came, had no batch, if that can be.
  const there = sum(condition.held, (each) => ([wh, ''].includes(each.wh) ? each.qty : 0))
  const gone = as === 'count' ? Math.min(-qty, rest(there, left)) : -qty
  const drawn = await drawBatches(change, { wh, qty: gone, batch: own, ...condition, ...cause })
  const made =
    typeof batch === 'object'
      ? await receiveBatch(change, { ...batch, ...cause, sku, qty, wh }, { name })
      : undefined
  if (!qty || wh === LINE_STORE || stays) return { batch: made }
  await noteOrigin(change, { sku, wh, qty, batched, record }, { drawn, made }, movement)
  const from = undoes ? { no, rel: `${no} 撤回` } : back && { no: back, rel: `${why} ${no}` }
  const returned = from && qty > 0 ? await returnToBatches(change, { ...from, sku, wh, qty }) : []
  return { batch: made, returned }
}

/** Keeps where goods have come from, and for whom they leave. */
async function noteOrigin(
  change: Booker,
  { batched, record, ...goods }: Pick<StockLine, 'sku' | 'wh' | 'qty' | 'batched'> & { record: string },
  { drawn, made = '' }: { drawn: { batch_no: string; qty: number }[]; made?: string },
  { as, no: paper = '', rel, serves, undoes }: Movement,
): Promise<unknown> {
  if (batched === 'undone') {
    const { sku, wh } = goods
    const brought = undoes && goods.qty < 0 ? await broughtBy(change, { no: paper, sku }) : []
    const gone = await noteUndone(change, goods, record, brought)
    // Somebody may have given them a batch since.
    for (const part of undoes ? gone : [])
      await takeOffBatch(change, { ...part, sku, wh, rel: `${rel} ${paper}`, record })
    // Some of these may have been carried to another store, or are on their way there, which have others instead.
    for (const shelf of gone.length ? await shelvesOf(change, await rowsOf(change, sku)) : [])
      if (shelf.wh !== wh) await goodsFollow(change, sku, shelf.wh)
    return
  }
  // What a work order gives back still comes from its purchases.
  if (as === 'issue' && goods.qty > 0 && !made) return noteUndone(change, goods, record)
  if (goods.qty < 0) {
    const leaving = { ...goods, qty: -goods.qty, batches: drawn }
    return noteLeaving(change, { ...leaving, usedBy: record, paper })
  }
  const isBrought = serves?.kind === 'purchase' || serves?.kind === 'work'
  const origin = as === 'opening' ? UNKNOWN_ORIGIN : isBrought ? record : ''
  return noteArrival(change, { ...goods, origin, batch_no: made })
}

/**
 * Goods that have changed their place keep their batches and origins: in the warehouse that received them, or on the
 * transfer that carries them.
 */
export async function goodsFollow(change: InCompany, sku: string, to: string) {
  const shelves = await shelvesOf(change, await rowsOf(change, sku))
  await moveBatches(change, sku, shelves, to)
  await moveOrigins(change, sku, shelves, to)
}
