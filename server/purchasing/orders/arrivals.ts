/** The inspection of arriving goods: the accepted part goes into stock, the rest becomes a return. */
import { groupBy } from '../../../api/groups'
import { BOOKKEEPING } from '../../../api/finance/duties'
import { PAYABLE } from '../../../api/finance/ledger/subjects'
import { round, sum, toCents, toYuan } from '../../../api/money'
import { rest } from '../../../api/purchasing/amounts'
import { ORDERING, RETURNING } from '../../../api/purchasing/duties'
import type { Purchase } from '../../../api/purchasing/orders/orders'
import {
  type ArrivalsApi,
  type Inspection,
  Arrival,
  type PurchaseReturn,
  ReturnClosing,
} from '../../../api/purchasing/orders/arrivals'
import { arrivalFault, rejectRate } from '../../../api/purchasing/orders/rules'
import { PURCHASE_STATES, RETURN_STATES } from '../../../api/purchasing/orders/states'
import { dayText } from '../../../api/times'
import { RAW_STORE } from '../../../api/warehouse/rules'
import { type Endpoints, refuse, refuseFor, audit } from '../../base/endpoints'
import { type Acting, type InCompany, list } from '../../base/lists'
import { reckonedFrom } from '../../base/reports'
import { dayOf } from '../../base/same-event'
import { firstOf, type Waiting } from '../../base/subsystem'
import { dropInspection, raiseInspection } from '../../equipment/quality/door'
import { balancesByParty } from '../../finance/ledger/parties'
import { notify, notifyThoseWho, settleNoticesOf } from '../../messaging/notices'
import { ownerOf, whoSeesTo } from '../../org/people'
import { addDocument } from '../../warehouse/documents/document-log'
import { bookStock, madeUpLine, type Movement, type StockLine } from '../../warehouse/stock/stock'
import { codesNamed, stockAt } from '../../warehouse/stock/rows'
import { standing } from '../../warehouse/costs/document-costs'
import { dropPaper, moveBack, onUndo } from '../../warehouse/documents/undoing'
import { VENDORS } from '../../warehouse/masters/vendors'
import { demoInspections } from '../demo'
import { endHubOrder } from '../hub/end-order'
import { awaitedByHub, openAtHub } from '../hub/records'
import { servedToo } from '../ordered-twice'
import { lineOf, purchased, PURCHASES } from './orders'

/**
 * A return is open until 'POST /pur/return/close' gives it a `way`. The closed record stays,
 * because keptGoods still counts the concessions among them.
 */
const RETURNS = list('purchaseReturns', { key: 'no', read: { module: 'wms' } })

/** What was sent back, and hasn't been decided on: usually the supplier sends it once more. */
export const sentBackGoods = RETURNS.derived(({ sku, qty, unit, st }) =>
  RETURN_STATES[st].open ? { sku, qty, unit } : undefined,
)

export const ARRIVAL_INSPECTIONS = list('arrivalInspections', {
  key: 'no',
  // Inspections are looked up by the goods' code, and by their name where the code is empty.
  of: ({ sku, mat }) => sku || mat,
  read: { module: 'wms' },
  demo: demoInspections,
})

const USUAL_PLACE = 'A-05'

/**
 * Records without a unit get an empty one, so that they form a group of their own in the quality
 * figures.
 */
const inspected = ARRIVAL_INSPECTIONS.derived(({ vid, vendor, unit = '', total, good }) => {
  return { vid, vendor, unit, total, good }
})

const accepted = ARRIVAL_INSPECTIONS.derived(({ po, sku, good }) => ({ po, sku, good }))

/** What the company has accepted, and not sent back since. */
export async function keptGoods(reading: InCompany) {
  // Conceded goods failed their inspection, so its `good` leaves them out and they are added from
  // their return. What went back later is subtracted through the line's `back`: 179 accepted, 21
  // conceded and 5 sent back leave 195.
  const conceded = (await RETURNS.all(reading)).filter(({ way }) => way === '让步接收')
  return [
    ...(await accepted(reading)),
    ...conceded.map(({ po, sku, qty: good }) => ({ po, sku, good })),
    ...(await purchased(reading)).map(({ no: po, sku, back = 0 }) => ({ po, sku, good: -back })),
  ]
}

