/** Reports on the operations of work orders. Only a confirmed one counts on its work order. */
import { round } from '../../../api/money'
import { TOP_ROWS } from '../../../api/lists'
import { bareName } from '../../../api/names'
import { PLANNING } from '../../../api/production/duties'
import { isOpenFor } from '../../../api/production/floor/crews'
import {
  Decision,
  type ListedReport,
  NewReport,
  type Report,
  type Reportable,
  type ReportsApi,
} from '../../../api/production/floor/reports'
import { isNamed, isOpen } from '../../../api/production/orders/rules'
import type { Operation, WorkOrder } from '../../../api/production/orders/work-orders'
import { REPORT_STATES, type ReportState, WORK_ORDER_STATES } from '../../../api/production/states'
import { isOwnOfToday } from '../../../api/production/structure/log-rules'
import type { ProcessLog } from '../../../api/production/structure/process-logs'
import {
  asksForHours,
  inStepUnit,
  stepOfOperation,
  stepUnit,
} from '../../../api/production/structure/routing-rules'
import type { Routing } from '../../../api/production/structure/routings'
import { ById } from '../../../api/schemas'
import { dayText, midnight, timeText } from '../../../api/times'
import { type Caller, mayUse, notDecidedBy } from '../../base/caller'
import { firstIdAt, newId, timeOfId, states } from '../../base/database'
import { demand, type Endpoints, refuse, audit } from '../../base/endpoints'
import { limitOf } from '../../base/input'
import type { Acting, InCompany } from '../../base/lists'
import { madeIn } from '../../base/made-in'
import type { Waiting } from '../../base/subsystem'
import { notify } from '../../messaging/notices'
import { keepMoved } from '../orders/progress'
import { workOrderOf, WORKORDERS } from '../orders/records'
import { PROCESS_LOGS, seesWagesOf } from '../structure/process-logs'
import { ROUTINGS } from '../structure/records'
import { bookWork, doubtIn, promisedFor } from '../work-done/book-work'
import { subjectOfWork } from '../work-done/shift-pieces'
import type { Work } from '../work-done/target'
import type { Pay } from '../work-done/wages'
import { dayOfShift } from './shifts'
import { workerId } from './workers'

const UNCONFIRMED = states(REPORT_STATES, 'waiting')

/** For so many days, what was turned down stays among the worker's records of today, to be reported anew. */
export const LOOKED_INTO = 7

export const reportTables = madeIn(
  9,
  // `op_id` is 0 for a report on the work order as a whole.
  // `finished` is how many pieces it has finished, by the work order's progress at its confirmation.
  // `pay` is what it earns by the prices of its own day. Older ones have none, and go by those of their confirmation.
  // `hours` is how long the work took, where it is paid by the hour.
  // `doubt` is what was odd about its figures, though its worker said that they are right. A work order for cartons may be reported on
  // in pairs: `unit` is what the worker has counted, and `per` how many of them are one of the order's, in which the quantities are kept.
  `create table prod_reports (
    company bigint not null, id bigint not null, user_id bigint not null, user_name text not null, wo_no text not null,
    op_seq bigint not null, op_name text not null, machine text not null,
    good_qty double precision not null check (good_qty >= 0), bad_qty double precision not null check (bad_qty >= 0),
    remark text not null, wd text not null, hm text not null, status text not null, demo bigint not null,
    op_id bigint not null default 0, finished double precision not null default 0, pay text not null default '',
    hours double precision not null default 0, doubt text not null default '', unit text not null default '',
    per double precision not null default 1, primary key (company, id));
  create index prod_reports_by_day on prod_reports (company, wd, user_id);
  create index prod_reports_by_order on prod_reports (company, wo_no)`,
  `create index prod_reports_that_wait on prod_reports (company, id) where status in ('待确认')`,
)

export type ReportColumns = Report &
  Record<'company' | 'user_id' | 'op_id' | 'finished' | 'demo' | 'hours' | 'per', number> &
  Record<'pay' | 'doubt', string>

