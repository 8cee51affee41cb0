/** A work order's way: dispatch, pick, report and receipt. */
import { DISPATCHING, PLANNING } from '../../../api/production/duties'
import { exact, sum, figureText } from '../../../api/money'
import { firstWord, madeInAll, passed, storable, takesGoods } from '../../../api/production/orders/rules'
import {
  Dispatch,
  EndOfReceipts,
  NewPick,
  NewReceipt,
  Output,
  type StepsApi,
  type WorkOrder,
} from '../../../api/production/orders/work-orders'
import { WORK_ORDER_STATES } from '../../../api/production/states'
import { MAKING } from '../../../api/sales/orders/duties'
import { exceeds, rest } from '../../../api/purchasing/amounts'
import { dayText, instantOf, shortDay, timeText, wholeDate } from '../../../api/times'
import { holdsGoods } from '../../../api/warehouse/rules'
import { looseUnit } from '../../../api/measures'
import { inUnit } from '../../../api/warehouse/units'
import { demand, type Endpoints, refuse, audit } from '../../base/endpoints'
import { heard } from '../../base/hears'
import { type Acting, type InCompany, isDemoCompany } from '../../base/lists'
import { dayOf, isSame } from '../../base/same-event'
import { dayInBooks } from '../../finance/ledger/balances'
import { costMade } from '../../finance/ledger/later-costs'
import { postRestOf } from '../../finance/ledger/sale-vouchers'
import { dropInspection } from '../../equipment/quality/door'
import { notify, notifyThoseWho } from '../../messaging/notices'
import { ended, questionBefore } from '../../org/endings'
import { checkedName } from '../../org/people'
import {
  codeOrdered,
  orderDispatched,
  orderFollows,
  orderNotReceived,
  orderReceived,
} from '../../sales/orders/dispatch'
import { tellOfShortage } from '../../sales/orders/materials/mrp'
import { ORDERS } from '../../sales/orders/orders'
import { chainOrderOf } from '../../sales/orders/records'
import { documentNumber } from '../../warehouse/documents/document-log'
import { bookStock, madeUpLine } from '../../warehouse/stock/stock'
import { stockAt, stockRowOf } from '../../warehouse/stock/rows'
import { inStockUnit } from '../../warehouse/stock/units'
import { moveBack, onUndo } from '../../warehouse/documents/undoing'
import { keepersOf, warehouseOf } from '../../warehouse/masters/warehouses'
import { followOrder } from '../floor/progress'
import { ROUTINGS } from '../structure/records'
import { takeOver } from '../work-done/moved-from-chain'
import { bookWork } from '../work-done/book-work'
import { askIfRight } from '../work-done/doubts'
import { orderNamed } from './at-step'
import { eitherWorkOrder } from './chained'
import { issueFor } from './picks'
import { operationsOf } from './operations'
import { forCaller, PICKS, workOrderOf, WORKORDERS } from './records'
import { refuseStopped } from './stopped'
import { membersOfTeam } from './team'
import { undispatched } from './undispatched'

export const goodsCodeTables = [
  `create table goods_codes (
    company bigint not null, sku text not null, prod text not null, unit text not null, primary key (company, sku))`,
]

type Receipt = NonNullable<WorkOrder['receipt']> & { batch_no?: string; quality: string }

declare module '../../base/hears' {
  interface Hears {
    /** Finished goods have come into a store. */
    received(change: Acting, workOrder: WorkOrder, receipt: Receipt): Promise<unknown>
  }
}

const edit = { module: 'mes', edit: true } as const

const SECONDS = '降价出售的次品，请在「原料档案」另建一个物料，再用「入库单」入库'

