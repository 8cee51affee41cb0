/** Checking in at a step and out of it, and the two reports from there. Whoever holds the device names the worker. */
import { yuan, grouped, round } from '../../../api/money'
import { PLANNING } from '../../../api/production/duties'
import { crewOf, hoursBetween, inCheckInOrder, START_CHECKS } from '../../../api/production/floor/crews'
import { estimatedEnergy, hoursOfEnergy } from '../../../api/production/floor/energy'
import {
  CheckIn,
  EndReport,
  QuickReport,
  type Shift,
  ShiftOutput,
  type ShiftsApi,
} from '../../../api/production/floor/shifts'
import { parseStepCode, stepCode } from '../../../api/production/floor/step-codes'
import { AtStep, type Worker } from '../../../api/production/floor/steps'
import { idealHours, stepOutKind, stepUnit } from '../../../api/production/structure/routing-rules'
import type { RoutingStep } from '../../../api/production/structure/routings'
import { ById, Editing } from '../../../api/schemas'
import { dayText, timeText } from '../../../api/times'
import { newId } from '../../base/database'
import { edited } from '../../base/edits'
import { demand, type Endpoints, refuse, audit } from '../../base/endpoints'
import type { Acting } from '../../base/lists'
import { bookWork } from '../work-done/book-work'
import { reportedSince } from '../work-done/reported-since'
import { askIfRight } from '../work-done/doubts'
import { bookShift, isAllNamed, unreportedOf } from '../work-done/shift-pieces'
import { keepReported } from './progress'
import { dutyKey, HELD_MATERIAL, ON_DUTY, STEP_DISPATCHES } from './records'
import { drawFor } from './report-picks'
import { dayAtCheckIn, dayOf, energyReported, keepShift, openShifts, shiftById, type shifts } from './shifts'
import { findStep, stepOf, stepWithInputs } from './steps'
import { leaversOf, workerId, workerOf, workersOf } from './workers'

/**
 * Two records describe a worker's presence. The row in `ON_DUTY` exists only while the worker is
 * checked in, and the shift stays as history. Check-in writes both. Check-out removes the duty row
 * and leaves the shift waiting for its report, and the end report fills in the shift and closes
 * it, with or without a check-out before.
 */
