/** The last 30 days' inspections and samplings, as the back end adds them up. */
import type { QualityBoard } from '../../../api/equipment/quality'
import { html, adding, card, panel, facts, notes, page, dotted } from '../../kit/page'
import { amountsText, figuresText, kpiOf } from '../../kit/amounts'
import { barRow, kpi, kpis, rateText, toned, row, rows } from '../../kit/records'
import { monthFilter } from '../../kit/choices'
import { field, form } from '../../kit/form'
import { DEFECT_TYPES } from '../../../api/equipment/quality/rules'
import { worded } from '../../shell/words/industry-words'
import { may } from '../../shell/session/user'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { chosenHere, redraw } from '../../shell/routing/routing'
import { saved, service } from '../../shell/requests/service'
import { takeBack } from '../../shell/requests/taking-back'
import { bars, sizesOf } from '../actions-and-people'

/**
 * An empty `view.month` stands for the recent days, and a month picked in the filter replaces
 * them. The filter writes to `view` first and redraws then, so that the new load sees the choice.
 */
export function vAIQC() {
  const view = chosenHere({ month: '' })
  return service({
    frame: (content) =>
      page(
        { title: '🔍 AI 视觉质检', sub: '抽检记录 · 不良分析 · 合格率趋势' },
        monthFilter('月份', view.month, (month) => ((view.month = month), redraw())),
        content,
      ),
    // Sends either `month` or `days`, not both.
    load: () =>
      apiGet(`/aiqc/board?${new URLSearchParams(view.month ? { month: view.month } : { days: '30' })}`),
    // The heading of the totals tests `view.month` just as the request does, so that the period
    // named is the period loaded. The number of recent days is taken from the reply.
    content: (board) => [
      totals(board, view.month ? `${view.month} ` : `近 ${board.days} 天`),
      html`<div class="two">${defectBars(board)}${trendBars(board)}</div>`,
      card('最近质检记录', rows(board.recent, recentRow, '暂无质检记录')),
      may('qc.edit') && adding('＋ 录入抽检记录', () => enterSampling()),
      board.manual.length > 0 &&
        card(
          '手工抽检',
          rows(board.manual, (each) => samplingRow(each)),
        ),
      notes('未接入视觉相机：以上数据来自检验单和手工抽检'),
    ],
  })
}

/**
 * Amounts come as lists, which `amountsText` and `kpiOf` put into words. A `prod.rate` of 0 is a
 * real rate and is shown as such; only undefined, when no production was reported, gives the dash.
 */
function totals({ total, prod }: QualityBoard, period: string) {
  const { rate, batches, checked, ng_rate, checkedOf, okOf, ngOf } = total
  return [
    html`<div class="two">
      ${kpi(`${period}合格率`, rateText(rate, checked), '', `${batches} 批次 · 抽检 ${amountsText(checkedOf)}`)}
      ${panel(facts(['合格', amountsText(okOf)], ['不良', amountsText(ngOf)], ['不良率', rateText(ng_rate, checked)]))}
    </div>`,
    kpis(
      kpi('质检批次', batches, '批'),
      kpiOf('抽检数量', checkedOf),
      kpiOf('不良数', ngOf, '', ngOf.length ? 'dn' : ''),
      prod.rate === undefined
        ? kpi('生产端合格率', '—', '', '报工口径 · 暂无报工')
        : kpi('生产端合格率', toned(prod.rate, 'blue'), '%', '报工口径'),
    ),
  ]
}

function defectBars({ defects }: QualityBoard) {
  // One size for each defect in the same order, as the bars below look theirs up by index.
  const sizes = sizesOf(defects.map(({ amounts }) => amounts))
  // Without defects this is -Infinity, but then no bar is built from it and the card is left out.
  const most = Math.max(...sizes)
  const lines = defects.map(({ type, amounts, cnt }, at) =>
    barRow(defectName(type), sizes[at]!, most, 'red', `${amountsText(amounts)} / ${cnt} 次`),
  )
  return lines.length > 0 && card('不良类型分布', bars(lines, true))
}

/**
 * Sizes and the longest bar are worked out over the whole trend, and only the last ten bars are
 * kept. If an earlier day had 200 and the last ten at most 100, their longest bar fills half.
 * Cutting the list before the sizes are made would change that scale, and cutting it in between
 * would pair bars with the wrong sizes.
 */
function trendBars({ trend }: QualityBoard) {
  const sizes = sizesOf(trend.map(({ checked }) => checked))
  const most = Math.max(...sizes)
  const lines = trend
    .map(({ d, checked, rate }, at) =>
      barRow(d, sizes[at]!, most, 'blue', `${figuresText(checked)} · ${rate}%`),
    )
    .slice(-10)
  return lines.length > 0 && card('抽检与合格率趋势', bars(lines, true))
}

/**
 * One rejected piece is enough for red: 95 good of 100 with 5 rejected shows 95/100 in red.
 */
function recentRow({ mat, sku, d, batch, defect, by, ok, qty, ng, result }: QualityBoard['recent'][number]) {
  return row({
    title: mat || sku || '-',
    text: dotted(d, batch || '-', defectName(defect), by),
    end: html`${toned(`${ok}/${qty}`, ng ? 'red' : 'green')}<br />${result}`,
  })
}

/** The system's own types in the industry's words, and a typed one as it is. */
const defectName = (type: string) => (DEFECT_TYPES.some((each) => each === type) ? worded(type) : type)

/**
 * Taking back needs both the record's own `mayUndo` and the right to edit; without either the row
 * has no button.
 */
function samplingRow(sampling: QualityBoard['manual'][number]) {
  const { id, date, batch, product, checked, defects, mayUndo } = sampling
  return row({
    title: `${date} · ${batch || product || '-'}`,
    text: `抽 ${checked} · 不良 ${defects}`,
    end: mayUndo && may('qc.edit') && takeBack(() => apiPost('/aiqc/undo', { id })),
  })
}

function enterSampling() {
  const entry = form({
    batch: field.text('批次号', { hint: 'B20261204', max: 50 }),
    product: field.text('产品', { hint: worded('大红春联'), max: 100 }),
    checked: field.number('抽检数', { value: 100, min: 0, whole: true }),
    defects: field.number('不良数', { value: 0, min: 0, whole: true }),
    defect_type: field.text('不良类型', { hint: worded('如：套印不准 / 破损 / 烫金不实'), max: 50 }),
    note: field.text('备注', { hint: '选填', max: 500 }),
  })
  // A number field that was emptied arrives as undefined and is sent as 0. The texts go along
  // unchanged.
  entry.sheet('🔍 抽检录入', '保存', ({ checked = 0, defects = 0, ...texts }) =>
    saved(apiPost('/aiqc/save', { ...texts, checked, defects }), { done: '已保存' }),
  )
}
