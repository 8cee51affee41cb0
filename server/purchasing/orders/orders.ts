/** The warehouse's purchase orders, and the approval of those above the limit. */
import { groupBy } from '../../../api/groups'
import { round, yuan } from '../../../api/money'
import { rest } from '../../../api/purchasing/amounts'
import { APPROVING, BUYING, ORDERING } from '../../../api/purchasing/duties'
import {
  ByLine,
  Decision,
  NewPurchase,
  type OrdersApi,
  type Purchase,
  PurchasePrice,
} from '../../../api/purchasing/orders/orders'
import { amountOf, APPROVAL_LIMIT } from '../../../api/purchasing/orders/rules'
import { PURCHASE_STATES } from '../../../api/purchasing/orders/states'
import { shortName } from '../../../api/warehouse/vendors'
import { dayText, thisMonth } from '../../../api/times'
import { Editing } from '../../../api/schemas'
import { RAW_STORE } from '../../../api/warehouse/rules'
import { mayDecideOn, mayUse } from '../../base/caller'
import { checkedDay } from '../../base/days'
import { demand, type Endpoints, refuse, audit } from '../../base/endpoints'
import { type Acting, type InCompany, list } from '../../base/lists'
import { nextCount } from '../../base/numbers'
import { firstOf, type Waiting } from '../../base/subsystem'
import { notify, settleNoticesOf } from '../../messaging/notices'
import { memberById, ownerOf } from '../../org/people'
import { materialsByCode } from '../../warehouse/masters/materials'
import { correctBought } from '../../warehouse/costs/bought'
import { stockRowOf } from '../../warehouse/stock/rows'
import { inStockUnit } from '../../warehouse/stock/units'
import { warehouseOf } from '../../warehouse/masters/warehouses'
import { vendorName, VENDORS } from '../../warehouse/masters/vendors'
import { demoPurchases } from '../demo'
import { awaitedByHub } from '../hub/records'
import { goodsOrdered } from '../requested'
import { askIfOrdered } from '../ordered-twice'

/** `{ of: oid }` finds the lines of one order. */
const PURCHASES_READ = { module: 'wms' } as const
/**
 * Each row is one material line, not a whole order. The lines of one order share `oid`, `no`,
 * supplier and warehouse, so a decision on an order has to walk all rows that `of` finds for its
 * `oid`.
 */
export const PURCHASES = list('purchases', {
  key: 'iid',
  of: ({ oid }) => oid,
  lines: true,
  // Two kinds of rows count as open, and each has its reader: `waitingPurchases` picks the
  // undecided ones and `awaitedByStore` the awaited ones. Narrowing this to one kind would empty
  // the other reader.
  open: ({ st }) => Boolean(PURCHASE_STATES[st].undecided || PURCHASE_STATES[st].awaited),
  read: PURCHASES_READ,
  // `price` isn't among the fields that `othersSee` names. A new field that tells what was paid
  // has to stay out of that list too.
  seesAll: ({ seesPrices }) => seesPrices,
  othersSee: 'iid oid no vid vendor sku mat qty unit at due st wh got back ordered byId',
  demo: demoPurchases,
})

/** The lines that suppliers have, or will have once they are approved. */
export const purchased = PURCHASES.derived(
  ({ iid, oid, no, vid, vendor, at, st, sku, mat, unit, qty, ordered, got, back, price }) => {
    return { iid, oid, no, vid, vendor, at, st, sku, mat, unit, qty, ordered, got, back, price }
  },
)

/**
 * Gives undefined where the order has no line of this material, and its callers differ in what
 * they make of that: handing goods back leaves quietly, undoing a return refuses.
 */
export const lineOf = async (reading: InCompany, po: string, sku: string) =>
  (await PURCHASES.all(reading)).find((line) => line.no === po && line.sku === sku)

export const waitingPurchases: Waiting<'purchase'> = {
  type: 'purchase',
  icon: '📑',
  name: '采购审批',
  title: '采购单通过后才向供应商下单',
  sub: '有采购单待审批',
  right: APPROVING,
  async find(reading, most) {
    const { session } = reading
    // The orders are found in the warehouse, which not every buyer may see.
    const isShown = mayUse(session, PURCHASES_READ)
    const open = isShown ? await PURCHASES.open(reading) : []
    // Open rows include placed ones that still await goods, so the undecided ones are picked out
    // first. They are then grouped by `oid`, which makes one entry of an order however many lines
    // it has.
    const waiting = open.filter(({ st, byId }) => PURCHASE_STATES[st].undecided && mayDecideOn(session, byId))
    return firstOf([...groupBy(waiting, ({ oid }) => oid).values()], most, (lines) => {
      const { no, vendor, at: date } = lines[0]!
      // One line without a price turns the whole amount to 0 instead of a partial sum. An order
      // with a line worth 200 and an unpriced one shows 0, not 200.
      return { no, vendor, amt: lines.every(({ price }) => price) ? amountOf(lines) : 0, date }
    })
  },
}

