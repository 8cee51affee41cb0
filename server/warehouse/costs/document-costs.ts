/** The stock documents of a movement, and all that tells what goods have cost and who has got them. */
import { round, sum } from '../../../api/money'
import { dayText, instantOf } from '../../../api/times'
import { DOCUMENT_KINDS, type DocumentKind } from '../../../api/warehouse/states'
import type { StockDocument } from '../../../api/warehouse/stock'
import { ROOM } from '../../base/database'
import type { InCompany } from '../../base/lists'
import type { Priced } from './values'

/** What moves the value of goods. */
export interface Costing {
  id: number
  no: string
  /** Why they moved, as `bookStock` was told. */
  reason: string
  /** The sales order that bears their cost, if any. */
  order_no: string
  /** The work order, the shipment or the purchase that has got the goods, brings them or gives them back. */
  record: string
  undo: string
  at: string
  /** In the unit of the code's oldest row; below 0 they left, and 0 is for what only changed its place. */
  moved: number
  /** What they have cost, in yuan. */
  cost: number
  /** What the work on them has cost. Wages are booked by the month, so the stock's value holds none of it. */
  work: number
  priced: Priced
}

/** Of a paper that doesn't move the value of any goods. */
export const NO_COST = {
  reason: '',
  order_no: '',
  record: '',
  moved: 0,
  cost: 0,
  work: 0,
  priced: '',
} as const

/** A document as it can be taken back, or put right. `moved` and `cost` are those of the whole. */
export interface Paper
  extends Costing, Pick<StockDocument, 'kind' | 'mat' | 'sku' | 'wh' | 'qty' | 'unit' | 'rel' | 'st'> {
  /** Where it is put right: how much has really come. Its `qty` is then only what never has; below 0, more has come. */
  left?: number
  vid: string
  /** For which record it moved, and for whom. */
  served?: string
  party?: string
}

/** What is followed along the papers of goods: what their material has cost, or the work on it. */
export type Figure = 'cost' | 'work'

/** The documents of one movement, one for each of the goods. */
export type Papers = readonly [Paper, ...Paper[]]

/** Whether goods leave by such a document. */
export const hadLeft = (kind: DocumentKind) => {
  const { out, unseen } = DOCUMENT_KINDS[kind]
  return out === true || unseen === 'out'
}

/** Who bears the cost of goods that were sold by these papers, and no longer once they are back. */
export const soldBy = ([paper]: readonly Paper[] = []) => {
  return {
    as: paper?.reason === 'sold' ? ('sold' as const) : ('sale' as const),
    order: paper?.order_no || undefined,
  }
}

/** Of its goods, so many have really come. However many of them were made, the work on them was the same. */
export const putRight = (paper: Paper, left: number): Paper => {
  const work = left && paper.reason === 'made' ? 0 : paper.work
  return { ...paper, qty: round(paper.qty - left, 6), left, work }
}

/** Which share of a record stands once these papers of it are put right, or of one of its goods: 0 where it never was. */
export function standing(papers: readonly Paper[], sku?: string) {
  const own = papers.filter((paper) => sku === undefined || paper.sku === sku)
  const left = sum(own, (paper) => paper.left ?? 0)
  return left && left / (left + sum(own, ({ qty }) => qty))
}

/** The documents of a movement, by its `undo` and the day on which it was entered, or anew on a later one. */
export async function papersOf({ sql, session }: InCompany, undo: string, day: string, last = day) {
  const [first, ...others] = await sql<Paper>`select * from stock_docs
    where company = ${session.company} and at >= ${day} and at < ${dayText(1, instantOf(last))} and undo = ${undo}
    order by id`
  return first && ([first, ...others] as const)
}

/**
 * What has moved the value of these goods, the oldest first: `since` that paper, or for one `record`. What others have done with them
 * is told by the paper with which they came back.
 */
export const costingOf = (
  { sql, session: { company } }: InCompany,
  sku: string,
  { since = 0, record = '' } = {},
) => sql<Costing>`
  select id, no, reason, order_no, record, undo, at, moved, cost, work, priced from stock_docs
  where company = ${company} and sku = ${sku} and id >= ${since} and (moved <> 0 or reason = 'outside') and (${record} = '' or record = ${record})
  order by id`

/** There, `placeAfter` finds an id below that of the paper. */
export const placeBefore = (paper: number) => paper - ROOM / 2

/** The next free id after that paper, for what is entered anew in its place. */
export async function placeAfter({ sql, session: { company } }: InCompany, paper: number) {
  const rows = await sql<{ id: number }>`
    select id from stock_docs where company = ${company} and id >= ${paper} and id < ${paper + 1000}`
  const taken = new Set(rows.map(({ id }) => id))
  let free = paper + 1
  while (taken.has(free)) free++
  return free
}

/** What these goods have added to the stock's value, in cents; below 0, what they have taken out of it. */
export const gainOf = (paper: Costing, of: Figure = 'cost') =>
  Math.round((paper.moved < 0 ? -paper[of] : paper[of]) * 100)

export const setCost = (
  { sql, session: { company } }: InCompany,
  { id, cost, work }: Pick<Costing, 'id' | Figure>,
) => sql`update stock_docs set cost = ${cost}, work = ${work} where company = ${company} and id = ${id}`
