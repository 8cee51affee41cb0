/** Step dispatches. Their workers' reports count on them, and the completion logs only what is left. */
import { PLANNING } from '../../../api/production/duties'
import { round, sum } from '../../../api/money'
import { bareName } from '../../../api/names'
import { dispatchedStep, dispatchOf } from '../../../api/production/floor/dispatch-rules'
import { stepCode } from '../../../api/production/floor/step-codes'
import {
  NewStepDispatch,
  type StepDispatch,
  type StepDispatchesApi,
  type StepOrder,
} from '../../../api/production/floor/step-dispatches'
import { STEP_DISPATCH_STATES } from '../../../api/production/states'
import { ByNumber } from '../../../api/schemas'
import { dayText, instantOf, timeText } from '../../../api/times'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import type { Acting } from '../../base/lists'
import { dependOnPeople } from '../../org/duties'
import { allOrdersAt, orderDispatchedTo } from '../orders/at-step'
import { bookWork } from '../work/book-work'
import { twinMessage } from './dispatch-twins'
import { seesWagesOf } from '../structure/process-logs'
import { ROUTINGS } from '../structure/records'
import { reportedOn } from './progress'
import { standingAt } from './standing'
import { workersUnpaidAt } from './unpaid'
import { dutyKey, ON_DUTY, STEP_DISPATCHES } from './records'
import { tasksOf } from './tasks'
import { findStep, floorNumber, isLeaver, replaced, workerId, workersOf } from './steps'

const summed = STEP_DISPATCHES.derived(({ st, wage, members }) => {
  return { isOpen: STEP_DISPATCH_STATES[st].open, wage: wage ?? 0, people: members.map(({ id }) => id) }
})

export const stepDispatches: Endpoints<StepDispatchesApi> = {
  'GET /floor/dispatch/totals': {
    right: { module: 'mes' },
    async run(reading) {
      const all = await summed(reading)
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
    async run(change) {
      const { rt, qty, hours } = change.body
      const routing = (await ROUTINGS.get(change, rt)) ?? refuse('工艺不存在')
      const step = routing.steps.find(({ id }) => id === change.body.step)
      if (!step || step.workMode === '自动') refuse('请选择工序')
      if (!qty) refuse('请填写派工数量')
      const workers = await workersOf(change)
      const members = [...new Set(change.body.members)].map((chosen) => {
        const { id, name } =
          workers.find((worker) => worker.id === chosen) ?? refuse('所选人员已不在本企业，请重新选择')
        return { id, name }
      })
      if (!members.length) refuse('请至少选一个人')
      const plan = change.body.plan.replace('T', ' ') || `${dayText()} 08:00`
      if (!instantOf(plan)) refuse('计划开工时间不正确')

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
    async run(change) {
      const order = (await STEP_DISPATCHES.get(change, change.body.no)) ?? refuse('派工单不存在')
      if (!STEP_DISPATCH_STATES[order.st].open) refuse(`派工单 ${order.no} 已完工`)
      await logTheRest(change, order)
      await STEP_DISPATCHES.put(change, { ...order, st: '已完成' })
      await audit(change, '派工完工', `${order.no} ${order.stepName}`)
    },
  },

  'POST /floor/dispatch/withdraw': {
    right: PLANNING,
    body: ByNumber,
    async run(change) {
      const { no, st } = (await STEP_DISPATCHES.get(change, change.body.no)) ?? refuse('派工单不存在')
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
    async run(reading) {
      const at = await findStep(reading, reading.query.code ?? '')
      if (!at) return []
      const orders: StepOrder[] = []
      for (const { isKnown, ...meant } of await allOrdersAt(reading, at))
        orders.push({ ...(await standingAt(reading, at, meant)), isByRouting: isKnown })
      return orders
    },
  },
}

/** Logs what nobody has reported, for those who haven't reported their part and at the pay that was promised. */
async function logTheRest(change: Acting, order: StepDispatch) {
  const { no, stepName: name, mode, rate, unit, members } = order
  let left = round(order.qty - order.reported, 6)
  if (!left) return
  const routing = await ROUTINGS.get(change, order.rt)
  const step = routing && dispatchedStep(routing, order)
  if (!routing || !step) refuse('这道工序已从工艺中删除，请撤销派工')
  // Whoever is still on duty may yet report these pieces, and what waits is paid when it is confirmed: both would pay twice.
  const unpaid = await workersUnpaidAt(change, routing, step)
  for (const { id, name } of members) {
    if (await ON_DUTY.get(change, dutyKey(stepCode(routing.code, step), id)))
      refuse(`${name} 还在本工序在岗，请等其报完工、下班后再确认完工`)
    if (unpaid.has(id)) refuse(`${name} 在本工序的报工还待确认，请先处理报工，再确认完工`)
  }
  const promised = { ...step, name, mode, rate, outUnit: unit }
  const part = order.qty / members.length
  const lacks: number[] = []
  for (const { id } of members) lacks.push(Math.max(0, part - (await reportedOn(change, order, id))))
  for (const [place, member] of members.entries()) {
    const others = sum(lacks.slice(place + 1))
    const share = (left * lacks[place]!) / (lacks[place]! + others || 1)
    const qty = Math.min(left, round(share, others ? 2 : 6))
    if (!qty) continue
    const hours = (order.hours * qty) / part
    const [at, dispatch] = [
      { routing, step: promised },
      { of: 'step' as const, no },
    ]
    await bookWork(change, { at, wo: order.wo, dispatch, by: member, qty, hours })
    left = round(left - qty, 6)
  }
}

export const dispatchDuty = dependOnPeople('派工单', {
  find: async (reading, person) =>
    (await STEP_DISPATCHES.all(reading, { of: '未完成' })).filter(({ members }) =>
      members.some(isLeaver(person)),
    ),
  name: ({ no, stepName }) => `${no} ${stepName}`,
  right: PLANNING,
  pass(change, order, { id, name }, person) {
    const members = replaced(order.members, person, { id: workerId(id), name })
    return STEP_DISPATCHES.put(change, { ...order, members })
  },
})
