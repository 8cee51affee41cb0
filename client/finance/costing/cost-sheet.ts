/** The month's cost sheets, and the trial costing of a product from its bill of materials. */
import type { DataOf } from '../../../api/contract'
import type { CostSheet, Trial } from '../../../api/finance/costing/sheets'
import { yuan } from '../../../api/money'
import { thisMonth } from '../../../api/times'
import {
  html,
  actions,
  button,
  ways,
  callout,
  card,
  panel,
  empty,
  note,
  page,
  stack,
  type View,
  toast,
} from '../../kit/page'
import { monthChoice } from '../../kit/choices'
import { sheet } from '../../kit/dialogs'
import { fmt, kpi, kpis, tinted, row, rows } from '../../kit/records'
import { field, form } from '../../kit/form'
import { leading } from '../../shell/words/hints'
import { may } from '../../shell/session/user'
import { apiGet, apiPost, settled } from '../../shell/requests/rest'
import { backTo, chosenHere, show, to, redraw } from '../../shell/routing/routing'
import { saved, service, together } from '../../shell/requests/service'
import { openBill, loadBills, type Products } from './bills'
import { line, lock, unpricedTag } from './lines-and-choices'

/**
 * `products` sits outside `content` so that the BOM button can hand over a getter. openBill then
 * reads the list of the latest drawing, whereas openTrial gets the list as it was when its button
 * was drawn.
 */
export function vCostSheet() {
  const chosen = chosenHere({ period: thisMonth() })
  let products: Products = []
  const loadSheets = async () =>
    may('prices') ? apiGet(`/cost/list?period=${chosen.period}`) : { ok: true as const, data: undefined }
  return service({
    frame: (content) =>
      page(
        { back: backTo('返回费控中心', 'vCost'), title: '🧮 成本核算', sub: 'BOM 展开 · 材料+人工+制造费用' },
        ways(
          may('prices') && button('🏭 工单成本核算（按实际领料+工时）→', () => show('vCostWo')),
          button('⚙️ 成本核算配置（核算方法 / 分摊基准）→', to('vCostCfg')),
        ),
        content,
      ),
    // The order here is the order in which `content` takes the pair apart: the month's sheets
    // first, then the BOMs.
    load: () => together(loadSheets(), loadBills()),
    content([month, bills]) {
      products = bills
      const { period } = chosen
      // One button at a time is the main one: BOM upkeep while there are no BOMs, the trial
      // costing as soon as there is one.
      const edit =
        may('fin.edit') && button('BOM 维护', () => openBill(() => products), bills.length ? '' : 'main')
      // No month means that prices are hidden from this user. Keeping up the BOMs needs another
      // right, so that button stays available beside the lock.
      if (!month) return [lock(), actions(edit)]
      return [
        // A month is closed in the next one.
        monthChoice('期间', period, (picked) => ((chosen.period = picked), redraw())),
        figures(month.sum, period),
        actions(
          button('试算产品成本', () => openTrial(products, period), bills.length ? 'main' : ''),
          edit,
        ),
        rows(month.list, sheetRow, empty('本期还没有成本单', note('先维护 BOM，再试算产品成本'))),
      ]
    },
  })
}

/**
 * Overhead is tinted only when it isn't zero, so a month without overhead doesn't draw the eye.
 */
const figures = ({ count, total, mat, labor, oh }: DataOf<'GET /cost/list'>['sum'], period: string) =>
  kpis(
    kpi('成本单', count, '', period),
    kpi('总成本', yuan(total), '', `材料 ${fmt(mat)}`),
    kpi('人工', tinted(yuan(labor), 'blue'), '', '工序计件'),
    kpi('制造费用', oh ? tinted(yuan(oh), 'amber') : yuan(oh), '', '按工时摊'),
  )

/**
 * A sheet whose product has no name goes by its code, which then appears in both the title and the
 * text.
 */
