/** Where a scanned step code leads: who is on duty, the ways to material and reports, and the quick report. */
import { crewOf } from '../../../../api/production/floor/crews'
import type { StepDispatch } from '../../../../api/production/floor/step-dispatches'
import { timeText } from '../../../../api/times'
import {
  html,
  spread,
  actions,
  button,
  callout,
  card,
  note,
  notes,
  stack,
  toast,
  dotted,
} from '../../../kit/page'
import { fmt, row, rows, toned } from '../../../kit/records'
import { may } from '../../../shell/session/user'
import { loadLists, newestIn, windowOf } from '../../../shell/requests/mirrors'
import { ready, saved } from '../../../shell/requests/service'
import { apiPost } from '../../../shell/requests/rest'
import { drawPage, here, show, to } from '../../../shell/routing/routing'
import { WAREHOUSES, WSTOCK } from '../../../warehouse/stock/records'
import { WEIGHTS } from '../../goods'
import { ROUTINGS } from '../../structure/records'
import { drawGone } from '../../structure/layout'
import { capacityOf, clockOf, partTimeTag, quantity, rateOf } from '../labels'
import { loadOrdersAt } from '../order-field'
import { loadReportedToday } from '../reported-today'
import { loadWorkers } from '../people'
import { ifReached, ON_DUTY, onDutyList, type Station, stepAt } from '../records'
import { quickReport } from './quick-report'
import { startRefusal } from './start-check'

/**
 * Loads all that the page needs and only then looks the step up, since stepAt works on lists that
 * must be there first. A code without a step gets the page for what is gone.
 */
export async function vStepScan(code: string) {
  // The results come in the order of the arguments after the list of mirrors. loadWorkers stands
  // last because its result isn't taken here. The dispatches and the newest report each bring a
  // fallback, an empty list and 0, in the shape that the code below expects.
  const [dispatched, orders, newest, today] = await ready(
    [ROUTINGS, ON_DUTY, WSTOCK, WEIGHTS, WAREHOUSES],
    ifReached(windowOf('stepDispatches', { of: '未完成' }), { rows: [], more: false }),
    loadOrdersAt(code),
    ifReached(newestIn('procLogs'), { newest: 0 }),
    loadReportedToday(),
    loadWorkers(),
  )
  const station = stepAt(code)
  return station ? drawStep(station, dispatched.rows, { orders, newest, today }) : drawGone('工序')
}

/**
 * `loaded` is typed by what quickReport takes, less the station. A new field there has to be
 * supplied by vStepScan as well.
 */
function drawStep(
  station: Station,
  dispatched: StepDispatch[],
  loaded: Omit<Parameters<typeof quickReport>[0], 'station'>,
) {
  const { routing, step, code } = station
  /** Others check in and out from their own devices. What has been typed here stays. */
  const lookAgain = () => here(loadLists(ON_DUTY))
  // Made once, outside the drawing function, so that the chosen worker and what was typed outlive
  // each redraw. Made inside, it would start afresh whenever the duty list is loaded again.
  const report = quickReport({ station, ...loaded }, lookAgain)

  // The duty list is fetched again first, because another device may have taken the last place
  // since this page opened. The worker is read after that wait, so a choice changed meanwhile
  // counts.
  async function startWork() {
    await lookAgain()
    const refusal = startRefusal(station, report.worker())
    return refusal ? toast(refusal, false) : show('vStepStartCheck', code, report.worker())
  }

  // Checks out the worker chosen in the quick report, who need not be the one last chosen on the
  // device. The list is loaded again after a refusal too, as the refusal may come from an outdated
  // list.
  const endWork = () =>
    saved(apiPost('/floor/check-out', { code, worker: report.worker() }), {
      done: ({ name }) => `${name} 已下班，工位释放`,
      next: lookAgain,
      refused: lookAgain,
    })

  // drawPage gets a function, so isOnDuty follows both the chosen worker and the reloaded list. It
  // moves the emphasis away from the check-in button and tells the report which state to show.
  drawPage(() => {
    // Whoever has checked in reports next.
    const isOnDuty = onDutyList(code).some(({ worker }) => worker === report.worker())
    return [
      {
        back: ['返回', () => show('vRoutingDetail', routing.code)],
        title: '扫码报工',
        sub: `${routing.prod} · ${step.name}`,
      },
      callout(html`✓ 已识别工序码 <b>${code}</b><br />${about(station)}`, 'green'),
      dutyPanel(
        station,
        may('mes.edit') && [
          button('▶ 上工打卡', startWork, isOnDuty ? '' : 'main'),
          button('■ 下班打卡', endWork),
        ],
      ),
      may('mes.edit') &&
        actions(
          button('📦 扫码领料', () => show('vStepPick', code)),
          button('📤 下工上报', () => show('vStepEndReport', code, report.worker())),
        ),
      button('📋 工序作业台账（在岗 / 上工 / 领料）', to('vShiftLedger')),
      dispatches(station, dispatched),
      may('mes.edit') && report.view(isOnDuty),
      notes(`报工后自动算工资（${step.mode} ${rateOf(routing, step)}）`, '与派工单自动匹配'),
    ]
  })
}

/**
 * A step without a known capacity shows a dash instead of a figure.
 */
function about({ step }: Station) {
  return `${step.name} · 第 ${step.seq} 道 · ${step.workMode} · 产能 ${capacityOf(step) ?? '—'}`
}

/**
 * The check-in and check-out buttons arrive as one argument, which is false for a user without the
 * right to edit. The list of people is shown to everybody, but its own buttons ask for the right
 * again.
 */
function dutyPanel({ step, code }: Station, ...buttons: unknown[]) {
  const duties = onDutyList(code)
  const { taken, limit, partTime, isFull } = crewOf(step, duties)
  // The button of a line opens the end report for the worker of that line, whoever is chosen in
  // the quick report. It doesn't check anybody out by itself, unlike the button below the list.
  const lines = duties.map(({ name, ts, mode, worker }) =>
    spread(
      html`· ${name} ${clockOf(timeText(ts))} 上工 ${partTimeTag(mode)}`,
      may('mes.edit') && button('下班', () => show('vStepEndReport', code, worker), 'small'),
    ),
  )
  // With 2 of 2 places taken and one part-timer this reads 在岗状态 2/2 · 兼管 1 人 · 已满员, in red. With
  // no part-timers and a free place only the first part remains, in blue.
  const state = `在岗状态 ${taken}/${limit}${partTime ? ` · 兼管 ${partTime} 人` : ''}${isFull ? ' · 已满员' : ''}`
  return card(
    toned(state, isFull ? 'red' : 'blue'),
    stack(
      lines.length ? lines : note('· 当前无人上工'),
      actions(buttons),
      isFull && note(`本工序只需 ${limit} 人，需等上面的人下班后才能接班`),
    ),
  )
}

/** The unfinished dispatches of the step. Their workers' reports count on them. */
function dispatches({ routing, step }: Station, orders: StepDispatch[]) {
  // The loaded dispatches are those of all steps, so both the routing and the step id must match.
  // Without a match the whole card is left out.
  const open = orders.filter((order) => order.rt === routing.code && order.stepId === step.id)
  if (!open.length) return false
  return card(
    '本工序派工单',
    rows(open, (order) =>
      row({
        title: order.no,
        text: dotted(order.wo, `派给：${order.members.map(({ name }) => name).join('、')}`),
        end: `已报 ${fmt(order.reported)} / ${quantity(order)}`,
      }),
    ),
  )
}
