/** One step with its state and downtime, and the downtime of all lines. */
import { percent, round, sum } from '../../../../api/money'
import { PLANNING } from '../../../../api/production/duties'
import { DOWN_REASONS, type RunState, stepKey } from '../../../../api/production/materials/running/rules'
import type { Stored } from '../../../../api/records'
import { html, actions, button, card, panel, empty, facts, notes } from '../../../kit/page'
import { nowHM } from '../../../kit/dates'
import { fmt, kpi, kpis, kpisInLine, progress, row, rows } from '../../../kit/records'
import { field, form } from '../../../kit/form'
import { type Column, table } from '../../../kit/table'
import { myUser, may } from '../../../shell/session/user'
import { asStored } from '../../../shell/words/demo-words'
import { inTrade } from '../../../shell/words/industry-words'
import { loadLists, windowOf } from '../../../shell/requests/mirrors'
import { reach } from '../../../shell/requests/reach'
import { ready, saved } from '../../../shell/requests/service'
import { apiGet, apiPost } from '../../../shell/requests/rest'
import { drawPage, here, to } from '../../../shell/routing/routing'
import { takeBack } from '../../../shell/requests/taking-back'
import { named } from '../../../warehouse/stock/goods-and-papers'
import { chosenLine, loadFedLines, showNoLine, toMap } from '../lines'
import { stateDot, toMes } from '../figures-and-marks'
import { STEP_RUN_STATE, stepState } from '../records'

/**
 * Held outside vDowntime, so opening or drawing the page again doesn't start a new reach: the same
 * object tells windowOf how far to go and supplies the button for older records.
 */
const stopsReach = reach()

/**
 * A function and not a constant, so that the rights are asked at the time of drawing. Without
 * mes.edit the last column becomes false. With it, a record can be taken back by planners and by
 * the user who filed it.
 */
const columns = (): (Column<Stored<'downtime'>> | false)[] => [
  ['原因', ({ reason }) => reason],
  ['时段', ({ from, to }) => `${from}-${to}`],
  ['时长', ({ min }) => `${min} 分`, 'n'],
  ['说明', ({ note }) => note],
  may('mes.edit') && [
    '操作',
    (stop) =>
      (may(PLANNING) || stop.filedBy === myUser().id) &&
      takeBack(
        () => apiPost('/mat/downtime/undo', { id: stop.id }),
        ` ${stop.reason} ${stop.min} 分钟的停机记录`,
      ),
    'acts',
  ],
]

/**
 * Shows one step of a line. The state is read again on every drawing, while the line and the
 * downtime records are those fetched when the page was opened.
 */