export const duty: Endpoints<Omit<ShiftsApi, keyof typeof shifts>> = {
  'GET /floor/workers': {
    right: { module: 'mes' },
    async run(reading) {
      const isCaller = ({ id }: Worker) => Number(id === workerId(reading.session.user))
      // Puts the caller first. The sort is stable, so the others keep their order, and leavers
      // follow at the end.
      const workers = (await workersOf(reading)).sort((a, b) => isCaller(b) - isCaller(a))
      return [...workers, ...(await leaversOf(reading))]
    },
  },

  'POST /floor/check-in': {
    right: { module: 'mes', edit: true },
    body: CheckIn,
    async run(change, body) {
      const { mode, env, dev } = body
      const { routing, step, code } = await stepOf(change, body.code)
      const { id: worker, name } = await workerOf(change, body.worker)
      // Goes by the list of checks, not by the answers: a missing answer is undefined and counts
      // as failed.
      if (!START_CHECKS.every((_, at) => env[at])) refuse('环境检查未全部通过，不能开工')

      // Duties at all steps are needed, because the device test below looks beyond this step.
      const duties = inCheckInOrder(await ON_DUTY.all(change))
      const atStep = duties.filter((duty) => duty.code === code)
      const { taken: before, limit, names, isFull } = crewOf(step, atStep)
      if (atStep.some((duty) => duty.worker === worker)) refuse(`${name} 已在本工序在岗`)
      // Only this mode is held to the step's limit and to one step per device. The other mode may
      // be added at any time.
      if (mode === '专职') {
        if (isFull) refuse(`本工序专职已满（${before}/${limit}）：${names}，可改选「兼管」同时看这台`)
        const first = duties.find((duty) => duty.dev === dev)
        // Blocks only if the first duty on this device is the same worker's and its step can still
        // be found. A duty at a deleted step doesn't stand in the way.
        const other = first?.worker === worker && (await findStep(change, first.code))
        if (other) refuse(`本机已在「${other.step.name}」在岗（${name}），专职需先下班；要看多台请选「兼管」`)
      }

      const [ts, day] = [Date.now(), await dayAtCheckIn(change, worker)]
      const key = dutyKey(code, worker)
      // Material left from an earlier duty at this step moves into the new duty row. It is removed
      // from the held records at the same time, so that it can't count twice.
      const held = await HELD_MATERIAL.get(change, key)
      if (held) await HELD_MATERIAL.remove(change, key)
      await ON_DUTY.put(change, { key, code, worker, name, mode, ts, dev, issued: held?.issued })
      // `day` is stored only if the shift counts for a date before today. Without it, the shift
      // has no day of its own.
      await keepShift(change, {
        id: newId(),
        code,
        rt: routing.code,
        step: step.name,
        seq: step.seq,
        worker,
        by: name,
        mode,
        env,
        st: '在岗',
        unit: stepUnit(routing, step),
        in: timeText(ts),
        ...(day < dayText() && { day }),
        consume: [],
      })
      // `before` was counted ahead of this check-in, so a full-time worker adds one: 1 of 2
      // becomes 2 of 2. The other mode leaves the count as it was.
      const taken = before + Number(mode === '专职')
      await audit(change, '上工打卡', `${code} ${name} ${mode} 在岗 ${taken}/${limit} 设备${dev.slice(-4)}`)
      return { name, taken, limit }
    },
  },

  'POST /floor/check-out': {
    right: { module: 'mes', edit: true },
    body: AtStep,
    async run(change, { code, worker }) {
      // The name comes from the duty row. The worker is looked up only to name somebody in the
      // refusal.
      const { name } =
        (await ON_DUTY.get(change, dutyKey(code, worker))) ??
        refuse(`${(await workerOf(change, worker)).name} 当前不在岗`)
      // A shift that already has an end time keeps it. The end report later uses this time, so the
      // wait between leaving and reporting isn't counted as hours.
      for (const shift of await openShifts(change, code))
        if (shift.worker === worker && !shift.out)
          await keepShift(change, { ...shift, st: '待上报', out: timeText() })
      await endOwnDuty(change, code, { id: worker, name })
      return { name }
    },
  },

  'POST /floor/end-report': {
    right: { module: 'mes', edit: true },
    body: EndReport,
    again: true,
    async run(change, body) {
      const { routing, step, code, inputs } = await stepWithInputs(change, body)
      const hasOutput = stepOutKind(step) !== 'none'
      // If the worker has several open shifts at this step, the last one is reported.
      const shift = (await openShifts(change, code)).findLast(({ worker }) => worker === body.worker)
      // The shift of somebody who has left the company meanwhile can still be closed.
      const worker = shift ? { id: shift.worker, name: shift.by } : await workerOf(change, body.worker)

      // The form has named the unit that the step has now.
      const unit = stepUnit(routing, step)
      const dayAt = (shift: Shift) => ({ day: dayOf(shift), worker: worker.id, step: code, unit })
      // An output of zero passes only for a shift whose pieces `isAllNamed` confirms. Without a
      // shift it is refused.
      const addsNone = hasOutput && !body.outQty
      if (addsNone && !(shift && (await isAllNamed(change, dayAt(shift))))) refuse('请填写产出数量')
      // Gives undefined where no piece wage is at stake: at steps without output and at unpaid
      // ones. `more` stands for pieces that aren't booked yet, so it is passed before `bookShift`
      // and left out after it.
      const unpaidIn = async (shift: Shift, more?: number) =>
        hasOutput && !step.unpaid ? unreportedOf(change, dayAt(shift), more) : undefined
      // Asks only if the caller sent `false`; a missing value goes straight on. Both questions
      // return before anything is written, so an answer of no leaves the shift open.
      const lost = body.confirmed === false && shift && (await unpaidIn(shift, body.outQty))
      if (lost)
        return {
          question: `其中 ${grouped(lost)}${unit} 还没有报工，不计工资，下工后不能再扫码报工。仍要下工？`,
        }
      if (addsNone && body.confirmed === false)
        return { question: '这道工序的产出，之前下工时已经上报。这次没有新的产出？' }

      const out = shift?.out ?? timeText()
      // Without a shift there is no start to count from, so the hours are 0, and further down no
      // shift is kept or booked.
      const hours = shift ? hoursBetween(shift.in, out) : 0
      const reported = shift ? await energyReported(change, code, shift.in) : []
      const energyHours = shift ? hoursOfEnergy({ in: shift.in, out }, reported) : 0
      // A step without output keeps `outQty` undefined rather than 0. The correction below relies
      // on this to refuse such a shift.
      const report = {
        out,
        hours,
        outQty: hasOutput ? body.outQty : undefined,
        bad: hasOutput ? body.bad : 0,
        consume: inputs.map(({ name, qty, unit, kind }) => ({ name, qty, unit, kind })),
        energy: estimatedEnergy(step, energyHours, body.energy),
      }
      // Bad pieces took time too, so 95 good and 5 bad count as 100. With no hours there is no
      // ideal time either.
      const ideal = hasOutput && hours ? idealHours(step, body.outQty + body.bad, unit) : undefined
      if (shift) await keepShift(change, { ...shift, ...report, ideal, unit, st: '已下工' })
      if (shift && hasOutput) {
        const made = { day: dayOf(shift), worker: worker.id, qty: body.outQty, bad: body.bad }
        await bookShift(change, { at: { routing, step }, op: shift.step, ...made })
      }
      // Whoever has checked out before has no duty row any more. Ending the duty again would log a
      // second check-out.
      if (await ON_DUTY.get(change, dutyKey(code, worker.id))) await endOwnDuty(change, code, worker)
      const result = hasOutput ? `产出${body.outQty}` : `消耗${inputs.length}项`
      await audit(change, '下工上报', `${routing.prod} ${step.name} ${worker.name} ${result}`)
      // Asked again after the booking, so this output is now part of what is compared with the
      // reports.
      return { ...report, in: shift?.in, unpaid: shift && (await unpaidIn(shift)) }
    },
  },

  'POST /floor/end-report/correct': {
    right: { module: 'mes', edit: true },
    body: Editing(ById.properties, ShiftOutput),
    async run(change, body) {
      const { session } = change
      const shift = (await shiftById(change, body.id)) ?? refuse('这条下工上报不存在')
      const { code, step: op, worker, by, out, outQty: before, unit, ideal } = shift
      // Workers may correct their own report on the day they ended the shift. Anybody else, or a
      // later day, needs the planning right.
      if (worker !== workerId(session.user) || !out?.startsWith(dayText())) demand(session, PLANNING)
      if (before === undefined) refuse('这次下工没有上报产出')
      const at = (await findStep(change, code)) ?? refuse('这道工序已从工艺中删除，不能更正')
      const { outQty = 0 } = edited(ShiftOutput, shift, body)
      const made = { day: dayOf(shift), worker, step: code, unit: stepUnit(at.routing, at.step) }
      // Only an increase at a paid step can leave pieces without wages, and only the difference is
      // checked: from 80 to 100, that is 20.
      const lost = outQty > before && !at.step.unpaid && (await unreportedOf(change, made, outQty - before))
      if (lost) await askIfRight(change, `其中 ${grouped(lost)}${made.unit} 没有报工，不计工资`)
      // The ideal time grows or shrinks with the output: 4 hours for 80 become 5 for 100. After an
      // output of 0 it stays as it is, since there is nothing to divide by.
      await keepShift(change, {
        ...shift,
        outQty,
        ideal: ideal && before ? (ideal * outQty) / before : ideal,
      })
      // Books the difference, which is negative when the output was too high: from 100 to 80 gives
      // -20. Rounding removes the remainders of decimal subtraction, as in 0.3 - 0.1. The zeros
      // leave bad pieces and the number of reports alone.
      const more = { qty: round(outQty - before, 6), bad: 0, reports: 0 }
      await bookShift(change, { at, op, day: dayOf(shift), worker, ...more })
      await audit(change, '更正下工上报', `${op} ${by} ${before}${unit} → ${outQty}${unit}`)
    },
  },

  'POST /floor/quick-report': {
    right: { module: 'mes', edit: true },
    body: QuickReport,
    stands(change, { code, worker }) {
      // Falls back to defaults for a code that can't be parsed, because taking fields from
      // undefined would throw.
      const { rt = '', id: stepId = 0 } = parseStepCode(code) ?? {}
      return reportedSince(change, { rt, stepId }, { id: worker, name: '' })
    },
    async run(change, body) {
      const { qty, hours, wo } = body
      const { routing, step, code, inputs } = await stepWithInputs(change, body)
      if (!qty) refuse('请填写完成数量')
      const worker = await workerOf(change, body.worker)
      if (!(await ON_DUTY.get(change, dutyKey(code, worker.id))))
        refuse(`${worker.name} 未在本工序上工，请先点「上工打卡」`)

      const work = { wo, by: worker, qty, hours, named: inputs }
      // The work is booked first, since the material is drawn from the result of that booking.
      const booked = await bookWork(change, { at: { routing, step }, ...work })
      const { log } = booked
      const picks = await drawFor(change, booked)
      // Picks with a quantity of 0 are returned to the caller but not counted in the log.
      const taken = picks.filter((pick) => pick.qty).length
      const done = `${routing.prod} ${step.name} ${qty}${log.unit} ${yuan(log.wage)}`
      await audit(change, '扫码报工', taken ? `${done} 领料${taken}项` : done)
      return { log, picks, dispatch: log.dispatch }
    },
  },
}

