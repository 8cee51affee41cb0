/** Which line makes what, with whom, and how far it has got. */
import { PLANNING } from '../../../../api/production/duties'
import { together } from '../../../../api/warehouse/units'
import { sum } from '../../../../api/money'
import type { Worker } from '../../../../api/production/floor/steps'
import { LINE_DISPATCH_STATES, LINE_STATES } from '../../../../api/production/states'
import type { Line, LineDispatch } from '../../../../api/production/structure/lines'
import { dayText, shortDay } from '../../../../api/times'
import { html, spread, adding, button, step, card, heading, twoLines, dotted } from '../../../kit/page'
import { kpiOf } from '../../../kit/amounts'
import { fmt, kpi, kpis, kpisInLine, progress, tag, tags, row, rows } from '../../../kit/records'
import { table } from '../../../kit/table'
import { worded } from '../../../shell/words/industry-words'
import { may } from '../../../shell/session/user'
import { countOf, windowOf } from '../../../shell/requests/mirrors'
import { ready } from '../../../shell/requests/service'
import { backTo, drawPage, show } from '../../../shell/routing/routing'
import { isDemoCompany } from '../../../shell/storage/lists'
import { loadWorkers, nameNow } from '../../floor/people'
import { drawGone, noLines } from '../layout'
import { lineOf, LINES } from '../records'

/**
 * Compares two texts, so a dispatch's date has to be written in the same form as `dayText` gives.
 */
const isToday = ({ date }: LineDispatch) => date === dayText()
/**
 * A line with a current dispatch is shown as producing, whatever its own state says; the stored
 * state speaks only when `cur` is empty.
 */
const statusOf = ({ cur, st }: Line) => (cur ? '生产中' : st)
/**
 * Must ask `cur` first just as `statusOf` does, or a tag would carry the word of one state and the
 * colour of another.
 */
const toneOf = ({ cur, st }: Line) => (cur ? LINE_DISPATCH_STATES.生产中 : LINE_STATES[st]).tone
const dispatchTag = ({ st }: LineDispatch) => tag(st, LINE_DISPATCH_STATES[st].tone)

/**
 * Draws all lines with their progress, and below them the latest dispatches. New dispatches and
 * the reporting column are offered only to those with the planning duty.
 */
export async function vLineDispatch() {
  // Only the eight newest dispatches are fetched for the table, so the number in its heading needs
  // a count of its own. The workers come last because their answer is not taken here, though the
  // page still waits for them before `lineRow` names the leaders.
  const [{ rows: today }, { rows: latest }, count] = await ready(
    [LINES],
    windowOf('lineDispatches', { during: dayText() }),
    windowOf('lineDispatches', { newest: 8 }),
    countOf('lineDispatches'),
    loadWorkers(),
  )
  // A line runs if it has a current dispatch or if its state is marked as running. One that
  // fulfils both is counted once.
  const running = LINES.filter(({ cur, st }) => cur || LINE_STATES[st].runs)
  drawPage(
    {
      back: backTo('返回 MES 生产', 'vMes'),
      title: '🏭 生产线派工',
      sub: '哪条线做什么 · 派什么工 · 谁在生产',
    },
    kpis(
      kpi('生产线', LINES.length, '条', `在产 ${running.length} 条`),
      kpi(
        '在产人数',
        sum(LINES, ({ members }) => members.length),
        '人',
        isDemoCompany() ? '四线合计' : '各线合计',
      ),
      kpi('今日派工', today.length, '单', '含跨日未完工'),
      kpiOf('今日计划', together(today), '按派工数量'),
    ),
    rows(LINES, lineRow, noLines()),
    may(PLANNING) && adding('＋ 新建派工单', () => show('vDispatchNew')),
    card(
      `派工单（${count}）`,
      table(
        latest,
        [
          ['派工单', ({ no, date, shift }) => twoLines(no, `${shortDay(date)} ${shift}`)],
          ['生产线', ({ line }) => line],
          ['产品/数量', ({ prod, qty, unit }) => twoLines(prod, `${fmt(qty)} ${unit}`), 'name'],
          ['工序', ({ steps }) => steps.map(({ name }) => name).join('→')],
          ['人员', ({ members }) => `${members.length} 人`, 'n'],
          ['状态', dispatchTag],
          may(PLANNING) && [
            '操作',
            ({ no, st }) =>
              LINE_DISPATCH_STATES[st].open && step('工序报工', () => show('vDpReport', no), true),
          ],
        ],
        { none: '暂无派工' },
      ),
    ),
  )
}

