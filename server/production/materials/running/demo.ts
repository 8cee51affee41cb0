/** How the demonstration plant's lines are running, and what was weighed at them. */
import { DEMO_PEOPLE } from '../../../../api/demo'
import { type RunState, stepKey } from '../../../../api/production/materials/running/rules'
import type { Downtime, StepState } from '../../../../api/production/materials/running/lines'
import type { UsageAudit } from '../../../../api/production/materials/usage/usage'
import { dayText } from '../../../../api/times'

/**
 * Supplies fixed sample records of the lines: step states, one stop and three usage checks. Their
 * dates are offsets from today, so the samples don't age. Step ids count from 1 within a line, and
 * the stop has the same key as the first step of L-04, the one given as 异常, so the two should be
 * changed together.
 */
export function demoStepStates(): StepState[] {
  const lines: Record<string, RunState[]> = {
    'L-01': ['运行', '运行', '待机'],
    'L-02': ['运行'],
    'L-03': ['待机', '待机'],
    'L-04': ['异常', '待机'],
  }
  return Object.entries(lines).flatMap(([id, states]) =>
    states.map((st, at) => ({ key: stepKey(id, { id: at + 1 }), st })),
  )
}

export function demoDowntime(): Downtime[] {
  const step = { at: stepKey('L-04', { id: 1 }), line: '四号装订线', step: '1.包装' }
  // The minutes are written out, not computed: 08:20 to 09:10 is 50, so changing either time needs
  // a new min.
  const time = { date: dayText(), from: '08:20', to: '09:10', min: 50 }
  return [{ id: 1, ...step, ...time, by: DEMO_PEOPLE[2]!.name, reason: '设备故障', note: '封口机加热管损坏' }]
}

export function demoAudits(): UsageAudit[] {
  const printing = { line: '一号胶印线', step: '1.印刷', runH: 4, qty: 48_000 }
  const stamping = { line: '二号烫金线', step: '1.烫金', runH: 1, qty: 9000 }
  // The standard quantities equal BOM-CL01's amounts without loss: 48,000 × 12 / 10,000 = 57.6.
  const checks = [
    { ...stamping, mat: 'P-012', name: '烫金箔 金色', unit: '卷', stdQty: 2.7, actQty: 2.6 },
    { ...printing, mat: 'P-003', name: '大红联纸 128g', unit: '卷', stdQty: 57.6, actQty: 58.4 },
    { ...printing, mat: 'P-009', name: '红色专用油墨', unit: '桶', stdQty: 9.6, actQty: 10.1 },
  ]
  // Positions 0 to 2 are dated from three days ago to yesterday, oldest first.
  return checks.map((check, at) => {
    return {
      ...check,
      id: at + 1,
      date: dayText(at - 3),
      by: DEMO_PEOPLE[1]!.name,
    }
  })
}
