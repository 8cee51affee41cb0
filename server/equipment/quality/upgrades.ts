import type { InspectionOrder } from '../../../api/equipment/quality'
import { round, partsOf } from '../../../api/money'
import { dayText, instantOf } from '../../../api/times'
import { firstIdAt, timeOfId } from '../../base/database'
import type { Upgrade } from '../../base/upgrades'

type Shelf = Record<'wh', string> & Record<'qty', number>

/**
 * Which goods wait for their inspection, or have failed it, was once inferred from what had left since. What had then left for no
 * order is thought to have been these.
 */
export const keepDoubtful: Upgrade = async ({ sql, session: { company } }) => {
  const doubtful = await sql<InspectionOrder>`select * from inspection_orders where company = ${company}
    and idt >= ${dayText(-90)} and sku <> '' and (source_type = 'return' and hat = '' or source_type in ('return', 'finish') and ng_qty > 0)
    order by id`
  const gone = new Map<string, number>()
  for (const { qc_no, sku, source_type, source_no, idt, hat, qty, ng_qty } of doubtful) {
    const isBack = source_type === 'return'
    const since = firstIdAt(instantOf(isBack ? idt : hat))
    const [dropped] = await sql<{ qty: number | null }>`select sum(qty) as qty from goods_uses
      where company = ${company} and sku = ${sku} and used_by = '' and id >= ${since}`
    const before = gone.get(sku) ?? 0
    const away = Math.max(0, Math.min(hat ? ng_qty : qty, (dropped!.qty ?? 0) - before))
    gone.set(sku, before + away)
    const shelves = isBack
      ? await sql<Shelf>`select wh, sum(qty) as qty from stock_docs where company = ${company}
          and sku = ${sku} and rel like ${`客户退货 ${source_no} ·%`} and wh <> '' group by wh order by wh`
      : await sql<Shelf>`select wh, sum(qty) as qty from goods_origins where company = ${company}
          and sku = ${sku} and origin = ${source_no} and qty > 0 and wh <> '' group by wh order by wh`
    for (const kept of partsOf(shelves, round((hat ? ng_qty : qty) - away, 6)))
      await sql`insert into kept_goods (company, no, sku, wh, gone, why, qty)
        values (${company}, ${qc_no}, ${sku}, ${kept.wh}, '', ${hat ? '不合格' : '待检'}, ${kept.qty})`
  }
}

/** Of which batch they are wasn't kept once: of the one that came in just before their inspection was raised. */
export const batchesOfKept: Upgrade = async ({ sql, session: { company } }) => {
  await sql`update kept_goods set batch_no = coalesce((
      select moves.batch_no from inspection_orders own
      join batch_moves moves on moves.company = own.company and moves.sku = own.sku
      where own.company = ${company} and own.qc_no = kept_goods.no and moves.qty > 0
        and moves.id between own.id - ${firstIdAt(timeOfId(0) + 60_000)} and own.id
      order by moves.id desc limit 1), '')
    where company = ${company} and batch_no = ''`
}
