/** Production reporting: pieces done on an operation of a work order, and a manager's confirmation. */
import { round, sum, yuan } from '../../../api/money'
import type { Decision, ListedReport, Reportable } from '../../../api/production/floor/reports'
import {
  html,
  button,
  callout,
  card,
  panel,
  empty,
  failed,
  heading,
  type View,
  dotted,
  toast,
} from '../../kit/page'
import { chips } from '../../kit/choices'
import { nowHM } from '../../kit/dates'
import { $ } from '../../kit/dom'
import { REPORT_STATES } from '../../../api/production/states'
import { singleUnit } from '../../../api/measures'
import { inUnit } from '../../../api/warehouse/units'
import { fmt, row, tag } from '../../kit/records'
import { field, form } from '../../kit/form'
import { restComing } from '../../shell/requests/behind'
import { worded } from '../../shell/words/industry-words'
import { may } from '../../shell/session/user'
import { ready, saved } from '../../shell/requests/service'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { redraw, drawPage, here, show } from '../../shell/routing/routing'
import { firstStep } from '../orders/fields-and-marks'
import { ownAndWaiting } from './own-and-waiting'
import { undoReport } from '../mistyped'
import { countedIn, decidedTag, decisionButtons, enteredAt, hoursField, inUnitOf } from './labels'
import { jobKey, waitingKey } from './record-keys'

/**
 * The operation is kept with its order because its id alone doesn't identify it: the key of a job
 * and the report that is sent both need the order number.
 */
interface Job {
  order: Reportable
  op: Reportable['ops'][number]
}

/**
 * The first of each pair is also what gets opened: stock has a screen of its own, and the others
 * are passed to vFieldOps.
 */
const WAYS = [
  ['stock', '📦 库存台账'],
  ['pick', '📦 领料'],
  ['in', '📥 入库'],
  ['out', '📤 出库'],
  ['log', '📝 工作日志'],
] as const

/** Opens the screen with the quantity in its first form. */
export async function vReportQty(qty: number) {
  // The form has to be drawn before it can be looked for. Someone with neither own operations nor
  // the right to edit gets no form, and then nothing scrolls.
  await vReport(qty)
  $('.floor-filled')?.scrollIntoView({ block: 'center' })
}

/**
 * The forms are built once per opening and keep what is typed, while the drawing function reads
 * `jobs`, `own` and `missing` afresh each time. A quantity passed in goes to the first of the
 * user's own operations, or to the form for other operations if there are none.
 */
