/** The chain's work orders, as a list and by production line. */
import type { DataOf } from '../../../../api/contract'
import { rest } from '../../../../api/purchasing/amounts'
import type { WorkOrderSummary } from '../../../../api/sales/orders/chain'
import { MAKING } from '../../../../api/sales/orders/duties'
import { WO_STATES } from '../../../../api/sales/orders/states'
import { shortDay } from '../../../../api/times'
import { html, button, callout, card, dotted, empty, note, toast, twoLines } from '../../../kit/page'
import { ask, isMeant, type Layer, sheet } from '../../../kit/dialogs'
import { seenOf } from '../../../kit/edits'
import { dueDay } from '../../../kit/due-day'
import { fmt, kpi, kpis, progress, tinted, row, rows } from '../../../kit/records'
import { field, form } from '../../../kit/form'
import { may } from '../../../shell/session/user'
import { loadLists } from '../../../shell/requests/mirrors'
import { loaded, saved } from '../../../shell/requests/service'
import { apiGet, apiPost } from '../../../shell/requests/rest'
import { here, show, to } from '../../../shell/routing/routing'
import { pickInstead } from '../../../production/materials/recipes/substitutes'
import { HOURS_COST } from '../../../production/orders/fields-and-marks'
import { askStoreOf } from '../../../warehouse/stock/from-store'
import { goodsStores, WAREHOUSES } from '../../../warehouse/stock/records'

/**
 * The two counts that the list answer carries beside the orders themselves; workTab takes them as
 * they come and does not count the rows for them.
 */
type Listed = Pick<DataOf<'GET /wo/list'>, 'running' | 'made'>

export function workTab(all: WorkOrderSummary[], { running, made }: Listed) {
  const states = all.map(({ status }) => WO_STATES[status])
  // The running count can exceed what the rows show. The rows that are both open and begun are
  // taken off it: with running at 7 and 5 such rows, the figure mentions 2 orders from MES. At 0
  // or below the remark is left out.
  const others = running - states.filter(({ open, begun }) => open && begun).length
  return [
    kpis(kpi('在产工单', running, '', others > 0 ? `含 MES 生产 ${others} 单` : ''), kpi('已完工', made)),
    rows(
      all,
      workRow,
      empty('还没有生产工单', may('chain.edit') && [note('去销售订单点「转生产」自动生成'), toOrders()]),
    ),
  ]
}

/**
 * Builds one row from the summary alone. The detail and issue buttons pass on just the id and read
 * the order afresh, while finishing gets the whole summary, because its form needs the quantities
 * and the unit.
 */
function workRow(work: WorkOrderSummary) {
  const { id, part, product_name, wo_no, order_no = '', customer_name, ps, pe, line_name } = work
  const { qty, done_qty, unit, status, unissued } = work
  const { name, tone, open, begun } = WO_STATES[status]
  // Gates both working buttons: the state has to be open and the user needs the MAKING right. The
  // detail button stays for everybody who sees the row.
  const makes = !!open && may(MAKING)
  // Puts the emphasis on the likelier next step. With material unissued and work not begun, only
  // issuing is offered; unissued but begun offers both, with issuing as the main one; issued but
  // not begun offers both, with finishing as the main one; issued and begun leaves only finishing.
  const [issuing, finishing] = unissued
    ? (['small main', 'small'] as const)
    : (['small', 'small main'] as const)
  return row({
    key: [wo_no, order_no],
    title: product_name,
    text: [
      dotted(wo_no, customer_name, part && '自制件'),
      html`${shortDay(ps)} ~ ${dueDay(pe, !!open)} · ${line_name || '未排产'}`,
      progress(done_qty, qty, tone),
    ],
    end: twoLines(html`<b>${fmt(done_qty)}/${fmt(qty)} ${unit}</b>`, tinted(name, tone)),
    buttons: [
      button('详情', () => showWorkOrder(id), 'small'),
      makes && (unissued || !begun) && button('领料', () => issueMaterials(id), issuing),
      makes && (!unissued || begun) && button('完工', () => finishWorkOrder(work), finishing),
    ],
  })
}

