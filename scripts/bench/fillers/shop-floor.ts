/** 50,000 closed shifts and 5,000 completed step dispatches a year, and 5,000 stock rows. */
import { estimatedEnergy } from '../../../api/production/floor/energy'
import { newId } from '../../../server/base/database'
import type { Acting } from '../../../server/base/lists'
import { demoStepDispatches } from '../../../server/production/floor/demo'
import { ON_DUTY, STEP_DISPATCHES } from '../../../server/production/floor/records'
import { keepShift } from '../../../server/production/floor/shifts'
import { addToDay } from '../../../server/production/work-done/daily-output'
import { demoRoutings } from '../../../server/production/structure/demo-routings'
import { ROUTINGS } from '../../../server/production/structure/records'
import { stockShelf } from '../../../server/testing/shelf'
import { overYears } from './years'

const routing = demoRoutings()[0]!
const step = routing.steps[0]!
const code = `RTS-${routing.code}-1`
/**
 * `worker` stays empty until `fillShopFloor` sets it, so whoever sends this report must run the
 * filler first and read the object afterwards.
 */
export const report = {
  code,
  worker: '',
  qty: 10,
  hours: 1,
  inputs: step.ins.slice(0, 2).map((each) => ({ ...each, qty: 1 })),
}

export async function fillShopFloor(change: Acting, years = 1) {
  await ROUTINGS.put(change, routing)
  // The caller is the worker, and the same name goes into the report and the duty record below.
  // Were they to differ, the report would name somebody who is not on duty at this step.
  const worker = (report.worker = `u${change.session.user}`)
  await ON_DUTY.put(change, {
    key: `${code} ${worker}`,
    code,
    worker,
    name: '机长',
    mode: '专职',
    ts: Date.now(),
    dev: 'DEV-1',
  })
  const others = Array.from({ length: 5000 }, (_, i) => ({ sku: `M-${i}`, name: `物料 ${i}`, unit: '卷' }))
  // The step's own inputs are stocked along with the 5,000 others, since the report draws on the
  // first two of them. The huge quantity keeps repeated reports from using them up.
  for (const { sku, name, unit } of [...others, ...step.ins])
    await stockShelf(change, [{ sku, wh: 'WH-01', qty: 1e8, fresh: { name, unit } }])
  const closed = {
    code,
    rt: routing.code,
    seq: 1,
    env: [],
    outQty: 9000,
    hours: 8,
  }
  // Entry and exit bear the same time. The eight hours come from `hours` and not from the
  // difference between the two.
  for (const { i, at } of overYears(years, 50_000)) {
    // Steps repeat after 40 shifts and workers after 150, so shift 160 is again at step 0, but by
    // worker 10.
    const who = { id: newId(), step: `工序 ${i % 40}`, worker: `e${i % 150}`, by: `员工 ${i % 150}` }
    await keepShift(change, {
      ...closed,
      ...who,
      in: at,
      out: at,
      mode: '专职',
      st: '已下工',
      consume: step.ins,
      energy: estimatedEnergy(step, 8),
    })
    // The same figures serve as the day's output and as what was reported, so the two agree.
    const made = { good: 9000, bad: 20 }
    const place = { step: who.step, op: who.step, machine: `机台 ${i % 40}`, worker: who.worker }
    // The day's output is entered here, beside the shift, under the same step, worker and day.
    await addToDay(change, { ...place, ...made, unit: '件', day: at.slice(0, 10), hours: 8, reported: made })
  }
  const dispatch = demoStepDispatches()[0]!
  for (const { i, day } of overYears(years, 5000))
    await STEP_DISPATCHES.put(change, {
      ...dispatch,
      no: `SD-${i}`,
      date: day,
      plan: `${day} 08:00`,
      st: '已完成',
    })
}