export async function vReport(filledIn?: number) {
  const [{ orders, more }] = await ready([], apiGet('/prodreport/orders'))
  let jobs = jobsOf(orders)
  /** The user's reports of today. */
  let own: ListedReport[] = []
  // These lists load on their own. Until the user's reports arrive, `own` is empty, and the
  // progress above doesn't yet deduct what awaits confirmation.
  const lists = ownAndWaiting<ListedReport>(
    (query) => apiGet(`/prodreport/list?${query}`),
    {
      title: '今日报工',
      none: '今天还没报工',
      draw: ownRow,
      loaded: (reports) => (own = reports),
    },
    { title: '待确认报工', none: '没有待确认的报工', draw: waitingRow },
  )
  // Taken from the first load. Older orders fetched later join the choice below but add no form
  // here.
  const mine = [...jobs.values()].filter(({ op }) => op.isMine)
  const ownForms = mine.map((job, at) => {
    const { no, prod } = job.order
    const { id, seq, name, machine, unit } = job.op
    // The assistant passes on what was said, such as 5,000. An order in 万本 counts that as 0.5.
    const filled = at || !filledIn ? undefined : inUnit(filledIn, singleUnit(unit), unit)
    const entry = entryForm(() => ({ job, remark: '' }), { unit, filledIn: filled })
    // Only the card is made anew at each draw. Creating the entry form in here would lose the
    // typed quantities every time.
    return () => {
      const { text, left } = progressOf(job, own)
      const about = html`<p class="note">${seq}. ${name} · ${machine || '—'} · ${text}</p>`
      return card(html`${no} · ${prod}`, entry({ above: about, isDue: left > 0 }), undefined, jobKey(no, id))
    }
  })

  const choices = () =>
    [...jobs].map(
      ([key, { order, op }]) =>
        [
          key,
          dotted(order.no, order.prod, `${op.seq}.${op.name}`, op.owner) + (op.isDone ? '（已完成）' : ''),
        ] as const,
    )
  const chosen = () => jobs.get(other.draft.job ?? '')
  const progressOfChosen = () => {
    const job = chosen()
    return job && progressOf(job, own)
  }
  // The only other open operation is chosen already, unless it is a colleague's. Of several, the user says which.
  const [only, another] = [...jobs].filter(([, { op }]) => !op.isDone && !op.isMine)
  const other = form({
    job: field.select('工序', choices, {
      value: another || only?.[1].op.owner ? undefined : only?.[0],
      none: () => (jobs.size ? '请选择' : '暂无工序（先派工）'),
      note: () => progressOfChosen()?.text ?? (jobs.size || more ? undefined : firstStep()),
    }),
    remark: field.text('备注', { hint: worded('备注（选填，如换卷/调色）'), max: 200 }),
  })
  // The job is looked up when it is needed, not now, as the choice changes after this form has
  // been made. It lives in `other`, so clearing the quantities after a report leaves it chosen.
  const otherEntry = entryForm(() => ({ job: chosen(), remark: other.draft.remark }), {
    filledIn: mine.length ? undefined : filledIn,
  })

  /** What stands under the forms while older work orders, all finished, are missing from the choice. */
  const older = (more: boolean) => more && button('列出更早的工单', loadOlder)
  let [missing, listed]: [View, number] = [older(more), orders.length]
  async function loadOlder() {
    missing = restComing(true)
    // Asks for ten times what is listed, counted from the newest: after 20 orders, for 200. The
    // reply includes those already there.
    const { ok, data } = await here(apiGet(`/prodreport/orders?newest=${10 * listed}`))
    missing = ok ? older(data.more) : failed('较早的工单没有加载出来', loadOlder)
    // `listed` stays as it was, so another try asks for the same number.
    if (!ok) return
    listed = data.orders.length
    // Replaces the whole map. The chosen job is still found, since its key is made of order number
    // and operation id, not of its place in the list.
    jobs = jobsOf(data.orders)
  }

  // Passed as a function, so each redraw takes in the lists, the progress and the older orders as
  // they are by then.
  drawPage(() => [
    { title: '生产报工', sub: '选工序 · 填数量 · 一键提交' },
    may('mes.view') &&
      chips<(typeof WAYS)[number][0] | ''>(WAYS, '', (way) =>
        way === 'stock' ? show('vStock') : show('vFieldOps', way),
      ),
    callout('💡 也可以直接对 AI 助手说「我今天生产了 100 个」，会自动帮你打开并填好数量'),
    mine.length
      ? heading(`我的工序（${mine.length}）`)
      : may('mes.edit')
        ? callout('今天没有分配给你的工序，可用下方「其他工序」手动报工', 'gray')
        : panel(empty('今天没有分配给你的工序')),
    ownForms.map((view) => view()),
    may('mes.edit') &&
      card(
        '其他工序（手动选）',
        otherEntry({
          above: other.fields('job'),
          below: other.fields('remark'),
          // The user's own come first. More can be reported of an operation that has all its pieces, but nothing waits for it.
          isDue: chosen() ? progressOfChosen()!.left > 0 : !mine.length,
        }),
      ),
    missing,
    lists(),
  ])
}

/** How far an operation is, with what its worker has reported and nobody has confirmed yet. */
function progressOf({ order: { no }, op }: Job, reports: ListedReport[]) {
  // Order, position and name must all agree. Reports that are confirmed already are left out, so
  // they aren't deducted here as well as through `op.done`.
  const waiting = reports.filter(
    ({ wo_no, op_seq, op_name, status }) =>
      wo_no === no && op_seq === op.seq && op_name === op.name && REPORT_STATES[status].waiting,
  )
  // Rejected pieces don't bring the plan closer to its end.
  const reported = sum(waiting, ({ good_qty }) => good_qty)
  // Of 100 planned, 30 done and 20 waiting leave 50. Reports beyond the plan give 0, not a
  // negative rest. Rounding removes the tail of decimal fractions: 0.5 less 0.2 and 0.1 would
  // otherwise be 0.19999999999999998.
  const left = round(Math.max(0, op.qty - op.done - reported), 6)
  const text = dotted(
    `计划 ${fmt(op.qty)} ${op.unit}`,
    op.done > 0 && `已完成 ${fmt(op.done)}`,
    reported > 0 && `待确认 ${fmt(reported)}`,
    op.done + reported > 0 && `还剩 ${fmt(left)}`,
  )
  return { text, left }
}

/**
 * The map keeps the order of the reply, which is also the order of the choice.
 */
function jobsOf(orders: Reportable[]) {
  return new Map<string, Job>(
    orders.flatMap((order) => order.ops.map((op) => [jobKey(order.no, op.id), { order, op }] as const)),
  )
}

