/** One work order's way through the line's segments, with the cost of each and the action that is due. */
import { INSPECTION_STATES } from '../../../api/equipment/states'
import { ALLOCS, METHODS, nameOf, UNITS } from '../../../api/finance/costing/choices'
import type { Step } from '../../../api/finance/costing/config'
import { isReleased, ratingOf } from '../../../api/finance/costing/segment-rules'
import type { FlowCosts, Segment, SegmentCost } from '../../../api/finance/costing/segments'
import { round, yuan } from '../../../api/money'
import { html, button, callout, panel, empty, note, type View, card, facts, stack } from '../../kit/page'
import { kpi, kpis, kpisInLine, tag, tinted } from '../../kit/records'
import { FULL_COST } from '../../production/orders/fields-and-marks'
import { begunBy, may } from '../../shell/session/user'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { backTo, goBack, to } from '../../shell/routing/routing'
import { service, together } from '../../shell/requests/service'
import { takeBack } from '../../shell/requests/taking-back'
import { consumeOnlyTag, line, stepRating } from './lines-and-choices'
import { reportSegment } from './segment-report'

/**
 * A segment without an inspection status isn't waiting. The status is tested first because it is
 * the key for the lookup.
 */
const isWaiting = ({ qc_status }: Segment) => Boolean(qc_status && INSPECTION_STATES[qc_status].waiting)

/**
 * The right to see costs, asked for in two places: it decides where the back button leads and
 * whether costs are requested at all.
 */
const COSTS = { module: 'fin', prices: true } as const
/**
 * Has the shape of a successful reply without data, so `together` can take it in place of the cost
 * request.
 */
const NO_COSTS = Promise.resolve({ ok: true, data: undefined } as const)

export function vOpFlow(wo_no: string) {
  const query = new URLSearchParams({ wo_no })
  // Only the order's number is known at first. `content` writes the fuller text here, and `head`
  // is a function so that it reads the present value when it is called.
  let sub = wo_no
  return service({
    head: () => ({
      back: may(COSTS) ? backTo('返回工单成本', 'vCostWo') : ['返回', goBack],
      title: '⚙ 工序段流转',
      sub,
    }),
    load: () =>
      together(apiGet(`/prod/op/list?${query}`), may(COSTS) ? apiGet(`/prod/op/cost?${query}`) : NO_COSTS),
    content([{ wo, segs, step_count, checkpoint_count, undo }, costs]) {
      sub = `${wo.wo_no} · ${wo.product} · ${wo.qty} ${wo.unit}`
      const waiting = segs.filter(isWaiting).length
      // The done segment furthest along the line. It is the one whose report can be taken back,
      // and the one that the button's words name.
      const last = segs.findLast(({ done }) => done)
      // Nothing is offered unless the server names a record to undo and the user may edit
      // production.
      const mistyped =
        undo &&
        may('mes.edit') &&
        takeBack(() => apiPost('/proc/undo', { no: undo, qty: 0 }), `段${last?.seg_no}的报工`)
      // Costs are matched by segment number and not by position. Where costs are withheld, or a
      // segment has none, the card simply gets no cost box.
      const cards = segs.map((segment) =>
        segmentCard(
          segment,
          wo.unit,
          costs?.segs.find(({ seg_no }) => seg_no === segment.seg_no),
          () => reportSegment(wo, segment, costs?.cfg.energy_price),
          // Once it has been inspected, that comes first.
          segment === last && (isWaiting(segment) || !segment.good_qty) && mistyped,
        ),
      )
      // Progress counts done segments against all of them, so two done out of three shows 2/3,
      // whatever the inspections have said.
      return [
        kpis(
          kpi('段进度', `${segs.filter(({ done }) => done).length}/${segs.length}`),
          kpi('待质检', tinted(waiting, waiting ? 'amber' : 'gray')),
          kpi('工步数', step_count),
          kpi('报工点', checkpoint_count),
        ),
        costs && costFigures(costs),
        callout(
          '一条线连续走料 → 段末才出半成品 → 质检合格 → 转下一条线。段内工步不单独报工，成本按段摊销。',
        ),
        segs.length
          ? html`<div class="two">${cards}</div>`
          : empty(
              '还没有产线和工序',
              begunBy('fin.edit', button('打开初始化向导', to('vInitWiz'), 'small main')),
            ),
      ]
    },
  })
}

/**
 * Amounts in the upper row are rounded to whole yuan and the percentages are taken as sent. The
 * rounded parts may thus differ slightly from the total below, which keeps its own figure.
 */
