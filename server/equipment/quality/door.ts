/** The way by which other subsystems send goods to inspection, and hear of the verdict. */
import type { InspectionOrder } from '../../../api/equipment/quality'
import { verdictOf } from '../../../api/equipment/quality/rules'
import { round, sum } from '../../../api/money'
import { rest } from '../../../api/purchasing/amounts'
import { timeText } from '../../../api/times'
import type { StockRow } from '../../../api/warehouse/stock'
import { newId } from '../../base/database'
import type { Acting, InCompany } from '../../base/lists'
import { monthly, nextCount } from '../../base/numbers'
import { madeIn } from '../../base/made-in'
import { type Entering, isSame } from '../../base/same-event'
import { settleNoticesOf } from '../../messaging/notices'
import { receiptsOf } from '../../warehouse/documents/document-log'
import { dropKept, keep, type KeptShelf } from '../../warehouse/stock/kept'
import { originsLeft } from '../../warehouse/stock/origins'
import { stockRowOf } from '../../warehouse/stock/rows'
import { inUnitOfRow } from '../../warehouse/stock/units'
import { usableRowsOf } from '../../warehouse/stock/usable'

export const inspectionTables = madeIn(
  2,
  `create table inspection_orders (
    company bigint not null, id bigint not null, qc_no text not null, mat_name text not null, sku text not null,
    unit text not null, result text not null, source_type text not null, source_no text not null, idt text not null,
    batch_no text not null, qty double precision not null check (qty > 0),
    ok_qty double precision not null check (ok_qty >= 0), ng_qty double precision not null check (ng_qty >= 0),
    defect_type text not null, inspector text not null, hat text not null, note text not null, demo bigint not null,
    primary key (company, id));
  create index inspection_orders_by_result on inspection_orders (company, result, id);
  create index inspection_orders_by_time on inspection_orders (company, hat)`,
  // What has ever been inspected is added up by this index alone.
  `create index inspection_orders_sums on inspection_orders (company, unit, qty, ng_qty) where hat <> ''`,
)

type Goods = Pick<InspectionOrder, 'source_type' | 'source_no' | 'mat_name' | 'qty'> &
  Partial<Pick<InspectionOrder, 'sku' | 'unit' | 'batch_no'>>

type Raised = Goods & {
  /** Where goods lie that came back. They are kept there until they are judged. */
  shelves?: readonly KeptShelf[]
}

type Found = Pick<InspectionOrder, 'ok_qty' | 'ng_qty' | 'inspector'> &
  Partial<Pick<InspectionOrder, 'defect_type' | 'note'>>

/**
 * Raises an order for a quantity above 0, which waits as 待检. Goods that were inspected as they came, as at a goods
 * receipt, bring what was `found`: their order is complete at once, and nobody is told of it.
 */
export async function raiseInspection(change: InCompany, goods: Raised, found?: Found, at = timeText()) {
  const { source_type, source_no, mat_name, qty, sku = '', unit = '件', batch_no = '' } = goods
  const { ok_qty = 0, ng_qty = 0, inspector = '', defect_type = '', note = '' } = found ?? {}
  const id = newId()
  const qc_no = monthly('QC')(await nextCount(change, 'inspectionOrders'))
  const [order] = await change.sql<InspectionOrder>`
    insert into inspection_orders (company, id, qc_no, mat_name, sku, unit, result, source_type, source_no, idt,
      batch_no, qty, ok_qty, ng_qty, defect_type, inspector, hat, note, demo)
    values (${change.session.company}, ${id}, ${qc_no}, ${mat_name}, ${sku}, ${unit},
      ${found ? verdictOf(ok_qty, ng_qty) : '待检'}, ${source_type}, ${source_no}, ${at.slice(0, 10)}, ${batch_no},
      ${qty}, ${ok_qty}, ${ng_qty}, ${defect_type}, ${inspector}, ${found ? at : ''}, ${note}, 0) returning *`
  if (goods.shelves) await keepBad(change, order!, goods.shelves)
  return { id, qc_no }
}

/**
 * So many goods never came, and so many are `left`. Without any, their order goes, and what somebody may have found of them. One that still
 * waits goes first.
 */
export async function dropInspection(
  change: InCompany,
  { source_type, source_no, sku = '', qty, left = 0 }: Omit<Goods, 'mat_name'> & { left?: number },
) {
  const { sql, session } = change
  const [own] = await sql<InspectionOrder>`
    select * from inspection_orders where company = ${session.company} and source_type = ${source_type}
      and source_no = ${source_no} and sku = ${sku} and qty = ${round(qty + left, 6)}
    order by case when hat = '' then 0 else 1 end, id desc limit 1`
  if (!own) return
  const { id, hat, ng_qty, qc_no } = own
  if (left) {
    const ok_qty = hat ? Math.max(0, round(left - ng_qty, 6)) : 0
    await sql`update inspection_orders set qty = ${left}, ok_qty = ${ok_qty}
      where company = ${session.company} and id = ${id}`
    return hat ? undefined : keepBad(change, { ...own, qty: left })
  }
  await sql`delete from inspection_orders where company = ${session.company} and id = ${id}`
  await dropKept(change, qc_no)
  await settleNoticesOf(change, '质检', qc_no)
}

/**
 * What a customer sent back is kept on its `shelves` until it is judged, and what has failed for good. Of what was made, only those that have
 * failed are kept.
 */
export async function keepBad(change: Entering, order: InspectionOrder, shelves?: readonly KeptShelf[]) {
  const { qc_no: no, sku, unit, source_type, hat, qty, ng_qty } = order
  const isBack = source_type === 'return'
  const row = isBack || source_type === 'finish' ? await stockRowOf(change, sku) : undefined
  if (!row) return
  const bad = await inUnitOfRow(change, hat ? ng_qty : isBack ? qty : 0, { unit }, row)
  const goods = { no, sku, why: hat ? ('不合格' as const) : ('待检' as const), qty: bad }
  const made = bad && !isBack ? await shelvesOf(change, order, { ...row, qty: bad }) : []
  await keep(change, goods, shelves ?? made)
}

/** Where these failed goods of a work order lie. Others of their kind may have left in place of those that seem to be gone: the inspector knows. */
async function shelvesOf(
  change: Entering,
  { qc_no, source_no }: InspectionOrder,
  { sku, name, unit, qty }: Pick<StockRow, 'sku' | 'name' | 'unit' | 'qty'>,
) {
  const known = (await originsLeft(change, sku)).filter(({ origin }) => origin === source_no)
  const gone = rest(
    qty,
    sum(known, (own) => own.qty),
  )
  const question = `${name} 这批可能已有 ${gone} ${unit} 不合格的出库了。不合格的都还在库里吗？`
  const answers = { same: `${gone} ${unit} 已出库`, other: '都在库里', again: true } as const
  if (!gone || (await isSame(change, { id: `failed ${qc_no}`, question, ...answers }))) return known
  const receipts = await receiptsOf(change, sku, [source_no])
  return (await usableRowsOf(change, sku)).filter(({ wh }) => receipts.some((receipt) => receipt.wh === wh))
}

declare module '../../base/hears' {
  interface Hears {
    /**
     * Hears of every inspector's verdict in its transaction, and finds what waits for it by the order's id. An order that is
     * 待检 has had its verdict taken back.
     */
    inspected(change: Acting, order: InspectionOrder): Promise<unknown>
  }
}