export const reports: Endpoints<ReportsApi> = {
  'POST /prodreport/save': {
    // Whoever was made responsible for an operation reports on it, whatever role they have.
    right: 'member',
    body: NewReport,
    again: true,
    async run(change, body) {
      const { sql, session } = change
      if (!body.good_qty && !body.bad_qty && !body.hours) refuse('请填写完成数量')
      const order = await workOrderOf(change, body.wo_no)
      const me = { id: session.user, name: session.name }
      const op = operationOf(order, body, me)
      if (!order.ops.some((each) => each.id === op.id && isOpenFor(each, me)))
        demand(session, { module: 'mes', edit: true })
      const { unit, per } = countedIn(await ROUTINGS.all(change), order, op)
      const isInStepUnit = body.unit !== undefined && body.unit !== order.unit
      if (isInStepUnit && body.unit !== unit) refuse(`本工序现在按「${unit}」计量，请重新填写数量`)
      const counted = isInStepUnit ? { unit, per } : { unit: order.unit, per: 1 }
      const [good_qty, bad_qty] = [body.good_qty / counted.per, body.bad_qty / counted.per]
      const { hours = 0 } = body
      const named = { wo_no: order.no, op_id: op.id, op_name: op.name, user_id: me.id, user_name: me.name }
      const work = workIn({ ...named, ...counted, good_qty, bad_qty, hours }, order)
      const { day, pay } = await promisedFor(change, work)
      const doubt = await doubtIn(change, work)
      await sql`insert into prod_reports (company, id, user_id, user_name, wo_no, op_id, op_seq, op_name, machine,
          good_qty, bad_qty, hours, remark, wd, hm, status, demo, pay, doubt, unit, per)
        values (${session.company}, ${newId()}, ${session.user}, ${session.name}, ${order.no}, ${op.id}, ${op.seq},
          ${op.name}, ${op.machine}, ${good_qty}, ${bad_qty}, ${hours}, ${body.remark.trim()}, ${day},
          ${timeText().slice(11, 16)}, ${'待确认' satisfies ReportState}, 0, ${JSON.stringify(pay)},
          ${doubt}, ${counted.unit}, ${counted.per})`
    },
  },

  'GET /prodreport/orders': {
    right: 'member',
    async run(reading, query) {
      const me = { id: reading.session.user, name: reading.session.name }
      const seesAll = mayUse(reading.session, { module: 'mes' })
      const newest = seesAll ? limitOf(query.newest, Number.MAX_SAFE_INTEGER, TOP_ROWS) : TOP_ROWS
      const wanted = await WORKORDERS.newestAndOpen(reading, newest)
      const routings = await ROUTINGS.all(reading)
      const timed = new Set(
        routings.flatMap(({ steps }) => steps.filter(asksForHours).map(({ name }) => name)),
      )
      const isTimed = (order: WorkOrder, op: Operation) => {
        const at = timed.has(op.name) ? stepOfOperation(routings, order, op) : undefined
        return (at && asksForHours(at.step)) || undefined
      }
      const orders = wanted.toReversed().map((order) => ({
        no: order.no,
        prod: order.prod,
        unit: order.unit,
        ops: order.ops.map((op) => ({
          id: op.id,
          seq: op.seq,
          name: op.name,
          machine: op.machine,
          ...inItsUnit(countedIn(routings, order, op), op),
          isMine: isOpenFor(op, me) || undefined,
          owner: isNamed(op) ? bareName(op.owner) : undefined,
          isDone: !isOpen(op) || undefined,
          asksForHours: isTimed(order, op),
        })),
      }))
      if (!seesAll) return { orders: orders.flatMap(withOwnAlone), more: false }
      return { orders, more: orders.length < (await WORKORDERS.count(reading)) }
    },
  },

  'GET /prodreport/list': {
    right: 'member',
    async run(reading, query) {
      const { sql, session } = reading
      const most = limitOf(query.limit, 200, 30)
      if (query.pending && !mayUse(session, PLANNING)) return { list: [] }
      const today = await dayOfShift(reading, workerId(session.user))
      const rows = await (query.pending
        ? sql<ReportColumns>`select * from prod_reports
            where company = ${session.company} and status in ${UNCONFIRMED} and user_id <> ${notDecidedBy(session)}
            order by id limit ${most}`
        : sql<ReportColumns>`select * from prod_reports
            where company = ${session.company} and user_id = ${session.user}
              and (wd = ${today} or id >= ${firstIdAt(midnight())} or status in ${UNCONFIRMED}
                or wd >= ${dayText(-LOOKED_INTO)} and status = ${'已驳回' satisfies ReportState})
            order by id desc limit ${most}`)
      const logs =
        rows.some(isConfirmed) || !query.pending ? await PROCESS_LOGS.all(reading, { during: today }) : []
      const list = await Promise.all(rows.map((row) => listedReport(reading, row, logs)))
      if (query.pending) return { list }
      const own = logs.filter(({ worker, report }) => worker === workerId(session.user) && !report)
      const others = own.toReversed().map((log) => reportedElsewhere(session, log))
      const timeOf = ({ wd, hm }: ListedReport) => `${wd} ${hm}`
      return { list: [...list, ...others].toSorted((a, b) => timeOf(b).localeCompare(timeOf(a))) }
    },
  },

  'POST /prodreport/withdraw': {
    right: 'member',
    body: ById,
    async run(change, { id }) {
      const report = await reportOf(change, id)
      if (report?.user_id !== change.session.user) refuse('报工记录不存在')
      if (!REPORT_STATES[report.status].waiting)
        refuse(`这条报工${report.status}，请主管在工序报工汇总中撤回`)
      await settleReport(change, report.id, '已撤回')
      await noteUnbooked(change, report, '撤回报工')
    },
  },

  'POST /prodreport/confirm': {
    right: PLANNING,
    body: Decision,
    async passes(change, { id, action }) {
      return action === 'pass' ? (await reportOf(change, id))?.user_id : undefined
    },
    async run(change, body) {
      const report = (await reportOf(change, body.id)) ?? refuse('报工记录不存在')
      if (!REPORT_STATES[report.status].waiting) refuse(`这条报工${report.status}，不能重复处理`)
      const booked = body.action === 'pass' ? await bookReport(change, report) : undefined
      const status = booked ? '已确认' : ('已驳回' as const)
      await settleReport(change, body.id, status)
      const what = `${report.wo_no} ${report.op_name} 完成 ${report.good_qty}`
      await audit(change, booked ? '确认报工' : '驳回报工', `${report.user_name} ${what}`)
      if (booked) return { status, isKnown: (booked.log.among && !booked.log.qty) || undefined }
      await noteUnbooked(change, report, '被驳回')
      await notify(change, report.user_id, '❌ 报工被驳回', what, '报工', body.id)
      return { status }
    },
  },
}