/**
 * Reads the order's materials anew, so the stock comparison does not rest on the drawn list. A
 * failed load, a declined question or no chosen store ends it with undefined before anything is
 * posted.
 */
async function issueMaterials(wo_id: number) {
  const detail = await loaded(apiGet(`/wo/detail?id=${wo_id}`))
  if (!detail) return undefined
  const needs = detail.mats.map((mat) => ({ ...mat, missing: rest(mat.need_qty, mat.issued_qty) }))
  // A material is short when its stock is below what is still to be issued: 6 missing with 4 in
  // stock is short, 6 with 6 is not.
  const short = needs.filter(({ missing, stock }) => stock < missing)
  // A partial issue takes both a shortage and at least one material that is still missing and has
  // some stock. If every missing material has a stock of 0, part is false, no question is asked
  // and the request goes out as a full issue.
  const part = short.length > 0 && needs.some(({ missing, stock }) => missing && stock)
  const lacking = short.map(
    ({ mat_name, sku, missing, stock, unit }) =>
      `${mat_name || sku} 还需 ${fmt(missing)} ${unit}，库存 ${fmt(stock)} ${unit}`,
  )
  // Only a partial issue needs consent. The question lists each short material with its missing
  // amount and its stock.
  if (part && !(await ask(`${lacking.join('\n')}\n\n先领现有的？缺的到货后再领。`, '先领现有的')))
    return undefined
  // The store is asked for all materials of the order, including those that are already issued in
  // full. Only undefined counts as backing out.
  const wh = await askStoreOf(needs.map(({ sku }) => sku))
  if (wh === undefined) return undefined
  return saved(apiPost('/wo/issue', { wo_id, wh, part }), {
    done: ({ issued }) => `已领料 ${issued} 项，库存已扣减`,
    failed: '领料失败',
  })
}

/**
 * The warehouses are loaded before goodsStores is asked, because its result fills the store field
 * and sets the preset. The form then posts good and bad quantities together in one request.
 */
async function finishWorkOrder(work: WorkOrderSummary) {
  await here(loadLists(WAREHOUSES))
  const stores = goodsStores()
  const { unit } = work
  const left = rest(work.qty, work.done_qty)
  const entry = form({
    good_qty: field.number('完工数量（合格品）', { min: 0, hint: `${unit}，还差 ${fmt(left)}` }),
    bad_qty: field.number('不良数量', { min: 0, hint: unit, note: '报废的也算完工，工单不再补做' }),
    hours: field.number('实际工时 h（可选）', { min: 0, note: HOURS_COST }),
    wh: field.select('入库仓库', stores, {
      value: stores[0]?.id,
      required: true,
      // With a single store there is nothing to choose, so the field applies from two stores on
      // and stores[0] is the value. With no store at all, the optional access leaves the preset
      // undefined.
      when: () => stores.length > 1,
    }),
  })
  entry.sheet(
    '完工',
    '确定',
    async ({ good_qty = 0, bad_qty = 0, hours, wh }) => {
      // Empty fields count as 0 through the defaults, and one of the two quantities is enough: 0
      // good and 3 bad passes, 0 and 0 stops with a message.
      if (!good_qty && !bad_qty) return toast('数量无效', false)
      const far = `本次完工 ${fmt(good_qty)} ${unit}，工单还差 ${fmt(left)} ${unit}\n确认按实际数量登记？`
      // Compares only the good quantity with what is left, as the bad one plays no part here.
      // Anything but a yes ends the entry without posting.
      if (!(await isMeant(good_qty, left, far))) return undefined
      // The request carries the done_qty of the summary that the row was drawn with, not of a
      // fresh read, so it tells which state the user was looking at.
      const made = { wo_id: work.id, good_qty, bad_qty, hours, wh, seen: seenOf(work, 'done_qty') }
      return saved(apiPost('/wo/finish', made), {
        done: ({ batch_no, unissued }) =>
          (batch_no ? `完工入库 ${good_qty} ${unit}，批次 ${batch_no}` : `已记不良 ${bad_qty} ${unit}`) +
          (unissued ? '。未领料，成本不含材料' : ''),
      })
    },
    { as: 'box' },
  )
}

