/** What a work order costs, and the hours and rates of its operations. */
import type { Edit } from '../../../../api/edits'
import { percent, unitYuan, yuan } from '../../../../api/money'
import {
  marginOf,
  operationCost,
  operationsCost,
  pricedPieces,
  ratesOf,
  wholeOf,
} from '../../../../api/production/orders/cost-rules'
import type { FullCost, MaterialCost } from '../../../../api/production/orders/costs'
import type { ByOperation, OperationHours, WorkOrder } from '../../../../api/production/orders/work-orders'
import { link, callout, card, facts, note } from '../../../kit/page'
import { say } from '../../../kit/dialogs'
import { fmt, kpi, kpis, toned } from '../../../kit/records'
import { field, form } from '../../../kit/form'
import { table } from '../../../kit/table'
import { worded } from '../../../shell/words/industry-words'
import { may } from '../../../shell/session/user'
import { ready, saved } from '../../../shell/requests/service'
import { apiGet, apiPost } from '../../../shell/requests/rest'
import { backTo, drawPage, show } from '../../../shell/routing/routing'
import { isDemoCompany } from '../../../shell/storage/lists'
import { amount } from '../../../warehouse/stock/goods-and-papers'
import { FULL_COST, ratesLocked, titleLine, UNPRICED, wholeYuan } from '../fields-and-marks'
import { loadWorkOrder } from '../records'

/** What a unit sells for in the demonstration company when its work order names no price. */
const DEMO_SALE_PRICE = 1.2

/**
 * The answer holds the work order under order, beside the fields of its material cost.
 * URLSearchParams escapes the number, so that a character such as & can't break the query.
 */
const loadCost = (no: string) => apiGet(`/prod/wo/cost?${new URLSearchParams({ no })}`)

/**
 * Material cost comes from the server, while the cost of the operations is reckoned here from the
 * work order by the shared cost rules. The two are joined by marginOf, and tiles and summary use
 * the same results, so they can't differ.
 */
export async function vWoCost(woNo: string) {
  // The chain's work orders have no operations.
  const back = woNo.startsWith('MO-')
    ? backTo('返回毛利分析', 'vProfit')
    : (['返回工序', () => show('vWoOps', woNo)] as const)
  // The locked page still names the work order in its title, so that alone is loaded; the request
  // for costs is not sent.
  if (!may('prices')) {
    const [workOrder] = await ready([], loadWorkOrder(woNo))
    return drawPage({ back, title: '成本核算', sub: titleLine(workOrder) }, ratesLocked())
  }
  const [{ order: workOrder, ...material }] = await ready([], loadCost(woNo))
  // The default applies to a missing price only, so a price of 0 stays 0. Outside the
  // demonstration company a missing price remains undefined, which the summary relies on below.
  const { unit, price = isDemoCompany() ? DEMO_SALE_PRICE : undefined } = workOrder
  // Unit cost and revenue both rest on this quantity. The tile labels it 完工 when it equals what is
  // done, and 计划 otherwise.
  const qty = pricedPieces(workOrder)
  const operations = operationsCost(workOrder)
  // A missing price counts as 0 just to let the sums go on. The summary tests price itself and
  // leaves the expected margin blank; otherwise it would show the whole cost as a loss.
  const revenue = qty * (price ?? 0)
  const { cost, profit } = marginOf({ revenue, material: material.cost, operations })
  // Without pieces the unit cost is 0 instead of a division by zero. A cost of 500 over 200 pieces
  // comes to 2.5 each.
  const unitCost = unitYuan(qty ? cost / qty : 0)
  const share = percent(profit, revenue)
  return drawPage(
    { back, title: '💰 工序工时与成本核算', sub: titleLine(workOrder) },
    kpis(
      kpi('材料成本', yuan(material.cost), '', '领料汇总'),
      kpi('工序成本', wholeYuan(operations), '', '工时×费率'),
      kpi('总成本', wholeYuan(cost), '', '材料+工序'),
      kpi('单位成本', unitCost, `/${unit}`, `${qty === workOrder.done ? '完工' : '计划'} ${fmt(qty)}`),
    ),
    card('工序工时明细', hoursTable(workOrder)),
    card('材料成本明细', materialTable(material)),
    material.detail.some((item) => item.price === undefined) && callout(UNPRICED, 'amber'),
    card('成本汇总', [
      facts(
        ['材料成本', yuan(material.cost)],
        [worded('工序成本（人工+机台）'), wholeYuan(operations)],
        ['总成本（材料+工序）', wholeYuan(cost)],
        ['单位成本', `${unitCost}/${unit}`],
        ['参考售价', price === undefined ? '订单未给出' : `${yuan(price)}/${unit}`],
        [
          '预计毛利',
          price === undefined
            ? ''
            : toned(`${wholeYuan(profit)}（${share}%）`, profit >= 0 ? 'green' : 'red'),
        ],
        [FULL_COST, material.full ? yuan(material.full.total_cost) : '待重算'],
      ),
      material.full && note(madeUpOf(material.full)),
    ]),
  )
}

/** The total that costing names, which bears energy and overhead too. */
const madeUpOf = ({ mat_cost, labor_cost, energy_cost, oh_cost }: FullCost) =>
  `料+工+费 = 材料 ${yuan(mat_cost)} + 人工 ${yuan(labor_cost)} + 能耗 ${yuan(energy_cost)} + 制造费用 ${yuan(oh_cost)}，取自财务「工单成本」的上次重算`

