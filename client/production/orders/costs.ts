/** What a work order costs, which operations took too long, and what the work orders earn. */
import { html, nothing } from 'lit-html'
import { round, sum, yuan } from '../../../api/money'
import { marginOf, opCost, ratesOf, woOpCost } from '../../../api/production/orders/cost-rules'
import type { Margin, MaterialCost } from '../../../api/production/orders/costs'
import { firstWord } from '../../../api/production/orders/rules'
import type { OperationHours, WorkOrder } from '../../../api/production/orders/work-orders'
import { link } from '../../kit/buttons'
import { say } from '../../kit/dialogs'
import { fmt, kpi, kpis, tag, toned } from '../../kit/figures'
import { field, form } from '../../kit/form'
import { callout, card, facts, notes, page } from '../../kit/page'
import { rows } from '../../kit/rows'
import { table } from '../../kit/table'
import { inIndustryWords } from '../../shell/mirrors'
import { canSeeCost } from '../../shell/prices'
import { ready } from '../../shell/ready'
import { apiGet, apiPost } from '../../shell/rest'
import { c, show } from '../../shell/routing'
import { saved } from '../../shell/saving'
import { state } from '../../shell/state'
import { isDemoCo } from '../../shell/storage/lists'
import { amount, named } from '../../warehouse/stock/pieces'
import { costsLocked, titleLine, toList, wholeYuan } from './pieces'
import { inWords, loadWorkOrder } from './records'

/** What a unit sells for in the demonstration company when its work order doesn't tell. */
const DEMO_SALE_PRICE = 1.2
/**
 * Shown by vWoCost and vProfit when a material has no price. Their totals then leave that material
 * out, so the cost is too low and the profit too high.
 */
const UNPRICED = '部分物料没有报价，原料档案里也没有单价，未计入材料成本'

/**
 * Replaces the content of the cost pages for users who may not see costs.
 */
const lock = () => costsLocked('材料成本、人工费率、机台费率、毛利属于敏感数据。')

export async function vWoCost(woNo: string) {
  const back = ['返回工序', () => show('vWoOps', woNo)] as const
  // The work order is still loaded for the title line, but the cost request isn't sent, so no
  // material prices reach a user without the right to see them.
  if (!canSeeCost()) {
    const [workOrder] = await ready([], loadWorkOrder(woNo))
    return c(page({ back, title: '成本核算', sub: titleLine(workOrder) }, lock()))
  }
  const [workOrder, material] = await ready(
    [],
    loadWorkOrder(woNo),
    apiGet(`/prod/wo/cost?${new URLSearchParams({ no: woNo })}`),
  )
  // The results of the calls are dropped, so this relies on inIndustryWords changing the items in
  // place.
  material.detail.forEach(inIndustryWords)
  // The default applies only when the work order has no price. A real company's price then stays
  // undefined, which the summary below uses to say that none is given and to leave the margin
  // blank.
  const { qty, unit, price = isDemoCo() ? DEMO_SALE_PRICE : undefined } = workOrder
  const operations = woOpCost(workOrder)
  // marginOf needs a number, so a missing price counts as 0 here. The loss that follows from it is
  // not displayed.
  const revenue = qty * (price ?? 0)
  const { cost, profit } = marginOf({ revenue, material: material.cost, operations })
  // A quantity of 0 gives ¥0.00 instead of a division by zero.
  const unitCost = `¥${round(qty ? cost / qty : 0).toFixed(2)}`
  // Profit as a percentage of revenue, in whole numbers: 300 of 1,200 gives 25. Without revenue it
  // is 0.
  const share = revenue ? round((profit / revenue) * 100, 0) : 0
  return c(
    page(
      { back, title: '💰 工序工时与成本核算', sub: titleLine(workOrder) },
      kpis(
        kpi('材料成本', yuan(material.cost), '', '领料汇总'),
        kpi('工序成本', wholeYuan(operations), '', '工时×费率'),
        kpi('总成本', wholeYuan(cost), '', '材料+工序'),
        kpi('单位成本', unitCost, `/${unit}`, `计划 ${fmt(qty)}`),
      ),
      card('工序工时明细', html`<div class="wo-acts">${hoursTable(workOrder)}</div>`),
      card('材料成本明细', materialTable(material)),
      material.detail.some((item) => item.price === undefined) ? callout(UNPRICED, 'amber') : nothing,
      card(
        '成本汇总',
        facts(
          ['材料成本', yuan(material.cost)],
          ['工序成本（人工+机台）', wholeYuan(operations)],
          ['总成本', wholeYuan(cost)],
          ['单位成本', `${unitCost}/${unit}`],
          ['参考售价', price === undefined ? '订单未给出' : `¥${price}/${unit}`],
          [
            '预计毛利',
            price === undefined
              ? ''
              : toned(`${wholeYuan(profit)}（${share}%）`, profit >= 0 ? 'green' : 'red'),
          ],
        ),
      ),
    ),
  )
}