export const steps: Endpoints<StepsApi> = {
  'GET /prod/wo/draft': {
    right: DISPATCHING,
    async run(reading, query) {
      const order = (await ORDERS.get(reading, query.order ?? '')) ?? refuse('订单不存在')
      return undispatched(reading, order)
    },
  },

  'POST /prod/wo/save': {
    right: DISPATCHING,
    body: Dispatch,
    stands: (change) =>
      WORKORDERS.sameSince(
        change,
        ({ no, order, item, qty, unit }) =>
          order === change.body.order &&
          (item ?? 0) === (change.body.item ?? 0) &&
          `刚有人为该订单派过工：${no}（${figureText(qty)}${unit}）`,
      ),
    async run(change, body) {
      const { qty, machine, team } = body
      const order = (await ORDERS.get(change, body.order)) ?? refuse('订单不存在')
      if (qty <= 0) refuse('请输入计划生产数量')
      const plan = body.plan || dayText()
      if (!instantOf(plan)) refuse('计划开工不是有效的日期')
      const unit = body.unit.trim() || '件'
      const { rt } = body
      const routing = rt ? ((await ROUTINGS.get(change, rt)) ?? refuse('工艺不存在')) : undefined
      const { product, chained } = await orderDispatched(change, order, { item: body.item, unit })
      const workOrder = await WORKORDERS.put(change, {
        no: await WORKORDERS.newKey(change, (count) => `WO-${2202 + count}`),
        order: order.id,
        cus: order.cus,
        ...product,
        rt: routing?.code,
        qty,
        done: 0,
        unit,
        machine: machine || '—',
        team: team || '—',
        plan,
        due: wholeDate(body.due.trim(), instantOf(order.del) ? order.del : plan) || order.del,
        st: '待开工',
        matDone: false,
        inDone: false,
        ops: routing ? await operationsOf(change, routing, qty) : [],
        at: timeText(),
      })
      const { no, prod, due } = workOrder
      for (const work of chained) await takeOver(change, work, no)
      await audit(change, '派工', `${no} ${order.id}`)
      const sold = await chainOrderOf(change, order)
      if (sold) await tellOfShortage(change, sold)
      const people = await membersOfTeam(change, team)
      const label = `${no} · ${prod} ${figureText(qty)} ${unit}${due && ` · 交期 ${shortDay(due)}`}`
      await notify(change, people, '🏭 新工单派工', label, '生产', no)
      return {
        ...forCaller(change, await workOrderOf(change, no)),
        told: workOrder.team === '—' ? undefined : people.length,
      }
    },
  },

  'POST /prod/wo/pick': {
    right: MAKING,
    body: NewPick,
    stands: (change) =>
      PICKS.sameSince(change, ({ no, wo, items, by, report }) => {
        const isSame = (item: (typeof items)[number]) => item.sku === change.body.sku && item.qty > 0
        const same = !report && wo === change.body.no && items.find(isSame)
        return same && `该工单刚领过 ${same.name} ${figureText(same.qty)}${same.unit}：${no}（${by}）`
      }),
    async run(change, body) {
      const { no, sku, wh, qty } = body
      const by = body.by ? checkedName(body.by, '领料人') : change.session.name
      const meant = await orderNamed(change, no)
      if (meant.order) demand(change.session, edit)
      await refuseStopped(change, meant)
      if (!sku) refuse('请选择物料')
      if (qty <= 0) refuse('请输入领用数量')
      const row = (await stockAt(change, sku, wh)) ?? refuse('物料不存在')
      const short = (held: number) => `领用数量超出库存\n当前仅 ${held} ${row.unit}`
      const { instead: code } = body
      const instead = code && { sku: code, qty: await replacedBy(change, { qty, unit: row.unit }, code) }
      const left = await issueFor(change, no, { row, qty, by, short, instead: instead || undefined })
      await audit(change, '生产领料', `${no} ${row.name} ${qty}`)
      return { left: left.qty, st: (await eitherWorkOrder(change, no))!.st }
    },
  },

  'POST /prod/wo/report': {
    right: edit,
    body: Output,
    async stands(change, { no }) {
      const order = await WORKORDERS.get(change, no)
      return order && { done: order.done, bad: order.bad ?? 0 }
    },
    async run(change, { no, qty, bad = 0, hours }) {
      const workOrder = await workOrderOf(change, no)
      if (!qty && !bad) refuse('请输入完成数量')
      if (!WORK_ORDER_STATES[workOrder.st].open) refuse('该工单已完工，不能再报工')
      if (!workOrder.matDone) refuse('该工单尚未领料，请先领料')
      await audit(change, '报工', `${no} +${qty}${bad ? ` 不良 ${bad}` : ''}`)
      await bookWork(change, { wo: no, qty, bad, hours, machine: workOrder.machine })
      return forCaller(change, await workOrderOf(change, no))
    },
  },

  'POST /prod/wo/receive': {
    right: edit,
    body: NewReceipt,
    async stands(change, { no }) {
      const order = await WORKORDERS.get(change, no)
      return order && { received: order.receipt?.qty ?? 0 }
    },
    async run(change, body) {
      const { no, qty, wh, quality } = body
      const workOrder = await workOrderOf(change, no)
      if (workOrder.inDone) refuse('该工单已入库，不能重复入库\n入库数量有误的，请更正那张入库单')
      const { done, unit } = workOrder
      const isGoingOn = WORK_ORDER_STATES[workOrder.st].open
      const before = workOrder.receipt?.qty ?? 0
      const ready = rest(done, before)
      const begun = rest(storable(workOrder), before)
      if (isGoingOn && !begun) refuse('该工单尚未完工，不能入库')
      if (qty <= 0) refuse('请输入入库数量')
      const isBeyond = exceeds(qty, ready)
      if (
        isGoingOn &&
        isBeyond &&
        (exceeds(qty, begun) || !(await isSentOn(change, workOrder, before + qty)))
      )
        refuse(`该工单报工完成、还没入库的只有 ${figureText(ready)} ${unit}\n多出的请先报工`)
      if (quality === '不合格') refuse(`质检不合格，不能入库\n请走返工或报废流程\n${SECONDS}`)
      const warehouse = await warehouseOf(change, wh)
      if (!takesGoods(warehouse)) refuse('成品只能入成品仓或车间仓')
      if (isBeyond && !isGoingOn)
        await askIfRight(
          change,
          `本次入库 ${figureText(qty)} ${unit}，待入库只有 ${figureText(ready)} ${unit}`,
        )

      const sku = (await codeOrdered(change, workOrder)) || (await goodsCode(change, workOrder))
      const mat = (await stockRowOf(change, sku))?.name ?? goodsName(change, workOrder)
      const loc = body.loc.trim() || ((await stockAt(change, sku, wh))?.loc ?? 'C-01')
      const receipt = { no: await documentNumber(change), sku, mat, qty, unit, loc }
      const line = madeUpLine(change, Math.ceil(exact(qty * 0.2)))
      const fresh = { name: mat, unit: looseUnit(unit), cat: '成品', ...line }
      // What lies in the workshop's own store leaves it by the piece.
      const batch = holdsGoods(warehouse) ? { prod_date: dayOf(change) } : undefined
      const received = sum([workOrder.receipt?.qty ?? 0, qty])
      const now = {
        ...workOrder,
        inDone: !isGoingOn && received >= madeInAll(workOrder),
        receipt: { ...receipt, qty: received },
      }
      const { lines } = await bookStock(change, [{ sku, wh, qty, unit, loc, fresh, paid: 0, batch }], {
        as: 'made',
        order: workOrder.order,
        no: receipt.no,
        rel: `${no} 完工入库`,
        keeperKnows: true,
        serves: { kind: 'work', no, rest: true },
        undo: `made ${no}`,
      })
      const stored = await WORKORDERS.put(change, now)
      await costMade(change, no, dayOf(change))
      if (stored.inDone) await followOrder(change, stored)
      for (const follow of heard('received'))
        await follow(change, workOrder, { ...receipt, batch_no: lines[0]!.batch, quality })
      await orderReceived(change, stored, receipt)
      await audit(change, '成品入库', `${no} ${qty} ${unit}`)
      await notify(
        change,
        await keepersOf(change, warehouse),
        '📥 成品已入库',
        `${mat} ${qty} ${unit} → ${warehouse.name}`,
        '仓储',
        receipt.no,
      )
      return receipt
    },
  },

  'POST /prod/wo/received': {
    right: edit,
    body: EndOfReceipts,
    async run(change, body) {
      const workOrder = await workOrderOf(change, body.no)
      const { no, prod, qty, done, unit, receipt, inDone } = workOrder
      if (inDone) refuse('该工单已入库')
      if (WORK_ORDER_STATES[workOrder.st].open) refuse('该工单尚未完工')
      // What was spoilt is made by another work order, and nobody has anything more to do for this one.
      if (done < qty) {
        const asked = '以上事项随工单一起结束，有关的同事会收到通知。确认结束工单？'
        const question = !body.confirmed && (await questionBefore(change, [['workOrder', no]], asked))
        if (question) return question
        const text = `${no} · ${prod} 不用再做了`
        await ended(change, 'workOrder', no, { title: '⛔ 工单已结束', text, kind: '生产', record: no })
      }
      await followOrder(change, await WORKORDERS.put(change, { ...workOrder, inDone: true }))
      await costMade(change, no, dayOf(change))
      // What it has drawn and made nothing of is the cost of an order that has ended.
      await postRestOf(change, workOrder.order, dayOf(change))
      await audit(change, '不再入库', `${no} 余 ${exact(done - (receipt?.qty ?? 0))} ${unit}`)
      return {}
    },
  },
}