export const orders: Endpoints<OrdersApi> = {
  'GET /pur/order/figures': {
    right: { module: 'wms', prices: true },
    async run(reading) {
      const lines = await purchased(reading)
      // Rows are lines, so orders are counted by their distinct `oid`: an order of three materials
      // counts once.
      const ordersOf = (some: typeof lines) => new Set(some.map(({ oid }) => oid)).size
      // Approval moves `at` to its own day. An order raised in one month and approved in the next
      // therefore belongs to the later month.
      const placed = lines.filter(({ at, st }) => at.startsWith(thisMonth()) && PURCHASE_STATES[st].placed)
      // An order is counted under each state that its lines have. If one of two lines has been
      // ended and the other is still on its way, the order appears twice here, so these counts can
      // add up to more than `orders`.
      const states = [...groupBy(lines, ({ st }) => st)].map(([st, own]) => [st, ordersOf(own)])
      return {
        orders: ordersOf(lines),
        amount: amountOf(lines),
        month: amountOf(placed),
        states: Object.fromEntries(states),
      }
    },
  },

  'POST /pur/order/save': {
    right: ORDERING,
    body: NewPurchase,
    stands: (change) =>
      PURCHASES.sameSince(change, ({ no, vid, sku, mat, qty, unit }) => {
        const { supplier_id, items } = change.body
        // Price and unit aren't compared: the same supplier, material and quantity are enough to
        // call an order alike.
        const isAlike = vid === supplier_id && items.some((item) => item.sku === sku && item.qty === qty)
        return isAlike && `刚下了相同的采购单 ${no}（${mat} ${qty}${unit}）`
      }),
    async run(change, { supplier_id: vid, expect_date, wh, items }) {
      const lines = []
      for (const { sku, qty, price, unit: given } of items) {
        // Stricter than `raisePurchase`, which accepts a price of 0 as unknown. Written as a
        // negation, the test also turns away NaN.
        if (!(price > 0)) refuse('请填写有效数量与单价')
        const row = (await stockRowOf(change, sku)) ?? refuse('没有这种物料')
        const { name } = row
        const unit = given || row.unit
        // The converted quantity isn't kept. The line is stored in the unit in which it was
        // ordered, and later steps convert to that unit.
        await inStockUnit(change, { qty, unit }, row)
        lines.push({ sku, mat: name, unit, qty, price })
        await askIfOrdered(change, { sku, name, qty, unit }, await awaitedByHub(change))
      }
      return raisePurchase(change, { vid, wh, due: checkedDay(expect_date, '交期'), lines })
    },
  },

  'POST /pur/order/end': {
    right: BUYING,
    body: ByLine,
    async run(change, { iid }) {
      const line = (await PURCHASES.get(change, iid)) ?? refuse('采购单不存在')
      if (!PURCHASE_STATES[line.st].awaited) refuse(`该采购单状态为「${line.st}」，没有待到的货`)
      await endLine(change, line)
    },
  },

  'POST /pur/order/price': {
    right: BUYING,
    body: Editing(ByLine.properties, PurchasePrice),
    async run(change, body) {
      const { session } = change
      // The old price has to be read before the row is written, because the supplier's card and
      // the goods already bought are corrected by the difference. A line without a price counts as
      // 0, so giving it its first one is a rise.
      const { price: was = 0 } = (await PURCHASES.get(change, body.iid)) ?? refuse('采购单不存在')
      const line = await PURCHASES.edited(change, body.iid, PurchasePrice, body)
      const { no, st, vid, vendor, sku, mat, unit, price = 0 } = await PURCHASES.put(change, line)
      if (price > was && amountOf([line]) > APPROVAL_LIMIT) demand(session, APPROVING)
      // Only the difference is added, with 0 new orders, since the order was counted when it was
      // placed. For 100 pieces going from 5 to 7 the card gains 200; a lower price takes off in
      // the same way. A line that isn't placed hasn't reached the card yet.
      if (PURCHASE_STATES[st].placed) await countForVendor(change, [{ ...line, price: price - was }], 0)
      const party = { id: vid, name: vendor }
      const summary = `更正单价 ${no} ${mat} ${vendor}`.trim()
      await correctBought(change, { purchase: no, sku, unit, was, price, party, summary })
      await audit(change, '更正采购单价', `${no} ${mat} ${yuan(was)} → ${yuan(price)}`)
    },
  },

  'POST /pur/order/status': {
    right: APPROVING,
    body: Decision,
    async passes(change, { id, status }) {
      return status === 1 ? (await PURCHASES.all(change, { of: id }))[0]?.byId : undefined
    },
    async run(change, { id, status, reason = '' }) {
      const waiting = await PURCHASES.all(change, { of: id })
      const { no, st, byId } = waiting[0] ?? refuse('采购单不存在')
      // `raisePurchase` gives all lines of an order the same state and the loop below decides them
      // together, so the first line can speak for the order.
      if (!PURCHASE_STATES[st].undecided) refuse(`该采购单状态为「${st}」${status === 1 ? '，不可审批' : ''}`)
      // The notice of the outcome is filed under the same kind and number. Settling has to come
      // first, or it would cover that new notice too.
      await settleNoticesOf(change, '采购', no)
      // `priced` refuses the approval before any line is written. A rejection needs no prices and
      // takes the lines as they are.
      const lines = status === 1 ? await priced(change, waiting) : waiting
      const today = dayText()
      // `raisePurchase` stores the day of ordering as `due` when none is given, so equal days are
      // read as no promise. Ordered on the 3rd without a day and approved on the 10th, a line is
      // due on the 10th; one promised for the 20th keeps that day.
      for (const line of lines) {
        // Where nobody has promised a day, that of the order stands for it.
        const due = line.due === line.at ? today : line.due
        const decided =
          status === 1 ? ({ st: '已下单', at: today, due } as const) : ({ st: '已驳回' } as const)
        await PURCHASES.put(change, { ...line, ...decided })
      }
      if (status === 1) {
        // The supplier's card is updated only now, because `raisePurchase` leaves out orders that
        // wait.
        await countForVendor(change, lines)
        await audit(change, '审批采购单', `${no} ${yuan(amountOf(lines))}`)
        await notify(change, byId, '✅ 采购单已审批', `${no} · ${goodsOf(lines)} 已下单`, '采购', no)
      } else {
        if (!reason.trim()) refuse('驳回必须填写原因')
        await audit(change, '驳回采购单', `${no} ${reason}`)
        await notify(change, byId, '❌ 采购单被驳回', `${no}：${reason}`, '采购', no)
      }
    },
  },
}