/** Without operations, the work order takes its hours as a whole. */
const timedIn = (workOrder: WorkOrder) => (workOrder.ops.length ? workOrder.ops : [wholeOf(workOrder)])

/** As entered, or else as its workers have reported. */
function actualHours({ hours }: WorkOrder, { id, stdH = 0, actH }: ReturnType<typeof timedIn>[number]) {
  // An entered 0 counts as not entered, because || passes over it. With actH 0 and 6 reported
  // hours under the operation's id, 6 is shown; an entered 7 would hide those 6. Without either it
  // is 0.
  const actual = actH || (hours?.[id] ?? 0)
  // Hours equal to the standard stay unmarked; red begins above it.
  return toned(`${fmt(actual)}h`, actual > stdH && 'red')
}

/**
 * The total is reckoned by operationsCost, as in the tile above, and not from the cells. Each cell
 * is rounded to whole yuan by itself, so the cells added up by hand may differ slightly from it.
 * The total row must keep one entry for each column.
 */
function hoursTable(workOrder: WorkOrder) {
  return table(
    timedIn(workOrder),
    [
      ['序', ({ seq }) => seq || '—'],
      ['工序', ({ name }) => name, 'name'],
      ['标准工时', ({ stdH = 0 }) => `${stdH}h`, 'n'],
      ['实际工时', (op) => actualHours(workOrder, op), 'n'],
      ['人工费率', (op) => `${yuan(ratesOf(workOrder, op).laborRate)}/h`, 'n'],
      ['机时费率', (op) => `${yuan(ratesOf(workOrder, op).machRate)}/h`, 'n'],
      ['工序成本', (op) => wholeYuan(operationCost(workOrder, op)), 'sum'],
      ['操作', ({ id }) => may('mes.edit') && link('设置', () => show('vOpHour', workOrder.no, id))],
    ],
    {
      total: ['', '工序成本合计', '', '', '', '', wholeYuan(operationsCost(workOrder)), ''],
    },
  )
}

/**
 * The tests are for undefined because 0 is a valid price. An item without a price shows 未定价 and no
 * amount, and the total is the server's figure.
 */
function materialTable({ cost, detail }: MaterialCost) {
  return table(
    detail,
    [
      ['物料', ({ name }) => name],
      ['数量', amount, 'n'],
      ['单价', ({ price }) => (price === undefined ? '未定价' : yuan(price)), 'n'],
      ['金额', (item) => (item.price === undefined ? '' : yuan(item.amount)), 'n'],
    ],
    { none: '尚未领料', total: ['材料成本合计', '', '', yuan(cost)] },
  )
}

/**
 * The id is that of an operation or, when the work order has none, of the single entry that
 * wholeOf makes, so one form serves both cases.
 */
export async function vOpHour(woNo: string, id: number) {
  const back = ['返回成本核算', () => show('vWoCost', woNo)] as const
  // The form shows labour and machine rates, so it checks the price right itself and does not rely
  // on the page that led here.
  if (!may('prices')) return drawPage({ back, title: '设置工序工时' }, ratesLocked())
  const [{ order: workOrder }] = await ready([], loadCost(woNo))
  const op = timedIn(workOrder).find((each) => each.id === id)
  // The work order was loaded afresh, so an operation that was on the cost page may be gone by
  // now.
  if (!op) return say('该工序已被删除')
  // Taken through ratesOf, as in the table, so the form opens with the rates that the cost is
  // reckoned by, whether or not the operation has its own.
  const rates = ratesOf(workOrder, op)
  const hours = form({
    stdH: field.number('标准工时（小时）', { value: op.stdH }),
    actH: field.number('实际工时（小时）', { value: op.actH ?? 0 }),
    laborRate: field.number('人工费率（元/小时）', { value: rates.laborRate }),
    machRate: field.number('机时费率（元/小时）', { value: rates.machRate }),
  })
  // A suggestion is saved like a typed figure.
  if (!op.stdH) hours.set({ stdH: 8 })
  return drawPage(
    { back, title: '设置工序工时', sub: `${woNo} · ${op.seq ? `第 ${op.seq} 道 ` : ''}${op.name}` },
    hours.panel('保存', () => saveHours({ no: woNo, id, ...hours.edit(whole) })),
  )
}

/**
 * Gives all four figures whatever was filled in: an undefined one becomes 0, so a standard of 8
 * alone yields 8, 0, 0, 0.
 */
const whole = ({ stdH = 0, actH = 0, laborRate = 0, machRate = 0 }: Partial<OperationHours>) => ({
  stdH,
  actH,
  laborRate,
  machRate,
})

function saveHours(hours: ByOperation & Edit<OperationHours>) {
  return saved(apiPost('/prod/op/hours', hours), {
    alert: true,
    done(now) {
      // Looks in the work order that comes back from saving, through the same timedIn as the form,
      // so that the message gives the figures as they were stored. The assertion relies on the
      // saved id still being among its entries.
      const op = timedIn(now).find(({ id }) => id === hours.id)!
      return `已保存\n${op.name}\n标准 ${op.stdH}h / 实际 ${op.actH}h\n工序成本 ${wholeYuan(operationCost(now, op))}`
    },
    // The cost page loads its data again when it is shown, so its totals include the new hours.
    next: () => show('vWoCost', hours.no),
  })
}
