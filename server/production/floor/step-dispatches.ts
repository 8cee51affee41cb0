/** Step dispatches. Their workers' reports count on them, and the completion logs only what is left. */
import { round, sum } from '../../../api/money'
import { bareName } from '../../../api/names'
import { PLANNING } from '../../../api/production/duties'
import { dispatchOf } from '../../../api/production/floor/dispatch-rules'
import { stepCode } from '../../../api/production/floor/step-codes'
import {
  NewStepDispatch,
  type StepDispatch,
  type StepDispatchesApi,
  type StepOrder,
} from '../../../api/production/floor/step-dispatches'
import { isNamed, isOpen } from '../../../api/production/orders/rules'
import {
  after,
  STEP_DISPATCH_STATES,
  REPORT_STATES,
  LINE_DISPATCH_STATES,
} from '../../../api/production/states'
import {
  stepMeant,
  stepOfOperation,
  operationsAt,
  stepUnit,
  inStepUnit,
} from '../../../api/production/structure/routing-rules'
import type { Routing, RoutingStep } from '../../../api/production/structure/routings'
import { ByNumber } from '../../../api/schemas'
import { dayText, instantOf, timeText } from '../../../api/times'
import { states } from '../../base/database'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import type { Acting, InCompany } from '../../base/lists'
import { dependOnPeople } from '../../org/duties'
import {
  allOrdersAt,
  orderDispatchedTo,
  type AtStep,
  isLoggedAt,
  type AnyOrder,
  piecesOf,
} from '../orders/at-step'
import { asOwn } from '../orders/chained'
import { WORKORDERS } from '../orders/records'
import { seesWagesOf, PROCESS_LOGS } from '../structure/process-logs'
import { ROUTINGS, LINE_DISPATCHES } from '../structure/records'
import { bookWork } from '../work-done/book-work'
import { pickedFor } from './picked-material'
import { reportedOn } from './progress'
import { dutyKey, ON_DUTY, STEP_DISPATCHES } from './records'
import type { ReportColumns } from './reports'
import { findStep, floorNumber } from './steps'
import { tasksOf } from './tasks'
import { isLeaver, replaced, workerId, workersOf } from './workers'

/**
 * The totals need no more of a dispatch than this. One without a wage counts as 0, so that the sum
 * stays a number.
 */
const summed = STEP_DISPATCHES.derived(({ st, wage, members }) => {
  return { isOpen: STEP_DISPATCH_STATES[st].open, wage: wage ?? 0, people: members.map(({ id }) => id) }
})

