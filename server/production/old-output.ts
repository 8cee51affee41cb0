/** Brings what companies have reported before into the one log and its daily sums. */
import { groupBy } from '../../api/groups'
import { exact, sum } from '../../api/money'
import { stepCode, stepOfCode } from '../../api/production/floor/step-codes'
import type { Shift } from '../../api/production/floor/shifts'
import {
  isLastStep,
  routingsOf,
  stepOfOperation,
  stepUnit,
} from '../../api/production/structure/routing-rules'
import type { Routing } from '../../api/production/structure/routings'
import { inUnit, piecesIn } from '../../api/warehouse/units'
import { renewRows, type Upgrade } from '../base/upgrades'
import type { ReportColumns } from './floor/reports'
import { shiftsWithOutput } from './floor/shifts'
import { workerId } from './floor/steps'
import { addedTo } from './orders/progress'
import { WORKORDERS } from './orders/records'
import { addToDay, type DayEntry, WHOLE_ORDER } from './output'
import { keepLog, PROCESS_LOGS } from './structure/process-logs'
import { ROUTINGS } from './structure/records'
import { payFor } from './wages'

type Change = Parameters<Upgrade>[0]

/** Which of the pieces that were reported before had left production: those of a last operation or a whole order. */
export const linkFinished: Upgrade = async (change) => {
  const { sql, session } = change
  const orders = await WORKORDERS.all(change)
  const last = [...(await ROUTINGS.all(change)).map(({ steps }) => steps), ...orders.map(({ ops }) => ops)]
  for (const op of new Set([WHOLE_ORDER, '完工入库', ...last.map((steps) => steps.at(-1)?.name ?? '')]))
    await sql`update daily_output set finished = good where company = ${session.company} and op = ${op}`
  for (const { no, ops } of orders)
    await sql`update prod_reports set finished = good_qty where company = ${session.company} and wo_no = ${no}
      and status = '已确认' and op_seq in (0, ${ops.length})`
}

/** What was reported before its months were kept stays with the month in which the work order was made. */
export const monthsOfReports: Upgrade = (change) =>
  renewRows(change, WORKORDERS, (order) => {
    const pieces = sum(order.ops, ({ done, bad = 0 }) => done + bad) || order.done + (order.bad ?? 0)
    return pieces ? { ...order, reported: { [order.at.slice(0, 7)]: pieces } } : undefined
  })

/** Reports that were confirmed before they had a place in the log. */
export const logOldReports: Upgrade = async (change) => {
  const reports = await change.sql<ReportColumns>`
    select * from prod_reports where company = ${change.session.company} and status = '已确认' order by id`
  const routings = await ROUTINGS.all(change)
  for (const report of reports) {
    const { wo_no: wo, op_id, op_name, op_seq, good_qty: good, user_id, user_name, wd } = report
    if (!good) continue
    const order = await WORKORDERS.get(change, wo)
    const op = order?.ops.find(({ id }) => id === op_id)
    const at = stepOfOperation(routings, order ?? { prod: '' }, op ?? { name: op_name })
    const { unit: ordered = '件' } = order ?? {}
    const own = at ? stepUnit(at.routing, at.step) : ordered
    const told = inUnit(good, ordered, own)
    const [qty, unit] = told === undefined ? [good, ordered] : [told, own]
    await keepLog(change, {
      rt: at?.routing.code ?? op_name,
      wo,
      stepId: at?.step.id ?? 0,
      seq: at?.step.seq ?? (op_seq || 1),
      step: op_name || WHOLE_ORDER,
      ...(await payFor(change, { at, op, name: op_name, qty, unit, isOld: true })),
      qty,
      unit,
      bad: 0,
      good: qty,
      finished: 0,
      date: wd,
      by: user_name,
      worker: workerId(user_id),
      filedBy: user_id,
    })
  }
}

/** The log tells more of each report, and open orders and their operations know their routing and their price. */
export const linkWork: Upgrade = async (change) => {
  await renewRows(change, PROCESS_LOGS, (log) =>
    log.good === undefined ? { ...log, bad: 0, good: log.qty, finished: 0 } : undefined,
  )
  const routings = await ROUTINGS.all(change)
  const standard = await change.sql<{ id: number; name: string }>`
    select id, name from standard_operations where company = ${change.session.company}`
  const prices = new Map(standard.map(({ id, name }) => [name, id]))
  for (const order of await WORKORDERS.open(change)) {
    const [only, another] = routingsOf(routings, order.prod)
    const ops = order.ops.map((op) => ({ ...op, price: op.price ?? prices.get(op.name) }))
    await WORKORDERS.put(change, { ...order, rt: order.rt ?? (another ? undefined : only?.code), ops })
  }
}