/**
 * Missing hours count as 0. Actual hours turn red only above the standard, so equal hours stay
 * plain. The total row is matched to the columns by position and needs a cell for each of the
 * eight.
 */
function hoursTable(workOrder: WorkOrder) {
  return table(
    workOrder.ops,
    [
      ['序', ({ seq }) => seq],
      ['工序', ({ name }) => name],
      ['标准工时', ({ stdH = 0 }) => `${stdH}h`, 'n'],
      ['实际工时', ({ stdH = 0, actH = 0 }) => toned(`${actH}h`, actH > stdH && 'red'), 'n'],
      ['人工费率', (op) => `¥${ratesOf(workOrder, op).laborRate}/h`, 'n'],
      ['机时费率', (op) => `¥${ratesOf(workOrder, op).machRate}/h`, 'n'],
      ['工序成本', (op) => wholeYuan(opCost(workOrder, op)), 'n'],
      ['操作', ({ id }) => link('设置', () => show('vOpHour', workOrder.no, id))],
    ],
    { none: '暂无工序', total: ['', '工序成本合计', '', '', '', '', wholeYuan(woOpCost(workOrder)), ''] },
  )
}

/**
 * An unpriced material leaves its amount blank instead of showing 0, which would look like a free
 * one. The total comes from the server's `cost` and is not added up from the rows.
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

export async function vOpHour(woNo: string, id: number) {
  const back = ['返回成本核算', () => show('vWoCost', woNo)] as const
  if (!canSeeCost()) return c(page({ back, title: '设置工序工时' }, lock()))
  const [workOrder] = await ready([], loadWorkOrder(woNo))
  const op = workOrder.ops.find((each) => each.id === id)
  // The operation may have been removed since the cost page was drawn, so this has to come before
  // its rates and hours are read.
  if (!op) return say('该工序已被删除')
  const rates = ratesOf(workOrder, op)
  // A standard of 0 is treated like a missing one and offered as 8 hours, while recorded actual
  // hours of 0 stay 0. The rates start from those in force for this operation.
  const hours = form({
    stdH: field.number('标准工时（小时）', { value: op.stdH || 8 }),
    actH: field.number('实际工时（小时）', { value: op.actH ?? 0 }),
    laborRate: field.number('人工费率（元/小时）', { value: rates.laborRate }),
    machRate: field.number('机时费率（元/小时）', { value: rates.machRate }),
  })
  // The four figures are sent together, including rates that nobody touched. A field without a
  // value is sent as 0.
  return c(
    page(
      { back, title: '设置工序工时', sub: `${woNo} · 第 ${op.seq} 道 ${op.name}` },
      card(
        '',
        hours.view('保存', ({ stdH = 0, actH = 0, laborRate = 0, machRate = 0 }) =>
          vOpHourSave({ no: woNo, id, stdH, actH, laborRate, machRate }),
        ),
      ),
    ),
  )
}

/**
 * Saves the hours, reports the result and returns to vWoCost, which loads the work order again and
 * so shows the new cost.
 */