/** Nothing more of the line will come. */
export async function endLine(change: Acting, line: Purchase) {
  const { oid, no, mat, unit, qty, got, byId } = line
  const missing = rest(qty, got)
  // With 60 of 100 received, the line closes as stocked with `qty` 60, and `ordered` keeps the
  // 100. With nothing received it closes as rejected and its quantity stays.
  await PURCHASES.put(
    change,
    got ? { ...line, st: '已入库', qty: got, ordered: qty } : { ...line, st: '已驳回' },
  )
  // Read after the line is stored, so that its new state counts. The supplier's card loses the
  // order itself only when none of its lines is placed any more.
  const isPlaced = (await PURCHASES.all(change, { of: oid })).some(({ st }) => PURCHASE_STATES[st].placed)
  // `line` still holds the quantity from before the change, so only the missing part is taken off:
  // 40 of 100 at a price of 5 lower the card by 200.
  await countForVendor(change, [{ ...line, qty: -missing }], isPlaced ? 0 : -1)
  const label = `${no} ${mat} ${missing}${unit}`
  await audit(change, '采购不再到货', label)
  if (byId !== change.session.user) await notify(change, byId, '📑 采购不再到货', label, '采购', no)
}

/** What the orders of this book still await, for the other one. */
export async function awaitedByStore(reading: InCompany) {
  const lines = (await PURCHASES.open(reading)).filter(({ st }) => PURCHASE_STATES[st].awaited)
  const found = []
  for (const line of lines) {
    const by = (await memberById(reading, line.byId))?.name ?? '同事'
    // `qty` becomes what is still to come, 40 for a line of 100 with 60 received, while `line`
    // keeps the stored row unchanged.
    found.push({ ...line, name: line.mat, qty: rest(line.qty, line.got), by, line })
  }
  return found
}

