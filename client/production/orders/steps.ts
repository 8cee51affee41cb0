/** The forms of a work order's way: dispatch, pick, report and receipt. */
import { DISPATCHING } from '../../../api/production/duties'
import { round } from '../../../api/money'
import { madeInAll, percentDone, spoiltOf, storable, takesGoods } from '../../../api/production/orders/rules'
import type {
  Dispatch,
  Dispatchable,
  NewPick,
  NewReceipt,
  Output,
} from '../../../api/production/orders/work-orders'
import { WORK_ORDER_STATES } from '../../../api/production/states'
import { shortDay } from '../../../api/times'
import { button, callout, panel, facts, locked, notes, stack } from '../../kit/page'
import { ymd } from '../../kit/dates'
import { ask, say } from '../../kit/dialogs'
import { seenOf } from '../../kit/edits'
import { fmt } from '../../kit/records'
import { field, form, section } from '../../kit/form'
import { DEVICES } from '../../equipment/devices/records'
import { loadDepts } from '../../org/departments/departments'
import { handlerField, loadEmployees } from '../../org/people/choices'
import { worded } from '../../shell/words/industry-words'
import { bringIntoSight } from '../../shell/routing/in-sight'
import { may } from '../../shell/session/user'
import { newestIn, rowOf } from '../../shell/requests/mirrors'
import { loaded, ready, saved, savedAfterAsking } from '../../shell/requests/service'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { drawPage, show, to } from '../../shell/routing/routing'
import { amount } from '../../warehouse/stock/goods-and-papers'
import {
  goodsNames,
  keyOf,
  stockByKey,
  usableStock,
  warehouseChoices,
  WAREHOUSES,
  whOf,
  WSTOCK,
} from '../../warehouse/stock/records'
import { LINES, ROUTINGS } from '../structure/records'
import {
  firstOf,
  HOURS_COST,
  machineChoices,
  quantityField,
  teamChoices,
  titleLine,
  reportDone,
  toList,
} from './fields-and-marks'
import { loadWorkOrder } from './records'

/**
 * Spread into the options of each saving below, so that they all lead to the list of work orders.
 * As next is a function, nothing is shown until it is called.
 */
const thenList = { alert: true, next: () => show('vWorkOrders') }

/**
 * The right to dispatch is checked before anything is requested, so others get the locked page
 * without loading the order or its draft.
 */
