/** What each work order has cost, and of what. */
import type { CostDetail, WorkCost } from '../../../api/finance/costing/work-costs'
import { inLargeUnit, percent, yuan } from '../../../api/money'
import { html, actions, button, card, empty, note, notes, stack, type View, toast } from '../../kit/page'
import { sheet } from '../../kit/dialogs'
import { kpi, kpis, shares, tinted, row, rows } from '../../kit/records'
import { may } from '../../shell/session/user'
import { reach } from '../../shell/requests/reach'
import { newKey } from '../../shell/requests/request-keys'
import { apiGet, apiPost, postWithKey, settled } from '../../shell/requests/rest'
import { backTo, drawPage, show } from '../../shell/routing/routing'
import { saved, service, loaded } from '../../shell/requests/service'
import { consumeOnlyTag, line, lock, unpricedTag } from './lines-and-choices'

/**
 * The reach lives outside `vCostWo`, so redrawing the page does not start it afresh. Its `newest`
 * goes into the list request, and its `more` offers older orders as long as the list is shorter
 * than `summary.count`.
 */
const costsReach = reach()

export function vCostWo() {
  const head = {
    back: backTo('返回成本核算', 'vCostSheet'),
    title: '🏭 工单成本',
    sub: '材料 + 人工 + 制造费用',
  }
  // Without the `prices` right the page ends here, with `lock()` as its content, and no cost is
  // requested.
  if (!may('prices')) return drawPage(head, lock())
  // Held by this call of the page and read by the inner function of `content`, so each drawing
  // takes the current text. While it is empty, the button falls back to its usual label.
  let progress = ''

  return service({
    head,
    // `newest` is read inside the function, so a later load asks with the value that then holds.
    load: () => apiGet(`/cost/wo/list?newest=${costsReach.newest}`),
    content:
      ({ list, summary }) =>
      () => [
        kpis(
          kpi('工单数', summary.count),
          kpi('材料', ...inLargeUnit(summary.mat)),
          kpi('人工', ...inLargeUnit(summary.labor)),
          kpi('能耗', ...inLargeUnit(summary.energy)),
          kpi('制造', ...inLargeUnit(summary.oh)),
        ),
        may('fin.edit') &&
          actions(
            button(progress || '🔄 全部重算', () => recalculateAll((text) => (progress = text)), 'main'),
            button('📄 汇总到成本单', sumUpInSheets),
          ),
        rows(list, costRow, empty('还没有核算记录', may('fin.edit') && note('点「全部重算」开始'))),
        costsReach.more('查看更早的工单', list.length < summary.count),
        notes(
          '这里是上次重算的结果。没有报工、也没有登记工时的工序，按产线速度和损耗率估算',
          '总成本（料+工+费）= 材料 + 人工 + 能耗 + 制造。生产的「总成本（材料+工序）」不含能耗和制造费用',
          '制造费用取自总账「制造费用」科目的借方发生额，摊给同月下达的工单',
        ),
      ],
  })
}

/** `show` gets how far it is, and nothing once it has ended. */
function recalculateAll(show: (progress: string) => void) {
  toast('正在核算…')
  // Clearing the interval stops new questions but not one already on its way. Its answer may come
  // after the end, and without this flag it would put an old percentage back on the button.
  let isRunning = true
  const asking = setInterval(async () => {
    // A question that brings no data is skipped: the button keeps the last percentage, and the
    // next second asks again.
    const { data } = await settled(apiGet('/cost/wo/progress'))
    if (isRunning && data) show(`已核算 ${data.percent}%`)
  }, 1000)
  // With a key of its own, a second tap waits for the recalculation that runs, however long that takes.
  return saved(postWithKey(newKey(), '/cost/wo/calc', undefined), {
    done: ({ count }) => `已核算 ${count} 个工单`,
    failed: '核算失败',
  }).finally(() => {
    // This runs after success and failure alike, so a failed recalculation also gives the button
    // its usual label back.
    isRunning = false
    clearInterval(asking)
    show('')
  })
}

/**
 * The request names no work orders, so the server settles what goes into the sheets. The toast
 * takes its number from the answer.
 */
const sumUpInSheets = () =>
  saved(apiPost('/cost/wo/to-sheet'), {
    done: ({ created }) => `已汇总 ${created} 条成本单`,
    failed: '汇总失败',
  })

