/**
 * Batches of raw material that near the end of their shelf life, and their disposal. They are the batches of the stock
 * by batch that have an expiry date; the demonstration has rows of its own.
 */
import { BUYERS, PAYING } from '../../../../api/purchasing/duties'
import { round, sum } from '../../../../api/money'
import { Disposal, type Lot, type LotsApi } from '../../../../api/production/materials/usage/lots'
import { LOT_STATES } from '../../../../api/production/states'
import { dayText } from '../../../../api/times'
import { LINE_STORE, RAW_STORE } from '../../../../api/warehouse/rules'
import { type Endpoints, refuse, audit } from '../../../base/endpoints'
import { type Acting, type InCompany, isDemoCompany, list } from '../../../base/lists'
import { firstOf, type Waiting } from '../../../base/subsystem'
import { notify } from '../../../messaging/notices'
import { whoSeesTo } from '../../../org/people'
import { orderByNumber } from '../../../purchasing/hub/records'
import { purchased } from '../../../purchasing/orders/orders'
import {
  datedBatches,
  daysUntil,
  disposeOfBatch,
  partOfBatch,
  undecidedBatches,
} from '../../../warehouse/stock/expiring'
import { STOCK_TRANSFERS } from '../../../warehouse/stock/in-transit'
import { originsOfBatch } from '../../../warehouse/stock/origins'
import { MATERIALS, materialsByCode } from '../../../warehouse/masters/materials'
import { documentNumber } from '../../../warehouse/documents/document-log'
import { bookStock } from '../../../warehouse/stock/stock'
import { freeRowsOf, stockRows, takenFrom } from '../../../warehouse/stock/rows'
import { handOut } from '../../../warehouse/documents/wanted'
import { keepersOf, warehouseOf } from '../../../warehouse/masters/warehouses'
import { demoLots } from '../recipes/demo'

const read = { module: 'wms' } as const
const DISPOSING = 'wms.edit'
/**
 * Read and written for the demonstration company alone. Other companies' batches come from the
 * stock by batch.
 */
const LOTS = list('lots', { key: 'no', read, demo: demoLots })

/** A batch that expires within so many days is to be used first. */
const NEAR = 30

export const lots: Endpoints<LotsApi> = {
  'GET /lot/list': { right: read, run: allLots },

  'POST /lot/dispose': {
    right: { module: 'wms', edit: true },
    body: Disposal,
    async run(change, body) {
      const { id, way } = body
      // The batch is looked up in the same list that the page shows, so its state and quantity are
      // judged by the same rules.
      const lot = (await allLots(change)).find((each) => each.id === id) ?? refuse('批次不存在')
      if (!LOT_STATES[lot.st].unusual) refuse('该批次状态正常，无需处置')
      const { no, name, wh } = lot
      const { qty = lot.qty } = body
      // Without a quantity the whole batch is meant. Of a batch of 12, 5 is a part, 12 is the
      // whole, and 0 and 13 are refused. Zero passes only for a batch that has nothing left, which
      // can still be marked as disposed of.
      if (qty > lot.qty || (!qty && lot.qty)) refuse(`处置数量要大于 0，最多 ${lot.qty} ${lot.unit}`)
      const isPart = qty < lot.qty
      // Only a return or scrapping takes goods out of the stock. Any other way is merely recorded
      // on the batch.
      const leaves = way === '退货' || way === '报废'
      // While a batch is being transferred, its warehouse field holds the key of the transfer, so
      // finding one means that the goods are in no warehouse to take them from.
      if (leaves && (await STOCK_TRANSFERS.get(change, wh)))
        refuse(`该批次正在调拨途中（${wh}），请确认入库后再处置`)
      // A part becomes a batch of its own first, so that the booking and the disposal below touch
      // the part and leave the rest undecided. In the demonstration the id is the batch number,
      // which may give NaN here, but then neither of them uses it.
      const own = isPart && !isDemoCompany(change) ? await partOfBatch(change, Number(id), qty) : Number(id)
      const batch = isDemoCompany(change) ? undefined : own
      const { taken, isSettled } = leaves ? await takeOut(change, lot, { qty, way, batch }) : { taken: 0 }
      if (isDemoCompany(change)) {
        // Disposing of 4 out of 10 leaves the old row with 6 and adds one whose number ends in the
        // way. The new row holds 0 if the goods left and 4 if they stayed. Rounding keeps
        // fractions such as 0.30000000000000004 out of the remainder.
        if (isPart) await LOTS.put(change, { ...lot, qty: round(lot.qty - qty, 6) })
        const key = isPart ? `${no}-${way}` : no
        await LOTS.put(change, { ...lot, no: key, qty: leaves ? 0 : qty, st: '已处置', way })
      } else await disposeOfBatch(change, own, way, leaves)
      await audit(change, '批次处置', `${no} ${way}`)
      // The keepers of the raw store are told wherever the batch lies. A return also concerns
      // buying, paying and quality control.
      const keepers = await keepersOf(change, await warehouseOf(change, RAW_STORE))
      const others = way === '退货' ? [BUYERS, PAYING, 'qc.edit' as const] : []
      const people = [keepers, ...(await Promise.all(others.map((right) => whoSeesTo(change, right))))]
      const disposed = `${no} ${name}：${way}${isPart ? ` ${qty} ${lot.unit}` : ''}`
      // Only a return that no purchase order has settled asks for a deduction from the payment,
      // and it names what was really taken, which may differ from what was asked.
      const owed =
        way === '退货' && !isSettled ? `${disposed} ${taken} ${lot.unit}，付款前请扣除这部分货款` : disposed
      await notify(change, people.flat(), '⏳ 批次已处置', owed, '批次', no)
      return { taken }
    },
  },
}

