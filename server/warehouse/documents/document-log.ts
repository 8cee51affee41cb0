/** The log of stock documents. What moves goods gets its documents from `bookStock`. */
import { DOCUMENT_KINDS } from '../../../api/warehouse/states'
import type { StockDocument } from '../../../api/warehouse/stock'
import { heard } from '../../base/hears'
import { newId } from '../../base/database'
import { momentOf } from '../../base/same-event'
import type { InCompany } from '../../base/lists'
import { nextCount } from '../../base/numbers'
import { type Costing, NO_COST } from '../costs/document-costs'
import type { Booker } from '../stock/movement'

/** How a movement is taken back, by the name with which its `undo` begins. */
export const undoOf = (undo: string) => ruleOf(undo)?.undo

function ruleOf(undo: string) {
  const [called] = undo.split(' ')
  return heard('undo').find(({ name }) => name === called)
}

/** Of what has come, some may be used by then, so its quantity is put right. What has left is taken back, and entered anew. */
export function undoableAs({ kind, undo }: Pick<StockDocument, 'kind'> & { undo: string }) {
  const rule = ruleOf(undo)
  return rule && (DOCUMENT_KINDS[kind].in && !rule.isWhole ? 'quantity' : 'whole')
}

/** A document for the log. Without a number it gets the next "W-" one, and without a handler the caller's name. */
type NewDocument = Omit<StockDocument, 'id' | 'no' | 'wh' | 'by' | 'at' | 'undoable'> &
  Partial<Pick<StockDocument, 'id' | 'no' | 'wh' | 'by' | 'at'>> & {
    vid?: string
    undo?: string
    costing?: Pick<Costing, 'reason' | 'order_no' | 'record' | 'moved' | 'cost' | 'work' | 'priced'>
    entered?: Entered
  }

/** How it was entered, for whoever enters the same on another screen. */
export interface Entered {
  /** One call of `bookStock`. */
  booking: number
  road: string
  user_id: number
  /** For which record, and for whom. */
  serves: string
  served: string
  party: string
}
const UNASKED = { booking: 0, road: '', serves: '', served: '', party: '' }

/** Logs a document by itself: a paper that moves nothing. What moves gets its documents from `bookStock`. Answers its id. */
export async function addDocument(change: Booker, document: NewDocument) {
  const { sql, session } = change
  const { kind, mat, sku, qty, unit, loc, by, rel, st } = document
  const { wh = '', vid = '', at = momentOf(change), undo = '', costing = NO_COST, id = newId() } = document
  const { in: comesIn, out: leaves, counted, unseen } = DOCUMENT_KINDS[kind]
  const { reason, order_no, record, moved, cost, work, priced } = costing
  const { entered = { ...UNASKED, user_id: session.user } } = document
  const { booking, road, user_id, serves, served, party } = entered
  if (undo && !undoOf(undo)) throw new Error(`No onUndo says how to take back "${undo}"`)
  if (undo && !comesIn && !leaves)
    throw new Error(`DOCUMENT_KINDS doesn't say whether taking back "${kind}" brings goods or removes them`)
  const no = document.no ?? (await documentNumber(change))
  await sql`insert into stock_docs (company, id, no, kind, mat, sku, qty, unit, loc, wh, handler, user_id, rel, vid, at, st, undo, reason,
      order_no, record, moved, cost, work, priced, booking, road, serves, served, party, demo)
    values (${session.company}, ${id}, ${no}, ${kind}, ${mat}, ${sku}, ${qty}, ${unit}, ${loc}, ${wh},
      ${by || session.name}, ${user_id}, ${rel}, ${vid}, ${at}, ${st}, ${undo},
      ${reason}, ${order_no}, ${record}, ${moved}, ${cost}, ${work}, ${priced}, ${booking}, ${road}, ${serves}, ${served}, ${party}, 0)`
  if (!counted && !unseen)
    await sql`insert into stock_doc_counts (company, sku, wh, loc, documents)
      values (${session.company}, ${sku}, ${wh}, ${loc}, 1)
      on conflict (company, sku, wh, loc) do update set documents = stock_doc_counts.documents + 1`
  return id
}

/** By which documents the goods of these work orders came into the stores, newest first. */
export async function receiptsOf({ sql, session }: InCompany, sku: string, works: readonly string[]) {
  const made = await sql<
    Pick<StockDocument, 'no' | 'sku' | 'mat' | 'qty' | 'unit' | 'loc' | 'wh'> & { record: string }
  >`
    select no, sku, mat, qty, unit, loc, wh, record from stock_docs
    where company = ${session.company} and sku = ${sku} and reason = 'made' and moved > 0 order by id desc`
  return made.filter(({ record }) => works.includes(record))
}

/** The next number with that prefix: "W-1000", "PR-1100". */
export async function documentNumber(change: InCompany, prefix = 'W', first = 1000) {
  return `${prefix}-${await nextCount(change, `stock ${prefix}`, first)}`
}