/** What was accepted of each supplier's goods, in yuan. */
const acceptedWorth = reckonedFrom(
  ['arrivalInspections', 'purchaseReturns', 'purchases'],
  async (reading) => {
    // One order can have several lines, so its number alone doesn't find the price. The code
    // belongs to the key.
    const key = ({ po, sku }: { po: string; sku: string }) => `${po} ${sku}`
    const lines = new Map((await purchased(reading)).map((line) => [key({ ...line, po: line.no }), line]))
    const worth = (await keptGoods(reading)).flatMap((goods) => {
      // Inspections are also logged for goods bought through the hub. Whatever matches no purchase
      // line of this book has no price here and is left out.
      const line = lines.get(key(goods))
      return line ? { vid: line.vid, amount: round(goods.good * (line.price ?? 0)) } : []
    })
    const vendors = groupBy(worth, ({ vid }) => vid)
    return Object.fromEntries([...vendors].map(([vid, own]) => [vid, sum(own, ({ amount }) => amount)]))
  },
)

export const arrivals: Endpoints<ArrivalsApi> = {
  'GET /pur/receipt/quality': {
    right: { module: 'wms' },
    async run(reading) {
      // Read from the end of the list, so that `own[0]` gives the supplier's name as it was logged
      // last. Suppliers without an id are kept apart by name.
      const suppliers = groupBy((await inspected(reading)).toReversed(), ({ vid, vendor }) => vid || vendor)
      return [...suppliers.values()].map((own) => {
        const { vid, vendor } = own[0]!
        // Quantities are added up within one unit only, since a sum of tons and kilograms would
        // say nothing about quality.
        const tried = [...groupBy(own, ({ unit }) => unit)].map(([unit, alike]) => ({
          unit,
          all: sum(alike, ({ total }) => total),
          good: sum(alike, ({ good }) => good),
          reports: alike.length,
        }))
        return { vid, vendor, tried }
      })
    },
  },

  'GET /pur/receipt/accepted': {
    right: 'prices',
    run: acceptedWorth,
  },

  'GET /pur/receipt/owed': {
    right: 'prices',
    async run(reading) {
      const vendors = new Set((await VENDORS.all(reading)).map(({ id }) => id))
      // One party of the ledger may have several ids. It counts as a supplier as soon as one of
      // them is in the archive.
      const own = [...(await balancesByParty(reading, PAYABLE)).values()].filter(({ ids }) =>
        ids.some((id) => vendors.has(id)),
      )
      let owed = 0
      for (const { ids, end } of own) {
        // A firm in both books is paid for the hub's orders there.
        const atHub = sum(await Promise.all(ids.map((id) => openAtHub(reading, id))), toCents)
        // A debt stands in the ledger as a negative balance in cents. With an `end` of -500,000
        // and 2,000 yuan open at the hub, 300,000 cents are owed here. The floor of zero keeps a
        // supplier who was paid ahead from lessening what others are owed.
        owed += Math.max(0, -end - atHub)
      }
      return toYuan(owed)
    },
  },

  'POST /pur/receipt/create': {
    right: ORDERING,
    body: Arrival,
    // The form sends the `got` it was filled in with as `seen`. If another arrival was booked
    // meanwhile, the two differ and the request ends with this reason, so the same arrival sent
    // twice is booked once. A missing line is left for `run` to refuse.
    async stands(change, { iid }) {
      const line = await PURCHASES.get(change, iid)
      return line && { got: line.got, why: `该采购单刚登记过到货（已到 ${line.got} ${line.unit}）` }
    },
    async run(change, body) {
      const { iid, total, good, why, wh } = body
      const line = (await PURCHASES.get(change, iid)) ?? refuse('采购单不存在')
      const { no: po, vid, vendor, sku, mat, unit } = line
      if (!PURCHASE_STATES[line.st].awaited) refuse(`该采购单状态为「${line.st}」，不可质检`)
      refuseFor(arrivalFault(body))

      // The arrival is logged before stock is booked, because the movement's undo mark needs its
      // number. The voucher's number is known only afterwards, hence the second `put` below.
      const arrival = await logArrival(change, { po, vid, vendor, sku, mat, unit, total, good })
      const { no } = arrival
      let voucher: string | undefined
      if (good > 0) {
        // A blank place means where these goods lie already in that warehouse.
        const loc = body.loc.trim() || (await placeFor(change, sku, wh))
        const { vno } = await takeIn(
          change,
          line,
          { wh, qty: good, loc },
          { rel: `${po} 质检合格入库`, undo: `arrival ${no}` },
        )
        voucher = vno
        await ARRIVAL_INSPECTIONS.put(change, { ...arrival, at: dayOf(change), vno })
      }
      // Rounded to six decimals, since a difference such as 0.3 - 0.1 isn't exact in floating
      // point and could leave a tiny rejected quantity.
      const bad = round(total - good, 6)
      const returnNo = bad > 0 ? await sendBack(change, line, { arrival: no, qty: bad, why }) : undefined
      const { qc_no } = await raiseInspection(
        change,
        { source_type: 'purchase', source_no: po, mat_name: mat, sku, unit, qty: total },
        { ok_qty: good, ng_qty: bad, defect_type: bad > 0 ? why : '', inspector: change.session.name },
      )
      // Compares the quantity ordered, not the one that came: both books are searched for the same
      // order, and a first part delivery would match nothing. If the buyer confirms, the hub's
      // order is ended, so nobody waits for it twice.
      const other = await servedToo(
        change,
        { no: po, sku, name: mat, qty: line.qty, unit },
        await awaitedByHub(change),
      )
      if (other) await endHubOrder(change, other.no)
      // Rejected goods count as arrived too. Of 500 ordered, 200 came with 179 good: `got` becomes
      // 200, and the 21 are followed by their return. Only an exchange makes the line wait for
      // them again.
      const got = round(line.got + total, 6)
      const { st } = await PURCHASES.put(change, arrived(line, got))

      // Without accepted goods there is no voucher, and the notice names the inspection instead.
      // arrivalUndo settles the notice by the same choice, so both must agree.
      await tellOfArrival(change, line, { paper: voucher ?? no, inspection: qc_no })
      await audit(change, '到货质检', `${po} 合格${good} 不合格${bad}`)
      return { st, returnNo }
    },
  },

  'POST /pur/return/close': {
    right: ORDERING,
    body: ReturnClosing,
    async run(change, body) {
      const { no, way } = body
      const whole = (await RETURNS.get(change, no)) ?? refuse('退货单不存在')
      if (!RETURN_STATES[whole.st].open) refuse('该退货单已处理完成')
      const { qty = whole.qty } = body
      if (qty > whole.qty) refuse(`该退货单只有 ${whole.qty} ${whole.unit}`)
      // A return may be settled in part. Of 21, settling 15 closes this number with 15, and the
      // other 6 go on as an open return under a new number, which the answer gives as `rest`.
      const sentBack = { ...whole, qty }
      const left = rest(whole.qty, qty)
      if (way === '让步接收') {
        const { sku } = sentBack
        const wh = body.wh || RAW_STORE
        const loc = await placeFor(change, sku, wh)
        // Where the order's line isn't found, the return itself names the goods and the supplier,
        // under the order's number.
        const goods = (await lineOf(change, sentBack.po, sku)) ?? { ...sentBack, no: sentBack.po }
        await takeIn(change, goods, { wh, qty, loc }, { rel: `${no} 让步接收入库` })
      }
      // Concession and exchange change stock or the order. Any other way, such as a refund, only
      // closes the return here.
      if (way === '换货') await awaitAgain(change, sentBack)
      await RETURNS.put(change, { ...sentBack, st: '已完成', way })
      const other = left ? await returnNumber(change) : undefined
      if (other) await RETURNS.put(change, { ...whole, no: other, qty: left })
      await audit(change, '处理退货单', `${no} ${way}`)
      return { rest: other }
    },
  },
}

