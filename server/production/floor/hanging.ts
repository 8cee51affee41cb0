/**
 * What the shop floor does for a work order or at a step, and what becomes of that when the order or the step ends.
 * Nobody is paid for what isn't done by then.
 */
import { figureText, round } from '../../../api/money'
import { userOf } from '../../../api/production/floor/crews'
import type { PickRequest } from '../../../api/production/floor/picks'
import { stepCode } from '../../../api/production/floor/step-codes'
import type { StepDispatch } from '../../../api/production/floor/step-dispatches'
import type { Worker } from '../../../api/production/floor/steps'
import type { MaterialPick } from '../../../api/production/orders/work-orders'
import { after, LINE_DISPATCH_STATES, STEP_DISPATCH_STATES } from '../../../api/production/states'
import { RAW_STORE } from '../../../api/warehouse/rules'
import type { InCompany } from '../../base/lists'
import { dependOn, type Hanging } from '../../org/endings'
import { keepersOf, warehouseOf } from '../../warehouse/masters/warehouses'
import { onlyOrderAt } from '../orders/at-step'
import { PICKS } from '../orders/records'
import { LINE_DISPATCHES, LINES } from '../structure/records'
import { STEP_DISPATCHES } from './records'
import { oneLineEach } from './report-picks'
import { findStep } from './steps'

const openLineDispatches = LINE_DISPATCHES.derived(({ no, st, wo, rt, steps, line, members }) =>
  LINE_DISPATCH_STATES[st].open
    ? { no, wo, code: stepCode(rt, { id: steps[0]?.id ?? 0 }), line, members }
    : undefined,
)

/** Finds whether work handed out at a step is for this work order: it names the order, or no other one fits there. */
function isFor(reading: InCompany, no: string) {
  // Much may be handed out at one step, so each is looked at once.
  const onlyOrders = new Map<string, string | undefined>()
  return async (wo: string | undefined, code: string) => {
    if (wo !== undefined) return wo === no
    if (!onlyOrders.has(code)) {
      const at = await findStep(reading, code)
      onlyOrders.set(code, at && (await onlyOrderAt(reading, at)).wo)
    }
    return onlyOrders.get(code) === no
  }
}

const namesOf = (people: Worker[]) => people.map(({ name }) => name).join('、')
const usersOf = (people: Worker[]) => people.flatMap((each) => userOf(each) ?? [])

const asHanging = (order: StepDispatch) => ({
  order,
  label: `派工单 ${order.no} ${order.stepName}（${namesOf(order.members)}）`,
  people: usersOf(order.members),
})

/** A dispatch that ends early keeps what was reported on it, as if no more had been planned. */
async function endDispatch(change: InCompany, { order }: ReturnType<typeof asHanging>) {
  const { no, qty, reported, hours, wage = 0 } = order
  if (!reported) return STEP_DISPATCHES.remove(change, no)
  const part = (planned: number) => round((planned * reported) / qty)
  return STEP_DISPATCHES.put(change, {
    ...order,
    qty: reported,
    hours: part(hours),
    wage: part(wage),
    st: after(STEP_DISPATCH_STATES, order.st, 'ends'),
  })
}

async function dispatchesFor(reading: InCompany, no: string, isMeant: (order: StepDispatch) => boolean) {
  const found = []
  const isForOrder = isFor(reading, no)
  for (const order of (await STEP_DISPATCHES.open(reading)).filter(isMeant))
    if (await isForOrder(order.wo, stepCode(order.rt, { id: order.stepId }))) found.push(asHanging(order))
  return found
}

export const dispatchesOfOrder = dependOn('workOrder', {
  find: (reading, no) => dispatchesFor(reading, no, () => true),
  end: endDispatch,
})

export const dispatchesOfOperation = dependOn('operation', {
  find: (reading, { no, rt, id }) =>
    dispatchesFor(reading, no, (order) => order.rt === rt && order.stepId === id),
  end: endDispatch,
})

export const dispatchesOfStep = dependOn('step', {
  async find(reading, { rt, id }) {
    const open = await STEP_DISPATCHES.open(reading)
    return open.filter((order) => order.rt === rt && order.stepId === id).map(asHanging)
  },
  end: endDispatch,
})

export const lineDispatchesOfOrder = dependOn('workOrder', {
  async find(reading, no) {
    const found: (Hanging & { no: string })[] = []
    const isForOrder = isFor(reading, no)
    for (const { no: dispatch, wo, code, line, members } of await openLineDispatches(reading))
      if (await isForOrder(wo, code))
        found.push({ no: dispatch, label: `产线派工 ${dispatch}（${line}）`, people: usersOf(members) })
    return found
  },
  async end(change, { no }) {
    const dispatch = (await LINE_DISPATCHES.get(change, no))!
    await LINE_DISPATCHES.put(change, { ...dispatch, st: after(LINE_DISPATCH_STATES, dispatch.st, 'ends') })
    const line = await LINES.get(change, dispatch.lineId)
    if (line?.cur && line.cur.dp === no) await LINES.put(change, { ...line, cur: undefined })
  },
})

/** What lies at the line goes back by itself, and so does what the chain has issued. The rest is in the workshop's hands. */
const isOnHand = ({ from, wh }: MaterialPick['items'][number]) => !from && !wh

export const materialOfOrder = dependOn('workOrder', {
  async find(reading, no) {
    const picks = (await PICKS.all(reading, { of: no })).filter(({ report }) => !report)
    const items = picks.flatMap((pick) => pick.items).filter(isOnHand)
    const names = oneLineEach(items).flatMap(({ name, qty, unit }) =>
      qty > 0 ? `${name} ${figureText(qty)}${unit}` : [],
    )
    if (!names.length) return []
    const people = await keepersOf(reading, await warehouseOf(reading, RAW_STORE))
    const label = `${no} 已领 ${names.join('、')}，没用完的请退回仓库`
    return [
      {
        label,
        people,
        opens: ['仓储', picks.findLast(({ items }) => items.some(isOnHand))!.no] as const,
      },
    ]
  },
})

type Request = Hanging & Pick<PickRequest, 'no'>

const requestsOf = async (reading: InCompany, isMeant: (request: PickRequest) => unknown) => {
  const { company } = reading.session
  const rows = await reading.sql<{ data: string }>`
    select data from pick_requests where company = ${company} and is_waiting = 1 order by id`
  const found: Request[] = []
  for (const request of rows.map(({ data }): PickRequest => JSON.parse(data))) {
    const { no, step, worker, by } = request
    if (!(await isMeant(request))) continue
    found.push({
      no,
      label: `领料单 ${no} ${step}（${by}）`,
      people: usersOf([{ id: worker, name: by }]),
      notice: ['领料', no],
    })
  }
  return found
}

const endRequest = ({ sql, session }: InCompany, { no }: Request) =>
  sql`delete from pick_requests where company = ${session.company} and no = ${no}`

export const requestsOfOrder = dependOn('workOrder', {
  find(reading, no) {
    const isForOrder = isFor(reading, no)
    return requestsOf(reading, ({ code, wo }) => isForOrder(wo, code))
  },
  end: endRequest,
})

export const requestsOfStep = dependOn('step', {
  find: (reading, { rt, id }) => requestsOf(reading, ({ code }) => code === stepCode(rt, { id })),
  end: endRequest,
})