export const stepDispatches: Endpoints<StepDispatchesApi> = {
  'GET /floor/dispatch/totals': {
    right: { module: 'mes' },
    async run(reading) {
      const all = await summed(reading)
      // The wage adds up only dispatches with at least one member whose wages the session may see,
      // and then the whole dispatch counts, not that member's share. The other figures cover all
      // dispatches, and somebody in three of them is still one of `people`.
      return {
        count: all.length,
        open: all.filter(({ isOpen }) => isOpen).length,
        wage: sum(
          all.filter(({ people }) => people.some((id) => seesWagesOf(reading.session, id))),
          ({ wage }) => wage,
        ),
        people: new Set(all.flatMap(({ people }) => people)).size,
      }
    },
  },

  'POST /floor/dispatch/save': {
    right: PLANNING,
    body: NewStepDispatch,
    // Only an open dispatch of the same step in the same routing yields the message. Members and
    // quantity aren't compared, so handing the step to somebody else counts as the same work, too.
    stands: (change) =>
      STEP_DISPATCHES.sameSince(change, (other) => {
        const { rt, step } = change.body
        return (
          STEP_DISPATCH_STATES[other.st].open &&
          other.rt === rt &&
          other.stepId === step &&
          twinMessage(other)
        )
      }),
    async run(change, body) {
      const { rt, qty, hours } = body
      const routing = (await ROUTINGS.get(change, rt)) ?? refuse('工艺不存在')
      const step = routing.steps.find(({ id }) => id === body.step)
      // A step that runs by itself has nobody to hand it to and is refused like one that doesn't
      // exist. `refuse` doesn't return, so `step` is certain from here on.
      if (!step || step.workMode === '自动') refuse('请选择工序')
      if (!qty) refuse('请填写派工数量')
      const workers = await workersOf(change)
      // Somebody chosen twice must count once, because `logTheRest` divides the quantity by the
      // number of members. The names come from the workers' list, not from the request.
      const members = [...new Set(body.members)].map((chosen) => {
        const { id, name } =
          workers.find((worker) => worker.id === chosen) ?? refuse('所选人员已不在本企业，请重新选择')
        return { id, name }
      })
      if (!members.length) refuse('请至少选一个人')
      // A browser's date field puts a `T` between date and time, which is stored as a space. An
      // empty plan means 08:00 today.
      const plan = body.plan.replace('T', ' ') || `${dayText()} 08:00`
      if (!instantOf(plan)) refuse('计划开工时间不正确')

      // What follows the spread wins over fields of the same name from `dispatchOf`. The unit for
      // the audit line is taken from the stored record, as the request has none.
      const { no, unit } = await STEP_DISPATCHES.put(change, {
        no: await STEP_DISPATCHES.newKey(change, floorNumber('DP')),
        ...dispatchOf(routing, step, { qty, hours, members }),
        wo: await orderDispatchedTo(change, { routing, step }),
        date: dayText(),
        at: timeText(),
        plan,
        st: '待开工',
        by: bareName(change.session.name),
      })
      await audit(
        change,
        '工序派工',
        `${step.name} 派给 ${members.map(({ name }) => name).join('、')} ${qty}${unit}`,
      )
      return { no }
    },
  },

  'POST /floor/dispatch/done': {
    right: PLANNING,
    body: ByNumber,
    async run(change, { no }) {
      const order = (await STEP_DISPATCHES.get(change, no)) ?? refuse('派工单不存在')
      if (!STEP_DISPATCH_STATES[order.st].open) refuse(`派工单 ${order.no} 已完工`)
      // This comes before the change of state, so that a dispatch whose rest can't be logged yet
      // is refused while it is still open.
      await logTheRest(change, order)
      await STEP_DISPATCHES.put(change, { ...order, st: after(STEP_DISPATCH_STATES, order.st, 'ends') })
      await audit(change, '派工完工', `${order.no} ${order.stepName}`)
    },
  },

  'POST /floor/dispatch/withdraw': {
    right: PLANNING,
    body: ByNumber,
    async run(change, body) {
      const { no, st } = (await STEP_DISPATCHES.get(change, body.no)) ?? refuse('派工单不存在')
      // Completion has logged the rest as paid work, so a finished dispatch has to stay. An open
      // one is removed altogether, not just marked.
      if (!STEP_DISPATCH_STATES[st].open) refuse(`派工单 ${no} 已完工并计入工资，不能撤销`)
      await STEP_DISPATCHES.remove(change, no)
      await audit(change, '撤销派工', no)
    },
  },

  'GET /floor/tasks': {
    right: { module: 'mes' },
    run: tasksOf,
  },

  'GET /floor/step-orders': {
    right: { module: 'mes' },
    async run(reading, { code }) {
      const at = await findStep(reading, code ?? '')
      if (!at) return []
      const me = workerId(reading.session.user)
      // The user's own open dispatches at this step are read once, before the loop, and each order
      // is then compared with them by its number.
      const own = (await STEP_DISPATCHES.open(reading)).filter(
        ({ rt, stepId, members }) =>
          rt === at.routing.code && stepId === at.step.id && members.some(({ id }) => id === me),
      )
      const orders: StepOrder[] = []
      // `isKnown` is taken off here because `standingAt` has no use for it; it goes back to the
      // caller as `isByRouting`.
      for (const { isKnown, ...meant } of await allOrdersAt(reading, at)) {
        const standing = await standingAt(reading, at, meant)
        orders.push({ ...standing, isByRouting: isKnown, isOwn: own.some(({ wo }) => wo === standing.no) })
      }
      return orders
    },
  },
}

