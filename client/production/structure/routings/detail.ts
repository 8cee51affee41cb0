/** One routing, step by step. */
import { PLANNING } from '../../../../api/production/duties'
import { groupBy } from '../../../../api/groups'
import { round, yuan } from '../../../../api/money'
import { stepCode } from '../../../../api/production/floor/step-codes'
import { batchAt, STANDARD_UNITS, stepUnit, wageOf } from '../../../../api/production/structure/routing-rules'
import type { Routing, RoutingStep } from '../../../../api/production/structure/routings'
import { stepEnergy } from '../../../../api/production/energy'
import { html, facts, stack, actionBar, actions, button, callout, card, notes } from '../../../kit/page'
import { fmt, tag, tags } from '../../../kit/records'
import { table } from '../../../kit/table'
import { may } from '../../../shell/session/user'
import { ready } from '../../../shell/requests/service'
import { backTo, drawPage, show, to } from '../../../shell/routing/routing'
import { kindTag } from '../../../warehouse/materials/records'
import { WSTOCK } from '../../../warehouse/stock/records'
import { withNames } from '../../goods'
import { drawGone, note, subheading } from '../layout'
import { routingOf, ROUTINGS } from '../records'
import { routingFacts } from './log-columns'

/**
 * Draws a routing from the lists the device holds. Both must be ready before the lookup, or a
 * routing that exists could be taken for a missing one. An unknown code leads to the page for
 * things that are gone.
 */
export async function vRoutingDetail(code: string) {
  await ready([ROUTINGS, WSTOCK])
  const routing = routingOf(code)
  if (!routing) return drawGone('工艺')
  drawPage(
    { back: backTo('返回工艺路线', 'vRouting'), title: routing.prod, sub: routingFacts(routing) },
    routing.steps.map(withNames).map((step, at) => {
      // The last step has no successor, so `next` is undefined there and the note about passing on
      // is left out.
      const next = routing.steps[at + 1]
      return [stepPanel(routing, step), next && note(`↓ 转入工序 ${next.seq} · ${next.name}`)]
    }),
    notes(
      '每道工序产出 = 上道产出 × 本道良率',
      '计件：工资 = 完成数量 × 单价 ｜ 计时：工资 = 标准工时 × 工资率',
      '末道工序产出即成品数量，入库成品仓',
    ),
    may(PLANNING) &&
      actionBar(
        button('📋 按工序报工', () => show('vProcReport', code), 'main'),
        button('✏️ 编辑工艺', to('vRtEdit', code)),
      ),
  )
}

/**
 * One step as a card: materials and output on one side, running data and pay on the other. The
 * routing is needed too, since the step's code, its unit and its batch are worked out from both.
 */
function stepPanel(routing: Routing, step: RoutingStep) {
  const { seq, name, mode, ins } = step
  // Counts the inputs of each kind in the order in which the kinds first appear. Two inputs of one
  // kind and one of another read as `2 项` and `1 项`, joined by a dot below the table.
  const kinds = [...groupBy(ins, ({ kind }) => kind)].map(([kind, { length }]) => `${kind} ${length} 项`)
  return card(
    html`工序 ${seq} · ${name}`,
    html`<div class="two">
      ${stack(
        subheading('投入用料'),
        table(
          ins,
          [
            ['类型', ({ kind }) => kindTag(kind)],
            ['物料', ({ name }) => html`<span class="wraps">${name}</span>`],
            ['用量', ({ qty }) => qty, 'n'],
            ['单位', ({ unit, basis }) => (basis === 'hour' ? `${unit}/小时` : unit)],
          ],
          { none: '—' },
        ),
        note(`其中：${kinds.join(' · ') || '—'}`),
        subheading('产出'),
        output(step),
        actions(
          button('🔳 工序二维码', () => show('vStepQR', routing.code, step.id), 'small'),
          may('mes.edit') &&
            button('🔍 扫码报工', () => show('vStepScan', stepCode(routing.code, step)), 'small'),
        ),
      )}
      ${stack(running(step), subheading('计价'), pay(routing, step))}
    </div>`,
    tag(mode, mode === '计件' ? 'green' : 'amber'),
  )
}

/**
 * A step that only processes has no quantity or yield to show, so it gets an explanation instead.
 * Of the others, only `finished` is tagged as a product; the rest count as semi-finished.
 */
function output(step: RoutingStep) {
  if (step.outKind === 'none')
    return callout(
      [html`<b>不产出物料</b>`, '（仅加工/上色）\n只消耗材料，不产生新的半成品或成品，不计入库存'],
      'amber',
    )
  return tags(
    step.outKind === 'finished' ? tag('成品', 'green') : tag('半成品', 'pur'),
    html`<b>${step.outName}</b><span>${fmt(step.outQty)} ${step.outUnit} ｜ 良率 ${step.yield}%</span>`,
  )
}

/** Capacity, equipment and energy, each only where the step has some. */
function running(step: RoutingStep) {
  // Several of these are optional, and the `&&` tests below turn a missing part or a zero into a
  // value that `section` can drop.
  const { speed, speedUnit, workMode, motor, fan, labor } = step
  const energy = stepEnergy(step)
  // Gives a heading with its lines, or `false` when none of the lines has content, so that no
  // heading stands alone. The numbers for the motors are multiplied out: 2 motors of 5.5 kW read
  // as 11 kW.
  const section = (title: string, ...lines: (string | 0 | undefined)[]) =>
    lines.some(Boolean) && [subheading(title), note(lines.filter(Boolean).join('\n'))]
  return [
    section('产能与作业方式', speed && `· 产能 ${fmt(speed)} ${speedUnit}`, `· 作业方式 ${workMode}`),
    section(
      '设备与人工',
      motor && `· 电机 ${motor.kw} kW × ${motor.n} 台 = ${round(motor.kw * motor.n, 1)} kW`,
      fan?.flow && `· 风机风量 ${fmt(fan.flow)} m³/h`,
      labor && `· 定员 ${labor.n} 人`,
    ),
    section(
      '能耗',
      energy && `${energy.type} ${energy.rate} ${energy.unit} ｜ 单价 ${yuan(energy.price)}`,
      energy && `每小时能耗成本 ${yuan(energy.costH)}`,
    ),
  ]
}

/**
 * Piecework shows the price per unit and the wage for the routing's batch; hourly work shows the
 * rate and the standard time. Both end with the wage for the same standard number of units, which
 * makes steps of either mode comparable.
 */
function pay(routing: Routing, step: RoutingStep) {
  const { rate, stdH } = step
  // `wageOf` is asked here with a fixed number of units and below with the batch at this step, so
  // the two wages differ only in quantity. A standard time so short that it rounds to 0 is shown
  // unrounded.
  const wage = yuan(wageOf(step, STANDARD_UNITS))
  return step.mode === '计件'
    ? facts(
        ['单价', `${yuan(rate)}/${stepUnit(routing, step)}`],
        ['基准工费', yuan(wageOf(step, batchAt({ routing, step })))],
        ['万件', wage],
      )
    : facts(['工资率', `${yuan(rate)}/小时`], ['标准工时', `${round(stdH, 1) || stdH} 小时`], ['万件', wage])
}