function costRow(cost: WorkCost) {
  const share = (part: number) => percent(part, cost.total_cost)
  // Only these three shares are computed. Manufacturing gets what they leave of 100, so that
  // rounding cannot make the four miss 100: after 50, 30 and 12 it shows 8. Should the three
  // together exceed 100, it stays at 0 instead of going negative.
  const [m, l, e] = [share(cost.mat_cost), share(cost.labor_cost), share(cost.energy_cost)]
  // The bar and the coloured words below it both read these entries, so a share and its colour
  // cannot differ between them. `as const` keeps each colour a literal type and not just a string.
  const parts = [
    ['材料', m, 'blue'],
    ['人工', l, 'green'],
    ['能耗', e, 'amber'],
    ['制造', Math.max(0, 100 - m - l - e), 'pur'],
  ] as const
  return row({
    title: cost.wo_no,
    text: [
      `${cost.product_name} · ${cost.qty} ${cost.unit ?? '件'} · 单位成本 ${yuan(cost.unit_cost)}`,
      shares(...parts.map(([, percent, colour]) => [percent, colour] as const)),
      parts.map(([name, percent, colour]) => tinted(`${name} ${percent}% `, colour)),
    ],
    end: html`<b>${yuan(cost.total_cost)}</b><br />工序`,
    // Only the number is handed on. The detail sheet loads the cost anew, since its lists of
    // materials, labour and energy are not taken from the row.
    open: () => openDetail(cost.wo_no),
  })
}

async function openDetail(wo_no: string) {
  // `URLSearchParams` encodes the number, so a character such as & or # in it cannot break the
  // query. If the load yields nothing, `?? {}` keeps the destructuring from throwing, and the next
  // line returns before a sheet opens.
  const { cost } = (await loaded(apiGet(`/cost/wo/detail?${new URLSearchParams({ wo_no })}`))) ?? {}
  if (!cost) return
  // With 2 such steps the button below says "2 道纯消耗"; with none it names reporting and inspection
  // instead.
  const { consumeOnlyOps } = cost.detail
  const { unit = '件' } = cost
  sheet(
    wo_no,
    () =>
      stack(
        note(`${cost.product_name} · ${cost.qty} ${unit}`),
        kpis(
          kpi('材料', yuan(cost.mat_cost)),
          kpi('人工', yuan(cost.labor_cost)),
          kpi('能耗', yuan(cost.energy_cost)),
          kpi('制造', yuan(cost.oh_cost)),
        ),
        line(
          '总成本 / 单位成本（料+工+费）',
          `${yuan(cost.total_cost)} / ${yuan(cost.unit_cost)}每${unit}`,
          'sum',
        ),
        breakdown(cost.detail),
        button(
          `⚙ 查看工序流转（${consumeOnlyOps ? `${consumeOnlyOps} 道纯消耗` : '逐道报工+质检'}）`,
          () => show('vOpFlow', wo_no),
          'main',
        ),
      ),
    { id: 'cwDetail' },
  )
}

/**
 * Quantities, wages and amounts are shown as they arrive. Nothing is multiplied or added up here,
 * so a line's amount is the server's own figure and not the product of the factors beside it.
 */
function breakdown({ mats, labor, stdHours, energy, stdKwh, energyPrice }: CostDetail) {
  // An empty list gives `false` instead of a card, so an order without energy lines, for example,
  // shows no empty energy box.
  const box = (title: string, lines: View[]) => lines.length > 0 && card(title, lines)
  return [
    box(
      '材料明细',
      mats.map(({ name, qty, amount, unpriced }) =>
        line(html`${name} × ${qty}${unpricedTag(unpriced)}`, yuan(amount)),
      ),
    ),
    box(
      `人工明细（标准工时 ${stdHours} h）`,
      labor.map(({ op, consumeOnly, hours, wage, amount }) =>
        line(html`${op}${consumeOnlyTag(consumeOnly)} · ${hours}h × ${yuan(wage)}`, yuan(amount)),
      ),
    ),
    box(
      `能耗明细（合计 ${stdKwh} kWh · ${yuan(energyPrice)}/kWh）`,
      energy.map(({ op, consumeOnly, kwh, amount }) =>
        line(html`${op}${consumeOnlyTag(consumeOnly)} · ${kwh} kWh`, yuan(amount)),
      ),
    ),
  ]
}
