/**
 * What was entered wrongly is taken back: its goods lie where they did, at their cost, with their batches and origins. Each
 * subsystem that books goods says here how the record follows for which they moved.
 */
import { figureText } from '../../api/numbers'
import { ById } from '../../api/schemas'
import { dayText, instantOf } from '../../api/times'
import type { DocumentsApi, StockDocument } from '../../api/warehouse/stock'
import { audit } from '../base/audit'
import { type Endpoints, refuse } from '../base/endpoints'
import type { Acting, InCompany } from '../base/lists'
import { returnToBatches } from './batches'
import { forgetMoved } from './moved-lately'
import { bookStock, type Movement } from './stock'

const TAKEN_BACK = '已撤回'

/** A document as it can be taken back. */
export interface Paper extends Pick<
  StockDocument,
  'id' | 'no' | 'kind' | 'mat' | 'sku' | 'wh' | 'qty' | 'unit' | 'rel' | 'at'
> {
  vid: string
  undo: string
  cost: number
}

/** The documents of one movement, one for each of the goods. */
export type Papers = readonly [Paper, ...Paper[]]

/** `record` is the one that the movement's `undo` named. */
type Undo = (change: Acting, record: string, papers: Papers) => Promise<unknown>

const all = new Map<string, Undo>()

/** Says how a movement is taken back whose `undo` begins with this name. It refuses what the record doesn't allow any more. */
export const onUndo = (name: string, undo: Undo) => void all.set(name, undo)

export const undoing: Endpoints<Pick<DocumentsApi, 'POST /wms/doc/undo'>> = {
  'POST /wms/doc/undo': {
    right: { module: 'wms', edit: true },
    body: ById,
    async run(change) {
      const { sql, session, body } = change
      const [meant] = await sql<Paper>`
        select * from stock_docs where company = ${session.company} and id = ${body.id}`
      const { no, at, undo } = meant ?? refuse('单据不存在')
      const day = at.slice(0, 10)
      const [name = '', record = ''] = undo.split(' ')
      const takeBack = all.get(name) ?? refuse('这张单据不能撤回，或已经撤回')
      const [first, ...others] = await sql<Paper>`select * from stock_docs
        where company = ${session.company} and at >= ${day} and at < ${dayText(1, instantOf(day))} and no = ${no}
          and undo = ${undo} order by id`
      // Nobody is asked whether it is the same as what a colleague has entered.
      const own = { ...change, entry: undefined }
      await takeBack(own, record, [first!, ...others])
      const goods = [first!, ...others].map(({ mat, qty, unit }) => `${mat} ${figureText(qty)}${unit}`)
      await audit(change, '撤回单据', `${no} ${goods.join('、')}`)
      return null
    },
  },
}

/** Moves the goods of these documents back, which then say so. `movement` is the one by which they had moved. */
export async function moveBack(
  change: Acting,
  papers: Papers,
  movement: Omit<Movement, 'no' | 'rel' | 'undo'>,
) {
  const [{ no, rel }] = papers
  const moved = papers.filter(({ kind }) => kind === '入库' || kind === '出库')
  const lines = moved.map(({ kind, mat, sku, wh, qty, unit, cost }) => {
    if (kind === '出库') return { sku, wh, unit, qty, paid: cost, batched: 'undone' as const }
    const short = (held: number) =>
      `${mat} 只剩 ${held} ${unit}，这张单据的货已有一部分出库。\n请先按实际数量补录一张，再撤回这张`
    return { sku, wh, unit, qty: -qty, paid: -cost, batched: 'undone' as const, short }
  })
  if (lines.length) await bookStock(change, lines, { ...movement, no, rel, undoes: true })
  for (const { sku, wh, qty } of lines) {
    await forgetMoved(change, { sku, wh, qty: -qty, rel })
    if (qty > 0) await returnToBatches(change, no, sku, 1)
  }
  for (const sku of new Set(papers.map((paper) => paper.sku))) await dropPaper(change, { sku, no })
}

/** Documents that were a mistake stay in the log, and say so. */
export async function dropPaper({ sql, session }: InCompany, { sku, no }: Pick<Paper, 'sku' | 'no'>) {
  const own = await sql<Paper>`
    select id, qty, unit, rel from stock_docs where company = ${session.company} and sku = ${sku} and no = ${no}`
  for (const { id, qty, unit, rel } of own)
    await sql`update stock_docs
      set qty = 0, undo = '', st = ${TAKEN_BACK}, rel = ${`${rel}（已撤回 ${figureText(qty)} ${unit}）`}
      where company = ${session.company} and id = ${id}`
}
