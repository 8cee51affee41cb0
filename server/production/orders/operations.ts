/** A work order's operations, which run strictly one after another. */
import { exact, figureText } from '../../../api/money'
import { bareName } from '../../../api/names'
import { isOpenFor, userOf } from '../../../api/production/floor/crews'
import type { Worker } from '../../../api/production/floor/steps'
import { ratesOf, wholeOf } from '../../../api/production/orders/cost-rules'
import { isNamed, isOpen, isRunning } from '../../../api/production/orders/rules'
import {
  ByOperation,
  NewOperation,
  type Operation,
  OperationHours,
  OperationOutput,
  type OperationsApi,
  type WorkOrder,
} from '../../../api/production/orders/work-orders'
import { type Piecework, priceAsked } from '../../../api/production/structure/piece-rates'
import { operationsAt } from '../../../api/production/structure/routing-rules'
import type { Routing } from '../../../api/production/structure/routings'
import { Editing } from '../../../api/schemas'
import { dayText } from '../../../api/times'
import { edited } from '../../base/edits'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import type { Acting, InCompany } from '../../base/lists'
import { costMade } from '../../finance/ledger/later-costs'
import { notify } from '../../messaging/notices'
import { dependOnPeople } from '../../org/duties'
import { ended } from '../../org/endings'
import { checkedName } from '../../org/people'
import { CHAIN_WORK } from '../../sales/orders/records'
import { reporterMeant, workerId, workerMeant, workersOf } from '../floor/workers'
import { standardOperations } from '../structure/former-prices'
import { PROCESS_LOGS } from '../structure/process-logs'
import { bookWork } from '../work-done/book-work'
import { movedOn, started, completed } from './after-report'
import { stepOfOrder } from './at-step'
import { asOwn, chainedOf } from './chained'
import { newOperationId, UNGIVEN, withOperation } from './handed-out'
import { tellNext } from './next-operation'
import { keepMoved } from './progress'
import { forCaller, unfinishedWorkOrders, workOrderOf, WORKORDERS } from './records'
import { refuseStopped } from './stopped'

const edit = { module: 'mes', edit: true } as const
const MOST_OPERATIONS = 100