/** Whether its pieces come into the store before they are done, for others to work on. */
function isSentOn(change: Acting, workOrder: WorkOrder, pieces: number) {
  const { no, ops } = workOrder
  const done = passed(workOrder)
  const left = ops.flatMap(({ name }, at) => (exceeds(pieces, done[at]!) ? `「${name}」` : []))
  const question = `${no} 的${left.join('')}还没做完。先入库，送去外面加工，回来再做吗？`
  return isSame(change, { id: `early ${no}`, question, same: '先入库', other: '不入库', again: true })
}

/** How much of a material of the bill the goods stand for. */
async function replacedBy(reading: InCompany, goods: { qty: number; unit: string }, sku: string) {
  const row = (await stockRowOf(reading, sku)) ?? refuse('没有这种物料')
  return inStockUnit(reading, goods, row)
}

export const madeUndo = onUndo('made', async (change, no, papers) => {
  const [{ mat, sku, qty, left, unit, wh, at }] = papers
  const workOrder = await workOrderOf(change, no)
  const { receipt, done, st, order } = workOrder
  if (!receipt) return refuse('该工单没有入库记录')
  const received = rest(receipt.qty, qty)
  if (qty < 0 && WORK_ORDER_STATES[st].open && exceeds(received, done))
    refuse(`该工单只报工完成 ${figureText(done)} ${unit}\n多出的请先报工`)
  // Before the goods leave, or their order would be thought to have lost them.
  await orderNotReceived(change, workOrder, qty)
  // Where all had come in, and fewer did than was typed, no others are to come. What never came in at all is entered anew.
  const isWhole = (workOrder.inDone && Boolean(left)) || received >= madeInAll(workOrder)
  // It goes on before its material comes back, or an order that has ended would bear that.
  const now = await WORKORDERS.put(change, {
    ...workOrder,
    inDone: received > 0 && isWhole && !WORK_ORDER_STATES[st].open,
    receipt: received ? { ...receipt, qty: received } : undefined,
  })
  const serves = { kind: 'work', no } as const
  await moveBack(change, papers, { as: 'made', order, serves })
  await dropInspection(change, { source_type: 'finish', source_no: no, sku, qty, left })
  await orderFollows(change, now)
  await costMade(change, no, await dayInBooks(change, at.slice(0, 10)))
  const store = await warehouseOf(change, wh)
  const [how, what, next] = left ? ['已更正', `实际 ${left}`, ''] : ['已撤回', qty, ' 请按实际数量重新入库']
  const text = `${mat} ${what} ${unit} · ${store.name} · ${no}${next}`
  await notifyThoseWho(change, PLANNING, `↩ 成品入库登记有误，${how}`, text, '生产', no)
})

/** The demonstration's goods go by the first word of their product. Elsewhere that would hide their size and colour. */
const goodsName = (reading: InCompany, { prod }: WorkOrder) =>
  `成品·${isDemoCompany(reading) ? firstWord(prod) : prod.trim()}`

/**
 * For a product that was ordered without a code: "FG-" and the end of the sales order's id. When another product has that code, "-2",
 * "-3" and so on follow it.
 */
async function goodsCode(change: InCompany, { order, prod, unit }: WorkOrder) {
  const { sql, session } = change
  for (let count = 1; ; count++) {
    const sku = `FG-${order.slice(-4).replace('-', '')}${count > 1 ? `-${count}` : ''}`
    const [holder] = await sql<{ prod: string; unit: string }>`
      select prod, unit from goods_codes where company = ${session.company} and sku = ${sku}`
    if (holder?.prod === prod && inUnit(1, holder.unit, unit) === 1) return sku
    if (holder || (await stockRowOf(change, sku))) continue
    await sql`insert into goods_codes (company, sku, prod, unit) values (${session.company}, ${sku}, ${prod}, ${unit})`
    return sku
  }
}
