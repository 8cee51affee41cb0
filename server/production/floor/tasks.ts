/** What production has given to somebody: operations of work orders, and step dispatches. */
import { round, sum } from '../../../api/money'
import { isOpenFor } from '../../../api/production/floor/crews'
import { stepCode } from '../../../api/production/floor/step-codes'
import type { Task } from '../../../api/production/floor/step-dispatches'
import { OPERATION_STATES, STEP_DISPATCH_STATES } from '../../../api/production/states'
import type { Acting } from '../../base/lists'
import { firstOf, type Waiting } from '../../base/subsystem'
import { isOpenHere } from '../orders/at-step'
import { workOrdersFor, WORKORDERS } from '../orders/records'
import { ROUTINGS } from '../structure/records'
import { ON_DUTY, STEP_DISPATCHES } from './records'
import { unconfirmedBy } from './reports'
import { isWorker, workerId } from './workers'

/**
 * Two kinds of work end up in one list: operations of work orders first, then step dispatches,
 * which alone carry a `code`. Finished work isn't sorted out until the last line, because somebody
 * still on duty at a step has to find it there even when no pieces are left.
 */
export async function tasksOf(reading: Acting) {
  const me = { id: reading.session.user, name: reading.session.name }
  const orders = await workOrdersFor(reading, me)
  const waiting = orders.length ? await unconfirmedBy(reading) : []
  const tasks = orders.flatMap(({ no, prod, unit, ops }) =>
    ops
      .filter((op) => isOpenFor(op, me))
      .flatMap(({ id: op, name: step, machine, qty, bad = 0, st, ...counted }): Task | Task[] => {
        // What the caller has reported counts as done before it is confirmed. With 100 wanted, 60
        // confirmed, and 30 good and 10 bad waiting, the sum is 60 + 30 + 0 + 10 = 100, and the
        // operation is left out.
        const reported = waiting.find((each) => each.no === no && each.op === op)
        const done = sum([counted.done, reported?.good ?? 0])
        // Until that is confirmed, nothing is left to do.
        if (reported && sum([done, bad, reported.bad]) >= qty) return []
        const isStarted = Boolean(OPERATION_STATES[st].begun) || done > 0
        return { no, op, prod, step, machine, qty, done, unit, isStarted }
      }),
  )
  for (const order of await unfinishedOf(reading)) {
    const { no, stepName: step, line: machine, qty, reported: done, unit } = order
    const routing = await ROUTINGS.get(reading, order.rt)
    const at = routing?.steps.find(({ id }) => id === order.stepId)
    // A dispatch without a work order has nothing to be compared with, so `isOver` is falsy and
    // its own quantity stands.
    const served = order.wo ? await WORKORDERS.get(reading, order.wo) : undefined
    // Once the work order needs no more there, colleagues have made the rest.
    const isOver = routing && at && served && !isOpenHere(served, { routing, step: at })
    // When it is over and the caller has made something, `qty` is set to `done` below. Nothing is
    // then left to do, and the task survives only while the caller is on duty there.
    if (isOver && !done) continue
    tasks.push({
      no,
      prod: routing?.prod ?? order.rt,
      step,
      machine,
      qty: isOver ? done : qty,
      done,
      unit,
      isStarted: Boolean(STEP_DISPATCH_STATES[order.st].begun) || done > 0,
      code: stepCode(order.rt, { id: order.stepId }),
    })
  }
  // Whoever has reported all pieces has only to check out.
  const unended = (await ON_DUTY.all(reading))
    .filter(({ worker }) => worker === workerId(me.id))
    .map(({ code }) => tasks.findLast((task) => task.code === code))
  // `includes` compares the objects themselves, so `unended` must hold the very tasks of this
  // list, not copies.
  return tasks.filter((task) => task.done < task.qty || unended.includes(task))
}

/**
 * `isWorker` reads the employee's number once and gives back a test, which then serves the members
 * of every dispatch.
 */
async function unfinishedOf(reading: Acting) {
  const { user, name } = reading.session
  const unfinished = await STEP_DISPATCHES.open(reading)
  if (!unfinished.length) return []
  const isCaller = await isWorker(reading, { id: workerId(user), name })
  return unfinished.filter(({ members }) => members.some(isCaller))
}

export const ownTasks: Waiting<'task'> = {
  type: 'task',
  icon: '✍️',
  name: '待我报工',
  title: '派给你的工序，做完后报工',
  sub: '有派给你的工序',
  // Whoever is given an operation reports on it, also without production's rights.
  right: 'member',
  async find(reading, most) {
    // A task kept for its check-out may have more done than wanted: 12 of 10 gives 0 left, not −2.
    return firstOf(await tasksOf(reading), most, ({ no, op, prod, step, qty, done, unit, code }) => {
      return { no, op, prod, step, left: round(Math.max(0, qty - done), 6), unit, code }
    })
  },
}
