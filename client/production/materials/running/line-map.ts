/** One line as a chain of its steps, with their states, speeds and what they use. */
import { amountsText } from '../../../kit/amounts'
import { yuan, percent } from '../../../../api/money'
import { RUN_STATES, type RunState, simulatedSpeed } from '../../../../api/production/materials/running/rules'
import type { FedLine, StepFeed } from '../../../../api/production/materials/running/lines'
import { lineCapacity } from '../../../../api/production/structure/line-rules'
import type { Line, LineStep } from '../../../../api/production/structure/lines'
import { stepEnergy } from '../../../../api/production/energy'
import { html, button, buttons, card, empty, notes, dotted, spread } from '../../../kit/page'
import { barRow, fmt, progress, rateText, tag, tags, toned } from '../../../kit/records'
import { field, form, section } from '../../../kit/form'
import { table } from '../../../kit/table'
import { may } from '../../../shell/session/user'
import { ready, saved } from '../../../shell/requests/service'
import { apiPost } from '../../../shell/requests/rest'
import { drawPage, show } from '../../../shell/routing/routing'
import { isDemoCompany } from '../../../shell/storage/lists'
import { kindTag } from '../../../warehouse/materials/records'
import { named } from '../../../warehouse/stock/goods-and-papers'
import { loadWorkers, nameNow } from '../../floor/people'
import { workshopOf, WORKSHOPS } from '../../structure/records'
import { chosenLine, loadFedLines, showNoLine, wayToInputs } from '../lines'
import { stacked, stateDot, toMes } from '../figures-and-marks'
import { MAPPED, RUN_COLOURS, STEP_RUN_STATE, stepState } from '../records'

const TITLE = '🗺️ 产线模拟图'

interface Station extends LineStep, StepFeed {
  /**
   * Stated again so that a station has the feed's type for it, whatever the step itself declares.
   */
  outKind: StepFeed['outKind']
  /**
   * The place counted from 0, in step with feeds; whatever is shown to the user adds 1.
   */
  at: number
  st: RunState
}

/**
 * Draws one line from data gathered up front: each step is joined with its feed and its state
 * once, and the summary, the chain and the instructions all work from the same stations.
 */
export async function vLineMap(lineId?: string) {
  const [lines] = await ready([STEP_RUN_STATE, WORKSHOPS], loadFedLines(), loadWorkers())
  const fed = chosenLine(lines, lineId)
  // The line found comes first, then the id asked for, then the one remembered before. A call
  // without an id on an empty list thus doesn't wipe the memory.
  MAPPED.line = fed?.line.id ?? lineId ?? MAPPED.line
  if (!fed) return showNoLine(TITLE)

  const { line } = fed
  const { id } = line
  const stations = stationsOf(fed)
  // Type and workshop follow the name in brackets, and the brackets go when neither is known.
  const choices = lines.map(({ line }) => {
    const { id, name, type, wsId } = line
    const place = dotted(type, workshopOf(wsId)?.name)
    return [id, place ? `${name}（${place}）` : name] as const
  })
  // A choice opens the screen again with the new id instead of swapping the parts in place, so
  // states and feeds are collected afresh for that line.
  const chooser = form({ line: field.select('选择产线', choices, { value: id, none: false }) }, (chosen) =>
    show('vLineMap', chosen.line),
  )
  drawPage(
    { back: toMes(), title: TITLE, sub: '工序布局 · 流速 · 开机状态' },
    section('', chooser.fields()),
    summary(line, stations),
    card('工序流程', html`<div class="mat-chain">${stations.map((each) => stationCard(id, each))}</div>`),
    card('工位作业说明', instructions(line, stations)),
    card(
      '操作',
      buttons(
        may('mes.edit') && [
          button('▶ 全部开机', () => lineToggle(line, '运行'), stations.length ? 'main' : ''),
          button('⏸ 全部待机', () => lineToggle(line, '待机')),
        ],
        button('📊 小时消耗测算', () => show('vMatRate', id)),
        may('prices') && button('💰 消耗核算', () => show('vMatCost', id)),
        button('⏱️ 用料重量', () => show('vMatTime', id)),
        button('🔌 能耗与人工', () => show('vLineTotal', id)),
      ),
    ),
    notes(
      isDemoCompany()
        ? '方框内标称速度为工艺配置值，实际速度为设备实时反馈'
        : '方框内标称速度为工艺配置值；未接入设备，没有实际速度',
      '状态：运行（绿灯）/ 待机（灰灯）/ 异常（红灯，需处理）',
    ),
  )
}

/**
 * Relies on feeds having one entry for each step in the same order. The feed is spread after the
 * step, so its values win where both have a field, and the place and the state come last.
 */
function stationsOf({ line, feeds }: FedLine): Station[] {
  return line.steps.map((step, at) => ({ ...step, ...feeds[at]!, at, st: stepState(line.id, step) }))
}

/**
 * The request names no step, unlike the one in vStepAction, and so it concerns the whole line.
 */