/** The two quantities with their button. They stay in their fields until the back end has the report. */
function entryForm(
  target: () => { job?: Job; remark: string },
  { unit, filledIn }: { unit?: string; filledIn?: number },
) {
  // For the user's own operation, the unit is fixed and stands in the label. In the other form it
  // depends on the choice, so a note reads it from the current target.
  const counts = form({
    good: field.number(unit ? `本次完成（${unit}）` : '本次完成', {
      hint: '本次完成',
      min: 0,
      value: filledIn,
      note: () => (unit ? undefined : inUnitOf(target().job?.op.unit)),
    }),
    bad: field.number('不良', { hint: '不良', min: 0 }),
    hours: hoursField(() => Boolean(target().job?.op.asksForHours)),
  })
  /** What was reported last stays in sight: the form is empty again. */
  let sentText = ''
  // Empty quantities count as 0, but empty hours stay undefined. Both checks return before
  // anything is sent, so what was typed remains.
  const sendReport = () =>
    counts.submit(({ good: good_qty = 0, bad: bad_qty = 0, hours }) => {
      const { job, remark } = target()
      if (!job) return toast('请选择工序', false)
      // Where the work is paid by the hour, the hours are enough.
      if (!good_qty && !bad_qty && !hours) return toast('请填写完成数量', false)
      // Taken from the job as it is at submission, so the report names the operation that is
      // chosen now, in that operation's unit.
      const { id: op_id, seq: op_seq, name: op_name, machine, unit } = job.op
      const at = { wo_no: job.order.no, op_id, op_seq, op_name, machine }
      const made = { good_qty, bad_qty, hours, unit }
      return saved(apiPost('/prodreport/save', { ...at, ...made, remark }), {
        done: '已提交，等主管确认',
        // Runs once the report is saved. The text is made from the submitted values, then the
        // fields are emptied, and the redraw shows both and brings the lists up to date.
        next() {
          const bad = bad_qty ? `，不良 ${fmt(bad_qty)}` : ''
          sentText = `✅ ${nowHM()} 已报 ${countedIn({ good_qty, unit, hours })}${bad}，等主管确认`
          counts.set({ good: undefined, bad: undefined, hours: undefined })
          return redraw()
        },
      })
    })
  // The class marks the form that got a quantity from outside, and vReportQty scrolls to it.
  return ({ above, below, isDue }: { above: View; below?: View; isDue: boolean }) =>
    html`<div class="form">
      ${above}
      <div class="side-by-side ${filledIn ? 'floor-filled' : ''}">${counts.fields()}</div>
      ${below} ${button('提交', sendReport, isDue ? 'main' : '')} ${sentText && callout(sentText, 'green')}
    </div>`
}

function ownRow(report: ListedReport) {
  const { id, wo_no, op_name, machine, bad_qty, unit, status, log, among } = report
  // Tells why the number at the end of the row may be smaller than what was typed: 40 entered, of
  // which only 10 are new, shows 10 there and names the reports that hold the rest.
  const known = among && `填报 ${fmt(among.entered)} ${unit}，已记在 ${among.reports.join('、')}`
  // A record without an id of its own goes by the number of its log.
  return row({
    key: id || log?.no,
    title: `${wo_no} · ${op_name}`,
    text: dotted(enteredAt(report), machine || '—', known),
    end: html`<b>${countedIn(report)}</b> ${bad_qty ? `不良 ${fmt(bad_qty)}` : ''} ${decidedTag(status)}
      ${undoReport(report)}`,
  })
}

function waitingRow(report: ListedReport) {
  const { id, user_name, wo_no, op_name, wd, hm, good_qty, bad_qty, unit, plan } = report
  const { hours, wage, doubt } = report
  // Each button passes its own action. The message comes from the reply: the new status, or that
  // the pieces had been reported before and weren't counted twice.
  const decideReport = (action: Decision['action']) =>
    saved(apiPost('/prodreport/confirm', { id, action }), {
      done: ({ status, isKnown }) => (isKnown ? '都已报过，没有重复计数' : status),
    })
  const made = `完成 ${countedIn({ good_qty, unit, hours })}${bad_qty ? ` / 不良 ${fmt(bad_qty)}` : ''}`
  // For 600 双 against 60 with 8 hours and a wage of 300, this reads as output, plan, hours and
  // pay. Hours stand here only beside pieces, as countedIn is given them too. A wage of 0 is still
  // shown; only an undefined one is left out.
  const facts = dotted(
    `${wd} ${hm}`,
    made + (plan ? ` / 计划 ${fmt(plan)} ${unit}` : ''),
    good_qty > 0 && hours && `${fmt(hours)} 小时`,
    wage !== undefined && `工资 ${yuan(wage)}`,
  )
  // A doubt adds a mark and a second line but leaves the buttons as they are: the decision stays
  // with the manager.
  return row({
    key: waitingKey(id),
    title: `${user_name} · ${wo_no} · ${op_name}`,
    mark: doubt && tag('请核对', 'amber'),
    text: doubt ? [facts, html`<span class="toned amber">${doubt}</span>`] : facts,
    buttons: decisionButtons('确认', decideReport),
  })
}
