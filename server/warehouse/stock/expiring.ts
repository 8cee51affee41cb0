/** Batches that expire: which ones do, and what becomes of them. */
import { round, sum } from '../../../api/money'
import type { Disposal } from '../../../api/production/materials/usage/lots'
import { DAY, dayText, instantOf } from '../../../api/times'
import { refuse } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'
import { addPart, type BatchRow, type Booker, logMove } from './batches'
import { underway } from './in-transit'
import { stockRowOf } from './rows'

/**
 * The batches that expire, oldest first, with the days that they have left. Of those that are gone, only what was sent
 * back or scrapped.
 */
export async function datedBatches({ sql, session }: InCompany) {
  const rows = await sql<BatchRow & { disposal: string; planned: string; received: string | null }>`
    select batches.*, (
        select min(at) from batch_moves moves where moves.company = batches.company and moves.sku = batches.sku
          and moves.batch_no = batches.batch_no) as received
    from batches where company = ${session.company} and exp_date <> '' and (qty > 0 or disposal in ('退货', '报废'))
    order by age, id`
  return rows.map(({ received, ...batch }) => {
    const left = daysUntil(batch.exp_date)
    const way = (batch.disposal || (left < 0 ? '' : batch.planned)) as Disposal['way'] | ''
    return { ...batch, in: received?.slice(0, 10) ?? '', left, way }
  })
}

/** The batches that expire by that day and for which nobody has decided anything, the first to expire first. */
export function undecidedBatches({ sql, session }: InCompany, until: string, most: number) {
  return sql<Pick<BatchRow, 'id' | 'sku' | 'batch_no' | 'mat_name' | 'exp_date'> & { count: number }>`
    select id, sku, batch_no, mat_name, exp_date, count(*) over () as count from batches
    where company = ${session.company} and qty > 0 and exp_date <> '' and disposal = '' and exp_date <= ${until}
      and (planned = '' or exp_date < ${dayText()})
    order by exp_date, age, id limit ${most}`
}

/** So much of a batch is decided on by itself: it becomes a row of its own, whose id is answered. */
export async function partOfBatch(change: InCompany, id: number, qty: number) {
  const { sql, session } = change
  const [batch] = await sql<BatchRow>`select * from batches where company = ${session.company} and id = ${id}`
  await sql`update batches set qty = ${round(batch!.qty - qty, 6)} where company = ${session.company} and id = ${id}`
  return addPart(change, id, { ...batch!, qty })
}

/**
 * Notes what becomes of a batch. One that `leaves` the company is issued whole, except for what may be on its way between
 * two warehouses: that can only leave after its arrival. Who wants a batch to be used first doesn't release it for the time
 * after its last day: then somebody has to decide anew.
 */
export async function disposeOfBatch(change: Booker, id: number, way: Disposal['way'], leaves: boolean) {
  const { sql, session } = change
  const [batch] = await sql<BatchRow>`select * from batches where company = ${session.company} and id = ${id}`
  const { sku, batch_no, qty, price, wh, exp_date } = batch ?? refuse('批次不存在')
  const away = leaves && !wh ? await underway(change, await stockRowOf(change, sku)) : []
  const moving = Math.min(
    qty,
    sum(away, (each) => each.qty),
  )
  const gone = leaves ? round(qty - moving, 6) : 0
  const isEarly = !leaves && exp_date >= dayText()
  await sql`update batches set disposal = ${moving || isEarly ? '' : way}, planned = ${isEarly ? way : ''}, qty = ${round(qty - gone, 6)}
    where company = ${session.company} and id = ${id}`
  if (gone) await logMove(change, { sku, batch_no, qty: -gone, price, rel: `${way} 保质期处置` })
}

export const daysUntil = (day: string) => (instantOf(day) - instantOf(dayText())) / DAY