export async function vDispatch(orderId: string) {
  if (!may(DISPATCHING)) return drawPage({ back: toList() }, locked('只有管理层可以派工'))
  // The lists in the array give no result of their own and are read afterwards through their
  // names. The results follow the order of the requests after it, so a request put in between
  // would shift them.
  const [order, { products, stocked, heldBack }, newest] = await ready(
    [LINES, ROUTINGS, DEVICES],
    rowOf('orders', orderId),
    apiGet(`/prod/wo/draft?${new URLSearchParams({ order: orderId })}`),
    newestIn('workOrders'),
    loadDepts(),
  )
  if (!order) return say('订单不存在')
  const orderText = `${order.id} · ${order.prod}`
  const routings = ROUTINGS.map(
    ({ code, prod, steps }) => [code, `${prod}（${steps.length} 道工序）`] as const,
  )
  /** Each product has a work order of its own, so another one presets the form anew. */
  const planFor = ({ rt, qty = 10_000, unit }: Dispatchable) =>
    form({
      rt: field.select('工艺路线', routings, {
        value: rt,
        none: '不按工艺',
        note: '工单按所选工艺带出工序，报工按其工价计薪',
      }),
      qty: quantityField('计划生产数量', '请输入计划生产数量', { value: qty || undefined }),
      unit: field.text('单位', { value: unit || '件', required: true, max: 20 }),
      machine: firstOf(worded('机台'), machineChoices()),
      team: firstOf('班组', teamChoices()),
      plan: field.date('计划开工', { value: ymd(), required: true }),
      due: field.text('交期', { value: shortDay(order.del), max: 40 }),
    })
  // The form opens on the first product that still has something to dispatch: quantities 0 and 300
  // give index 1. If all are 0, findIndex gives -1, and the first product is taken.
  const left = products.findIndex(({ qty }) => qty)
  let item = Math.max(0, left)
  // A product with 0 left gets an empty quantity, so the planner has to type the extra amount.
  // Only a missing quantity is preset with 10,000.
  let plan = planFor(products[item]!)
  const choice = form(
    {
      item: field.select(
        '产品（每种一张工单）',
        products.map(
          ({ prod, qty, unit }, at) =>
            [at, `${prod}（${qty ? `待派 ${fmt(qty)} ${unit}` : '已全部派工'}）`] as const,
        ),
        { value: item, required: true },
      ),
    },
    () => {
      // The draft's choice is turned into a number, because item serves as an index and is
      // compared with indexes. The new plan replaces the old one, and what was typed for the other
      // product goes with it.
      item = Number(choice.draft.item)
      plan = planFor(products[item]!)
    },
  )
  // Drawn from a function, so that item and plan are read anew and a change of product shows its
  // own form.
  drawPage(() => [
    { back: ['返回订单详情', () => show('openOrder', orderId)], title: '📋 派工安排生产', sub: orderText },
    section(
      '',
      products.length > 1 ? choice.fields() : facts(['订单 / 产品', orderText]),
      products[item]!.qty === 0 && callout('已全部派工，再派的是另外加做的'),
    ),
    stocked &&
      stack(
        callout(`${stocked}，可以先从库存发货`),
        button('去发货', () => bringIntoSight(show('vChain', 'so'), orderId), 'small'),
      ),
    heldBack && callout(heldBack),
    plan.panel('确认派工 · 生成工单', (values) =>
      saveDispatch(
        { order: orderId, item, ...values, seen: seenOf(newest, 'newest') },
        products.filter(({ qty }, at) => qty && at !== item).map(({ prod }) => prod),
      ),
    ),
  ])
}

/** `others` are the order's products that still have to be dispatched. */
function saveDispatch(dispatch: Dispatch, others: readonly string[]) {
  // The message is built from the answer, so it shows what was saved and not what was typed. The
  // warning needs told to be exactly 0; an answer without that figure gives none.
  return saved(apiPost('/prod/wo/save', dispatch), {
    ...thenList,
    done: ({ no, prod, qty, unit, machine, team, told }) =>
      `派工成功\n工单：${no}\n产品：${prod}\n计划：${fmt(qty)} ${unit}\n${worded('机台')}：${machine}\n班组：${team}` +
      `${told === 0 ? '\n⚠ 该班组没有可通知的人，请自行转达' : ''}\n\n下一步：生产领料` +
      (others.length ? `\n本订单还未派工：${others.join('、')}` : ''),
  })
}

export async function vPickNew(woNo: string) {
  const [workOrder, newest] = await ready(
    [WSTOCK, WAREHOUSES],
    loadWorkOrder(woNo),
    newestIn('picks'),
    loadEmployees(),
  )
  const names = goodsNames()
  // The key stands for a row of stock, not just for an item: the same goods in two warehouses are
  // two choices, each with its own quantity.
  const choices = usableStock().map(
    (row) =>
      [keyOf(row), `${names.get(row.sku)}（${whOf(row.wh).name} · 现 ${row.qty} ${row.unit}）`] as const,
  )
  const pick = form({
    key: field.select('领用物料', choices, { none: '— 选择物料 —', required: '请选择物料' }),
    qty: quantityField('领用数量', '请输入领用数量', { value: 1 }),
    by: handlerField('领料人'),
  })
  drawPage(() => [
    { back: toList(), title: '📦 生产领料', sub: titleLine(workOrder) },
    pick.panel(
      '确认领料 · 扣减库存',
      ({ key, ...values }) => submitPick(key, { no: woNo, ...values, seen: seenOf(newest, 'newest') }),
      {
        // The stock on hand is put between the choice and the quantity. It is read from the draft
        // at each layout, so it follows the chosen material.
        laidOut: () => [
          pick.fields('key'),
          facts(['当前库存', openPick(pick.draft.key)]),
          pick.fields('qty', 'by'),
        ],
      },
    ),
    button('🧩 按 BOM 自动带出需料', () => show('vPickBOM', woNo)),
    button('🏭 线边仓作业（半成品产出 / 成品组装入库）', to('vLineWork')),
    notes('领料自动扣减原料仓库存并生成领料单', '领料完成后工单状态变为「生产中」'),
  ])
}