export const operations: Endpoints<OperationsApi> = {
  'POST /prod/op/add': {
    right: edit,
    body: NewOperation,
    async stands(change, { no, name, seen }) {
      const ops = (await WORKORDERS.get(change, no))?.ops ?? []
      const twin = ops.find((op) => op.id > seen.newest && isNamed(op) && op.name === name.trim())
      if (!twin) return seen
      return { newest: twin.id, why: `同事刚添加了工序「${twin.name}」（负责人：${twin.owner}）` }
    },
    async run(change, { no, name, step, machine, owner, ownerId, qty }) {
      const workOrder = await workOrderOf(change, no)
      await refuseStopped(change, { order: workOrder })
      if (qty <= 0) refuse('请输入计划数量')
      if (workOrder.ops.length >= MOST_OPERATIONS) refuse(`一张工单最多 ${MOST_OPERATIONS} 道工序`)
      const called = checkedName(name, '工序名称')
      const whose = { id: ownerId ? workerId(ownerId) : '', name: checkedName(owner, '负责人') }
      const worker = (await workerMeant(change, whose)) ?? refuse('请选择负责人')
      const found = await stepOfOrder(change, workOrder, { name: called, step })
      const price = await priceNamed(change, called)
      const op: Operation = {
        ...UNGIVEN,
        id: await newOperationId(change),
        name: called,
        step: found && { rt: found.routing.code, id: found.step.id },
        price,
        rate: await rateAsked(change, workOrder, { at: found, op: { price }, name: called }),
        machine: machine || '—',
        owner: worker.name,
        ownerId: userOf(worker),
        qty,
      }
      const ops = withOperation(workOrder.ops, op)
      const placed = ops.find(({ id }) => id === op.id)!
      await audit(change, '添加工序', `${reference(workOrder, placed)} ${called}`)
      return save(change, { ...workOrder, ops })
    },
  },

  'POST /prod/op/del': {
    right: edit,
    body: ByOperation,
    async run(change, body) {
      const { workOrder, op } = await operationOf(change, body)
      if (!isOpen(op)) refuse('该工序已完工，不能删除')
      const ops = workOrder.ops
        .filter((other) => other !== op)
        .map((other, at) => ({ ...other, seq: at + 1 }))
      const at = await stepOfOrder(change, workOrder, op)
      // What was handed out at the step stays as long as another operation is carried out there.
      const isOnly = at && operationsAt(workOrder.ops, at.routing, at.step).length === 1
      const step = { no: workOrder.no, rt: isOnly ? at.routing.code : '', id: at?.step.id ?? 0 }
      const text = `${reference(workOrder, op)} ${op.name} 不用再做了`
      const news = { title: '⛔ 工序已取消', text, kind: '生产' as const, record: workOrder.no }
      await ended(change, 'operation', step, { ...news, people: op.ownerId ? [op.ownerId] : [] })
      delete workOrder.rates?.[op.id]
      await audit(change, '删除工序', reference(workOrder, op))
      return save(change, { ...workOrder, ops })
    },
  },

  'POST /prod/op/start': {
    right: edit,
    body: ByOperation,
    async run(change, body) {
      const { workOrder, op } = await operationOf(change, body)
      const before = workOrder.ops[op.seq - 2]
      if (!isOpen(op)) refuse('该工序已完工')
      if (before && isOpen(before))
        refuse(`前道工序「${before.name}」未完工\n请先完成第 ${before.seq} 道工序`)
      // Reports begin an operation as well, and need no order.
      if (workOrder.ops.some((each) => isRunning(each) && !each.done && !each.bad))
        refuse('已有工序在进行中\n同一工单同时只能有一道工序在产')
      op.st = '进行中'
      const named = `${reference(workOrder, op)} ${op.name}`
      await audit(change, '工序开工', named)
      await notify(
        change,
        op.ownerId ?? [],
        '⚙ 工序开工',
        `${named} · ${figureText(op.qty)} ${workOrder.unit}`,
        '生产',
        workOrder.no,
      )
      return save(change, started(workOrder))
    },
  },

  'POST /prod/op/report': {
    right: edit,
    body: OperationOutput,
    async stands(change, { no, id }) {
      const op = (await WORKORDERS.get(change, no))?.ops.find((each) => each.id === id)
      return op && { done: op.done }
    },
    async run(change, body) {
      const { qty, by, hours } = body
      const { workOrder, op } = await runningOperationOf(change, body)
      if (qty <= 0) refuse('请输入有效数量')
      const { no, unit } = workOrder
      const worker = by ? await reporterMeant(change, by) : await ownerOf(change, op)
      await bookWork(change, { wo: no, op: op.id, by: worker, qty, hours, unit })
      await audit(change, '工序报工', `${reference(workOrder, op)} +${qty}`)
      const now = await workOrderOf(change, no)
      if (now.ops.some((each) => each.id === op.id && !isOpen(each))) await tellEnd(change, now, op)
      return forCaller(change, now)
    },
  },

  'POST /prod/op/done': {
    right: edit,
    body: ByOperation,
    async run(change, body) {
      const { workOrder, op } = await runningOperationOf(change, body)
      const ended = (await PROCESS_LOGS.all(change, { of: workOrder.no })).at(-1)?.no ?? ''
      const ops = workOrder.ops.map((each) => (each === op ? { ...completed(op), ended } : each))
      const now = { ...movedOn(workOrder, ops), last: dayText() }
      const kept = await keepMoved(change, now)
      const finished = exact(now.done - workOrder.done)
      // The plan stands in for pieces that nobody has reported. They pay nobody.
      if (finished) {
        const at = (await stepOfOrder(change, workOrder, op)) ?? op.name
        const record = { no: now.no, finished, op: op.id }
        await bookWork(change, { at, record, qty: finished, unit: now.unit, machine: op.machine })
      }
      await tellEnd(change, now, op)
      await tellNext(change, workOrder)
      return forCaller(change, kept)
    },
  },

  'POST /prod/op/hours': {
    right: { ...edit, prices: true },
    body: Editing(ByOperation.properties, OperationHours),
    async run(change, body) {
      const { no, id } = body
      const chained = await chainedOf(change, no)
      const workOrder = chained ? asOwn(chained) : await workOrderOf(change, no)
      const op = id ? operationIn(workOrder, id) : wholeOf(workOrder)
      if (!id && workOrder.ops.length) refuse('该工单分了工序，请在各道工序中填写工时')
      const before = { stdH: op.stdH ?? 0, actH: op.actH ?? 0, ...ratesOf(workOrder, op) }
      const { stdH, actH, laborRate, machRate } = edited(OperationHours, before, body)
      const hours = { stdH, actH }
      const rates = { ...workOrder.rates, [id]: { laborRate, machRate } }
      await audit(change, '设置工序工时', `${id ? reference(workOrder, op) : `${no} 整单`} 实际${actH}h`)
      const ops = workOrder.ops.map((each) => (each.id === id ? { ...each, ...hours } : each))
      const now = { ...workOrder, ...(id ? { ops } : { whole: hours }), rates }
      const { rev } = chained
        ? await CHAIN_WORK.put(change, { ...chained, whole: hours, rates })
        : await WORKORDERS.put(change, now)
      await costMade(change, no)
      return forCaller(change, { ...now, rev })
    },
  },
}