/** Work orders know what their reports have earned. */
export const wagesOfOrders: Upgrade = async (change) => {
  const logs = groupBy(await PROCESS_LOGS.all(change), ({ order, wo }) => order ?? wo)
  await renewRows(change, WORKORDERS, (workOrder) => {
    let { wages } = workOrder
    if (wages) return undefined
    for (const { stepId, step, wage } of logs.get(workOrder.no) ?? []) {
      const op = workOrder.ops.find((each) => (stepId && each.step?.id === stepId) || each.name === step)
      wages = addedTo(wages, op?.id ?? 0, wage)
    }
    return wages && { ...workOrder, wages }
  })
}

/** Sums up each day anew, from the four places in which it was kept. */
export const sumDays: Upgrade = async (change) => {
  const { sql, session } = change
  const [begun] = await sql`select day from work_days where company = ${session.company} limit 1`
  if (begun) return
  const routings = new Map((await ROUTINGS.all(change)).map((routing) => [routing.code, routing]))
  // The sums knew an operation by its name alone.
  const steps = groupBy(
    [...routings.values()].flatMap(({ code, steps }) => steps.map((step) => ({ code, step }))),
    ({ step }) => step.name,
  )
  const keyOf = (op: string) => {
    const [only, another] = steps.get(op) ?? []
    return only && !another ? stepCode(only.code, only.step) : op
  }
  const shifts = (await shiftsWithOutput(change, '')).map((shift) => shiftEntry(shift, routings))
  const entries = [...(await countedBefore(change)), ...(await confirmedBefore(change))]
  const paid = beyond(shifts, entries.filter(isPaid))
  for (const { isPaid: _, ...entry } of [...shifts, ...entries.filter((each) => !isPaid(each)), ...paid])
    await addToDay(change, { ...entry, step: entry.step || keyOf(entry.op) })
}

type Entry = DayEntry & { isPaid?: boolean }
const isPaid = (entry: Entry) => Boolean(entry.isPaid)

async function countedBefore({ sql, session }: Change): Promise<Entry[]> {
  type Row = Omit<DayEntry, 'step' | 'told' | 'said'> & { for_pay: number }
  const rows = await sql<Row>`
    select day, op, machine, worker, for_pay, good, bad, finished, hours, kwh from daily_output
    where company = ${session.company}`
  return rows.map(({ for_pay, ...row }) => {
    const { good, bad } = row
    return { ...row, step: '', isPaid: for_pay > 0, told: { good, bad } }
  })
}

/** A worker's reports on work orders. */
async function confirmedBefore(change: Change): Promise<Entry[]> {
  const rows = await change.sql<ReportColumns>`
    select * from prod_reports where company = ${change.session.company} and status = '已确认'`
  const entries: Entry[] = []
  for (const { wo_no, wd: day, op_name, machine, user_id, good_qty, bad_qty, finished } of rows) {
    const each = piecesIn((await WORKORDERS.get(change, wo_no))?.unit)
    const pieces = { good: exact(good_qty * each), bad: exact(bad_qty * each) }
    const whose = { day, step: '', op: op_name || WHOLE_ORDER, machine, worker: workerId(user_id) }
    entries.push({ ...whose, ...pieces, finished: exact(finished * each), reported: pieces })
  }
  return entries
}

function shiftEntry(shift: Shift, routings: Map<string, Routing>): Entry {
  const { in: begun, code, step: op, worker, outQty = 0, bad = 0 } = shift
  const at = stepOfCode(code, (rt) => routings.get(rt))
  const each = piecesIn(at && stepUnit(at.routing, at.step))
  const atShiftEnd = { good: exact(outQty * each), bad: exact(bad * each) }
  const finished = at && isLastStep(at.routing, at.step) ? atShiftEnd.good : 0
  const whose = { day: begun.slice(0, 10), step: at?.code ?? code, op, machine: '', worker }
  return { ...whose, ...atShiftEnd, finished, atShiftEnd }
}

/** Pieces that were logged for pay and named again at the end of a shift count once. */
function beyond(shifts: Entry[], paid: Entry[]) {
  const keyOf = ({ day, op }: Entry) => `${day} ${op}`
  const left = new Map(
    [...groupBy(shifts, keyOf)].map(([key, own]) => [key, sum(own, ({ good, bad }) => good + bad)]),
  )
  return paid.map((entry): Entry => {
    const twice = Math.min(entry.good, left.get(keyOf(entry)) ?? 0)
    if (twice) left.set(keyOf(entry), exact(left.get(keyOf(entry))! - twice))
    const good = exact(entry.good - twice)
    return { ...entry, good, finished: Math.min(entry.finished, good) }
  })
}