/**
 * Before a choice is made no row is found, and a hint takes the place of the figures.
 */
function openPick(key?: string) {
  const row = stockByKey(key, usableStock())
  if (!row) return '选择物料后显示'
  return `${row.name}：${whOf(row.wh).name} 现有 ${row.qty} ${row.unit}（安全线 ${row.min}）`
}

/**
 * The form knows only the key, so the row is looked up again to get item and warehouse for the
 * request. The type leaves both out of pick, so that a caller can't pass others.
 */
function submitPick(key: string, pick: Omit<NewPick, 'sku' | 'wh'>) {
  const row = stockByKey(key)
  if (!row) return say('物料不存在')
  return saved(apiPost('/prod/wo/pick', { ...pick, sku: row.sku, wh: row.wh }), {
    ...thenList,
    // The remaining stock and the status come from the answer, as the row here still holds the
    // figure from before the pick.
    done: ({ left, st }) =>
      `领料成功\n${row.name} ${pick.qty} ${row.unit}\n库存剩余 ${left}\n工单状态：${st}`,
  })
}

/**
 * What is entered here is added to the totals, unlike in the planner's own schedule, where the new
 * total is typed.
 */
export async function vWoReport(woNo: string) {
  const [workOrder] = await ready([], loadWorkOrder(woNo))
  const { done, unit, bad = 0 } = workOrder
  // The totals as this page shows them. They go along as seen, and submitReport measures the
  // answer against them.
  const shown = { done, bad }
  const spoilt = spoiltOf(workOrder)
  const output = form({
    qty: field.number('本次完成数量', { hint: '如 20000', min: 0, note: `单位：${unit}` }),
    bad: field.number('不良数（可选）', { hint: '0', min: 0 }),
    hours: field.number('实际工时 h（可选）', {
      min: 0,
      note: HOURS_COST,
      // Hours for the whole order are asked for only when it has no operations.
      when: () => !workOrder.ops.length,
    }),
  })
  drawPage(
    { back: toList(), title: '✍ 生产报工', sub: titleLine(workOrder) },
    panel(
      facts(
        ['计划数量', amount(workOrder)],
        [
          '已完成',
          `${fmt(done)} ${unit}（${percentDone(workOrder)}%）${spoilt ? ` · 不良 ${fmt(spoilt)}` : ''}`,
        ],
      ),
    ),
    output.panel('提交报工', ({ qty = 0, bad = 0, hours }) =>
      submitReport({ no: woNo, qty, bad, hours, seen: seenOf(shown, 'done', 'bad') }),
    ),
  )
}

function submitReport(output: Output) {
  const { qty, bad, seen } = output
  // Spoilt pieces alone make a report; it is refused only when both quantities are 0.
  if (!qty && !bad) return say('请输入完成数量')
  return saved(apiPost('/prod/wo/report', output), {
    ...thenList,
    // The growth of the total can differ from what was entered. With 500 seen, 100 entered and 620
    // in the answer, reportDone gets 100 and 120. The hint about receipt follows only when the new
    // status is no longer open.
    done: (now) =>
      `${reportDone(qty, now.done - seen.done, now.unit)}${bad ? `，不良 ${fmt(bad)}` : ''}\n累计 ${fmt(now.done)} / ${fmt(now.qty)}（${percentDone(now)}%）` +
      (WORK_ORDER_STATES[now.st].open ? '' : '\n\n✅ 工单已完工，可进行成品入库'),
  })
}