/** Who pays hears of all that came, and who sees to quality of what was sent back. */
async function tellOfArrival(
  change: Acting & { body: Arrival },
  { no: po, vendor, mat, unit }: Purchase,
  { paper, inspection }: { paper: string; inspection: string },
) {
  const { total, good, why } = change.body
  const bad = round(total - good, 6)
  const checked = `${po} ${vendor} ${mat} 合格 ${good}${unit}${bad > 0 ? `，不合格 ${bad}${unit}` : ''}`
  await notifyThoseWho(change, BOOKKEEPING, '📦 采购到货，请核对付款', checked, '应付', paper)
  if (bad <= 0) return
  const rate = rejectRate(change.body)
  // 21 rejected of 200 are above ten percent, so the owner is told besides the inspectors. Exactly
  // ten percent isn't high yet.
  const isHigh = rate > 10
  const owner = isHigh ? [(await ownerOf(change)).id] : []
  const inspectors = await whoSeesTo(change, { module: 'qc', edit: true })
  const title = isHigh ? '⚠ 来料不合格率偏高' : '↩ 来料部分不合格'
  const text = `${po} 不合格率 ${rate}%（${why}）`
  await notify(change, [...owner, ...inspectors], title, text, '质检', inspection)
}

const openReturns = RETURNS.derived(({ no, mat, qty, unit, vendor, st }) =>
  RETURN_STATES[st].open ? { no, name: mat, qty, unit, vendor } : undefined,
)