/** What a planner reads who hands out the same work as a colleague just before. */
export const twinMessage = ({ no, by }: { no: string; by: string }) =>
  `刚有人派过同样的工作：${no}（派工人 ${by}）`

/** Logs what nobody has reported, for those who haven't reported their part and at the pay that was promised. */
async function logTheRest(change: Acting, order: StepDispatch) {
  const { no, stepName: name, mode, rate, unit, members } = order
  // The rounding keeps a tiny floating-point remainder from being booked as work. If nothing is
  // left, the checks below are skipped, and the dispatch can end even while a member is on duty.
  let left = round(order.qty - order.reported, 6)
  if (!left) return
  const routing = await ROUTINGS.get(change, order.rt)
  const step = routing && stepMeant(routing, { id: order.stepId, seq: order.seq, name })
  if (!routing || !step) refuse('这道工序已从工艺中删除，请撤销派工')
  // Whoever is still on duty may yet report these pieces, and what waits is paid when it is confirmed: both would pay twice.
  const unpaid = await workersUnpaidAt(change, routing, step)
  // All members are checked before anything is booked, so a refusal over the last one doesn't
  // leave the others' shares logged.
  for (const { id, name } of members) {
    if (await ON_DUTY.get(change, dutyKey(stepCode(routing.code, step), id)))
      refuse(
        `${name} 还在本工序在岗，请等其报完工、下班后再确认完工\n忘记下班打卡的，点开这张派工单，在「报工人」里选其名字，再点「下班打卡」`,
      )
    if (unpaid.has(id)) refuse(`${name} 在本工序的报工还待确认，请先处理报工，再确认完工`)
  }
  // Name, mode, rate and unit come from the dispatch and override those of the routing's step,
  // which may have been changed since the work was handed out.
  const promised = { ...step, name, mode, rate, outUnit: unit }
  // Each member is expected to do an equal part and lacks what they haven't reported of it, at
  // least 0. Of 100 pieces for two, with 20 reported by the first and none by the second, the
  // parts are 50 and the lacks 30 and 50.
  const part = order.qty / members.length
  const lacks: number[] = []
  for (const { id } of members) lacks.push(Math.max(0, part - (await reportedOn(change, order, id))))
  for (const [place, member] of members.entries()) {
    // The rest is divided in proportion to what this member and those after them lack. In the
    // example 80 are left: the first gets 80 × 30 / 80 = 30, the second the remaining 50. If one
    // member did more than their part, the others get less than they lack, since only `left` is
    // shared out. The `|| 1` avoids dividing by zero when neither this member nor a later one
    // lacks anything.
    const others = sum(lacks.slice(place + 1))
    const share = (left * lacks[place]!) / (lacks[place]! + others || 1)
    // Shares are rounded to two places while somebody after this member still lacks pieces. The
    // last who does takes all that remains, so the roundings end up there and the sum is kept.
    const qty = Math.min(left, round(share, others ? 2 : 6))
    if (!qty) continue
    // `order.hours` is the time for one member's whole part: with 8 hours for a part of 50, a
    // share of 30 books 4.8.
    const hours = (order.hours * qty) / part
    const [at, dispatch] = [
      { routing, step: promised },
      { of: 'step' as const, no },
    ]
    await bookWork(change, { at, wo: order.wo, dispatch, by: member, qty, hours })
    left = round(left - qty, 6)
  }
}

