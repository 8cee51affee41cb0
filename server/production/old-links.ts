/** Links the rows of companies that were there before steps had ids, and before records kept those of people and goods. */
import { bareName } from '../../api/names'
import type { FieldRecord } from '../../api/production/floor/field-records'
import type { PickRequest } from '../../api/production/floor/picks'
import { stepsNamed } from '../../api/production/floor/step-codes'
import { userOf } from '../../api/production/floor/crews'
import type { StepDispatch } from '../../api/production/floor/step-dispatches'
import type { Worker } from '../../api/production/floor/steps'
import { stepKey } from '../../api/production/materials/running/rules'
import type { Line } from '../../api/production/structure/lines'
import { stepMeant } from '../../api/production/structure/routing-rules'
import type { Routing } from '../../api/production/structure/routings'
import { byOwnName } from '../base/references'
import { renewRows, type Upgrade } from '../base/upgrades'
import { departmentNamed } from '../org/department-ids'
import { employeesOf, enrolMembers } from '../org/employees'
import { countAsked } from './floor/picks'
import { STEP_DISPATCHES } from './floor/records'
import { workerId } from './floor/steps'
import { CONSUMABLE_PICKS } from './materials/usage/consumables'
import { codesByName, withCodes } from './materials/goods'
import { ASSEMBLY_ROUTINGS } from './materials/records'
import { DOWNTIME, STEP_RUN_STATE } from './materials/running/running'
import { USAGE_AUDITS } from './materials/usage/usage'
import { PICKS, WORKORDERS } from './orders/records'
import { addToTotals, PROCESS_LOGS } from './structure/process-logs'
import { LINE_DISPATCHES, LINES, ROUTINGS, WORKSHOPS } from './structure/records'

type Change = Parameters<Upgrade>[0]

export const linkProduction: Upgrade = async (change) => {
  const [workerNamed, skuOf] = [await workersByName(change), await codesByName(change)]
  const stepIdOf = await linkSteps(change, skuOf)
  await linkLines(change, workerNamed)
  await linkDispatches(change, workerNamed, stepIdOf)
  await linkReports(change, workerNamed, stepIdOf)
  await linkGoods(change, skuOf)
}

type WorkerNamed = Awaited<ReturnType<typeof workersByName>>
type SkuOf = Awaited<ReturnType<typeof codesByName>>
type StepIdOf = Awaited<ReturnType<typeof linkSteps>>

/** Among namesakes, a name means the one who filed the record, and otherwise nobody. */
async function workersByName(change: Change) {
  await enrolMembers(change)
  const people = (await employeesOf(change.sql, change.session.company)).map(({ no, userId, name }) => {
    return { id: userId ? workerId(userId) : `e${no}`, name: bareName(name) }
  })
  const own = byOwnName(people)
  return (name: string, filedBy = 0): Worker => {
    const isFiler = (each: Worker) => each.id === workerId(filedBy) && each.name === bareName(name)
    return { id: (own.get(bareName(name)) ?? people.find(isFiler))?.id ?? '', name }
  }
}

/** Gives the routings' steps ids: their present numbers, so that printed codes mean what they did. */
async function linkSteps(change: Change, skuOf: SkuOf) {
  await renewRows(change, ROUTINGS, (routing) => ({
    ...routing,
    lastStep: routing.steps.length,
    steps: routing.steps.map((step, at) => ({ ...withCodes(step, skuOf), id: at + 1 })),
  }))
  const routings = new Map((await ROUTINGS.all(change)).map((routing) => [routing.code, routing]))
  const removed = new Map<string, number>()

  /** The id of the step that a record names by its number and name. A step that is gone gets one too. */
  return async (rt: string, seq: number, name: string) => {
    const routing = routings.get(rt)
    const step = routing && stepMeant(routing, { seq, name })
    if (step || !routing) return step?.id ?? seq
    const key = `${rt} ${seq} ${name}`
    if (!removed.has(key)) {
      removed.set(key, ++routing.lastStep)
      await ROUTINGS.put(change, routing)
    }
    return removed.get(key)!
  }
}

async function linkLines(change: Change, workerNamed: WorkerNamed) {
  type Old = Omit<Line, 'leader' | 'members'> & { leader: string; members: string[] }
  const routings: Routing[] = await ROUTINGS.all(change)
  for (const line of (await LINES.all(change)) as unknown as Old[]) {
    const { leader, members, steps, team } = line
    await LINES.put(change, {
      ...line,
      leader: workerNamed(leader),
      members: members.map((name) => workerNamed(name)),
      deptId: await departmentNamed(change, team),
      steps: steps.map((step, at) => ({ ...step, id: at + 1, does: stepsNamed(routings, step.name) })),
      lastStep: steps.length,
    })
  }
  await renewRows(change, WORKSHOPS, (workshop) => {
    return { ...workshop, mgr: workerNamed(workshop.mgr as unknown as string) }
  })

  // A step was known by its position from 0.
  const states = await STEP_RUN_STATE.all(change)
  for (const { key } of states) await STEP_RUN_STATE.remove(change, key)
  for (const state of states) {
    const [, line = '', at] = /^(.*) (\d+)$/.exec(state.key) ?? []
    await STEP_RUN_STATE.put(change, { ...state, key: stepKey(line, { id: Number(at) + 1 }) })
  }
  const lines = byOwnName(await LINES.all(change))
  await renewRows(change, DOWNTIME, (stop) => {
    return { ...stop, at: stepKey(lines.get(stop.line)?.id ?? '', { id: Number.parseInt(stop.step) }) }
  })
}

