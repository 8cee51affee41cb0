/** The storekeeper's own bookings, and the reading of the log of stock documents. */
import { round, yuan } from '../../../api/money'
import { ById, Editing } from '../../../api/schemas'
import { dayText, thisMonth } from '../../../api/times'
import { LINE_STORE, UNPLACED } from '../../../api/warehouse/rules'
import { DOCUMENT_KINDS, PAPERS } from '../../../api/warehouse/states'
import {
  Booking,
  DocumentPrice,
  type DocumentsApi,
  type Moved,
  type StockDocument,
} from '../../../api/warehouse/stock'
import type { Caller } from '../../base/caller'
import { states } from '../../base/database'
import { edited } from '../../base/edits'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import { limitOf } from '../../base/input'
import type { Acting } from '../../base/lists'
import { correctCosts } from '../../finance/ledger/later-costs'
import { levelOf } from '../stock/levels'
import { freeAtLine } from '../stock/line-store'
import type { Costing } from '../costs/document-costs'
import { VENDORS } from '../masters/vendors'
import { addDocument, documentNumber, undoableAs } from './document-log'
import { bookStock, type Movement } from '../stock/stock'
import { isLacking } from '../stock/counted'
import { stockAt, stockRowOf } from '../stock/rows'
import { moveBack, onUndo } from './undoing'
import { handOut, takeBackGoods } from './wanted'
import { WAREHOUSES } from '../masters/warehouses'

const read = { module: 'wms' } as const
const edit = { module: 'wms', edit: true } as const

const [IN, OUT] = [states(DOCUMENT_KINDS, 'in'), states(DOCUMENT_KINDS, 'out')]
const [DAILY, COUNTED] = [states(DOCUMENT_KINDS, 'daily'), states(DOCUMENT_KINDS, 'counted')]
const UNSEEN = states(DOCUMENT_KINDS, 'unseen')

export const documents: Endpoints<Omit<DocumentsApi, 'POST /wms/doc/undo'>> = {
  'POST /wms/doc/book': {
    right: edit,
    body: Booking,
    again: true,
    async run(change, body) {
      const row = await book(change, body)
      const { out } = DOCUMENT_KINDS[body.kind]
      return { ...row, all: out ? (await levelOf(change, row.sku)).qty : row.qty }
    },
  },

  'POST /wms/doc/price': {
    right: { ...edit, prices: true },
    body: Editing(ById.properties, DocumentPrice),
    async run(change, body) {
      const { sql, session } = change
      const [paper] = await sql<Columns>`
        select * from stock_docs where company = ${session.company} and id = ${body.id}`
      const { id, no, sku, mat, qty, cost } = paper ?? refuse('单据不存在')
      const was = typedPrice(paper!) ?? refuse('这张单据没有手填的单价')
      const { price } = edited(DocumentPrice, { price: was }, body)
      const more = new Map([[id, Math.round((price * qty - cost) * 100)]])
      await correctCosts(change, { sku, more, summary: `更正单价 ${no} ${mat}` })
      await audit(change, '更正入库单价', `${no} ${mat} ${yuan(was)} → ${yuan(price)}`)
    },
  },

  'GET /wms/docs': {
    right: read,
    async run(reading, { sku, vid, touching, wh = '', before, limit }) {
      const page = {
        below: Math.trunc(Number(before)) || Number.MAX_SAFE_INTEGER,
        most: limitOf(limit, 5000, 100),
      }
      const { rows, total } =
        sku !== undefined
          ? await documentsOfGoods(reading, sku, page)
          : vid !== undefined
            ? await documentsOfSupplier(reading, vid, page)
            : touching
              ? await documentsAbout(reading, touching, page)
              : await documentsIn(reading, wh, page)
      return { list: rows.map(documentFor(reading.session)), total: rows.length && total }
    },
  },

  'GET /wms/docs/today': {
    right: read,
    async run({ sql, session }) {
      const { company } = session
      const today = dayText()
      const [all] = await sql<Total>`
        select coalesce(sum(documents), 0) as total from stock_doc_counts where company = ${company}`
      const [counts] = await sql<{ in: number; out: number }>`
        select count(*) filter (where kind in ${IN}) as "in", count(*) filter (where kind in ${OUT}) as "out"
        from stock_docs where company = ${company} and at >= ${today} and qty > 0 and kind in ${DAILY}`
      const newest = await sql<Columns>`
        select * from stock_docs where company = ${company} and at >= ${today} and qty > 0 and kind in ${DAILY}
        order by at desc, id desc limit 10`
      return { ...all!, ...counts!, newest: newest.map(documentFor(session)) }
    },
  },

  'GET /wms/docs/month': {
    right: read,
    run: ({ json, session }) => json<Moved>`
      select sku, sum(case when kind in ${IN} then qty else 0 end) as "in",
        sum(case when kind in ${OUT} then qty else 0 end) as "out"
      from stock_docs where company = ${session.company} and at >= ${`${thisMonth()}-01`} and kind in ${DAILY} group by sku`,
  },
}