function lineToggle({ id, name }: Line, st: RunState) {
  return saved(apiPost('/mat/step-state', { line: id, st }), { done: `${name} 已设为全部${st}` })
}

function summary(line: Line, stations: Station[]) {
  const { id, name, wsId, type, leader, cur } = line
  const count = (wanted: RunState) => stations.filter(({ st }) => st === wanted).length
  // The share of steps that are running: 4 of 5 is 80% and green, 3 of 4 is 75% and amber,
  // anything below 50% is red. Steps on standby and faulty ones both lower it.
  const onRate = percent(count('运行'), stations.length)
  // Capped, since more may be made than was ordered: 12,000 of 10,000 shows as 100%. Without a
  // current order there is no value, and the bar below is drawn only if the order has a quantity.
  const done = cur && Math.min(percent(cur.done, cur.qty), 100)
  return card(
    name,
    stacked(
      [id, workshopOf(wsId)?.name, type, `负责人 ${nameNow(leader)}`].filter(Boolean).join(' ｜ '),
      `当前：${cur ? `${cur.prod} ${fmt(cur.done)}/${fmt(cur.qty)}` : '空闲'}`,
      tags(
        RUN_STATES.map((st) => tag(`● ${st} ${count(st)}`, RUN_COLOURS[st])),
        tag(`产能 ${amountsText([lineCapacity(line)])}/8h`, 'blue'),
      ),
      !!cur?.qty && barRow('本单进度', done!, 100, 'blue', `${done}%`),
    ),
    html`开机率
    ${toned(rateText(onRate, stations.length), onRate >= 80 ? 'green' : onRate >= 50 ? 'amber' : 'red')}`,
  )
}

/**
 * Gives nothing usable for a step without energy, so callers test the result before adding a mark.
 * The hourly part of the unit is cut because the text stands where the hour is already named.
 */
function energyText(step: LineStep) {
  const energy = stepEnergy(step)
  return energy && `${energy.type} ${fmt(energy.rate)}${energy.unit.replace('/小时', '')}`
}

/**
 * The whole card is a button that opens the step, where its state can be changed. Colour, dot and
 * the closing words all come from the same state, so they can't contradict each other.
 */
function stationCard(lineId: string, station: Station) {
  const { id, at, st, name, speed, unit, uses, outKind } = station
  // Calculated from the rated speed and the place in the line, not measured, and 0 unless the step
  // is running. It reaches the screen only for the demo company; others see a dash.
  const actual = st === '运行' ? simulatedSpeed(speed, at) : 0
  const energy = stepEnergy(station)
  return html`<button class="mat-station ${RUN_COLOURS[st]}" @click=${() => show('vStepAction', lineId, id)}>
    ${spread(at + 1, stateDot(st))}
    <strong>${name}</strong>
    <span>标称 ${fmt(speed)} ${unit}</span>
    ${isDemoCompany() ? html`<span>实际 ${fmt(actual)}</span>${progress(actual, speed, RUN_COLOURS[st])}` : html`<span>实际 —</span>`}
    ${uses.length > 0 && html`<small class="under">耗料/时：</small>`}
    ${uses.map((use) => html`<span>${kindTag(use.kind)} ${use.name} ${fmt(use.perH)}${use.unit}</span>`)}
    ${energy && html`<span>能耗/时：${energyText(station)} ${yuan(energy.costH)}/小时</span>`}
    <span>${{ none: '仅加工·不产出', finished: '→ 成品', semi: '→ 半成品' }[outKind]}</span>
    <small class="under">${{ 运行: '设备运转中', 异常: '停机待修', 待机: '未开机' }[st]}</small>
  </button>`
}

function instructions(line: Line, stations: Station[]) {
  // The dash stands for no material and doesn't rule out energy, which may still follow on the
  // next line.
  const hourly = (station: Station) =>
    stacked(
      ...station.uses.map(
        ({ kind, name, perH, unit }) => html`${kindTag(kind)} ${name} ${fmt(perH)} ${unit}`,
      ),
      !station.uses.length && '—',
      energyText(station) && `⚡${energyText(station)}`,
    )
  // The kind of output decides before the name: a step that yields nothing shows a dash even if an
  // output name is stored. A speed of 0 reads as not set.
  return table(
    stations,
    [
      [
        '工序',
        ({ at, name, outKind }) =>
          named(`${at + 1}. ${name}`, { none: '纯消耗', finished: '产成品', semi: '产半成品' }[outKind]),
      ],
      ['作业方式', ({ workMode = '人工+自动', labor }) => named(workMode, labor?.n ? `${labor.n}人` : '')],
      ['速度', ({ speed, unit }) => (speed ? `${fmt(speed)} ${unit}` : '未设')],
      [
        '产出',
        ({ outKind, outName }) =>
          named(
            { none: '不产出', finished: '成品', semi: '半成品' }[outKind],
            (outKind !== 'none' && outName) || '—',
          ),
      ],
      ['每小时耗料', hourly],
      ['状态', ({ st }) => stateDot(st), 'state'],
    ],
    { none: empty('该产线还没有工序', wayToInputs(line)) },
  )
}
