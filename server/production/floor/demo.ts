/** The demonstration company's material requests and step dispatches, all on its first routing. */
import { DEMO_PEOPLE } from '../../../api/demo'
import { dispatchOf } from '../../../api/production/floor/dispatch-rules'
import { storeOf } from '../../../api/production/floor/needs'
import type { PickRequest } from '../../../api/production/floor/picks'
import { stepCode } from '../../../api/production/floor/step-codes'
import type { StepDispatch } from '../../../api/production/floor/step-dispatches'
import { dayText } from '../../../api/times'
import { demoRoutings } from '../structure/demo-routings'
import { floorNumber } from './steps'
import { workerId } from './workers'

/**
 * Leaves out the first person, who hands out the dispatches below.
 */
const crew = DEMO_PEOPLE.slice(1).map(({ id, name }) => ({ id: workerId(id), name }))

export function demoPickRequests(): Omit<PickRequest, 'id' | 'no'>[] {
  const { code: rt, steps } = demoRoutings()[0]!
  // Builds a request for one step's inputs, asked for yesterday by the second of the crew. `share`
  // scales every quantity.
  const request = (index: number, time: string, share: number) => ({
    code: stepCode(rt, steps[index]!),
    rt,
    step: steps[index]!.name,
    worker: crew[1]!.id,
    by: crew[1]!.name,
    at: `${dayText(-1)} ${time}:00`,
    items: steps[index]!.ins.map((input) => {
      const { sku, name, unit } = input
      // Rounds to whole units: at a share of 0.1, an input of 25 gives 2.5 and so 3, while one of
      // 4 gives 0.
      return { sku, name, qty: Math.round(input.qty * share), unit, wh: storeOf(input) }
    }),
  })
  return [
    { ...request(0, '08:10', 1), st: '已发料', issuedAt: `${dayText(-1)} 08:25:00` },
    { ...request(1, '14:30', 0.1), st: '待发料' },
  ]
}

export function demoStepDispatches(): StepDispatch[] {
  const routing = demoRoutings()[0]!
  // `index` points into the routing's steps, so the routing needs at least three. `day` counts
  // from today and sets only the planned start: both dispatches are dated yesterday.
  const orders = [
    { index: 0, qty: 50_000, hours: 6, day: -1, st: '进行中' },
    { index: 2, qty: 48_000, hours: 8, day: 1, st: '待开工' },
  ] as const
  // `at` starts at 0, so the numbers are made from 1 and 2.
  return orders.map(({ index, qty, hours, day, st }, at) => ({
    no: floorNumber('DP')(at + 1),
    ...dispatchOf(routing, routing.steps[index]!, { qty, hours, members: crew }),
    date: dayText(-1),
    plan: `${dayText(day)} 08:00`,
    st,
    by: DEMO_PEOPLE[0]!.name,
  }))
}