/** Ends duty at the steps that a routing has lost: no page is left from which anybody could report or check out. */
export async function endDutyAt(change: Acting, rt: string, lost: RoutingStep[]) {
  for (const step of lost) {
    const code = stepCode(rt, step)
    for (const shift of await openShifts(change, code)) {
      const out = shift.out ?? timeText()
      // Closes the shift at once instead of leaving it to wait for a report. An end time from an
      // earlier check-out stays, and no output is entered.
      await keepShift(change, { ...shift, st: '已下工', out, hours: hoursBetween(shift.in, out) })
      await endOwnDuty(change, code, { id: shift.worker, name: shift.by })
    }
  }
}

async function endOwnDuty(change: Acting, code: string, { id, name }: Worker) {
  const key = dutyKey(code, id)
  // Material that the store has issued outlasts the day: the next report there doesn't take it a second time.
  const { issued = {} } = (await ON_DUTY.get(change, key)) ?? {}
  if (Object.values(issued).some(Boolean)) await HELD_MATERIAL.put(change, { key, issued })
  await ON_DUTY.remove(change, key)
  // A dispatch at this step whose quantity is fully reported goes to `keepReported` once
  // somebody's duty ends: 500 of 500 does, 480 of 500 doesn't.
  for (const order of await STEP_DISPATCHES.open(change))
    if (order.reported >= order.qty && stepCode(order.rt, { id: order.stepId }) === code)
      await keepReported(change, order)
  await audit(change, '下班打卡', `${code} ${name}`)
}