/**
 * With a current dispatch the last entry shows its product and a bar, such as 60/100; without one
 * it says that the line is free. The edge and the tag take the same tone.
 */
function lineRow(line: Line) {
  const { id, name, type, cap, unit, leader, steps, members, cur } = line
  return row({
    title: dotted(name, type),
    mark: tag(statusOf(line), toneOf(line)),
    text: [
      `${id} ｜ 产能 ${cap} ${worded(unit)} ｜ 负责人 ${nameNow(leader)}`,
      tags(
        steps.map((step) => tag(step.name, 'blue')),
        tag(`${members.length} 人`),
      ),
      cur ? [`${cur.prod} ｜ ${fmt(cur.done)}/${fmt(cur.qty)}`, bar(cur.done, cur.qty)] : '当前空闲，可派工',
    ],
    edge: toneOf(line),
    open: () => show('vLineDispatchDetail', id),
  })
}

/**
 * Green from the plan upwards: 99 of 100 is blue, 100 and 120 are green. A plan of 0 is green at
 * once.
 */
const bar = (done: number, plan: number) => progress(done, plan, done >= plan ? 'green' : 'blue')

/**
 * Shows one line with its steps, people and dispatches. The steps and people are those of the line
 * as it is now, while each dispatch below lists its own.
 */
export async function vLineDispatchDetail(id: string) {
  const [{ rows: own }] = await ready([LINES], windowOf('lineDispatches', { of: id }), loadWorkers())
  // Looked up only after LINES has been waited for. A line that is no longer there leads to the
  // "gone" page before any of its fields are read.
  const line = lineOf(id)
  if (!line) return drawGone('产线')
  const { name, type, cap, unit, leader, steps, members } = line
  // The speed and its unit appear only where a speed is given; a speed of 0 counts as none.
  const stepTags = steps.map((step) =>
    tag(step.speed ? `${step.name} ${fmt(step.speed)} ${step.unit}` : step.name, 'blue'),
  )
  // Equal ids settle it. When neither has an id, the two blanks would be equal too and every such
  // member would pass as leader, so then the names must agree as well. Someone with an id and a
  // leader without one do not match, even under the same name.
  const isLeader = ({ id, name }: Worker) => id === leader.id && (id || name === leader.name)
  const memberTags = members.map((member) =>
    isLeader(member) ? tag(`${nameNow(member)} · 负责人`, 'green') : tag(nameNow(member)),
  )
  drawPage(
    {
      back: backTo('返回生产线', 'vLineDispatch'),
      title: name,
      sub: html`${dotted(id, type, `产能 ${cap} ${worded(unit)}`)}`,
    },
    kpisInLine(
      kpi('状态', statusOf(line)),
      kpiOf('今日派工', together(own.filter(isToday))),
      kpi('在岗人数', members.length, '人'),
    ),
    html`<div class="two">
      ${card('本线可做工序', steps.length ? tags(stepTags) : '—')}${card(`本线人员（${members.length}）`, tags(memberTags))}
    </div>`,
    heading(`派工记录（${own.length}）`),
    rows(own, dispatchRow, '暂无派工'),
    may(PLANNING) && adding('＋ 给本线派工', () => show('vDispatchNew', id)),
  )
}

/**
 * Each step gets its own bar, reckoned from its own plan, since the steps of one dispatch advance
 * separately. The report button needs both the planning duty and a state that is still open, as in
 * the table of `vLineDispatch`.
 */
function dispatchRow(dispatch: LineDispatch) {
  const { no, st, prod, qty, unit, date, shift, by, note, steps, members } = dispatch
  return row({
    title: no,
    mark: dispatchTag(dispatch),
    text: [
      `${prod} ｜ ${fmt(qty)} ${unit}`,
      `${date} ${shift} ｜ 派工 ${by} ｜ ${note}`,
      ...steps.map(({ seq, name, done, plan }) => [
        spread(`${seq}. ${name}`, `${fmt(done)}/${fmt(plan)}`),
        bar(done, plan),
      ]),
      `人员：${members.map(({ name }) => name).join('、')}`,
    ],
    buttons:
      may(PLANNING) &&
      LINE_DISPATCH_STATES[st].open &&
      button('📋 工序报工', () => show('vDpReport', no), 'small main'),
  })
}