/** The newest documents below that id, and so many at most. */
interface Page {
  below: number
  most: number
}

/** What a count has found of some goods is shown in their own record alone: elsewhere, the count's paper tells of all. */
async function documentsOfGoods({ sql, session: { company } }: Acting, sku: string, { below, most }: Page) {
  const rows = await sql<Columns>`
    select * from stock_docs where company = ${company} and sku = ${sku} and id < ${below} and kind not in ${UNSEEN}
    order by id desc limit ${most}`
  const [all] = await sql<Total>`
    select count(*) as total from stock_docs where company = ${company} and sku = ${sku} and kind not in ${UNSEEN}`
  return { rows, ...all! }
}

async function documentsOfSupplier(
  { sql, session: { company } }: Acting,
  vid: string,
  { below, most }: Page,
) {
  const rows = await sql<Columns & Total>`select *, (
      select count(*) from stock_docs where company = ${company} and vid = ${vid} and vid <> '') as total
    from stock_docs where company = ${company} and vid = ${vid} and vid <> '' and id < ${below}
    order by id desc limit ${most}`
  return { rows, total: rows[0]?.total ?? 0 }
}

/** Those that name the warehouse, or a material that it holds. */
async function documentsAbout(reading: Acting, wh: string, { below, most }: Page) {
  const { sql, session } = reading
  const { company } = session
  const place = (await WAREHOUSES.get(reading, wh))?.name || wh
  // A text that changes when a piece is taken out contains that piece; `like` would read % and _ as patterns.
  const [all] = await sql<Total>`
    select coalesce(sum(documents), 0) as total from stock_doc_counts where company = ${company}
      and (sku in (select sku from stock where company = ${company} and wh = ${wh}) or replace(loc, ${place}, '') <> loc)`
  // The whole log would be searched for what it hasn't got.
  if (!all!.total) return NONE
  const rows = await sql<Columns>`
    select * from stock_docs where company = ${company} and id < ${below} and kind not in ${COUNTED} and kind not in ${UNSEEN}
      and (sku in (select sku from stock where company = ${company} and wh = ${wh}) or replace(loc, ${place}, '') <> loc)
    order by id desc limit ${most}`
  return { rows, ...all! }
}

/** Those of a warehouse, or of all. */
async function documentsIn({ sql, session: { company } }: Acting, wh: string, { below, most }: Page) {
  const [all] = await sql<Total>`
    select coalesce(sum(documents), 0) as total from stock_doc_counts
    where company = ${company} and (${wh} = '' or wh = ${wh})`
  if (!all!.total) return NONE
  const rows = await sql<Columns>`
    select * from stock_docs where company = ${company} and id < ${below} and kind not in ${COUNTED} and kind not in ${UNSEEN}
      and (${wh} = '' or wh = ${wh})
    order by id desc limit ${most}`
  return { rows, ...all! }
}

const NONE = { rows: [], total: 0 }