/**
 * Takes so much of a batch out of the stock. What goes back to its supplier by its purchase order is settled there; otherwise
 * somebody has to deduct it from a payment.
 */
async function takeOut(
  change: Acting,
  { no, sku, wh, loc }: Lot,
  { qty, way, batch }: { qty: number; way: '退货' | '报废'; batch?: number },
) {
  const isReturn = way === '退货'
  // What lies at the line is left alone.
  const rows = (await freeRowsOf(change, sku)).filter((row) => row.wh !== LINE_STORE)
  // The quantities of these lines are negative, hence the changes of sign further down.
  const goods = takenFrom(rows, qty, wh)
  const paper = {
    no: await documentNumber(change, isReturn ? 'RT' : 'SC'),
    kind: way,
    loc,
    rel: `${no} 保质期处置`,
    st: '已完成',
  }
  const purchase = isReturn ? await purchaseOf(change, { sku, batch_no: no }) : undefined
  if (!purchase) {
    // The booking may take less than was asked, so the amount returned is read from its booked
    // lines, in their converted quantities, and not from the request.
    const lines = goods.map((line) => ({ ...line, short: 'takeAll' as const, batch }))
    const booked = await bookStock(change, lines, { as: isReturn ? 'sentBack' : 'scrap', ...paper })
    return { taken: Math.abs(sum(booked.lines, ({ converted }) => converted)) }
  }
  // A return by purchase order is handed out warehouse by warehouse, all under the same document
  // number.
  for (const { wh: from, qty: moved } of goods) {
    const row = rows.find((each) => each.wh === from)!
    await handOut(change, purchase, { row, qty: -moved, batch, paper })
  }
  return { taken: -sum(goods, (line) => line.qty), isSettled: true }
}

/** The one purchase order from which the batch came. */
async function purchaseOf(reading: InCompany, batch: { sku: string; batch_no: string }) {
  const [only, ...others] = await originsOfBatch(reading, batch)
  // A batch that came from several orders can't be put down to one of them, so it is treated like
  // one of unknown origin, and the deduction is left to people.
  if (!only || others.length) return undefined
  const own = (await purchased(reading)).find(({ no }) => no === only.origin)
  return (own ?? (await orderByNumber(reading, only.origin)))?.no
}

export const expiringLots: Waiting<'lot'> = {
  type: 'lot',
  icon: '⏳',
  name: '临期批次',
  title: '批次临近或超过有效期，等待处置',
  sub: '有批次临期或过期',
  right: DISPOSING,
  async find(reading, most) {
    if (isDemoCompany(reading)) {
      const waiting = (await LOTS.all(reading)).filter(({ st }) => LOT_STATES[st].waiting)
      return firstOf(waiting, most, ({ no, name, left }) => ({ id: no, no, name, left }))
    }
    // The limit is the date 30 days from today, the same NEAR by which the list calls a batch near
    // its end.
    const batches = await undecidedBatches(reading, dayText(NEAR), most)
    const items = []
    for (const { id, sku, batch_no: no, mat_name, exp_date } of batches) {
      const name = (await MATERIALS.get(reading, sku))?.name ?? mat_name
      items.push({ id: String(id), no, name, left: daysUntil(exp_date) })
    }
    // The items stop at the number asked for, so the full count is taken from the first row
    // instead of their length. Without rows it is 0.
    return { count: batches[0]?.count ?? 0, items }
  },
}

async function allLots(reading: InCompany): Promise<Lot[]> {
  if (isDemoCompany(reading)) return (await LOTS.all(reading)).map((lot) => ({ ...lot, id: lot.no }))
  const materials = await materialsByCode(reading)
  // A Map keeps the last entry of a key. Reversing the rows makes the first row of a material win,
  // here and in the map of warehouses: of rows in A and then B, A is kept.
  const rows = (await stockRows(reading)).toReversed()
  const stock = new Map(rows.map((row) => [row.sku, row]))
  // Where a material is held: empty rows and the line-side store don't count.
  const holding = new Map(rows.flatMap(({ sku, wh, qty }) => (qty && wh !== LINE_STORE ? [[sku, wh]] : [])))
  return (await datedBatches(reading)).map(
    ({ id, sku, batch_no: no, mat_name, qty, left, way, ...batch }) => {
      const master = materials.get(sku) ?? stock.get(sku)
      // A batch that somebody entered by hand names no warehouse.
      const wh = batch.wh || (holding.get(sku) ?? RAW_STORE)
      // A disposal outranks the dates. Otherwise -1 days left is expired, 0 to 30 is near its end,
      // so a batch that expires today still counts as near, and 31 is normal.
      return {
        id: String(id),
        no,
        sku,
        name: master?.name ?? mat_name,
        qty,
        // As the stock keeps it, in which its batches are counted.
        unit: stock.get(sku)?.unit ?? master?.unit ?? '',
        in: batch.in,
        shelf: materials.get(sku)?.shelf ?? 0,
        wh,
        loc: batch.loc || '—',
        left,
        st: way ? '已处置' : left < 0 ? '过期' : left <= NEAR ? '临期' : '正常',
        way: way || undefined,
      }
    },
  )
}
