/** What people ask for, and somebody decides: leave, overtime, another post, and punches that were missed. */
import type { View } from '../kit/page'
import type { Reply } from '../../api/contract'
import { type Stamps, WAITING } from '../../api/lists'
import { newestOf } from '../shell/behind'
import { type Mirror, mirror, windowOn } from '../shell/mirrors'

export const LEAVES = mirror('leaves')
export const OVERTIME = mirror('overtime')
export const TRANSFERS = mirror('transfers')
export const FIX_CARDS = mirror('fixCards')

interface Requests<Row> {
  /** The newest, and below them the older ones that still wait. */
  rows: Row[]
  waiting: number
  /** The button for all the others. */
  older: View
}

/** For whoever decides. */
export async function requestsIn<Row extends Stamps>(list: Mirror<Row>): Promise<Reply<Requests<Row>>> {
  const [newest, waiting] = await Promise.all([newestOf(list), windowOn(list, { during: WAITING })])
  if (!newest.ok) return newest
  if (!waiting.ok) return waiting
  const { rows, older } = newest.data
  const shown = new Set(rows.map(({ rev }) => rev))
  const others = waiting.data.rows.filter(({ rev }) => !shown.has(rev))
  return { ok: true, data: { rows: [...rows, ...others], waiting: waiting.data.rows.length, older } }
}
