/** The ledger of shifts and material requests. */
import { yuan } from '../../../../api/money'
import { PLANNING } from '../../../../api/production/duties'
import type { Shift } from '../../../../api/production/floor/shifts'
import { SHIFT_STATES } from '../../../../api/production/states'
import { kpiOf } from '../../../kit/amounts'
import { button, buttons, card } from '../../../kit/page'
import { fmt, kpi, kpis, tag, row, rows } from '../../../kit/records'
import { table } from '../../../kit/table'
import { dayText } from '../../../../api/times'
import { myUser, may } from '../../../shell/session/user'
import { made } from '../../../shell/words/industry-words'
import { ready } from '../../../shell/requests/service'
import { apiGet } from '../../../shell/requests/rest'
import { drawPage, goBack, to } from '../../../shell/routing/routing'
import { correctShift } from '../../mistyped'
import { PICK_COLUMNS, clockOf, listed, partTimeTag, pickTag, yuanWithCents } from '../labels'
import { ON_DUTY } from '../records'
import { older } from '../../../shell/requests/reach'

export async function vShiftLedger() {
  // ON_DUTY is a shared record that has to be filled first, and it adds nothing to the result. The
  // four names on the left follow the order of the four requests, so a request added in between
  // shifts them.
  const [totals, counts, shifts, requests] = await ready(
    [ON_DUTY],
    apiGet('/floor/ledger'),
    apiGet('/floor/picks/counts'),
    apiGet('/floor/shifts'),
    apiGet('/floor/picks'),
  )
  // The number on duty is counted from ON_DUTY, while the other figures come ready from the
  // replies. They are not added up from the rows below, which are loaded in portions. The number
  // of material requests is waiting plus issued: 3 and 5 make 8, and just the 3 are marked as
  // needing attention.
  drawPage(() => [
    { back: ['返回', goBack], title: '工序作业台账', sub: '上工 · 下工 · 产出 · 领料' },
    kpis(
      kpi('当前在岗', ON_DUTY.length, '人', '实时'),
      kpi('今日上工', fmt(totals.today), '人次', '累计'),
      kpi('已下工', fmt(totals.closed), '人次', '完成'),
      kpiOf('累计产出', made(totals.outQty), '下工上报'),
    ),
    kpis(
      kpi('领料单', fmt(counts.waiting + counts.issued), '单', '全部'),
      kpi('待发料', fmt(counts.waiting), '单', '需仓管处理', counts.waiting ? 'wn' : ''),
      kpi('能耗成本', yuanWithCents(totals.energyCost), '元', '自动计算'),
      kpi('涉及工序', totals.steps, '道', '去重'),
      kpi('上工人数', totals.workers, '人', '去重'),
    ),
    buttons(
      button('⚡ 能耗看板（电 / 风 / 热 自动核算）', to('vEnergyBoard')),
      button('⏰ 在岗超时提醒（未下工检查）', to('vStepOvertime')),
    ),
    card('上工 / 下工记录', rows(shifts.list, shiftRow, '还没有上工记录，扫码上工后会显示在这里')),
    older(shifts, (before) => apiGet(`/floor/shifts?before=${before}`)),
    card('领料单汇总', table(requests.list, [...PICK_COLUMNS, ['状态', pickTag]])),
    older(requests, (before) => apiGet(`/floor/picks?before=${before}`)),
  ])
}

/**
 * One shift as a row, open or closed. Its state decides the colour of both the tag and the edge.
 */
function shiftRow(shift: Shift) {
  const { step, by, mode, code, seq, st, out, outQty, unit = '', bad, consume, energy, hours } = shift
  const colour = SHIFT_STATES[st].tone
  // Worker ids are the user's id with a u before it. An open shift has no out, so the test gives
  // undefined and counts as no.
  const isOwnOfToday = shift.worker === `u${myUser().id}` && out?.startsWith(dayText())
  // Parts that don't apply come out as 0, undefined or an empty text and are filtered away, so an
  // open shift shows little more than its start. A reported output can be corrected by whoever has
  // the planning right, or by a worker with mes.edit for a shift of their own that ended today.
  // Without an output there is nothing to correct and no button.
  return row({
    title: `${step} · ${by}`,
    mark: partTimeTag(mode),
    end: tag(st, colour),
    edge: colour,
    text: [
      `${code} · 第 ${seq} 道 · ${shift.in.slice(0, 10)}`,
      `上工 ${clockOf(shift.in, shift.in)} → ${out ? `下工 ${clockOf(out, shift.in)}` : '在岗中'}`,
      outQty && `产出 ${fmt(outQty)} ${unit}${bad ? `（不良 ${bad}）` : ''}`,
      consume.length && `消耗 ${listed(consume)}`,
      energy && `能耗 ${listed(energy.rows)} · ${yuan(energy.cost)}（${energy.hours}h）`,
      hours && `在岗时长 ${hours} 小时`,
    ].filter(Boolean),
    buttons:
      !!outQty &&
      (may(PLANNING) || (may('mes.edit') && isOwnOfToday)) &&
      button('数量有误', () => correctShift(shift), 'small'),
  })
}