async function reportOf({ sql, session }: InCompany, id: number) {
  const [report] = await sql<ReportColumns>`
    select * from prod_reports where company = ${session.company} and id = ${id}`
  return report
}

/** What the caller has reported on operations and no manager has confirmed yet. */
export const unconfirmedBy = ({ sql, session }: Acting) =>
  sql<{ no: string; op: number; good: number; bad: number }>`
    select wo_no as no, op_id as op, sum(good_qty) as good, sum(bad_qty) as bad from prod_reports
    where company = ${session.company} and status in ${UNCONFIRMED} and user_id = ${session.user} group by wo_no, op_id`

export const settleReport = ({ sql, session }: InCompany, id: number, status: ReportState) =>
  sql`update prod_reports set status = ${status} where company = ${session.company} and id = ${id}`

/** The pieces count, and are paid, as those of the worker and of the day of the report, also if its operation is gone. */
async function bookReport(change: Acting, report: ReportColumns) {
  const { wo_no, user_id: filedBy, wd: day, pay } = report
  const order = await workOrderOf(change, wo_no)
  const promised: Pay | undefined = pay ? JSON.parse(pay) : undefined
  return bookWork(change, { ...workIn(report, order), day, filedBy, report: report.id, pay: promised })
}

/** What is filed in its place counts on its day. */
async function noteUnbooked(change: Acting, report: ReportColumns, action: string) {
  const { wo_no, op_name, user_id, user_name, good_qty, wd: day } = report
  const order = await workOrderOf(change, wo_no)
  // One that has ended may have waited for this report alone.
  if (!WORK_ORDER_STATES[order.st].open) await keepMoved(change, order)
  const about = subjectOfWork({ worker: workerId(user_id), order: wo_no, step: op_name, qty: good_qty })
  await audit(change, action, `${user_name} ${wo_no} ${op_name} 完成 ${good_qty}`, { day, about })
}

type Reported = Pick<
  ReportColumns,
  'wo_no' | 'op_id' | 'op_name' | 'user_id' | 'user_name' | 'good_qty' | 'bad_qty' | 'hours' | 'unit' | 'per'
>

/** In what an operation's pieces are counted: as at its step, whatever the order counts. `per` of them are one of the order's. */
export function countedIn(
  routings: readonly Routing[],
  order: WorkOrder,
  op: Pick<Operation, 'name' | 'step'>,
) {
  const at = stepOfOperation(routings, order, op)
  const per = at && inStepUnit(at, 1, order.unit)
  return per ? { unit: stepUnit(at.routing, at.step), per } : { unit: order.unit, per: 1 }
}

const inItsUnit = ({ unit, per }: { unit: string; per: number }, { qty, done }: Operation) => {
  return { unit, qty: round(qty * per, 6), done: round(done * per, 6) }
}

/** The report in the form in which `bookWork` takes it. */
function workIn(report: Reported, order: Pick<WorkOrder, 'unit'>): Work {
  const { wo_no: wo, op_id, op_name, user_id, user_name: name, hours, per } = report
  const by = { id: workerId(user_id), name }
  const [qty, bad] = [round(report.good_qty * per, 6), round(report.bad_qty * per, 6)]
  const unit = report.unit || order.unit
  return { wo, at: op_name || undefined, op: op_id || undefined, by, qty, bad, unit, hours }
}

