/**
 * Goods that are out to be worked on, as to be plated, sliced or sewn. They are on a transfer from their store back into it: still the
 * company's, their orders' own, and at their cost. What comes back says how many it settles, so the others were spoilt or lost there.
 */
import { round } from '../../../api/money'
import { timeText } from '../../../api/times'
import { holdsGoods } from '../../../api/warehouse/rules'
import { TRANSFER_STATES } from '../../../api/warehouse/states'
import type { StockRow } from '../../../api/warehouse/stock'
import type { StockTransfer } from '../../../api/warehouse/transfers'
import { OUTSIDE } from '../../../api/warehouse/wanted'
import { heard, type Hears } from '../../base/hears'
import type { Acting, InCompany } from '../../base/lists'
import { monthly } from '../../base/numbers'
import { refuse } from '../../base/refusal'
import { dayOf } from '../../base/twins'
import { hadLeft } from '../costs/document-costs'
import { WAREHOUSES } from '../masters/warehouses'
import { goodsFollow } from '../stock/batches-follow'
import { STOCK_TRANSFERS } from '../stock/in-transit'
import { keepAgain, keptLeave, keptOf } from '../stock/kept'
import { bookStock, type Movement } from '../stock/stock'
import { inStockUnit } from '../stock/units'
import { moveBack, onWholeUndo } from './undoing'

const isOutside = ({ st }: StockTransfer) => TRANSFER_STATES[st].outside === true

/** By a paper of these goods, which names their transfer. */
const as = (reason: Movement['as'], { no, carrier }: StockTransfer) =>
  ({ as: reason, rel: `${carrier} ${no}`, serves: { kind: 'transfer', no } }) as const

/** So many of these goods are out. */
export async function noteOutside(
  change: InCompany,
  { sku, name, unit, wh, loc }: StockRow,
  out: Pick<StockTransfer, 'qty' | 'by' | 'carrier' | 'date'>,
) {
  const no = await STOCK_TRANSFERS.newKey(change, monthly('TR'))
  const way = { fromWh: wh, fromLoc: loc, toWh: wh, toLoc: loc, eta: '—', note: '' }
  return STOCK_TRANSFERS.put(change, { no, sku, name, unit, ...out, sent: out.qty, ...way, st: '委外加工' })
}

export const outsideWork: Hears['wanted'] = {
  // Only whoever takes them out knows.
  wanting: async () => [],

  async handOut(change, order, { row, qty, by = change.session.name, rel }) {
    if (order !== OUTSIDE) return undefined
    const { sku, wh, unit } = row
    const transfer = await noteOutside(change, row, { qty, by, carrier: rel || OUTSIDE, date: dayOf(change) })
    const { no } = transfer
    const kept = await keptOf(change, sku)
    const { lines } = await bookStock(change, [{ sku, wh, qty: -qty, unit }], {
      ...as('outside', transfer),
      serves: { kind: 'transfer' },
      by,
      undo: `outside ${no}`,
    })
    const left = lines[0]!.row!
    await keptLeave(change, kept, left, { wh, qty, left: left.qty }, no)
    await goodsFollow(change, sku, no)
    return left
  },
}

export const outsideGoods: Hears['handedOut'] = {
  async holding(reading, { sku }) {
    const out = (await STOCK_TRANSFERS.open(reading)).filter(isOutside)
    const materials = out.some((each) => each.sku !== sku) && (await mayBeMadeOf(reading, sku))
    return out.flatMap(({ no, name, carrier: whose, qty, unit, date: at, ...goods }) => {
      const from = goods.sku === sku ? undefined : name
      if (from && (!materials || !materials.has(goods.fromWh))) return []
      return [{ no, order: '', whose, way: '加工' as const, from, qty, unit, at }]
    })
  },

  async takeBack(change, named, { sku, name, qty, unit, wh, loc, by }) {
    const [no = '', settled] = named.split(' ')
    const transfer = await STOCK_TRANSFERS.get(change, no)
    if (!transfer?.sent) return undefined
    const isSame = transfer.sku === sku
    const back = isSame ? await inStockUnit(change, { qty, unit }, transfer) : 0
    const ended = Number(settled) || back
    const there = isOutside(transfer) ? transfer.qty : 0
    if (!ended || Math.max(back, ended) > there)
      refuse(`${no} 出库的 ${transfer.name} 还有 ${there} ${transfer.unit}没回来，回库的不能更多`)
    await leave(change, transfer, round(there - ended, 6))
    const paper = { ...as('outside', transfer), by, undo: `outside ${no}` }
    const came = back && (await arrive(change, transfer, { wh, loc, qty: back }, paper))
    const gone = round(ended - back, 6)
    if (gone) await arrive(change, transfer, { wh: transfer.fromWh, qty: gone }, as('transit', transfer))
    const used = { sku: transfer.sku, wh: transfer.fromWh, qty: -gone, unit: transfer.unit }
    if (!isSame) {
      const made = { sku, wh, loc, qty, unit, fresh: { name }, paid: 'parts' } as const
      const { lines } = await bookStock(change, [used, made], { ...paper, as: 'other' })
      return lines[1]!.row
    }
    if (gone) await bookStock(change, [used], { ...as('scrap', transfer), kind: '报废', by, undo: 'hand' })
    return came || undefined
  },
}

/** The stores whose goods others may have made into these: those for materials, where these are a product. */
async function mayBeMadeOf(reading: InCompany, sku: string) {
  const known = await Promise.all(heard('productKnown').map((isKnown) => isKnown(reading, sku)))
  const stores = (await WAREHOUSES.all(reading)).filter((store) => !holdsGoods(store))
  return known.includes(true) && new Set(stores.map(({ id }) => id))
}

/** So many are still outside. */
const leave = (change: Acting, transfer: StockTransfer, qty: number) => {
  const [recvAt, recvBy] = qty ? [] : [timeText().slice(0, 16), change.session.name]
  const now = { ...transfer, qty: qty || transfer.sent!, recvAt, recvBy }
  return STOCK_TRANSFERS.put(change, { ...now, st: qty ? '委外加工' : '已入库' })
}

async function arrive(
  change: Acting,
  { sku, name, unit }: StockTransfer,
  place: { wh: string; loc?: string; qty: number },
  movement: Movement,
) {
  const { lines } = await bookStock(change, [{ ...place, sku, unit, fresh: { name } }], movement)
  await goodsFollow(change, sku, place.wh)
  return lines[0]!.row!
}

/** They hadn't gone out, or hadn't come back. */
export const outsideUndo = onWholeUndo('outside', async (change, no, papers) => {
  const [{ kind, reason, qty, unit, sku, wh }] = papers
  const transfer = (await STOCK_TRANSFERS.get(change, no)) ?? refuse('这张单据较早，不能撤回')
  const there = isOutside(transfer) ? transfer.qty : 0
  const isOut = hadLeft(kind) && reason === 'outside'
  if (!isOut) await leave(change, transfer, there + (await inStockUnit(change, { qty, unit }, transfer)))
  else if (there === transfer.sent) await STOCK_TRANSFERS.remove(change, no)
  else refuse(`${no} 的货已有回库，不能撤回\n回库也登记错了的，请先撤回那张入库单`)
  await moveBack(change, papers, { as: reason as Movement['as'] })
  // What others had made of them is material again, and still there.
  if (reason === 'other')
    await bookStock(change, [{ sku, wh, qty: -qty, unit }], { ...as('transit', transfer), undoes: true })
  await goodsFollow(change, sku, isOut ? wh : no)
  if (isOut) await keepAgain(change, sku, no)
})