function vOpHourSave(hours: OperationHours) {
  return saved(inWords(apiPost('/prod/op/hours', hours)), {
    alert: true,
    done(now) {
      // The message uses the work order from the reply, not the form, so it tells what was
      // actually stored. The reply must still contain this operation.
      const op = now.ops.find(({ id }) => id === hours.id)!
      return `已保存\n${op.name}\n标准 ${op.stdH}h / 实际 ${op.actH}h\n工序成本 ${wholeYuan(opCost(now, op))}`
    },
    next: () => show('vWoCost', hours.no),
  })
}

export async function vHourWarn() {
  const [overruns] = await ready([], inWords(apiGet('/prod/wo/overruns')))
  // The page stays open to users who may not see costs, because hours are not secret. Just the
  // money cells are replaced by a lock. For the others, a missing extra cost shows as 0.
  const money = (extra = 0) => (canSeeCost() ? wholeYuan(extra) : '🔒')
  c(
    page(
      { back: toList(), title: '⏱ 工时异常预警', sub: '实际工时超出标准工时的工序' },
      kpis(
        kpi('异常工序', fmt(overruns.length), '道', '实际 > 标准', 'wn'),
        kpi('高偏差', fmt(overruns.filter(({ level }) => level === '高').length), '', '超 30%', 'dn'),
        kpi('超额工时', fmt(sum(overruns, ({ over }) => over)), 'h', '累计超出'),
        kpi('额外成本', money(sum(overruns, ({ extra = 0 }) => extra)), '', '工时超支折算'),
      ),
      card(
        '异常明细',
        table(
          overruns,
          [
            ['工单', ({ no }) => no],
            ['工序', ({ name }) => name],
            ['负责人', ({ owner }) => owner],
            ['标准', ({ stdH }) => `${stdH} h`, 'n'],
            ['实际', ({ actH }) => toned(`${actH} h`, 'red'), 'n'],
            ['超出', ({ over }) => `+${over} h`, 'n'],
            ['偏差', ({ percent }) => `+${percent}%`, 'n'],
            ['额外成本', ({ extra }) => money(extra), 'n'],
            ['级别', ({ level }) => tag(level, level === '高' ? 'red' : level === '中' ? 'amber' : 'blue')],
          ],
          { none: '✅ 所有工序工时均在标准范围内' },
        ),
      ),
      notes('偏差 ≥30% 高 / ≥15% 中 / 其余低', '高偏差建议核查机台状态与人员技能匹配'),
    ),
  )
}

/**
 * A row of the profit page: the server's amounts together with what marginOf works out from them.
 */
type Earned = Margin & ReturnType<typeof marginOf>