/** Whoever may not see production learns only of the operations that they are responsible for. */
function withOwnAlone(order: Reportable) {
  const ops = order.ops.filter(({ isMine }) => isMine)
  return ops.length ? [{ ...order, ops }] : []
}

/** The operation that a report means. A work order without operations is reported on as a whole. */
function operationOf(
  { ops }: WorkOrder,
  { op_id: id, op_seq: seq, op_name: name, machine = '' }: NewReport,
  me: { id: number; name: string },
) {
  if (id) return ops.find((op) => op.id === id) ?? refuse('该工序已被删除')
  if (!ops.length || (!seq && !name)) return { id: 0, seq: 0, name, machine }
  // The assistant, and a board of one operation, have only a word.
  const named = ops.filter((op) => name && op.name.includes(name))
  const isNumbered = (op: Operation) => op.seq === seq
  // The name decides where the operations have been numbered anew since the page was drawn.
  const own = named.find((op) => isOpenFor(op, me)) ?? named[0]
  return named.find(isNumbered) ?? own ?? ops.find(isNumbered) ?? refuse('工序不存在')
}

const isConfirmed = ({ status }: ReportColumns) =>
  !REPORT_STATES[status].waiting && !REPORT_STATES[status].refused

/** The report's entry in the log, for whoever may take it back. */
function loggedFor(caller: Caller, log?: ProcessLog): ListedReport['log'] {
  if (!log || !(isOwnOfToday(log, caller.user) || mayUse(caller, PLANNING))) return undefined
  const { no, wo, order, by, worker, step, mode, qty, unit, among, road, date } = log
  return { no, wo, order, by, worker, step, mode, qty, unit, among, road, date }
}

/** What users read of work that was reported on another screen. */
export function reportedElsewhere(caller: Caller, log: ProcessLog): ListedReport {
  const { order, wo, seq, step, qty, bad, unit, by, date, at = date, among } = log
  const named = { wo_no: order ?? wo, op_seq: seq, op_name: step, machine: '', user_name: by }
  const report = { good_qty: qty, bad_qty: bad, remark: '', wd: at.slice(0, 10), hm: at.slice(11, 16) }
  return { id: 0, ...named, ...report, status: '已确认', unit, among, log: loggedFor(caller, log) }
}

/** What users read of a report. */
export async function listedReport(
  reading: Acting,
  row: ReportColumns,
  logs: readonly ProcessLog[] = [],
): Promise<ListedReport> {
  const { company: _company, finished: _finished, demo, ...known } = row
  const { user_id: user, op_id, pay, hours, per, doubt, ...report } = known
  const { unit = '件', ops = [], qty = 0 } = (await WORKORDERS.get(reading, report.wo_no)) ?? {}
  const inUnit = (pieces: number) => round(pieces * per, 6)
  const promised: Pay | undefined = pay ? JSON.parse(pay) : undefined
  const log = logs.find((log) => log.report === row.id)
  return {
    ...report,
    good_qty: log?.among ? log.qty : inUnit(row.good_qty),
    among: log?.among,
    bad_qty: inUnit(row.bad_qty),
    // After midnight, a night's work still belongs to the evening.
    wd: demo ? row.wd : dayText(0, timeOfId(row.id)),
    unit: (log?.among && log.unit) || row.unit || unit,
    plan: inUnit(ops.find(({ id }) => id === op_id)?.qty ?? qty) || undefined,
    hours: hours || undefined,
    wage: seesWagesOf(reading.session, workerId(user)) ? promised?.wage : undefined,
    doubt: doubt || undefined,
    mayWithdraw: (user === reading.session.user && REPORT_STATES[row.status].waiting) || undefined,
    log: loggedFor(reading.session, log),
  }
}

export const waitingReports: Waiting<'report'> = {
  type: 'report',
  icon: '✍️',
  name: '报工确认',
  title: '工人提交的报工，确认后才计入工单进度',
  sub: '有报工待确认',
  right: PLANNING,
  async find(reading, most) {
    const { sql, session } = reading
    // What needs a closer look comes first.
    const rows = await sql<ReportColumns & { count: number }>`select *, count(*) over () as count
      from prod_reports where company = ${session.company} and status in ${UNCONFIRMED}
        and user_id <> ${notDecidedBy(session)} order by case doubt when '' then 1 else 0 end, id limit ${most}`
    const items = rows.map(async ({ count: _count, ...row }) => {
      const { good_qty: qty, unit, hours, doubt } = await listedReport(reading, row)
      const made = qty || !hours ? { qty, unit } : { qty: hours, unit: '小时' }
      return { id: row.id, no: row.wo_no, op: row.op_name, ...made, by: row.user_name, doubt }
    })
    return { count: rows[0]?.count ?? 0, items: await Promise.all(items) }
  },
}