const sheetRow = (cost: CostSheet) =>
  row({
    title: cost.product_name || cost.product_code,
    text: [
      `${cost.product_code} · 数量 ${cost.qty}`,
      `材料 ${yuan(cost.mat_cost)} · 人工 ${yuan(cost.labor_cost)} · 制费 ${yuan(cost.oh_cost)} · 合计 ${yuan(cost.total_cost)}`,
    ],
    end: html`<b>${yuan(cost.unit_cost)}</b><br />单位成本`,
  })

/**
 * Works on the products and the period as they were when the button was drawn; a saved trial goes
 * to that period. The early return on an empty list is what `offered[0]!` below relies on.
 */
function openTrial(products: Products, period: string) {
  if (!products.length) return toast('还没有 BOM，请先维护', false)
  // The product's name is taken from the last of its BOM lines, with the code in its place if that
  // is empty. Each product must therefore have at least one line.
  const offered = products.map(
    ([code, lines]) => [code, `${lines.at(-1)!.product_name || code}（${code}）`] as const,
  )
  // The quantity must be above 0, as the unit cost is reckoned per piece, while overhead may be 0
  // and counts as 0 when left empty.
  const order = form({
    product_code: field.select('产品', offered, { value: offered[0]![0], required: true }),
    qty: field.number('生产数量', { value: 100, above: 0, required: true }),
    oh_total: field.amount('制造费用总额', { value: 0, min: 0 }),
  })
  // Stays undefined until the first trial has been answered, so the sheet opens with the form
  // alone.
  let result: View

  // Items and operations go under `detail`; the totals and whatever else the trial holds stay at
  // the top level beside the period.
  const saveTrial = ({ items, ops, ...figures }: Trial) =>
    saved(apiPost('/cost/save', { period, ...figures, detail: { items, ops } }), {
      done: '成本单已保存',
      // `box` is declared further down, which works because this runs only after a click on a
      // button inside that box. The redraw fetches the new sheet into the list behind it.
      next: () => (box.close(), redraw()),
    })

  const box = sheet(
    '成本试算',
    () =>
      stack(
        order.view('开始试算', async ({ product_code, qty, oh_total = 0 }) => {
          // A failed trial replaces the earlier result too, and its save button goes with it. The
          // button saves the answered trial as it came, not what has been typed into the form
          // since.
          const reply = await settled(apiPost('/cost/calc', { product_code, qty, oh_total }))
          result = reply.ok
            ? [
                trialBoxes(reply.data),
                may({ module: 'fin', edit: true, prices: true }) &&
                  button('保存成本单', () => saveTrial(reply.data), 'main'),
              ]
            : callout(reply.msg || '试算失败', 'red')
        }),
        result,
      ),
    { id: 'csCalc' },
  )
}

/**
 * Shows the trial's amounts as the server reckoned them and adds nothing up here. An item without
 * a price is tagged as left out of the total, so a low material cost can be explained.
 */
const trialBoxes = (trial: Trial) => [
  card('材料明细', [
    trial.items.map(({ mat_name, use_qty, unit, amount, unpriced }) =>
      line(html`${mat_name} ×${use_qty}${unit}${unpricedTag(unpriced)}`, yuan(amount)),
    ),
    line('材料成本合计', yuan(trial.mat_cost), 'sum'),
  ]),
  card(`人工成本（${trial.total_hours} 工时）`, [
    trial.ops.map(({ name, std_hours, wage, amount }) =>
      line(`${name} ${std_hours}h × ${yuan(wage)}`, yuan(amount)),
    ),
    !trial.ops.length && note(leading('还没有产线和工序，请在「成本核算配置」中打开初始化向导', 'vCostCfg')),
    line('人工合计', yuan(trial.labor_cost), 'sum'),
  ]),
  panel(line('制造费用', yuan(trial.oh_cost))),
  kpis(kpi('总成本', yuan(trial.total_cost)), kpi('单位成本', yuan(trial.unit_cost))),
  note(`材料 ${trial.mat_ratio}% · 人工 ${trial.labor_ratio}% · 制费 ${trial.oh_ratio}%`),
]