export const waitingReturns: Waiting<'return'> = {
  type: 'return',
  icon: '↩️',
  name: '来料退货',
  title: '到货质检不合格，等待与供应商处理',
  sub: '有退货待处理',
  right: RETURNING,
  find: async (reading, most) => firstOf(await openReturns(reading), most, (item) => item),
}

/** By this, suppliers are rated and materials traced, whichever way they were bought. */
export async function logArrival(change: InCompany, arrival: Omit<Inspection, 'no' | 'at'>) {
  const no = await ARRIVAL_INSPECTIONS.newKey(change, (count) => `QC-${1125 + count}`)
  // The record is given back with its number, which the caller needs for the undo mark and the
  // return.
  return ARRIVAL_INSPECTIONS.put(change, { no, ...arrival, at: dayOf(change) })
}

/** Of these goods of the hub's receipt, only so much as is `left` ever came. */
export async function dropArrival(
  change: InCompany,
  { grn, sku }: Record<'grn' | 'sku', string>,
  left: Pick<Inspection, 'total' | 'good'>,
) {
  // One code may have come with many receipts, so the receipt's number picks the right inspection.
  // Where nothing is left the record goes, or it would count as a report with no goods.
  const own = (await ARRIVAL_INSPECTIONS.all(change, { of: sku })).find((each) => each.grn === grn)
  if (own && left.total) await ARRIVAL_INSPECTIONS.put(change, { ...own, ...left })
  else if (own) await ARRIVAL_INSPECTIONS.remove(change, own.no)
}

/**
 * What the inspections found of the goods that came with these purchases. Where nobody knows the purchases, everything counts
 * that was accepted until that time, provided that it came from one supplier. Without a code, the goods are found where only
 * one code has their name.
 */
export async function inspectedOf(
  reading: InCompany,
  { sku, name, until, purchases }: { sku?: string; name: string; until: string; purchases: string[] },
) {
  const codes = sku ? [sku] : (await codesNamed(reading, name)).map((row) => row.sku)
  // A name that belongs to no code or to several can't tell which goods are meant, so nothing is
  // found.
  const all = codes.length === 1 ? await ARRIVAL_INSPECTIONS.all(reading, { of: codes[0] }) : []
  // `until` may carry a time, while arrivals have a day only. The first ten characters make the
  // two comparable, and arrivals of that same day count.
  const earlier = all.filter(({ at }) => at <= until.slice(0, 10))
  // With known purchases, wholly rejected deliveries count as well, so the totals show them.
  // Otherwise only deliveries with something accepted do.
  const own = earlier.filter(({ po, good }) => (purchases.length ? purchases.includes(po) : good > 0))
  const vendors = groupBy(own, ({ vid, vendor }) => vid || vendor)
  if (!own.length || (!purchases.length && vendors.size > 1)) return undefined
  // For each supplier, the inspection that stands last in the list.
  const last = [...vendors.values()].map((each) => each.at(-1)!)
  return { from: last, total: sum(own, ({ total }) => total), good: sum(own, ({ good }) => good) }
}

/** The line once so much of it has arrived in all. */
const arrived = (line: Purchase, got: number): Purchase => {
  // Of 500 ordered, 500 or more make the line 已入库, 490 make it 部分到货, and 0 brings it back to 已下单.
  // Undoing and exchanging use this too, so a state can also go backwards.
  return { ...line, got, st: got >= line.qty ? '已入库' : got ? '部分到货' : '已下单' }
}

/** The supplier sends the same quantity once more, so the order's line waits for it. */
async function awaitAgain(change: InCompany, { po, sku, qty }: PurchaseReturn) {
  const line = await lineOf(change, po, sku)
  if (!line) return
  // Lowers what has arrived, not what was ordered: 500 got and 10 exchanged leave 490, and the
  // line is awaited again.
  await PURCHASES.put(change, arrived(line, rest(line.got, qty)))
}

/** Goods join what lies there already. */
const placeFor = async (reading: InCompany, sku: string, wh: string) =>
  (await stockAt(reading, sku, wh))?.loc ?? USUAL_PLACE