async function linkDispatches(change: Change, workerNamed: WorkerNamed, stepIdOf: StepIdOf) {
  for (const order of await LINE_DISPATCHES.all(change)) {
    const members = order.members as unknown as string[]
    const steps = []
    for (const step of order.steps) steps.push({ ...step, id: await stepIdOf(order.rt, step.seq, step.name) })
    await LINE_DISPATCHES.put(change, { ...order, steps, members: members.map((name) => workerNamed(name)) })
  }
  type Old = Omit<StepDispatch, 'stepId' | 'seq'> & { step: number }
  for (const { step, ...order } of (await STEP_DISPATCHES.all(change)) as unknown as Old[]) {
    const stepId = await stepIdOf(order.rt, step + 1, order.stepName)
    await STEP_DISPATCHES.put(change, { ...order, stepId, seq: step + 1 })
  }
}

async function linkReports(change: Change, workerNamed: WorkerNamed, stepIdOf: StepIdOf) {
  const logs = []
  for (const log of await PROCESS_LOGS.all(change)) {
    const worker = log.worker ?? (workerNamed(log.by, log.filedBy).id || undefined)
    logs.push({ ...log, stepId: await stepIdOf(log.rt, log.seq, log.step), worker })
  }
  for (const log of await PROCESS_LOGS.putAll(change, logs)) await addToTotals(change, log)
  await renewRows(change, WORKORDERS, (order) => {
    const ops = order.ops.map((op) => ({ ...op, ownerId: op.ownerId ?? userOf(workerNamed(op.owner)) }))
    return ops.some(({ ownerId }, at) => ownerId !== order.ops[at]!.ownerId) ? { ...order, ops } : undefined
  })

  const { sql, session } = change
  const waiting = await sql<{ id: number; wo_no: string; op_seq: number; op_name: string }>`
    select id, wo_no, op_seq, op_name from prod_reports where company = ${session.company} and status = '待确认'`
  for (const { id, wo_no, op_seq, op_name } of waiting) {
    if (!op_seq && !op_name) continue
    const { ops = [] } = (await WORKORDERS.get(change, wo_no)) ?? {}
    const named = ops.filter(({ name }) => name === op_name)
    const isNumbered = ({ seq }: { seq: number }) => seq === op_seq
    const op = named.find(isNumbered) ?? named[0]
    // A report on an operation that is gone can only be refused, and so it stays.
    const opId = ops.length ? (op?.id ?? -1) : 0
    await sql`update prod_reports set op_id = ${opId} where company = ${session.company} and id = ${id}`
  }
}

async function linkGoods(change: Change, skuOf: SkuOf) {
  const { sql, session } = change
  const coded = <Item extends { name: string; sku?: string }>(items: readonly Item[]) =>
    items.map((item) => ({ ...item, sku: item.sku || skuOf(item.name) }))

  // The stock's document of a pick tells the code, whatever the material is called by now.
  const documents = await sql<{ no: string; sku: string }>`
    select no, sku from stock_docs where company = ${session.company} and kind = '出库'`
  const booked = new Map(documents.map(({ no, sku }) => [no, sku]))
  await renewRows(change, PICKS, (pick) => {
    const [first, ...others] = coded(pick.items)
    return { ...pick, items: first ? [{ ...first, sku: booked.get(pick.no) ?? first.sku }, ...others] : [] }
  })
  await renewRows(change, CONSUMABLE_PICKS, (pick) => ({ ...pick, items: coded(pick.items) }))
  await renewRows(change, USAGE_AUDITS, (check) => ({
    ...check,
    name: check.mat,
    mat: skuOf(check.mat) || check.mat,
  }))
  await renewRows(change, ASSEMBLY_ROUTINGS, (routing) => {
    return { ...routing, steps: routing.steps.map((step) => ({ ...step, mats: coded(step.mats) })) }
  })

  for (const { data } of await sql<{ data: string }>`
    select data from pick_requests where company = ${session.company}`) {
    const request: PickRequest = JSON.parse(data)
    request.items = coded(request.items)
    await countAsked(change, request.items)
    await sql`update pick_requests set data = ${JSON.stringify(request)}
      where company = ${session.company} and id = ${request.id}`
  }
  for (const { data } of await sql<{ data: string }>`
    select data from field_records where company = ${session.company} and is_waiting = 1`) {
    const record: FieldRecord = JSON.parse(data)
    const linked = { ...record, sku: record.sku || skuOf(record.mat_name) }
    await sql`update field_records set data = ${JSON.stringify(linked)}
      where company = ${session.company} and id = ${record.id}`
  }
}

/** Stops once weren't entered under their step. Storing them again does it. */
export const stopsOfSteps: Upgrade = (change) => renewRows(change, DOWNTIME, (stop) => stop)
