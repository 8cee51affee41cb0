/** The figures of a running line: its steps' states, downtime, and what a shift costs. */
import { round, sum } from '../../../money'
import { bottleneckOf } from '../../structure/line-rules'
import type { Line, LineStep } from '../../structure/lines'
import { STANDARD_UNITS } from '../../structure/routing-rules'
import type { StepInput } from '../../structure/routings'
import { isDivisible } from '../../../warehouse/units'
import { ENERGY_PRICE } from '../../energy'
import { LABOUR_RATE } from '../assembly/rules'
import { narrow } from '../../../narrow'

export const RUN_STATES = ['运行', '待机', '异常'] as const
export type RunState = (typeof RUN_STATES)[number]

export const DOWN_REASONS = [
  '设备故障',
  '缺料待料',
  '换版调机',
  '清洗保养',
  '无生产订单',
  '质量异常',
  '人员未到',
  '计划停机',
] as const

export const SHIFT_HOURS = 8
export const DAY_HOURS = 16
/** The share of its rated power that a motor draws. */
const MOTOR_LOAD = 0.85

export const stepKey = (lineId: string, { id }: Pick<LineStep, 'id'>) => `${lineId} ${id}`
/** `at` is the step's position, from 0. */
export const stepLabel = ({ name }: Pick<LineStep, 'name'>, at: number) => `${at + 1}.${name}`

/** How much of an input goes in an hour at that speed, and into 10,000 pieces. */
export function inputRates({ qty, basis }: Pick<StepInput, 'qty' | 'basis'>, base: number, speed: number) {
  if (basis === 'hour') return { perH: qty, per10k: speed && round((qty / speed) * STANDARD_UNITS, 6) }
  const perPiece = qty / (base || STANDARD_UNITS)
  return { perH: round(perPiece * speed, 6), per10k: round(perPiece * STANDARD_UNITS, 6) }
}

/** The speed that the demonstration shows for a running step. */
export function simulatedSpeed(nominal: number, at: number) {
  return round(nominal * (0.88 + ((7 * at) % 10) / 100), 0)
}

/** The minutes between two times of day. An earlier end lies in the next day; a time that can't be read gives 0. */
export function downMinutes(from: string, to: string) {
  const minutes = minuteOfDay(to) - minuteOfDay(from)
  return (minutes < 0 ? minutes + 24 * 60 : minutes) || 0
}

/** NaN for a text that is no time of day. */
export function minuteOfDay(time: string) {
  const [, hours, minutes] = /^([01]?\d|2[0-4]):([0-5]?\d)$/.exec(narrow(time).trim()) ?? []
  const minute = Number(hours) * 60 + Number(minutes)
  return minute <= 24 * 60 ? minute : NaN
}

/** The minutes of each reason, most first. Among equals, the reason that is met first in the records leads. */
export function minutesByReason(records: readonly { reason: string; min: number }[]) {
  const minutes = new Map<string, number>()
  for (const { reason, min } of records) minutes.set(reason, (minutes.get(reason) ?? 0) + min)
  return [...minutes].map(([reason, min]) => ({ reason, min })).toSorted((a, b) => b.min - a.min)
}

export function equipmentOf({ steps }: Pick<Line, 'steps'>) {
  const rows = steps.map(({ name, motor, fan, labor }, at) => {
    const [kwUnit, n] = motor ? [motor.kw, motor.n || 1] : [0, 0]
    return {
      seq: at + 1,
      name,
      kwUnit,
      n,
      kw: round(kwUnit * n, 1),
      fan: fan?.flow ?? 0,
      labor: labor?.n ?? 0,
    }
  })
  const total = (field: 'kw' | 'fan' | 'labor') => sum(rows, (row) => row[field])
  return { rows, kw: round(total('kw'), 1), fan: total('fan'), head: total('labor') }
}

/** What the line makes in an hour, which is what its slowest step does, and in which unit. */
export function paceOf({ steps }: Pick<Line, 'steps'>) {
  const { speed = 0, unit = '' } = bottleneckOf(steps) ?? {}
  return { speed, unit: unit.replace('/小时', '') || '件' }
}

/** Electricity and labour of a shift of so many hours, and what they add to each piece. */
export function shiftTotals(line: Pick<Line, 'steps'>, hours: number) {
  const { kw, head } = equipmentOf(line)
  const [kwh, personHours] = [round(kw * MOTOR_LOAD * hours, 1), round(head * hours, 1)]
  const [powerCost, laborCost] = [round(kwh * ENERGY_PRICE['电']!), round(personHours * LABOUR_RATE)]
  const { speed, unit } = paceOf(line)
  const output = round(speed * hours, isDivisible(unit) ? 4 : 0)
  const [powerUnit, laborUnit] = [
    output && round(powerCost / output, 4),
    output && round(laborCost / output, 4),
  ]
  return { kwh, personHours, powerCost, laborCost, speed, unit, output, powerUnit, laborUnit }
}