/** The lines with their prices. One that was ordered without a price gets the one that its material has by now. */
async function priced(reading: InCompany, lines: Purchase[]) {
  const materials = await materialsByCode(reading)
  // A price on the line wins over the material's; the latter fills in only where the line has none
  // or 0.
  const now = lines.map((line) => ({ ...line, price: line.price || (materials.get(line.sku)?.price ?? 0) }))
  const unknown = now.filter(({ price }) => !price).map(({ mat }) => mat)
  if (unknown.length) refuse(`${unknown.join('、')} 还没有价格，请先在「原料档案」填写参考单价，再审批`)
  return now
}

export interface Demand {
  /** An id of `VENDORS`; without one, the order names no supplier. */
  vid?: string
  /** Where the goods are to go; the raw-material warehouse unless it is given. */
  wh?: string
  /** The day of delivery; today unless it is given. */
  due?: string
  /** A price of 0 stands for one that isn't known. */
  lines: readonly { sku: string; mat: string; unit: string; qty: number; price: number }[]
  /** The order waits for its approval, also where it needs none by itself. */
  waits?: boolean
}

/** Goods of an unknown price may cost more than the limit. */
export const needsApproval = (lines: Demand['lines']) =>
  amountOf(lines) > APPROVAL_LIMIT || lines.some(({ price }) => !price)

/**
 * Makes one order in the caller's name. Within the limit it is placed at once; above it, it waits, and the owner is
 * told. The caller checks the right.
 */
export async function raisePurchase(
  change: Acting,
  { vid = '', wh = RAW_STORE, due, lines, waits = needsApproval(lines) }: Demand,
) {
  // A price of 0 passes here and makes the order wait by default. It is `priced` that insists on a
  // price, at approval.
  if (!lines.length || lines.some(({ qty, price }) => !(qty > 0 && price >= 0)))
    refuse('请填写有效数量与单价')
  const vendor = await vendorName(change, vid)
  await warehouseOf(change, wh)
  const amount = amountOf(lines)
  const oid = await nextCount(change, 'purchase numbers', async () => 3302 + (await PURCHASES.count(change)))
  const head = { oid, no: `PO-${oid}`, vid, vendor, wh, at: dayText(), due: due || dayText(), got: 0 }
  const stored = []
  for (const { sku, mat, unit, qty, price } of lines) {
    const line = { iid: await PURCHASES.newKey(change, (count) => count), sku, mat, unit, qty, price }
    const st = waits ? '待审批' : '已下单'
    stored.push(await PURCHASES.put(change, { ...head, ...line, st, byId: change.session.user }))
  }

  await goodsOrdered(
    change,
    lines.map(({ mat }) => mat),
  )
  await audit(change, '新建采购单', `${head.no} ${vendor} ${yuan(amount)}${waits ? '（待审批）' : ''}`)
  if (waits) {
    const isPriced = lines.every(({ price }) => price)
    // `waits` can be set by the caller, so an order may wait although its own amount is within the
    // limit. The label tells the cases apart: a missing price, an amount above the limit, or a
    // batch that is above it together.
    const why = isPriced
      ? `${amount > APPROVAL_LIMIT ? '' : '同批'}超 ${yuan(APPROVAL_LIMIT)}`
      : '有物料未定价'
    const label = `${head.no} · ${shortName(vendor)} ${yuan(amount)}（${why}）`
    await notify(change, (await ownerOf(change)).id, '📑 采购单待审批', label, '采购', head.no)
  } else await countForVendor(change, stored)
  return { id: oid, no: head.no, due: head.due, waits }
}

/** Adds a placed order to what its supplier's card shows. */
async function countForVendor(change: InCompany, lines: Purchase[], orders = 1) {
  // The first line's supplier stands for all, so the lines passed in must belong to one supplier.
  // Without a card nothing is counted. `orders` is 1 for a placed order, 0 for a mere correction
  // and -1 for one that falls away.
  const vendor = await VENDORS.get(change, lines[0]!.vid)
  if (!vendor) return
  const amt = round((vendor.amt ?? 0) + amountOf(lines))
  await VENDORS.put(change, { ...vendor, amt, orders: (vendor.orders ?? 0) + orders })
}

const goodsOf = (lines: Purchase[]) => lines.map(({ mat, qty, unit }) => `${mat} ${qty}${unit}`).join('、')
