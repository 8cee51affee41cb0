/** Reporting a routing's step, and the summary of all reports. */
import { html, button, callout, card, empty } from '../../../kit/page'
import { round, yuan } from '../../../../api/money'
import { stepCode } from '../../../../api/production/floor/step-codes'
import type { Consumed, ProcessLog } from '../../../../api/production/structure/process-logs'
import {
  asksForHours,
  batchAt,
  goodOutput,
  standardHours,
  stepUnit,
  wageOf,
  workedWage,
} from '../../../../api/production/structure/routing-rules'
import type { Routing, RoutingStep } from '../../../../api/production/structure/routings'
import { shortDay } from '../../../../api/times'
import { amountsText } from '../../../kit/amounts'
import { ymd } from '../../../kit/dates'
import { say } from '../../../kit/dialogs'
import { seenOf } from '../../../kit/edits'
import { fmt, kpi, kpis, toned } from '../../../kit/records'
import { field, form } from '../../../kit/form'
import { table } from '../../../kit/table'
import { myName } from '../../../shell/session/user'
import { newestIn, windowOf } from '../../../shell/requests/mirrors'
import { reach } from '../../../shell/requests/reach'
import { ready, saved } from '../../../shell/requests/service'
import { apiGet, apiPost } from '../../../shell/requests/rest'
import { backTo, drawPage, here, show, to } from '../../../shell/routing/routing'
import { WSTOCK } from '../../../warehouse/stock/records'
import { withNames } from '../../goods'
import { loadOrdersAt, orderChosen, orderField, orderPreset } from '../../floor/order-field'
import { allKnown, apartNote, hoursField, inUnitOf } from '../../floor/labels'
import { loadWorkers, workerMeant, WORKERS } from '../../floor/people'
import { loadReportedToday, reportedToday } from '../../floor/reported-today'
import { drawGone } from '../layout'
import { routingOf, ROUTINGS } from '../records'
import { UNDO_COLUMN, correctReport } from '../../mistyped'
import { logColumns, ownReportsOnly, stepText } from './log-columns'

/**
 * Draws the form on which one step of a routing is reported. The records must be there before the
 * routing is looked up, and the first step's work orders before the form is made, because the
 * order field reads them from `orders`.
 */