async function book(
  change: Acting,
  { kind, sku, qty, wh, loc, from = '', rel, vid, by, order, settles }: Booking,
) {
  const { in: comesIn, out: leaves } = DOCUMENT_KINDS[kind]
  const { as, forOrder } = PAPERS[kind]
  if (order && !forOrder) refuse(`${kind}不能关联单据`)
  const held = await stockAt(change, sku, wh)
  const { name, unit } = held ?? (await stockRowOf(change, sku)) ?? refuse('请选择物料')
  if (vid && !(await VENDORS.get(change, vid))) refuse('供应商不存在')
  const typed = loc.trim()
  const isMove = !comesIn && !leaves
  if (isMove) {
    if (!typed) refuse('请选择目标库位')
    if (from === typed) refuse('调拨源库位与目标库位不能相同')
  }
  const short = (left: number) => `${kind}数量超出现有库存\n当前 ${name} 仅 ${left} ${unit}`
  const there = held?.qty ?? 0
  const lacks = isMove
    ? qty > there
    : order && leaves && (await isLacking(change, { sku, wh, qty: there }, qty))
  if (lacks) refuse(short(there))
  if (isMove && held!.loc !== from) refuse(`${name} 现在位于 ${held!.loc || UNPLACED}，请核对后再调拨`)

  const signed = `${name} ${comesIn ? '+' : '-'}${qty}${unit}`
  if (order) {
    const returned = { sku, name, unit, qty, wh, loc: typed || undefined, by, settles }
    const now = comesIn
      ? await takeBackGoods(change, order, returned)
      : await handOut(change, order, { row: held!, qty, by, rel: rel.trim(), vid })
    await audit(change, `仓储${kind}`, `${signed} ${order}`)
    return now
  }
  const paper = { no: await documentNumber(change), by, rel: rel.trim() || '—', vid, kind }
  if (isMove) {
    const way = `${from || UNPLACED}→${typed}`
    const { lines } = await bookStock(change, [{ sku, wh, qty: 0, loc: typed }], { as, ...paper })
    await addDocument(change, { ...paper, wh, loc: way, st: `已${kind}`, mat: name, sku, qty, unit })
    await audit(change, `仓储${kind}`, `${name} ${qty}${unit} ${way}`)
    return lines[0]!.row!
  }
  // What stays behind keeps its location.
  const line = comesIn ? { qty, loc: typed || undefined } : { qty: -qty, short }
  if (leaves && wh === LINE_STORE) await freeAtLine(change, sku, qty, rel)
  // What was taken off the line may have been an order's, which has let it go.
  const undo = wh === LINE_STORE ? undefined : 'hand'
  const goods = { sku, wh, unit, ...line }
  const { lines } = await bookStock(change, [goods], { as, undo, ...paper })
  await audit(change, `仓储${kind}`, signed)
  return lines[0]!.row!
}

/** Also what a company had brought along, by its first count. */
export const handUndo = onUndo('hand', (change, _, papers) =>
  moveBack(change, papers, { as: papers[0].reason as Movement['as'], vid: papers[0].vid }),
)

type Total = { total: number }
type Columns = Omit<StockDocument, 'by' | 'undoable' | 'price'> &
  Pick<Costing, 'reason' | 'priced' | 'moved' | 'cost' | 'undo'> & { handler: string }

const documentFor =
  ({ seesPrices }: Pick<Caller, 'seesPrices'>) =>
  (row: Columns): StockDocument => {
    const { id, no, kind, mat, sku, qty, unit, loc, wh, handler: by, rel, at, st } = row
    const shown = { id, no, kind, mat, sku, qty, unit, loc, wh, by, rel, at, st }
    const price = seesPrices ? typedPrice(row) : undefined
    return { ...shown, undoable: undoableAs(row), price }
  }

const typedPrice = ({ reason, priced, moved, cost, qty }: Columns) =>
  reason === 'hand' && priced === 'own' && moved > 0 ? round(cost / qty, 4) : undefined
