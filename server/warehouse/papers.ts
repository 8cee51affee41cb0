/** The stock documents of a movement, and those that tell what goods have cost. */
import { dayText, instantOf } from '../../api/times'
import type { StockDocument } from '../../api/warehouse/stock'
import { numbersIn } from '../../api/warehouse/wanted'
import type { InCompany } from '../base/lists'

/** A document as it can be taken back. */
export interface Paper extends Pick<
  StockDocument,
  'id' | 'no' | 'kind' | 'mat' | 'sku' | 'wh' | 'qty' | 'unit' | 'rel' | 'at' | 'st'
> {
  vid: string
  undo: string
  cost: number
}

/** The documents of one movement, one for each of the goods. */
export type Papers = readonly [Paper, ...Paper[]]

/** The documents of a movement, by its `undo` and the day on which it was entered, or anew on a later one. */
export async function papersOf({ sql, session }: InCompany, undo: string, day: string, last = day) {
  const [first, ...others] = await sql<Paper>`select * from stock_docs
    where company = ${session.company} and at >= ${day} and at < ${dayText(1, instantOf(last))} and undo = ${undo}
    order by id`
  return first && ([first, ...others] as const)
}

export const cameIn = ({ kind }: Pick<Paper, 'kind'>) => kind === '入库' || kind === '盘盈'

/** What has ever moved the value of these goods, the oldest first. */
export const costingPapers = ({ sql, session }: InCompany, sku: string) =>
  sql<Paper>`
    select id, no, kind, rel, vid, qty, cost, undo, at from stock_docs
      where company = ${session.company} and sku = ${sku} and qty > 0 and cost > 0
    union all select id, '', kind, rel, '', qty, cost, '', '' from stock_line_uses
      where company = ${session.company} and sku = ${sku}
    order by id`

/** Those that brought goods in for this purchase. */
export const purchasePapers = async (reading: InCompany, sku: string, purchase: string) =>
  (await costingPapers(reading, sku)).filter(
    (paper) => cameIn(paper) && numbersIn(paper.rel).includes(purchase),
  )