/**
 * Loads the order and opens it as a sheet. Choosing a substitute gets a callback that calls this
 * function again with the same id, so the materials and stock are then read anew.
 */
async function showWorkOrder(id: number) {
  const detail = await loaded(apiGet(`/wo/detail?id=${id}`))
  if (!detail) return
  const { wo, mats, reports } = detail
  const isOpen = WO_STATES[wo.status].open
  const needs = mats.map(({ mat_name, sku, need_qty, issued_qty, stock, unit }) => {
    // What is still to be issued, less the stock. With 10 needed, 4 issued and 2 in stock, 6 are
    // open and 4 are short. Any shortage colours the row red and, on an open order with the MAKING
    // right, offers a substitute.
    const short = rest(rest(need_qty, issued_qty), stock)
    const name = mat_name || sku
    const replace = () => pickInstead(wo.wo_no, { sku, name, short, unit }, () => showWorkOrder(id))
    return row({
      title: name,
      text: sku,
      end: twoLines(
        `需 ${fmt(need_qty)} / 领 ${fmt(issued_qty)} ${unit}`,
        tinted(`库存 ${fmt(stock)} ${unit}`, short ? 'red' : 'green'),
      ),
      edge: short ? 'red' : undefined,
      buttons: !!(short && isOpen) && may(MAKING) && button('领替代料', replace, 'small'),
    })
  })
  const reported = rows(reports, ({ wd, op_name, good_qty, bad_qty }) =>
    row({ title: `${wd} · ${op_name}`, text: `合格 ${fmt(good_qty)} / 不良 ${fmt(bad_qty)} ${wo.unit}` }),
  )
  // Closes the sheet first and then moves to the other page, which is why it needs the layer that
  // the sheet hands to its content.
  const way = (box: Layer) => button('⚙ 工序段流转', () => (box.close(), show('vOpFlow', wo.wo_no)))
  sheet(
    wo.product_name,
    (box) => [
      html`<p class="note">${wo.wo_no} · ${WO_STATES[wo.status].name}</p>`,
      card('物料需求', rows(needs, '该产品没有 BOM')),
      reports.length > 0 && card('报工记录', reported),
      may({ module: ['fin', 'mes'] }) && way(box),
    ],
    { id: 'chainWork' },
  )
}

/**
 * A function rather than one shared button, as both tabs put it into their empty notice and each
 * call makes a new one.
 */
const toOrders = () => button('销售订单', to('vChain', 'so'), 'small main')

/**
 * Draws a card for each production line, also for one without orders, which is marked as idle. The
 * empty notice appears only when there are no lines at all.
 */
export function boardTab({ total, groups }: DataOf<'GET /wo/board'>) {
  const draw = ({ product_name, wo_no, customer_name, done_qty, qty, unit, pe, status }: WorkOrderSummary) =>
    row({
      title: product_name,
      text: [wo_no, customer_name].filter(Boolean).join(' · '),
      end: twoLines(`${fmt(done_qty)}/${fmt(qty)} ${unit}`, dueDay(pe, true)),
      edge: WO_STATES[status].begun ? 'blue' : 'gray',
    })
  // The orders listed under the lines that have not begun. They are named beside the total, not
  // added to it, and their rows have a gray edge instead of a blue one.
  const waiting = groups.flatMap(({ list }) => list).filter(({ status }) => !WO_STATES[status].begun).length
  return [
    callout(html`在产工单 <b>${total}</b> 个，按产线分组${waiting ? `（另有待产 ${waiting} 个）` : ''}`),
    !groups.length && empty('暂无在产工单', may('chain.view') && toOrders()),
    groups.map(({ line_name, list }) =>
      card(line_name, list.length ? rows(list, draw) : html`<p class="note">空闲</p>`, `${list.length} 单`),
    ),
  ]
}