export async function vStepAction(lineId: string, id: number) {
  // The window is narrowed to the key of this line and step, so the sums below cover this step
  // alone.
  const [lines, { rows: records }] = await ready(
    [STEP_RUN_STATE],
    loadFedLines(),
    windowOf('downtime', { of: stepKey(lineId, { id }) }),
  )
  const fed = chosenLine(lines, lineId)
  // The position is needed and not just the step: it gives the number in the title and finds the
  // matching entry in feeds, which runs parallel to the steps. An unknown line or step gives -1,
  // no step is found there, and the page ends in showNoLine.
  const at = fed?.line.steps.findIndex((each) => each.id === id) ?? -1
  const step = fed?.line.steps[at]
  if (!fed || !step) return showNoLine('工序状态与停机记录')

  // Built once, outside the function handed to drawPage, so that a redraw keeps using the same
  // form and draft.
  const stop = form({
    reason: field.select('停机原因', DOWN_REASONS.map(asStored), { value: DOWN_REASONS[0], none: '其他' }),
    from: field.text('开始', { value: nowHM(), max: 20 }),
    to: field.text('结束', { value: nowHM(), max: 20 }),
    note: field.text('说明', { hint: inTrade('如 胶辊卡纸、换墨清洗', '如 送料卡住、换模调试'), max: 200 }),
  })
  // The rest of the draft, the two times and the note, is sent as typed. A reason left open is
  // filed as 其他, both in the request and in the message.
  const save = ({ reason, ...times }: typeof stop.draft) =>
    saved(apiPost('/mat/downtime', { line: lineId, step: id, reason: reason ?? '其他', ...times }), {
      // The length comes from the server's reply; nothing here works it out from the two times.
      done: ({ min }) => `已登记：${reason ?? '其他'} ${min} 分钟`,
    })
  // A downtime record that is being typed stays as it is.
  const setStepState = (st: RunState) =>
    saved(apiPost('/mat/step-state', { line: lineId, step: id, st }), {
      done: `已设为 ${st}`,
      // Only the states are fetched again, which is all that a switch changes on this page.
      next: () => here(loadLists(STEP_RUN_STATE)),
    })
  // The state must be read inside this function, or the dot would keep the old state after a
  // switch.
  drawPage(() => [
    {
      back: toMap(lineId),
      title: html`${at + 1}. ${step.name}`,
      sub: `${fed.line.name} · 工序状态与停机记录`,
    },
    panel(
      facts(['当前状态', stateDot(stepState(lineId, step))], ['标称速度', `${fmt(step.speed)} ${step.unit}`]),
    ),
    kpisInLine(
      kpi('累计停机', fmt(sum(records, ({ min }) => min)), '分钟'),
      kpi('停机次数', records.length, '次'),
      kpi('产出类型', { none: '仅加工', finished: '成品', semi: '半成品' }[fed.feeds[at]!.outKind]),
    ),
    may('mes.edit') && [
      card(
        '状态切换',
        actions(
          button('▶ 开机运行', () => setStepState('运行'), 'small'),
          button('⏸ 待机', () => setStepState('待机'), 'small'),
          button('⛔ 异常停机', () => setStepState('异常'), 'small danger'),
        ),
      ),
      card('登记停机', stop.view('保存停机记录', save)),
    ],
    records.length > 0 && card(`停机记录（${records.length}）`, table(records, columns())),
  ])
}

/**
 * Totals and reasons come from one request and the list from another, which loads only a window of
 * the newest records. The count can therefore be larger than the number of rows shown, and the
 * totals must not be added up from the rows.
 */
export async function vDowntime() {
  const [{ count, min, reasons }, stops] = await ready(
    [],
    apiGet('/mat/downtime'),
    windowOf('downtime', { newest: stopsReach.newest }),
  )
  // The bar and the percentage both measure minutes, not the number of stops: a reason with 120 of
  // 480 minutes has 25%.
  const share = (each: (typeof reasons)[number]) =>
    row({
      title: each.reason,
      text: progress(each.min, min, 'red'),
      end: `${fmt(each.min)} 分 · ${percent(each.min, min)}%`,
    })
  // With no stops the average stays 0 instead of dividing by zero; 3 stops with 100 minutes give
  // 33. The main reason is simply the first entry, so this figure depends on the order in which
  // the reasons arrive.
  drawPage(
    { back: toMes(), title: '⛔ 停机记录', sub: '停机原因 · 时长 · 影响分析' },
    kpis(
      kpi('停机次数', fmt(count), '次', '全部产线'),
      kpi('累计停机', fmt(min), '分钟', `${round(min / 60, 1).toFixed(1)} 小时`),
      kpi('平均时长', count && round(min / count, 0), '分钟', '每次'),
      kpi('主要原因是', reasons[0]?.reason ?? '—', '', reasons[0] && `占 ${percent(reasons[0].min, min)}%`),
    ),
    !!count && card('停机原因分布', rows(reasons, share)),
    card(
      `记录明细（${count}）`,
      table(stops.rows, [['产线/工序', ({ line, step }) => named(line, step)], ...columns()], {
        none: empty('暂无停机记录', button('产线模拟图', to('vLineMap'), 'small main')),
      }),
    ),
    stopsReach.more('查看更早的停机', stops.more),
    notes(
      '在产线模拟图点工序卡片即可登记停机',
      '停机时长从该工序当天的上岗工时中扣除，影响 OEE；不计入产线的利用率',
    ),
  )
}