/** Books accepted goods at the price of their order. */
function takeIn(
  change: Acting,
  order: Pick<Purchase, 'no' | 'vid' | 'vendor' | 'sku' | 'mat' | 'unit' | 'price'>,
  place: Pick<StockLine, 'wh' | 'qty' | 'loc'>,
  paper: Pick<Movement, 'rel' | 'undo'>,
) {
  const { sku, mat, unit, price = 0 } = order
  const fresh = { name: mat, unit, ...madeUpLine(change, 20) }
  // `paid` is the worth of the whole line, not a price per unit: 179 at 10 yuan are booked as
  // 1,790.
  const line = { ...place, sku, unit, fresh, paid: place.qty * price }
  return bookStock(change, [line], { ...paper, ...purchaseOf(order) })
}

/**
 * Ties a stock movement to its order and supplier. Booking and undoing both use it, so that the
 * correction reaches the same order.
 */
export const purchaseOf = ({ no, vid, vendor, mat }: Pick<Purchase, 'no' | 'vid' | 'vendor' | 'mat'>) =>
  ({
    as: 'purchase',
    vid,
    serves: { kind: 'purchase', no, rest: true },
    vendor,
    summary: `采购入库 ${no} ${mat} ${vendor}`.trim(),
  }) as const

/**
 * Takes back an arrival wholly or in part, going by how much of its voucher still stands. With 180
 * good, 20 rejected and half standing, `right` is 90, `left` 110 and `gone` 90. Where nothing good
 * stands, the rejected goods are taken never to have come either: `left` is 0 and `gone` the whole
 * 200. Stock, quality record, inspection and the order's `got` are then all lowered to match.
 */
export const arrivalUndo = onUndo('arrival', async (change, no, papers) => {
  const arrival = (await ARRIVAL_INSPECTIONS.get(change, no)) ?? refuse('到货记录不存在')
  const { po, vid, vendor, sku, mat, unit, total, good, vno } = arrival
  const line = (await lineOf(change, po, sku)) ?? refuse('采购单不存在')
  const bad = round(total - good, 6)
  const right = round(good * standing(papers), 6)
  const left = right && round(right + bad, 6)
  const gone = round(total - left, 6)
  // Comes before the stock is moved, since it refuses where a return has been settled.
  if (bad && !left) await dropReturn(change, no)
  const purchase = purchaseOf({ no: po, vid, vendor, mat })
  const back = await moveBack(change, papers, { ...purchase, summary: `撤回${purchase.summary}` })
  await dropInspection(change, { source_type: 'purchase', source_no: po, sku, qty: gone, left })
  if (left) await ARRIVAL_INSPECTIONS.put(change, { ...arrival, total: left, good: right })
  else await ARRIVAL_INSPECTIONS.remove(change, no)
  await PURCHASES.put(change, arrived(line, rest(line.got, gone)))
  await settleNoticesOf(change, '应付', vno ?? no)
  const text = `${po} ${vendor} ${mat} 合格 ${good} → ${right}${unit}，请按更正后的到货核对付款`
  await notifyThoseWho(change, BOOKKEEPING, '↩ 到货登记有误，已更正', text, '应付', back)
})

/** What an arrival that never was had sent back. */
async function dropReturn(change: Acting, arrival: string) {
  // A return settled in part was split, and both halves keep the arrival's number. One closed half
  // is therefore enough to refuse, before anything is removed.
  const own = (await RETURNS.all(change)).filter((each) => each.arrival === arrival)
  const settled = own.find(({ st }) => !RETURN_STATES[st].open)
  if (settled || !own.length)
    refuse(
      `不合格品的退货单 ${settled?.no ?? ''} 已处理，不能撤回到货\n数量有误的，请按差额补一张入库单或出库单`,
    )
  // sendBack made a record and a warehouse document for each return, so both have to go.
  for (const each of own) {
    await RETURNS.remove(change, each.no)
    await dropPaper(change, each)
  }
}

const returnNumber = (change: InCompany) => RETURNS.newKey(change, (count) => `RT-${1099 + count}`)

async function sendBack(
  change: Acting,
  { no: po, vid, vendor, mat, sku, unit }: Purchase,
  { arrival, qty, why }: Pick<PurchaseReturn, 'arrival' | 'qty' | 'why'>,
) {
  const no = await returnNumber(change)
  // The return and its warehouse document share number, goods and state.
  const goods = { no, mat, sku, qty, unit, st: '待退货' } as const
  await RETURNS.put(change, { ...goods, po, vid, vendor, arrival, why, at: dayText() })
  await addDocument(change, {
    ...goods,
    kind: '退货',
    loc: '—',
    rel: `${po} 质检不合格退货（${why}）`,
    vid,
  })
  await audit(change, '质检不合格', `${po} ${qty}${unit} ${why}`)
  return no
}