export async function vProcReport(code: string) {
  const [newest, today] = await ready(
    [ROUTINGS, WSTOCK],
    newestIn('procLogs'),
    loadReportedToday(),
    loadWorkers(),
  )
  const routing = routingOf(code)
  if (!routing) return drawGone('工艺')
  const ordersOf = (id: number) => loadOrdersAt(stepCode(code, { id }))
  let { data: orders } = await here(ordersOf(routing.steps[0]!.id))
  // The step that the form stands at. The notes on unit and on today's reports read it, and lookAt
  // compares with it to tell whether its answer is still wanted. It has to change together with
  // the choice in the form.
  let at = routing.steps[0]!.id
  const steps = routing.steps.map(
    ({ id, seq, name, mode }) => [id, html`${seq}. ${name}（${mode}）`] as const,
  )
  const report = form(
    {
      step: field.select('工序', steps, { value: routing.steps[0]!.id, required: true }),
      qty: field.number('完成数量', {
        note: () => inUnitOf(stepUnit(routing, stepOf(at))),
        hint: '0',
        required: true,
        // Refuses zero and negative quantities; for a good one it gives false, which means no
        // message.
        check: (qty) => qty <= 0 && '请填写完成数量',
      }),
      wo: orderField(() => orders),
      by: field.text('报工人', {
        value: myName(),
        max: 40,
        note: () => reportedToday(today, { rt: code, stepId: at }, { name: report.draft.by?.trim() }),
      }),
      hours: hoursField((): boolean => asksForHours(stepOf(report.draft.step ?? at))),
      day: field.date('完成日期', { value: ymd(), note: '补报以前的，按当天的工价计入当月工资' }),
    },
    // Each step has its own work orders.
    async ({ step }) => {
      // This also runs when another field changes, so it goes on only for a step that differs from
      // the current one. Otherwise typing a quantity would clear the chosen work order.
      if (!step || step === at) return
      // Set before the wait, since lookAt gives up when `at` is no longer the step it was called
      // for.
      at = step
      await lookAt(step)
    },
  )
  async function lookAt(step: number) {
    // The chosen order belongs to the former step, so it is dropped before the new list is asked
    // for.
    report.set({ wo: undefined })
    const found = await here(ordersOf(step))
    // Drops an answer that comes too late. If step 2 is chosen and then step 3 while the orders of
    // step 2 are loading, `at` is 3 when they arrive, and they must not replace those of step 3.
    if (step !== at) return
    orders = found.data
    // After a reload, the choice stands there again by now.
    report.set({ wo: report.draft.wo ?? orderPreset(orders) })
  }
  // The id must be one of this routing's steps, as the choices of the select are.
  const stepOf = (id: number) => withNames(routing.steps.find((step) => step.id === id)!)
  // Settles which worker is meant, then sends the report. Without a worker from workerMeant
  // nothing is sent, and the form stays as it was.
  async function saveReport({ wo, ...typed }: typeof report.draft & { step: number; qty: number }) {
    const by = await workerMeant(typed.by, WORKERS.slice(0, 1))
    if (!by) return
    // Spread after the typed values below, so the settled worker replaces the name as it was
    // typed, and the order from orderChosen replaces the raw choice.
    const chosen = { rt: code, by, wo: orderChosen(orders, wo), seen: seenOf(newest, 'newest') }
    // After a refusal, the work orders are fetched again only if the form held none; a list that
    // is already there is kept, together with what was chosen from it.
    await saved(apiPost('/proc/report', { ...typed, ...chosen }), {
      next({ log, consumed }) {
        // Not awaited, so the list of routings opens while the receipt is still on the screen. The
        // receipt offers to correct the quantity of the very report that was just saved.
        void say(receipt(stepOf(typed.step), log, consumed), ['数量有误', () => correctReport(log)])
        return show('vRouting')
      },
      // Only now, there may be several to choose from.
      refused: async () => orders.length || (await lookAt(typed.step)),
    })
  }
  drawPage(
    {
      back: ['返回工序', () => show('vRoutingDetail', code)],
      title: '📋 工序报工',
      sub: html`${routing.prod} · 逐道录入完成数量`,
    },
    report.panel('提交报工', saveReport, {
      live: ({ step = 0, qty, by, hours }) =>
        outputHint(routing, stepOf(step), { qty, hours, by: by?.trim() }),
    }),
  )
}

/**
 * Stands in place of the sum, both in the hint under the form and in the receipt.
 */
const UNPAID = '没有填报工人，不计工资'

/**
 * What has been typed so far; each value is missing until its field is filled in.
 */
interface Typed {
  qty?: number
  hours?: number
  by?: string
}

/**
 * Reckons in the browser what the report would earn and yield while the user is still typing.
 * Nothing is sent. A missing quantity counts as 0 and brings up the request to fill it in.
 */
function outputHint(routing: Routing, step: RoutingStep, { qty = 0, hours, by }: Typed) {
  if (qty <= 0) return callout('填写数量后计算工资与产出')
  const { name, mode, rate, ins } = step
  const done = `完成 ${fmt(qty)} ${stepUnit(routing, step)}`
  // Spells out the sum behind the wage. For timed work, typed hours are shown with "=", as in 2.50
  // 小时, while an empty or zero field falls back to the standard hours for the quantity, shown with
  // "≈" because they are an estimate.
  const reckoned =
    mode === '计件'
      ? `工资 = ${fmt(qty)} × ${yuan(rate)}`
      : `工时 ${hours ? '=' : '≈'} ${(hours || standardHours(step, qty)).toFixed(2)} 小时 × ${yuan(rate)}/时`
  // Typed hours decide the wage here; without them it follows from the quantity.
  const earned = hours ? workedWage(step, qty, hours) : wageOf(step, qty)
  const wage = by ? [`${reckoned} = `, toned(yuan(earned), 'green')] : UNPAID
  const named = ['本工序 ', html`<b>${name}</b>`, `（${mode}）`]
  if (step.outKind !== 'none')
    return callout([
      named,
      `\n${done} ｜ 良率 ${step.yield}% → 产出 ${fmt(goodOutput(step, qty))} ${step.outUnit}\n`,
      wage,
    ])
  const batch = batchAt({ routing, step })
  // Scales each input from the batch to the reported quantity. With 12 rolls for a batch of 10000,
  // reporting 2500 uses 12 × 2500 / 10000 = 3 rolls. Rounding to six places removes the tails of
  // floating-point division.
  const used = ins.map((input) => `${input.name} ${fmt(round((input.qty * qty) / batch, 6))} ${input.unit}`)
  const uses = used.length ? `消耗：${used.join('、')}\n` : ''
  return callout(
    [named, '· ', html`<b>不产出物料</b>`, `\n${done}（仅加工/上色，不产生半成品）\n${uses}`, wage],
    'amber',
  )
}