/** An operation for each step of the routing, for which nobody is responsible yet. */
export async function operationsOf(change: InCompany, { code, steps }: Routing, qty: number) {
  const ops: Operation[] = []
  for (const [at, { id: step, name }] of steps.entries()) {
    const id = await newOperationId(change)
    ops.push({ ...UNGIVEN, id, seq: at + 1, name, step: { rt: code, id: step }, qty })
  }
  return ops
}

async function operationOf(change: Acting, { no, id }: ByOperation) {
  const workOrder = await workOrderOf(change, no)
  return { workOrder, op: operationIn(workOrder, id) }
}

const operationIn = ({ ops }: WorkOrder, id: number) =>
  ops.find((op) => op.id === id) ?? refuse('该工序已被删除')

async function runningOperationOf(change: Acting, named: ByOperation) {
  const found = await operationOf(change, named)
  if (!isRunning(found.op)) refuse(isOpen(found.op) ? '该工序尚未开工' : '该工序已完工')
  return found
}

/** The standard operation of that name. The work order's operation keeps it, whatever that is called later. */
async function priceNamed({ sql, session }: Acting, name: string) {
  const [standard] = await sql<{ id: number }>`
    select id from standard_operations where company = ${session.company} and name = ${name}`
  return standard?.id
}

/** The piece price that the planner has typed. It is needed only where the standard price doesn't fit the order's unit. */
async function rateAsked(
  change: Acting & { body: NewOperation },
  { unit: ordered }: WorkOrder,
  work: Omit<Piecework, 'unit'>,
) {
  const { rate: wage } = change.body
  const asked = priceAsked(work, ordered, await standardOperations(change))
  return asked && { wage: wage ?? refuse(`${asked.why}\n请填写每${asked.unit}的工价`), unit: asked.unit }
}

/** The worker who is responsible for an operation; nobody where the name is no worker's, or that of several. */
async function ownerOf(reading: Acting, { owner, ownerId }: Operation): Promise<Worker | undefined> {
  if (ownerId) return { id: workerId(ownerId), name: owner }
  const [only, another] = (await workersOf(reading)).filter(({ name }) => name === bareName(owner))
  return another ? undefined : only && { id: only.id, name: only.name }
}

/** Logs that an operation has ended, and tells whoever is responsible for it what comes next. */
async function tellEnd(change: Acting, workOrder: WorkOrder, op: Operation) {
  const named = `${reference(workOrder, op)} ${op.name}`
  const next = workOrder.ops[op.seq]
  const message = next ? `${named}，下一道：${next.name}` : named
  await audit(change, '工序完工', named)
  await notify(change, op.ownerId ?? [], '✅ 工序完工', message, '生产', workOrder.no)
}

const reference = ({ no }: WorkOrder, { seq }: Pick<Operation, 'seq'>) => `${no} 第${seq}道`

const save = async (change: Acting, workOrder: WorkOrder) =>
  forCaller(change, await WORKORDERS.put(change, workOrder))

export const operationDuty = dependOnPeople('工单工序', {
  async find(reading, { userId, name }) {
    const isTheirs = (op: Operation) => isOpenFor(op, { id: userId, name })
    const orders = await unfinishedWorkOrders(reading)
    return orders.flatMap(({ no, ops }) => ops.filter(isTheirs).map((op) => ({ no, op })))
  },
  name: ({ no, op }) => `${no} ${op.name}`,
  right: edit,
  async pass(change, { no, op: { seq } }, { id, name }) {
    const order = (await WORKORDERS.get(change, no))!
    const ops = order.ops.map((op) => (op.seq === seq ? { ...op, owner: name, ownerId: id } : op))
    await WORKORDERS.put(change, { ...order, ops })
  },
})
