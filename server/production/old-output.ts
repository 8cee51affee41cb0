/** Brings what companies have reported before into the one log and its daily sums. */
import { groupBy } from '../../api/groups'
import { exact, sum } from '../../api/money'
import { stepCode, stepOfCode } from '../../api/production/floor/step-codes'
import type { Shift } from '../../api/production/floor/shifts'
import { isLastStep, routingsOf, stepUnit } from '../../api/production/structure/routing-rules'
import type { Routing } from '../../api/production/structure/routings'
import { measureOf, piecesIn } from '../../api/warehouse/units'
import { renewRows, type Upgrade } from '../base/upgrades'
import type { ReportColumns } from './floor/reports'
import { shiftsWithOutput } from './floor/shifts'
import { workerId } from './floor/steps'
import { addedTo } from './orders/progress'
import { WORKORDERS } from './orders/records'
import { addToDay, type DayEntry, WHOLE_ORDER } from './output'
import { PROCESS_LOGS } from './structure/process-logs'
import { ROUTINGS } from './structure/records'

type Change = Parameters<Upgrade>[0]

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
    await addToDay(change, {
      ...entry,
      step: entry.step || keyOf(entry.op),
      unit: '',
      finished: { qty: entry.finished, unit: '' },
    })
}

/** Each sum of a day tells what it adds up: what the reports of its step count in, or else the step or its work orders. */
export const unitsOfDays: Upgrade = async (change) => {
  const { sql, session } = change
  const units = new Map<string, string>()
  for (const { ops, unit } of await WORKORDERS.all(change))
    for (const name of [WHOLE_ORDER, ...ops.map(({ name }) => name)]) units.set(name, unit)
  const products = new Map<string, string>()
  for (const routing of await ROUTINGS.all(change))
    for (const step of routing.steps) {
      units.set(stepCode(routing.code, step), stepUnit(routing, step))
      if (isLastStep(routing, step)) products.set(stepCode(routing.code, step), routing.unit)
    }
  for (const { rt, stepId, step, unit } of await PROCESS_LOGS.all(change))
    units.set(stepId ? stepCode(rt, { id: stepId }) : step, unit)

  const days = await sql<{ step: string }>`
    select distinct step from work_days where company = ${session.company} and unit = ''`
  for (const { step } of days) {
    const unit = measureOf(units.get(step) ?? '')
    await sql`update work_days set unit = ${unit} where company = ${session.company} and step = ${step} and unit = ''`
    const product = measureOf(products.get(step) ?? unit)
    if (product === unit) continue
    // What was weighed there has left as pieces, or the other way round.
    await sql`insert into work_days
      select company, day, step, op, machine, worker, cast(${product} as text), demo, 0, 0, 0, finished, 0, 0, 0, 0, 0, 0
      from work_days where company = ${session.company} and step = ${step} and unit = ${unit} and finished > 0`
    await sql`update work_days set finished = 0
      where company = ${session.company} and step = ${step} and unit = ${unit}`
  }
}

/** The sums of a day that `unitsOfDays` brings into today's form. */
type Entry = Omit<DayEntry, 'unit' | 'finished'> & { finished: number; isPaid?: boolean }
const isPaid = (entry: Entry) => Boolean(entry.isPaid)

async function countedBefore({ sql, session }: Change): Promise<Entry[]> {
  type Row = Omit<Entry, 'step' | 'reported' | 'atShiftEnd'> & { for_pay: number }
  const rows = await sql<Row>`
    select day, op, machine, worker, for_pay, good, bad, finished, hours, kwh from daily_output
    where company = ${session.company}`
  return rows.map(({ for_pay, ...row }) => {
    const { good, bad } = row
    return { ...row, step: '', isPaid: for_pay > 0, reported: { good, bad } }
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