/** The workers whose reports at a step wait for a supervisor, who confirms their pay with them. */
async function workersUnpaidAt(reading: InCompany, { code }: Routing, step: RoutingStep) {
  const waiting = await reading.sql<Pick<ReportColumns, 'user_id' | 'wo_no' | 'op_id' | 'op_name'>>`
    select distinct user_id, wo_no, op_id, op_name from prod_reports
    where company = ${reading.session.company} and status in ${states(REPORT_STATES, 'waiting')}`
  const routings = await ROUTINGS.all(reading)
  const workers = new Set<string>()
  for (const { user_id, wo_no, op_id, op_name: name } of waiting) {
    const order = await WORKORDERS.get(reading, wo_no)
    // An operation that is no longer in its order is still looked up by the name in the report. If
    // the order itself is gone, the report holds nobody back.
    const op = order?.ops.find(({ id }) => id === op_id) ?? { name }
    const found = order && stepOfOperation(routings, order, op)
    // The id is converted because `logTheRest` looks up members, who are kept by worker id, in
    // this set.
    if (found?.routing.code === code && found.step.id === step.id) workers.add(workerId(user_id))
  }
  return workers
}

/**
 * Only open line dispatches that belong to a work order take pieces away from what is left of it.
 */
const openAtLines = LINE_DISPATCHES.derived(({ wo, rt, steps, st }) =>
  wo && LINE_DISPATCH_STATES[st].open ? { wo, rt, steps } : undefined,
)

/** How far a work order has come at a step, by all ways in which somebody was given the work or has reported it. */
async function standingAt(
  reading: InCompany,
  { routing, step }: AtStep,
  meant: AnyOrder,
): Promise<Omit<StepOrder, 'isByRouting'>> {
  const unit = stepUnit(routing, step)
  const order = meant.order ?? asOwn(meant.chained!)
  const { no, prod } = order
  const at = { routing, step }
  const isApart = inStepUnit(at, order.qty, order.unit) === undefined
  const inOrder = (pieces: number) => inStepUnit(at, pieces, order.unit) ?? 0
  const here = operationsAt(order.ops, routing, step)
  const logs = (await PROCESS_LOGS.all(reading, { of: no })).filter((log) => isLoggedAt(log, step))
  // Without operations at this step, or with none that have a quantity, the order's own quantity
  // stands in.
  const qty = inOrder(sum(here, (op) => op.qty) || order.qty)
  // Operations carry their own count of finished pieces. The logs are added up only where there
  // are none at this step or the units can't be converted.
  const done = here.length && !isApart ? inOrder(sum(here, (op) => op.done)) : piecesOf(logs, unit, at)

  const toPeople = (await STEP_DISPATCHES.open(reading)).filter(
    (each) => each.wo === no && each.rt === routing.code && each.stepId === step.id,
  )
  const toLines = (await openAtLines(reading))
    .filter((each) => each.wo === no && each.rt === routing.code)
    .flatMap(({ steps }) => steps.filter(({ id }) => id === step.id))
  // Three ways of handing out work are added: named open operations, dispatches to people and
  // dispatches to lines. Each counts with what is still to be done, as finished pieces are already
  // in `done`.
  const given = [
    ...here.filter((op) => isNamed(op) && isOpen(op)).map((op) => inOrder(Math.max(0, op.qty - op.done))),
    ...toPeople.map((each) => each.qty - each.reported),
    ...toLines.map((each) => Math.max(0, each.plan - each.done)),
  ]
  // Operations that were added one by one needn't have the whole plan between them.
  const plan = Math.max(qty, inOrder(order.qty))
  const left = Math.max(0, round(plan - done - sum(given, (each) => each), 6))
  const apart = isApart ? order.unit : undefined
  return { no, prod, qty, done, left, apart, picked: await pickedFor(reading, no, step.ins) }
}

/**
 * Unfinished dispatches depend on their members. When somebody leaves, a successor takes their
 * place in the list, and the rest of the dispatch, including what was reported, stays as it is.
 */
export const dispatchDuty = dependOnPeople('派工单', {
  find: async (reading, person) =>
    (await STEP_DISPATCHES.all(reading, { of: '未完成' })).filter(({ members }) =>
      members.some(isLeaver(person)),
    ),
  name: ({ no, stepName }) => `${no} ${stepName}`,
  right: PLANNING,
  pass(change, order, { id, name }, person) {
    // The successor's id becomes a worker id, the form in which `members` is compared elsewhere.
    const members = replaced(order.members, person, { id: workerId(id), name })
    return STEP_DISPATCHES.put(change, { ...order, members })
  },
})