export async function vProfit() {
  state.v = 'pro'
  const head = {
    back: toList('返回生产工单'),
    title: '📊 销售毛利分析',
    sub: '订单收入 vs 工单成本 · 毛利与利润率',
  }
  // As in vWoCost, the amounts are not even requested without the right to see them.
  if (!canSeeCost()) return c(page(head, lock()))
  const [margins] = await ready([], inWords(apiGet('/prod/wo/margins')))
  // marginOf is spread after the server's fields, so its values win where names coincide. The
  // product name is shortened last.
  const all = margins.map((each): Earned => ({ ...each, ...marginOf(each), prod: firstWord(each.prod) }))
  const totalOf = (part: 'revenue' | 'material' | 'operations') => sum(all, (each) => each[part])
  const revenue = totalOf('revenue')
  // The overall rate comes from the summed amounts, so large work orders weigh more. Revenues of
  // 1,000 and 100 with profits of 100 and 50 give about 14%, not the 30% that averaging 10% and
  // 50% would.
  const total = marginOf({ revenue, material: totalOf('material'), operations: totalOf('operations') })
  const low = all.filter(({ isLow }) => isLow)
  // Starting at 1 keeps comparison from dividing by zero when no work order has revenue.
  const largest = all.reduce((most, each) => Math.max(most, each.revenue), 1)
  // The tiles divide by 10,000 because their unit is 万元, while the table and the comparison show
  // plain yuan. A rate below 15 is red, from 15 to below 30 amber, and from 30 green. The total
  // row has a cell for each of the seven columns, with the total cost under the operations column.
  return c(
    page(
      head,
      kpis(
        kpi('订单收入', wholeYuan(revenue / 10_000), '万元', '关联工单分摊'),
        kpi('总成本', wholeYuan(total.cost / 10_000), '万元', '材料+工序'),
        kpi(
          '毛利润',
          wholeYuan(total.profit / 10_000),
          '万元',
          `${total.rate}% 平均毛利率`,
          total.profit < 0 ? 'dn' : '',
        ),
        kpi('低毛利工单', fmt(low.length), '单', '毛利 <15%', low.length ? 'dn' : ''),
      ),
      all.some(({ unpriced }) => unpriced) ? callout(UNPRICED, 'amber') : nothing,
      card(
        '毛利明细',
        table(
          all,
          [
            ['工单', ({ no }) => no],
            ['产品/订单', ({ prod, order }) => named(prod, order)],
            ['收入(分摊)', (each) => wholeYuan(each.revenue), 'n'],
            ['材料成本', ({ material }) => wholeYuan(material), 'n'],
            ['工序成本', ({ operations }) => wholeYuan(operations), 'n'],
            ['毛利', ({ profit }) => toned(wholeYuan(profit), profit >= 0 ? 'green' : 'red'), 'n'],
            [
              '毛利率',
              ({ rate }) => toned(`${rate}%`, rate < 15 ? 'red' : rate < 30 ? 'amber' : 'green'),
              'n',
            ],
          ],
          {
            none: '暂无工单',
            total: [
              '合计',
              '',
              '',
              '',
              `总成本 ${wholeYuan(total.cost)}`,
              wholeYuan(total.profit),
              `${total.rate}%`,
            ],
          },
        ),
      ),
      card(
        '收入与成本对比',
        rows(all, (each) => comparison(each, largest), '暂无工单'),
      ),
      low.length ? card('低毛利预警', rows(low, lowMargin)) : nothing,
      notes(
        '收入按工单关联订单金额分摊；成本 = 材料成本 + 工序工时成本',
        '毛利率 <15% 低 / 15%-30% 中 / >30% 良好',
      ),
    ),
  )
}

/**
 * Both bars are measured against the largest revenue of the list. With a largest of 50,000, a
 * revenue of 500 would be 1% wide and is raised to 3% to stay visible. A cost of 60,000 would be
 * 120% and is held at 100%, because costs can exceed the largest revenue.
 */
function comparison({ no, prod, revenue, cost, profit, rate }: Earned, largest: number) {
  const width = (value: number) => `width: ${Math.min(Math.max((value / largest) * 100, 3), 100)}%`
  const colour = profit >= 0 ? 'green' : 'red'
  return html`<div class="wo-item">
    <p class="wo-spread"><b>${no} ${prod}</b>${toned(`${rate}% 毛利`, rate < 15 ? 'red' : 'green')}</p>
    <div class="wo-margin">
      <i class="blue" .style=${width(revenue)}></i><i class=${colour} .style=${width(cost)}></i>
    </div>
    <p class="note">
      ${toned('■', 'blue')}收入 ${wholeYuan(revenue)} ${toned('■', colour)}成本 ${wholeYuan(cost)}
    </p>
  </div>`
}

/**
 * Gets only rows that vProfit has already picked by `isLow`, so it doesn't test the rate again.
 */
function lowMargin({ no, prod, rate, revenue, cost }: Earned) {
  const warning = `⚠ ${no} ${prod}：毛利率仅 ${rate}%（收入 ${wholeYuan(revenue)}，成本 ${wholeYuan(cost)}）`
  return html`<div class="wo-item">
    ${callout(`${warning}\n建议：核查报价、降低用料损耗或与客户重议价`, 'red')}
  </div>`
}