/**
 * Puts together the message after a saved report from the server's figures, not from the hint's.
 * For each material, `used` is what the step needed and `taken` is what was deducted: with 5 used
 * and 3 taken, it is listed with 3 as deducted and with 2 as short.
 */
function receipt({ name, outKind }: RoutingStep, log: ProcessLog, consumed: Consumed[]) {
  const { no, seq, qty, unit, out = 0, wage, mode, worker, date } = log
  const taken = consumed.filter((each) => each.taken).map((each) => `${each.name} ${each.taken}${each.unit}`)
  const short = consumed
    .filter((each) => each.taken < each.used)
    .map((each) => `${each.name} ${round(each.used - each.taken, 6)}${each.unit}`)
  const warning = (text: string) => html`<span class="toned amber">${`${text}\n`}</span>`
  const makesNothing = outKind === 'none'
  // Whatever allKnown returns takes the place of the whole receipt, so quantity, materials and
  // wage are then not shown.
  const known = allKnown(log)
  if (known) return known
  return [
    html`<b>${makesNothing ? '报工成功（仅加工）' : '报工成功'}</b>`,
    `\n单号：${no}\n工序 ${seq} · ${name}\n完成 ${fmt(qty)} ${unit}${apartNote(log)}`,
    makesNothing ? ['\n', warning('本工序不产出物料，不计入半成品库存')] : ` → 产出 ${fmt(out)} ${unit}\n`,
    taken.length > 0 && `已扣线边仓：${taken.join('、')}\n`,
    short.length > 0 && warning(`线边仓不足，未扣：${short.join('、')}`),
    // Without a day, it may be what the worker's last shift has made.
    date < ymd() && `计入 ${shortDay(date)} 的产量与工资\n`,
    worker ? `工资 ${yuan(wage)}（${mode}）` : UNPAID,
  ]
}

/**
 * Stands outside the function because the request for the rows and the button for older ones must
 * share it.
 */
const logsReach = reach(15)

/**
 * Draws the totals by step and by person above the single reports. The totals come from the
 * summary and are not added up from the rows below, which are just a window on the newest reports.
 */
export async function vProcLogs() {
  const [{ all, today, steps, people }, latest] = await ready(
    [ROUTINGS],
    apiGet('/proc/summary'),
    windowOf('procLogs', { newest: logsReach.newest }),
  )
  // When there are no reports yet, the empty table leads on to where one is made.
  const byStep = table(
    steps,
    [
      ['工序', stepText],
      ['完成数量', ({ done }) => amountsText(done), 'n'],
      ['工资合计', ({ wage }) => yuan(wage), 'n'],
    ],
    { none: empty('暂无报工', button('去报工', to('vReport'), 'small main')) },
  )
  const byPerson = table(
    people,
    [
      ['报工人', ({ by }) => by],
      ['笔数', ({ reports }) => `${fmt(reports)} 笔`, 'n'],
      ['工资合计', ({ wage }) => yuan(wage), 'n'],
    ],
    { none: '暂无' },
  )
  // The number of people is the length of the list by person, so it agrees with the rows of that
  // table.
  drawPage(
    { back: backTo('返回 MES 生产', 'vMes'), title: '📋 工序报工汇总', sub: '按工序 · 按人 · 工资核算' },
    ownReportsOnly(),
    kpis(
      kpi('报工笔数', fmt(all.reports), '笔', `今日 ${today.reports} 笔`),
      kpi('累计工资', yuan(all.wage), '', '含计件与计时'),
      kpi('今日工资', yuan(today.wage), '', '按报工日期'),
      kpi('参与人数', people.length, '人', '报工人数'),
    ),
    html`<div class="two">${card('按工序汇总', byStep)}${card('按人汇总', byPerson)}</div>`,
    card(
      `报工明细（${all.reports}）`,
      table(latest.rows, [...logColumns('数量'), ['人', ({ by }) => by], UNDO_COLUMN], {
        none: '暂无',
      }),
      logsReach.more('查看更早的报工', latest.more),
    ),
  )
}