function costFigures(costs: FlowCosts) {
  const { cost_method, alloc_base, meter_unit } = costs.cfg
  const part = (label: string, amount: number, percent: number) =>
    kpi(label, yuan(round(amount, 0)), '', `${percent}%`)
  return [
    kpisInLine(
      part('材料', costs.material_total, costs.mat_pct),
      part('人工', costs.labor_total, costs.lab_pct),
      part('能耗', costs.energy_total, costs.en_pct),
    ),
    panel([
      note([nameOf(METHODS, cost_method), nameOf(ALLOCS, alloc_base), nameOf(UNITS, meter_unit)].join(' · ')),
      !!costs.overhead_total && line('制造费用（上次重算）', yuan(costs.overhead_total)),
      line(FULL_COST, html`<b>${yuan(costs.total)}</b>`),
      line('单件成本', html`<b>${yuan(costs.unit_cost)}</b>`),
    ]),
  ]
}

/**
 * `made` is the unit that the order is counted in. `undo` is drawn inside the line about the
 * report, so it can't appear on a segment that isn't done, whatever the caller passes.
 */
function segmentCard(
  segment: Segment,
  made: string,
  cost: SegmentCost | undefined,
  report: () => void,
  undo: View,
) {
  const { seg_no, seg_name, steps, qc_status, good_qty, bad_qty, line_qty } = segment
  // One colour serves both the status tag and the stock beside the line, so the two agree. Without
  // a status it is gray and the tag says that the segment hasn't begun.
  const colour = qc_status ? INSPECTION_STATES[qc_status].tone : 'gray'
  const bad = !!bad_qty && tinted(` · 不良 ${bad_qty}`, 'red')
  return card(
    [tag(`段${seg_no}`, 'blue'), seg_name],
    stack(
      html`<div>${steps.map((step, at) => stepLine(step, at, steps, made))}</div>`,
      cost && costBox(steps, made, cost),
      segment.done && note(html`报工 ${good_qty}${bad}${tinted(` · 线边库 ${line_qty}`, colour)} ${undo}`),
      dueAction(segment, made, report),
    ),
    tag(qc_status ?? '未开始', colour),
    seg_no,
  )
}

function stepLine(step: Step, at: number, steps: Step[], made: string) {
  // Draws the steps as a bracket: with three steps the marks are ┌, ├ and └. The first position is
  // tested first, so a single step gets ┌ although it is also the last.
  const mark = !at ? '┌' : at === steps.length - 1 ? '└' : '├'
  return line(
    html`${mark}
    ${step.is_checkpoint ? html`<b>${step.name}</b>` : step.name}${consumeOnlyTag(!step.is_checkpoint)}`,
    html`<small>${stepRating(step, made)}${!!step.is_checkpoint && tinted(' ●报工', 'red')}</small>`,
  )
}

function costBox(
  steps: Step[],
  made: string,
  { hours, hours_src, material, labor, energy, total, unit }: SegmentCost,
) {
  const { kW, men } = ratingOf(steps)
  // A cost per piece below 0.01 gets four digits, as two would hide it: 0.0043 shows as ¥0.0043
  // and not as ¥0.00. The rounding and the padding must use the same number of digits.
  const digits = unit < 0.01 ? 4 : 2
  return facts(
    [
      '段功率 / 人数 / 时长',
      `${kW.toFixed(1)} kW · ${men} 人 · ${hours} h${hours_src === 'est' ? '(估)' : ''}`,
    ],
    ['料 / 工 / 费', `${yuan(material)} + ${yuan(labor)} + ${yuan(energy)} = ${yuan(total)}`],
    ['摊到单件', html`<b>¥${round(unit, digits).toFixed(digits)}</b> /${made}`],
  )
}

/**
 * Picks the one thing that is due, and the order of the tests matters. A segment not yet done is
 * either open for its report or locked; a done one waits for inspection, or has been released or
 * rejected.
 */
function dueAction(segment: Segment, made: string, report: () => void) {
  const { done, can_start, checkpoint_name, line_qty } = segment
  // Somebody who lacks the right sees nothing here, not the locked button, since the segment
  // itself is free to start.
  if (!done && can_start)
    return (
      may({ module: ['fin', 'mes'], edit: true }) &&
      button(html`📝 段末报工（${checkpoint_name}）`, report, 'main')
    )
  if (!done) return html`<button class="btn" disabled>🔒 上一段待质检</button>`
  if (isWaiting(segment)) {
    // `to` may give no way to the inspection screen. The waiting quantity is then shown as plain
    // text and not as a button that leads nowhere.
    const toCheck = to('vQCInsp', true)
    return toCheck ? button(`🔍 去质检（${line_qty}）`, toCheck) : callout(`🔍 待质检 ${line_qty} ${made}`)
  }
  // Reached only by a done segment that isn't waiting. Whatever isReleased turns down at this
  // point is shown as needing rework.
  return isReleased(segment)
    ? callout(`✅ 已放行 ${line_qty} ${made}`, 'green')
    : callout('❌ 不合格，需返工', 'red')
}