export async function vFinishIn(woNo: string) {
  // Not a constant, because refresh puts a newer state in its place. The functions below read the
  // variable and so work with the latest one.
  let [workOrder] = await ready([WAREHOUSES], loadWorkOrder(woNo))
  /** What is done, or else what others may work on before that. */
  const restOf = (order: typeof workOrder) => {
    // With 500 done and 200 received, 300 remain. Once all that is done has been received,
    // storable sets the limit instead: 500 received and 600 storable give 100. Rounding clears the
    // traces of binary fractions, such as 0.3 - 0.1 giving 0.19999999999999998.
    const before = order.receipt?.qty ?? 0
    return round((order.done > before ? order.done : storable(order)) - before, 6)
  }
  const receipt = form({
    qty: quantityField('入库数量', '请输入入库数量', { value: restOf(workOrder) }),
    wh: firstOf('入库仓库', warehouseChoices(WAREHOUSES.filter(takesGoods))),
    loc: field.text('库位 / 堆位', { hint: 'C-01', note: '留空时与已有库存放在一起', max: 40 }),
    quality: field.select('质检结果', ['合格', '让步接收', '不合格'], { value: '合格', required: true }),
  })
  /** What was typed stays, beside the figures of now. A quantity that was only offered follows them. */
  async function refresh() {
    // Has to be worked out before the order is replaced, or the comparison would use the new
    // figure. If 300 was offered and 200 now remain, an untouched 300 becomes 200, while a typed
    // 250 stays. When loading yields nothing, the order held so far is kept.
    const offered = restOf(workOrder)
    workOrder = (await loaded(loadWorkOrder(woNo))) ?? workOrder
    if (receipt.draft.qty === offered) receipt.set({ qty: restOf(workOrder) })
  }
  drawPage(() => {
    const { done, unit, receipt: before, st } = workOrder
    const { open } = WORK_ORDER_STATES[st]
    const rest = restOf(workOrder)
    // Counts from madeInAll, not from what is done, so it can differ from rest. It serves only the
    // question of whether to end the receipts, which is offered once the order is no longer open.
    const toCome = round(madeInAll(workOrder) - (before?.qty ?? 0), 6)
    const shown = { received: before?.qty ?? 0 }
    return [
      { back: toList(), title: '📥 成品入库', sub: titleLine(workOrder) },
      panel(
        facts(
          ['完工数量', `${fmt(done)} ${unit}`],
          ['已入库', `${fmt(shown.received)} ${unit}${before ? `，余 ${fmt(rest)} ${unit}` : ''}`],
        ),
      ),
      receipt.panel('确认入库', (values) => {
        // The request carries the received quantity that this drawing showed. Rest and open come
        // from the same drawing, so the message afterwards fits what the user saw.
        const own = { no: woNo, ...values, seen: seenOf(shown, 'received') }
        return submitReceipt(own, { rest, open }, refresh)
      }),
      !open && button('不再入库', () => endReceipts(woNo, `${fmt(toCome)} ${unit}`)),
    ]
  })
}

/**
 * Declining sends nothing. The confirmed flag comes from savedAfterAsking and is passed on with
 * the request.
 */
async function endReceipts(no: string, rest: string) {
  if (!(await ask(`余下的 ${rest} 不再入库？\n工单到此结束`))) return
  await savedAfterAsking((confirmed) => apiPost('/prod/wo/received', { no, confirmed }), {
    ...thenList,
    done: '工单已结束，余量不再入库',
  })
}

function submitReceipt(
  receipt: NewReceipt,
  { rest: awaited, open }: { rest: number; open?: boolean },
  refresh: () => unknown,
) {
  // What is left after this receipt: 300 awaited and 120 received leave 180. At 0 or below, the
  // message depends on open: either more reports are to come, or the order is complete. When the
  // request is refused, refresh brings the figures up to date.
  const rest = round(awaited - receipt.qty, 6)
  return saved(apiPost('/prod/wo/receive', receipt), {
    ...thenList,
    refused: refresh,
    done: ({ mat, qty, unit, loc }) =>
      `成品入库成功\n${mat} ${qty} ${unit}\n入库：${whOf(receipt.wh).name} ${loc}\n` +
      `质检：${receipt.quality}\n\n` +
      (rest > 0
        ? `还有 ${fmt(rest)} ${unit} 待入库`
        : open
          ? '其余的报工后再入库'
          : '工单已完成，订单进度更新'),
  })
}
